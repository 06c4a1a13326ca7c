import { clamp } from '../models/core/numbers.ts'

// A slot is the gap before the item with that index; the last slot lies behind the last item.

function landingIndex(from: number, slot: number, length: number): number {
  const gap = clamp(slot, 0, length)
  return gap > from ? gap - 1 : gap
}

/** Moves an item into a slot; the very same list when nothing moves. */
export function moveItem<Item>(list: Item[], from: number, slot: number): Item[] {
  if (!Array.isArray(list) || !Number.isInteger(from) || from < 0 || from >= list.length) return list
  const to = landingIndex(from, slot, list.length)
  return to === from ? list : list.toSpliced(from, 1).toSpliced(to, 0, list[from]!)
}

/** Where the item that was at `index` stands after the same move. */
export function indexAfterMove(index: number, from: number, slot: number, length: number): number {
  const to = landingIndex(from, slot, length)
  if (index === from) return to
  if (from < index && to >= index) return index - 1
  if (from > index && to <= index) return index + 1
  return index
}

type ItemBox = Pick<DOMRect, 'top' | 'left' | 'width' | 'height'>

/** The slot under the pointer: before the first item whose centre lies beyond it. */
export function dropIndex(boxes: readonly ItemBox[], position: number, vertical = true): number {
  const slot = boxes.findIndex(({ top, left, width, height }) => {
    return (vertical ? top + height / 2 : left + width / 2) > position
  })
  return slot < 0 ? boxes.length : slot
}
