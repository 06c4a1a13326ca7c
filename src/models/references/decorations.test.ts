import { expect, test } from 'vitest'
import { normalizeDecorations } from './decorations.ts'

const star = {
  kind: 'sticker',
  description: 'yellow  star',
  x: 0.1,
  y: 0.1,
  w: 0.2,
  h: 0.2,
  rotation: 12.34,
  placement: 'front',
  color: '#FFCC1A',
}

test('what was found is stored tidily and inside its slide', () => {
  expect(normalizeDecorations([{ ...star, x: 0.99, w: 0.5 }], 'd', { filter: false })).toEqual([
    { ...star, description: 'yellow star', x: 0.98, w: 0.02, rotation: 12.3, color: '#ffcc1a' },
  ])
  expect(normalizeDecorations(null)).toEqual([])
})

const nobodysToDraw: [string, object][] = [
  ['a logo', { description: 'TikTok logo sticker' }],
  ['a handle', { description: 'note with @maker on it' }],
  ['a speck', { w: 0.03, h: 0.03 }],
  ['the photo itself', { x: 0, y: 0, w: 0.8, h: 0.8 }],
]
for (const [what, fields] of nobodysToDraw) {
  test(`${what} is left out`, () => expect(normalizeDecorations([{ ...star, ...fields }])).toEqual([]))
}
test('a word that only contains such a name is none', () => {
  expect(normalizeDecorations([{ ...star, description: 'a small guitar' }])).toHaveLength(1)
})

const faults: [object[], string][] = [
  [Array(7).fill(star), 'd muss eine Liste mit höchstens 6 Elementen sein.'],
  [[{ ...star, label: 'x' }], 'd[0].label ist kein unterstütztes Feld.'],
  [[star, { ...star, placement: 'over' }], 'd[1].placement ist ungültig.'],
  [[{ ...star, h: 0 }], 'd[0] hat einen ungültigen Rahmen.'],
]
for (const [value, message] of faults) {
  test(message, () => expect(() => normalizeDecorations(value, 'd')).toThrow(message))
}
