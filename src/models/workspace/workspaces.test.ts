import { describe, expect, test } from 'vitest'
import {
  addWorkspaceMembership,
  belongsToWorkspace,
  brandColorsValue,
  brandLogoValue,
  brandTopicsValue,
  brandWebsiteValue,
  normalizeWorkspaceId,
  publicWorkspace,
  syncBrandNames,
  workspaceFromRequest,
  workspaceMetadata,
} from './workspaces.ts'

describe('the brand of a request', () => {
  const cases = [
    { header: ' Acme_1 ', body: {}, gives: 'acme_1' },
    { header: undefined, body: { workspaceId: 'acme' }, gives: 'acme' },
    { header: '', body: { workspaceId: 'acme' }, gives: 'main' },
    { header: undefined, body: undefined, gives: 'main' },
  ]
  for (const { header, body, gives } of cases) {
    test(`header ${JSON.stringify(header)} and body ${JSON.stringify(body)} give ${gives}`, () => {
      expect(workspaceFromRequest({ headers: { 'x-dividaro-workspace': header } }, body)).toBe(gives)
    })
  }

  for (const id of ['-acme', 'a/../b', 'x'.repeat(65)]) {
    test(`${id} is refused`, () => expect(() => normalizeWorkspaceId(id)).toThrow('Ungültige Marke.'))
  }
})

test('a document belongs to the brands it lists, else to its own, else to the first', () => {
  expect(belongsToWorkspace({ workspaceIds: ['acme'], workspaceId: 'main' }, 'main')).toBe(false)
  expect(belongsToWorkspace({ workspaceIds: [] }, 'main')).toBe(false)
  expect(belongsToWorkspace({ workspaceId: 'acme' }, 'ACME')).toBe(true)
  expect(belongsToWorkspace({}, 'main')).toBe(true)
  expect(addWorkspaceMembership({ id: '1' }, 'acme').workspaceIds).toEqual(['acme', 'main'])
})

test('a new brand needs nothing but a name', () => {
  const brand = workspaceMetadata({ name: ' Tee & Zeit ' }, null, { create: true, newId: () => 'b-1' })
  expect(brand).toMatchObject({
    id: 'b-1',
    name: 'Tee & Zeit',
    brand: 'Tee & Zeit',
    language: 'de',
    contentLanguage: 'auto',
    logo: null,
    channels: { tiktok: null, instagram: null, youtube: null },
  })
})

test('a brand that was stored without a name still shows', () => {
  expect(publicWorkspace({ id: 'acme', name: ' ' }).name).toBe('Workspace')
})

test('a stored brand keeps its id and what was not sent', () => {
  const stored = workspaceMetadata({ name: 'Main', topics: 'Tee', cta: 'Los', channels: { tiktok: 'p1' } })
  const saved = workspaceMetadata({ cta: '', channels: { youtube: 'UC1' } }, stored, { now: 'later' })
  expect(saved).toEqual({
    ...stored,
    cta: '',
    channels: { tiktok: 'p1', instagram: null, youtube: 'UC1' },
    updatedAt: 'later',
  })
  expect(() => workspaceMetadata({ id: 'MAIN' }, stored)).toThrow('Marken-IDs können nicht geändert werden.')
  expect(() => workspaceMetadata({ name: '' }, stored)).toThrow('Ein Markenname ist erforderlich.')
})

test('showing a brand changes neither its times nor its language', () => {
  const old = { id: 'acme', name: 'Acme', language: 'fr' as const, createdAt: '2020' }
  expect(publicWorkspace(old)).toMatchObject({
    contentLanguage: 'fr',
    createdAt: '2020',
    updatedAt: '2020',
  })
})

test('profile fields keep what is usable', () => {
  expect(brandTopicsValue('Fitness, fitness\nYoga ,,Meal   prep')).toEqual(['Fitness', 'Yoga', 'Meal prep'])
  expect(brandColorsValue(['#FF0000', '#ff0000', 'red', '#000001', '#000002', '#000003', '#000004'])).toEqual(
    ['#ff0000', '#000001', '#000002', '#000003'],
  )
  expect(brandWebsiteValue('https://example.com')).toBe('https://example.com/')
  expect(brandWebsiteValue('https://Reise-Müller.de?a=ü')).toBe('https://reise-müller.de/?a=%C3%BC')
  expect(brandWebsiteValue('https://ex%61mple.com')).toBe('https://example.com/')
  expect(brandWebsiteValue('http://example.com')).toBe('')
  expect(brandWebsiteValue('https://me@example.com')).toBe('')
  expect(brandLogoValue('/media/0b5b7a3e-0000-4000-8000-000000000000.jpg')).toBeNull()
})

const names = [
  { name: 'My brand', brand: 'Teezeit', gives: { name: 'Teezeit', brand: 'Teezeit' } },
  { name: 'Teezeit', brand: '', gives: { name: 'Teezeit', brand: 'Teezeit' } },
  { name: 'Main', brand: 'Workspace', gives: null },
  { name: 'Teezeit', brand: 'Tee GmbH', gives: null },
]
for (const { name, brand, gives } of names) {
  test(`a brand called "${name}" with the profile name "${brand}"`, () => {
    expect(syncBrandNames({ name, brand })).toEqual(gives)
  })
}

test('a name is never cut through an emoji', () => {
  const name = workspaceMetadata({ name: `${'a'.repeat(98)}👩‍🚀` }).name
  expect(name).toBe('a'.repeat(98))
})
