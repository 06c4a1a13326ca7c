import { expect, test } from 'vitest'
import { brandFromState, brandSubLabel } from './brand-profile.ts'

const labels = [
  { brand: { website: 'https://www.loma.example/' }, gives: 'loma.example' },
  { brand: { channels: { tiktok: 'a', youtube: 'b', instagram: null } }, gives: '{n} Kanäle 2' },
  { brand: { channels: { tiktok: 'a' } }, gives: '1 Kanal' },
  { brand: null, gives: '' },
]
for (const { brand, gives } of labels) {
  test(`the line under ${JSON.stringify(brand)} is "${gives}"`, () =>
    expect(brandSubLabel(brand, (text, values) => [text, values?.n].filter(Boolean).join(' '))).toBe(gives))
}

test('the form stays the same object until the brand is saved differently, and changes with the brand', () => {
  const state = (settings: object, id = 'main') => ({ settings: { ...settings }, workspace: { id } })
  const form = brandFromState(null, state({ brand: 'Loma', cta: null }))
  expect(brandFromState(form, state({ brand: 'Loma', other: 1 }))).toBe(form)
  expect(brandFromState(form, state({ brand: 'Luma' }))).toMatchObject({ brand: 'Luma' })
  expect(brandFromState(form, state({ benefit: 'Calm' }, 'b2'))).toEqual({
    benefit: 'Calm',
    workspaceId: 'b2',
  })
})
