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
 * Goes through two lists from the start and from the end, as long as their items belong together: so each of several
 * equal ones is found in its own place, also where others have come or gone.
 */
export function walkInStep(
  length: number,
  otherLength: number,
  isPair: (index: number, other: number) => boolean,
): void {
  const shorter = Math.min(length, otherLength)
  let start = 0
  while (start < shorter && isPair(start, start)) start++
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
  walkInStep(items.length, known.length, (index, place) => {
    kept[index] = keep(items[index]!, [known[place]!])
    return kept[index] === known[place]
  })
  const inPlace = kept.map((item, index) => keep(item, known.slice(index, index + 1)))
  return inPlace.map((item) => keep(item, known))
}
