import { describe, expect, test } from 'vitest'
import type { JsonRecord } from '../core/json.ts'
import {
  DESIGN_KEYS,
  NATIVE_TYPOGRAPHY_KEYS,
  normalizeLayers,
  normalizeNativeTypography,
  normalizeReferenceDesign,
} from './design-contract.ts'
import { FONT_OPTIONS } from './fonts.ts'
import { ICON_NAMES } from './icons.ts'
import type { Slide } from './slide-types.ts'
import { openStoredSlide, openStoredSlides, storedSlideText } from './stored-slide.ts'
import { TIKTOK_LOOKS } from './text-looks.ts'

/** Numbers from 0 to 1, the same ones in every run. */
function randomNumbers(seed: number): () => number {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}

/** Values that a damaged, foreign or hostile slide may hold in any field, good ones among them. */
function anyValue(random: () => number): unknown {
  const pick = <Value>(values: readonly Value[]): Value => values[Math.floor(random() * values.length)]!
  const kinds: (() => unknown)[] = [
    () => random(),
    () => random() * 200 - 20,
    () => Math.round(random() * 1000),
    () => pick([-1, 0, 1, 0.33335, 0.66665, 0.97, 1e9, Number.NaN, Number.POSITIVE_INFINITY]),
    () => pick(['#ABCDEF', '#12345', 'red', '', ' ', '0.5', 'none', 'left', 'center', 'right', 'uppercase']),
    () => pick(['text', 'image', 'icon', 'line', 'layer-2', 'layer-1', 'ä b', '__proto__', 'full', 'strong']),
    () =>
      pick([
        '/media/a.png',
        'https://example.org/a.png',
        'data:image/png;base64,AAAA',
        'javascript:alert(1)',
      ]),
    () => pick([...TIKTOK_LOOKS, ...ICON_NAMES, ...FONT_OPTIONS.map((font) => font.id)]),
    () => `[[#FF0000|${'Wort '.repeat(random() * 300)}]]${'x'.repeat(random() * 900)} `,
    () => pick<unknown>([true, false, null, undefined, [], {}, [[]], { toString: 1 }]),
    () => ({ x: random() * 2, y: random(), zoom: random() * 9, tilt: 1 }),
    () => ({ medium: 'Foto', palette: [' warm '], other: 1 }),
  ]
  return pick(kinds)()
}

const LAYER_KEYS = [
  'id, type, x, y, width, height, visible, opacity, rotation, locked, groupId, text, font, weight, size',
  'color, align, shadow, look, boxColor, lookAmount, lineHeight, letterSpacing, strokeWidth, strokeColor',
  'src, flipX, flipY, outlineWidth, outlineColor, behindText, name, fill, cap, purpose, other',
].flatMap((keys) => keys.split(', '))

function anySlide(random: () => number): unknown {
  const record = (keys: readonly string[], share: number): JsonRecord =>
    Object.fromEntries(keys.filter(() => random() < share).map((key) => [key, anyValue(random)]))
  const orAny = (value: unknown) => (random() < 0.9 ? value : anyValue(random))
  const layer = () => {
    const type = ['text', 'image', 'icon', 'line'][Math.floor(random() * 4)]
    return orAny({ ...record(LAYER_KEYS, 0.6), type, src: orAny('/media/a.png') })
  }
  return orAny({
    ...record(
      ['title', 'body', 'image', 'imagePrompt', 'schemaVersion', 'videoTransition', 'sourceIndex'],
      0.7,
    ),
    design: orAny(record([...DESIGN_KEYS, 'unknown'], 0.4)),
    layers: orAny(Array.from({ length: random() * 25 }, layer)),
    nativeTypography: orAny(record(NATIVE_TYPOGRAPHY_KEYS, 0.5)),
  })
}

/** What the service stores of a slide's drawn parts. */
function stored({ design, layers, nativeTypography }: Slide) {
  return {
    design: normalizeReferenceDesign(design),
    layers: normalizeLayers(layers),
    nativeTypography: normalizeNativeTypography(nativeTypography),
  }
}

test('whatever was stored opens, and is stored again exactly as it was opened', () => {
  const random = randomNumbers(7)
  let layerCount = 0
  for (let round = 0; round < 1000; round++) {
    const source = anySlide(random)
    const slide = openStoredSlide(source)
    if (!slide) continue
    layerCount += slide.layers.length
    const { design, layers, nativeTypography } = slide
    expect(stored(slide), JSON.stringify(source)).toEqual({ design, layers, nativeTypography })
    const reloaded = JSON.parse(JSON.stringify(slide))
    expect(openStoredSlide(reloaded)).toEqual({ ...reloaded })
  }
  expect(layerCount).toBeGreaterThan(3000)
})

describe('a damaged slide', () => {
  test('keeps what can be read and loses what can not', () => {
    const slide = openStoredSlide({
      title: 42,
      body: null,
      design: { titleFontSize: 400, titleColor: 'red', bodyColor: '#FFFFFF', later: true },
      layers: [
        null,
        { text: 'Hallo', x: 0.95, width: 0.2 },
        { type: 'image', src: 'https://example.org/a.png' },
      ],
      videoDurationSeconds: 99,
      imagePending: 'job:1',
    })
    expect(slide).toMatchObject({
      schemaVersion: 2,
      title: '42',
      body: '',
      design: { titleFontSize: 160, bodyColor: '#FFFFFF' },
      layers: [{ id: 'layer-2', type: 'text', text: 'Hallo', x: 0.8, size: 36 }],
      imagePending: 'job:1',
    })
    expect(slide).not.toHaveProperty('videoDurationSeconds')
    expect(slide?.design).not.toHaveProperty('later')
  })

  test('that is no slide at all is left out', () => {
    expect(openStoredSlides([null, 'x', { title: 'A' }])).toHaveLength(1)
    expect(openStoredSlides('kaputt')).toEqual([])
  })
})

test('a long title keeps its words and loses a colour that no longer fits', () => {
  const title = `${'a'.repeat(140)}[[#ff0000|rot]]`
  expect(storedSlideText(title, 'title')).toBe(`${'a'.repeat(140)}rot`)
  expect(storedSlideText('x'.repeat(200), 'title')).toHaveLength(150)
})
