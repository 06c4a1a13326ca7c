/*
 * These tests run the saved searches against a small in-memory storage and check three promises:
 * old forms are read and rewritten, unreadable data survives a save untouched, and names are
 * unique regardless of case. Entries are built without a filters record, so they also pass through
 * the reading of the older flat form.
 */
import { expect, test } from 'vitest'
import {
  DISCOVERY_PRESETS_KEY,
  loadDiscoveryPresets,
  normalizeDiscoveryPreset,
  saveDiscoveryPresets,
  upsertDiscoveryPreset,
} from './saved-searches.ts'

/**
 * Passing nothing stands for a browser that has stored nothing yet; anything else is kept as JSON
 * text, which read() returns for comparison.
 */
function storageWith(stored?: unknown) {
  let text = stored === undefined ? null : JSON.stringify(stored)
  return {
    getItem: (key: string) => (key === DISCOVERY_PRESETS_KEY ? text : null),
    setItem: (_key: string, value: string) => {
      text = value
    },
    removeItem: () => {},
    read: () => text,
  }
}
const search = (id: string, name = id) => ({ id, name, query: 'tea' })
const saved = (id: string, name = id) => normalizeDiscoveryPreset(search(id, name))!

test('searches of the first versions are read, and written in the new form', () => {
  const storage = storageWith([{ id: 'a', name: 'Tea', keyword: ' tea ', minViews: '050', minPreset: '50k' }])
  const { presets } = loadDiscoveryPresets(storage)
  expect(presets).toMatchObject([
    { query: 'tea', filters: { minViews: '50', minPreset: '50k', onlyPreview: true } },
  ])
  saveDiscoveryPresets(storage, presets)
  expect(JSON.parse(storage.read()!)).toEqual({ version: 1, presets })
})

// Each case blocks saving in its own way: an unknown version yields no entries, '-1' makes one of
// two entries invalid, and 31 searches shrink to 30 when read.
for (const [what, stored] of Object.entries({
  'a newer version': { version: 2, presets: [search('a')] },
  'a damaged entry': [search('a'), { ...search('b'), minViews: '-1' }],
  'more than there may be': Array.from({ length: 31 }, (_, n) => search(`${n}`)),
})) {
  test(`${what} is never overwritten`, () => {
    const storage = storageWith(stored)
    const before = storage.read()
    expect(() => saveDiscoveryPresets(storage, [search('c')])).toThrow('Daten bleiben erhalten')
    expect(storage.read()).toBe(before)
  })
}

test('the same name, however it is written, takes the place of the earlier search', () => {
  const list = Array.from({ length: 30 }, (_, n) => saved(`${n}`, `Search ${n}`))
  // The list is already full, yet this works because replacing adds nothing: 'SEARCH 3' matches
  // 'Search 3' and takes over its id and position.
  const { preset, presets } = upsertDiscoveryPreset(list, { ...search('new', 'SEARCH 3'), query: 'coffee' })
  expect(preset).toMatchObject({ id: '3', name: 'SEARCH 3', query: 'coffee' })
  expect(presets.indexOf(preset)).toBe(3)
  expect(() => upsertDiscoveryPreset(list, search('new'))).toThrow('bis zu 30 Suchen')
  expect(() => upsertDiscoveryPreset([], { ...search('a'), query: ' ' })).toThrow('Suchbegriff')
})
