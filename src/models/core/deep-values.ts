import { isRecord } from './json.ts'

/** Copies lists and records through and through; every other value is taken over. */
export function deepCopy<Value>(value: Value): Value {
  if (Array.isArray(value)) return value.map(deepCopy) as Value
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, deepCopy(entry)])) as Value
}

/** Stops at once where both sides are the very same object. */
export function deepEqual(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b || Array.isArray(a) !== Array.isArray(b)) {
    return false
  }
  const keys = Object.keys(a)
  const [left, right] = [a as Record<string, unknown>, b as Record<string, unknown>]
  return (
    keys.length === Object.keys(b).length &&
    keys.every((key) => Object.hasOwn(b, key) && deepEqual(left[key], right[key]))
  )
}

/**
 * Finds each of several equal items in its own place: place by place, and where some have come or gone, from the start
 * and from the end of both lists, as long as their items belong together.
 */
export function pairInPlace(
  length: number,
  otherLength: number,
  isPair: (index: number, other: number) => boolean,
): void {
  const shorter = Math.min(length, otherLength)
  let start = 0
  while (start < shorter && (isPair(start, start) || length === otherLength)) start++
  let end = 1
  while (end <= shorter - start && isPair(length - end, otherLength - end)) end++
}

/**
 * The same list, in which whatever equals something known is that very object: it need not be drawn or compared anew.
 * Each object has one place, also where several are equal.
 */
export function keepSame<Item>(items: readonly Item[], known: readonly Item[]): Item[] {
  const placed = new Set(items)
  const keep = (item: Item, candidates: readonly Item[]) => {
    if (known.includes(item)) return item
    const same = candidates.find((other) => !placed.has(other) && deepEqual(other, item))
    if (same === undefined) return item
    placed.add(same)
    return same
  }
  const kept = [...items]
  pairInPlace(items.length, known.length, (index, place) => {
    kept[index] = keep(items[index]!, [known[place]!])
    return kept[index] === known[place]
  })
  return kept.map((item) => keep(item, known))
}
