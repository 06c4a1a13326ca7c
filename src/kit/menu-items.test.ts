import { expect, test } from 'vitest'
import { type MenuItem, nextMenuIndex } from './menu-items.ts'

const items: MenuItem[] = [
  { type: 'heading', label: 'Slide 3' },
  { label: 'Speichern' },
  { label: 'Sperren', disabled: true },
  '-',
  { label: 'Senden' },
  null,
  { label: 'Teilen' },
]

const moves = [
  { from: -1, key: 'ArrowDown', to: 1 },
  { from: -1, key: 'ArrowUp', to: 6 },
  { from: 1, key: 'ArrowDown', to: 4 },
  { from: 1, key: 'ArrowUp', to: 6 },
  { from: 6, key: 'ArrowDown', to: 1 },
  { from: 4, key: 'Home', to: 1 },
  { from: 4, key: 'End', to: 6 },
  { from: 1, key: 's', to: 4 },
  { from: 4, key: 'S', to: 1 },
  { from: 4, key: 'x', to: 4 },
]
for (const { from, key, to } of moves) {
  test(`${key} leads from item ${from} to ${to}`, () => {
    expect(nextMenuIndex(items, from, key, key.length === 1 ? key : '')).toBe(to)
  })
}

test('a menu without anything to choose has no active item', () => {
  expect(nextMenuIndex(['-', { label: 'Aus', disabled: true }], 1, 'ArrowDown')).toBe(-1)
})
