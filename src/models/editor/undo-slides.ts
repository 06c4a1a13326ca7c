import { slideText } from '../drafts/draft-signature.ts'
import { joinSlide } from '../drafts/join-edits.ts'
import type { Slide } from '../slide/slide-types.ts'

/** The slides of a state by their keys, in their order. */
export type KnownSlides = ReadonlyMap<number, Slide>

/**
 * Takes one change back, or makes it again: the one that leads from `before` to `after`. Whatever others have done since
 * `before` was there stays, also a slide that they have written on.
 */
export function changeKnownSlides({
  before,
  after,
  shown,
}: Record<'before' | 'after' | 'shown', KnownSlides>): KnownSlides {
  const common = [...before.keys()].filter((key) => after.has(key))
  const isMoved = [...after.keys()].filter((key) => before.has(key)).join() !== common.join()
  const keys = isMoved ? orderOf(after, shown) : orderOf(shown, after)
  const slides = keys.map((key) => {
    const [base, mine, theirs] = [before.get(key), after.get(key), shown.get(key)]
    if (!base) return theirs ?? mine
    if (!mine) return theirs && slideText(theirs) !== slideText(base) ? theirs : undefined
    return theirs && (joinSlide({ base, mine, theirs }, 'undo') as Slide)
  })
  const left = keys.map((key, index) => [key, slides[index]] as const)
  return new Map(left.filter((entry): entry is [number, Slide] => entry[1] !== undefined))
}

/** The first order, in which each slide of the other stands after the same one as there. */
function orderOf(first: KnownSlides, other: KnownSlides): number[] {
  const order = [...first.keys()]
  let place = 0
  for (const key of other.keys()) {
    const known = order.indexOf(key)
    if (known < 0) order.splice(place, 0, key)
    place = (known < 0 ? place : known) + 1
  }
  return order
}
