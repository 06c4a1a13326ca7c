import { expect, test } from 'vitest'
import { dropIndex, indexAfterMove, moveItem } from './move-item.ts'

const moves = [
  { from: 1, slot: 3, gives: 'ACBDE' },
  { from: 3, slot: 0, gives: 'DABCE' },
  { from: 0, slot: 9, gives: 'BCDEA' },
  { from: 1, slot: 1, gives: 'ABCDE' },
  { from: 1, slot: 2, gives: 'ABCDE' },
  { from: 7, slot: 0, gives: 'ABCDE' },
]
for (const { from, slot, gives } of moves) {
  test(`moving item ${from} into slot ${slot} gives ${gives}, and every item is found again`, () => {
    const list = [...'ABCDE']
    const moved = moveItem(list, from, slot)
    expect(moved.join('')).toBe(gives)
    if (gives === 'ABCDE') expect(moved).toBe(list)
    if (from > 4) return
    expect(list.map((_, index) => moved[indexAfterMove(index, from, slot, 5)])).toEqual(list)
  })
}

test('an item drops before the first whose centre lies beyond the pointer', () => {
  const rows = [0, 100, 200].map((top) => ({ top, left: 0, width: 50, height: 100 }))
  expect([0, 60, 149, 260].map((position) => dropIndex(rows, position))).toEqual([0, 1, 1, 3])
})
