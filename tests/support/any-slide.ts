import type { JsonRecord } from '../../src/models/core/json.ts'
import { DESIGN_KEYS, NATIVE_TYPOGRAPHY_KEYS } from '../../src/models/slide/design-contract.ts'
import { FONT_OPTIONS } from '../../src/models/slide/fonts.ts'
import { ICON_NAMES } from '../../src/models/slide/icons.ts'
import { TIKTOK_LOOKS } from '../../src/models/slide/text-looks.ts'

/** Numbers from 0 to 1, the same ones in every run. */
export function randomNumbers(seed: number): () => number {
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

/** A slide as a damaged, foreign or hostile store may hold it. */
export function anySlide(random: () => number): unknown {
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
