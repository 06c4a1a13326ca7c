/*
 * Checks how stored or typed layer values are read and brought into the slide, and how a frame is
 * aligned within it. Tables of cases drive most tests, and each compares only the fields it names,
 * so the defaults filled in around them stay free to change.
 */
import { describe, expect, test } from 'vitest'
import {
  alignedLayerGeometry,
  clampLayerGeometry,
  createLayerId,
  isLayerId,
  normalizeClientLayer,
  normalizeClientLayers,
} from './layers.ts'

describe('reading layers', () => {
  // A number in text counts for the line width alone: the x of '0.5' is dropped for its fallback
  // 0.1, then cut to 0 because a width of 1 leaves no room. The purpose has 121 characters once
  // trimmed, so the cut at 120 ends in a space, which goes too.
  const cases: [string, object, object][] = [
    ['moves a layer back into the slide', { x: 0.95, width: 0.2 }, { x: 0.8, width: 0.2 }],
    ['narrows a layer that is too wide', { width: 1.5, x: '0.5' }, { width: 1, x: 0 }],
    [
      'takes an unknown type for a text',
      { type: 'video' },
      { type: 'text', text: '', font: 'classic', size: 36 },
    ],
    ['rounds weight and size', { weight: 450.6, size: 36.456 }, { weight: 451, size: 36.46 }],
    ['gives a boxed look its colour', { look: 'tiktok-box', lookAmount: 1 }, { boxColor: '#ffffff' }],
    ['reads a line width given as text', { type: 'line', strokeWidth: '12' }, { strokeWidth: 12 }],
    ['takes no line width for the normal one', { type: 'line', strokeWidth: 0 }, { strokeWidth: 8 }],
    [
      'limits a line width',
      { type: 'line', strokeWidth: 120 },
      { strokeWidth: 80, cap: 'round', color: '#cbb8f4' },
    ],
    ['tidies the purpose', { type: 'icon', purpose: ` ${'a'.repeat(119)} b` }, { purpose: 'a'.repeat(119) }],
  ]
  for (const [name, layer, expected] of cases) {
    test(name, () => expect(normalizeClientLayer(layer)).toMatchObject(expected))
  }

  test('every layer has an id of its own', () => {
    // The null entry is no layer and falls out, yet it still uses up one of the 20 places: 6
    // entries and 14 empty records are read, and 19 layers remain. The third entry would be called
    // layer-3 by its place, but a later layer owns that id, so it gets layer-2.
    const ids = ['a', 'a', undefined, 'layer-3', 'ä', null].map((id) => (id === null ? null : { id }))
    const layers = normalizeClientLayers([...ids, ...Array(20).fill({})])
    expect(layers.slice(0, 5).map((layer) => layer.id)).toEqual([
      'a',
      'layer-1',
      'layer-2',
      'layer-3',
      'layer-5',
    ])
    expect(new Set(layers.map((layer) => layer.id)).size).toBe(19)
    // Reading its own result again must change nothing, or ids would shift with each load.
    expect(normalizeClientLayers(layers)).toEqual(layers)
    expect(isLayerId(createLayerId())).toBe(true)
  })
})

describe('moving layers', () => {
  test('typed values are brought into the slide', () => {
    // Here text is turned into numbers: x becomes 0.5 and is then held to 1 - 0.8. 'oben' is no
    // number and falls back to 0.
    const layer = { id: 'a', x: '0.5', y: 'oben', width: 0.8, height: 3 }
    expect(clampLayerGeometry(layer)).toEqual({
      id: 'a',
      x: expect.closeTo(0.2),
      y: 0,
      width: 0.8,
      height: 1,
    })
  })

  const title = { base: true, kind: 'title' } as const
  // A layer may touch the slide's edge, so its bottom is 1 - 0.1. The title keeps to its margins:
  // 0.97 - 0.25 and 0.95 - 0.2.
  const cases: [Parameters<typeof alignedLayerGeometry>, object][] = [
    [[{ width: 0.3, height: 0.1 }, 'center', 'bottom'], { x: 0.35, y: 0.9 }],
    [[{ width: 0.25, height: 0.2 }, 'right', 'bottom', title], { x: 0.72, y: 0.75 }],
    [[{ width: 0.25, height: 0.2 }, 'center', null, title], { x: 0.375 }],
  ]
  for (const [[frame, horizontal, vertical, options], expected] of cases) {
    test(`${options ? 'the title' : 'a layer'} is aligned ${horizontal} ${vertical ?? ''}`, () => {
      const aligned = alignedLayerGeometry(frame, horizontal, vertical, options)
      for (const [key, value] of Object.entries(expected))
        expect(aligned).toHaveProperty(key, expect.closeTo(value))
    })
  }
})
