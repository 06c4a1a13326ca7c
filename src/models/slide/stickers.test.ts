import { describe, expect, test } from 'vitest'
import {
  insertBelowText,
  normalizeStickerStyle,
  parseStickerPayload,
  placeSticker,
  stickerSize,
  stickerStylePatch,
} from './stickers.ts'

describe('style', () => {
  const outlines: [unknown, number | undefined][] = [
    [0.6, undefined],
    [1.4, 1],
    [55, 40],
    ['14', 14],
    [true, undefined],
  ]
  for (const [outlineWidth, stored] of outlines) {
    test(`an outline of ${JSON.stringify(outlineWidth)} is stored as ${stored}`, () => {
      const style = normalizeStickerStyle({ outlineWidth, flipX: 'yes' })
      expect(style).toEqual(stored ? { outlineWidth: stored, outlineColor: '#ffffff' } : {})
    })
  }

  test('switching the outline off also removes its colour', () => {
    const layer = { flipX: true, outlineWidth: 14, outlineColor: '#FF0000' }
    const patch = stickerStylePatch(layer, { outlineWidth: 0, shadow: true })
    expect({ ...layer, ...patch }).toEqual({ flipX: true, shadow: true })
    expect(Object.keys(patch)).toContain('outlineColor')
  })
})

describe('placing', () => {
  const sizes: [number, number, number][] = [
    [1, 0.22, 0.176],
    [0.2, 0.075, 0.3],
    [10, 0.28, 0.0448],
    [Number.NaN, 0.22, 0.176],
  ]
  for (const [aspect, width, height] of sizes) {
    test(`a picture of aspect ${aspect} is ${width} wide`, () => {
      expect(stickerSize(aspect)).toEqual({ width, height })
    })
  }

  const title = { x: 0.05, y: 0.05, width: 0.9, height: 0.3 }
  const body = { x: 0.05, y: 0.4, width: 0.9, height: 0.3 }
  const square = { width: 0.22, height: 0.176 }
  const cases: [string, Parameters<typeof placeSticker>[0], object][] = [
    ['beside the headline on an empty slide', {}, { x: 0.66, y: 0.12, ...square }],
    ['below the texts', { text: [title, body] }, { x: 0.66, y: 0.7, ...square }],
    [
      'as on an empty slide when text is everywhere',
      { text: [{ x: 0, y: 0, width: 1, height: 1 }] },
      { x: 0.66, y: 0.12, ...square },
    ],
    [
      'inside the slide where it was dropped',
      { drop: { x: 0.99, y: 0.5 } },
      { x: 0.78, y: 0.412, ...square },
    ],
    ['in the middle when it fills the slide', { width: 0.95, aspect: 5 }, { x: 0.025, width: 0.95 }],
  ]
  for (const [name, options, frame] of cases) {
    test(name, () => expect(placeSticker(options)).toMatchObject(frame))
  }

  test('smaller where only a small gap is left', () => {
    const walls = [
      { x: 0, y: 0, width: 0.4, height: 1 },
      { x: 0.6, y: 0, width: 0.4, height: 1 },
    ]
    const frame = placeSticker({ text: walls })
    expect(frame.width).toBe(0.176)
    expect(frame.x).toBeGreaterThanOrEqual(0.4)
  })
})

test('a new sticker lies under the first text layer', () => {
  const [image, text, icon] = [{ type: 'image' }, { type: 'text' }, { type: 'icon' }]
  const sticker = { type: 'image' }
  expect(insertBelowText([image, text, icon], sticker)).toEqual([image, sticker, text, icon])
  expect(insertBelowText([image], sticker)[1]).toBe(sticker)
})

test('only icons and pictures that a slide may show can be dropped', () => {
  const image = { kind: 'image', url: '/media/a-1.png', width: '300', name: 'x'.repeat(200) }
  expect(parseStickerPayload(JSON.stringify(image))).toEqual({
    ...image,
    width: 300,
    height: 0,
    name: 'x'.repeat(150),
  })
  expect(parseStickerPayload({ kind: 'icon', name: 'heart', url: 1 })).toEqual({
    kind: 'icon',
    name: 'heart',
  })
  const refused = [
    '{nonsense',
    '[]',
    { ...image, url: 'https://example.org/a.png' },
    { ...image, url: '/media/../state.png' },
    { ...image, url: 'data:image/svg+xml;base64,PHN2Zz4=' },
  ]
  for (const payload of refused) expect(parseStickerPayload(payload)).toBeNull()
})
