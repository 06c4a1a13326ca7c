import { describe, expect, test } from 'vitest'
import {
  creatorFormatParent,
  creatorFormatSlideCount,
  normalizeCreatorFormat,
  visibleCreatorFormatValues,
} from './creator-formats.ts'
import {
  creatorStyleShownAs,
  creatorTypeScale,
  normalizeCreatorOptions,
  visibleCreatorStyles,
} from './creator-looks.ts'

describe('a format named in any way', () => {
  const names: [given: unknown, format: string][] = [
    [' tipp-liste ', 'Tipp-Liste'],
    ['5 Tipps', 'Tipp-Liste'],
    ['Produkt im Alltag (optional)', 'Produkt-Use-Case'],
    ['Quote', 'Zitat-Stack'],
    ['This or that', 'Überraschender Vergleich'],
    ['aesthetic', 'Ruhiger Impuls'],
    ['Vergleich', 'Überraschender Vergleich'],
    // The Discover concept was there before the visible label.
    ['Story', 'Mini-Story'],
    ['Produkt', 'App-Promo'],
    ['constructor', 'Passend zum Thema'],
    [undefined, 'Passend zum Thema'],
  ]
  for (const [given, format] of names) {
    test(`${JSON.stringify(given)} is ${format}`, () => expect(normalizeCreatorFormat(given)).toBe(format))
  }

  test('falls back to what the caller wants', () => {
    expect(normalizeCreatorFormat('', 'How-to')).toBe('How-to')
  })
})

test('pickers offer ten structures and mark the one that a hidden format belongs to', () => {
  expect(visibleCreatorFormatValues).toHaveLength(10)
  expect(creatorFormatParent('Checkliste')).toBe('Tipp-Liste')
  expect(creatorFormatParent('tipp-liste')).toBe('Passend zum Thema')
  expect(creatorFormatSlideCount('Ruhiger Impuls')).toBe(4)
})

describe('look choices', () => {
  const defaults = {
    style: 'ugc',
    mood: 'natural',
    people: 'mixed',
    characters: '',
    scene: '',
    accents: 'none',
  }
  const photos = { source: 'collection', collectionId: 'ic-abc' }
  const given: [value: unknown, options: object][] = [
    [null, defaults],
    [{ style: 'Kontur', mood: 'Warm', preset: 'Passend', extra: 1 }, defaults],
    [{ style: 'tiktok' }, { ...defaults, style: 'tiktok' }],
    [
      { style: 'journal', accents: 'none' },
      { ...defaults, style: 'journal', accents: 'topic' },
    ],
    [
      { characters: `  ${'x'.repeat(800)}`, scene: ' ' },
      { ...defaults, characters: 'x'.repeat(700) },
    ],
    [
      { photos, preset: 'zitat' },
      { ...defaults, photos: { ...photos, origin: 'collection' }, preset: 'zitat' },
    ],
    [{ photos: { ...photos, collectionId: 'ic-' } }, defaults],
    [{ photos: { ...photos, source: 'pinterest' } }, defaults],
  ]
  for (const [value, options] of given) {
    test(`${JSON.stringify(value)?.slice(0, 80)} is repaired field by field`, () => {
      expect(normalizeCreatorOptions(value)).toEqual(options)
      expect(normalizeCreatorOptions(options)).toEqual(options)
    })
  }
})

test('a hidden look is shown as the one that took its place', () => {
  expect(visibleCreatorStyles(['notes']).map(({ id }) => id)).toEqual([
    'ugc',
    'box',
    'minimal',
    'editorial',
    'bold',
    'journal',
  ])
  expect(creatorStyleShownAs('tiktok')).toBe('ugc')
  expect(creatorTypeScale('bold', 0)).toEqual({ title: 104, body: 40 })
  expect(creatorTypeScale('bold')).toEqual({ title: 88, body: 40 })
})
