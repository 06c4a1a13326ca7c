import { describe, expect, test } from 'vitest'
import {
  migrateDraft,
  migrateSlide,
  migrateSlides,
  normalizeTextLayerStyle,
  textLayerStyle,
} from './slide-schema.ts'

describe('text layer style', () => {
  const cases: [string, object, object][] = [
    ['clamps the line height', { lineHeight: 3 }, { lineHeight: 2.4 }],
    ['keeps a stated default', { lineHeight: 1.2 }, { lineHeight: 1.2 }],
    ['drops numbers given as text', { lineHeight: '1.5', letterSpacing: '0.1' }, {}],
    ['drops a spacing that rounds to nothing', { letterSpacing: -0.0005 }, {}],
    ['rounds halves upwards', { letterSpacing: -0.0015 }, { letterSpacing: -0.001 }],
    ['drops an outline colour without an outline', { strokeColor: '#FFFFFF' }, {}],
    [
      'repairs an outline',
      { strokeWidth: 0.3, strokeColor: 'red' },
      { strokeWidth: 0.25, strokeColor: '#111118' },
    ],
    [
      'lowers colours',
      { strokeWidth: 0.05, strokeColor: '#ABCDEF' },
      { strokeWidth: 0.05, strokeColor: '#abcdef' },
    ],
  ]
  for (const [name, layer, expected] of cases) {
    test(name, () => expect(normalizeTextLayerStyle(layer)).toEqual(expected))
  }

  test('tells a stated line height from the default', () => {
    expect(textLayerStyle({})).toMatchObject({ lineHeight: 1.2, explicitLineHeight: false, strokeWidth: 0 })
    expect(textLayerStyle({ lineHeight: 1.2 }).explicitLineHeight).toBe(true)
  })
})

describe('migration', () => {
  test('lifts an old slide and keeps everything it does not know', () => {
    const plain = { type: 'text', text: 'Alt' }
    const line = { type: 'line', strokeWidth: 8 }
    const styled = { type: 'text', lineHeight: '2', strokeWidth: 0.1, later: 1 }
    const slide = { schemaVersion: '2', imagePending: 'job:1', layers: [plain, line, styled, null] }
    const migrated = migrateSlide<Record<string, unknown>>(slide)
    expect(migrated).toEqual({
      schemaVersion: 2,
      imagePending: 'job:1',
      layers: [plain, line, { type: 'text', later: 1, strokeWidth: 0.1, strokeColor: '#111118' }, null],
    })
    expect((migrated.layers as unknown[])[0]).toBe(plain)
    expect(migrateSlide(migrated)).toBe(migrated)
    expect(migrateSlide({})).toEqual({ schemaVersion: 2 })
  })

  test('gives back the same objects where there is nothing to do', () => {
    const current = { schemaVersion: 2 }
    const newer = { schemaVersion: 3 }
    const slides = [current, newer, null, 7]
    expect(migrateSlides(slides)).toBe(slides)
    expect(migrateSlides([current, {}])[0]).toBe(current)
    for (const draft of [null, {}, { slides: 'none' }, { slides }]) expect(migrateDraft(draft)).toBe(draft)
    expect(migrateDraft({ title: 'A', slides: [{}] })).toEqual({ title: 'A', slides: [{ schemaVersion: 2 }] })
  })
})
