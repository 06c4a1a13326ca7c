import { joinSlide } from '../drafts/join-slide.ts'
import { isWrittenOn, joinOrder } from '../drafts/join-slides.ts'
import type { Slide } from '../slide/slide-types.ts'

/** The slides of a state by their keys, in their order. */
export type KnownSlides = ReadonlyMap<number, Slide>

/** A change that leads from `before` to `after`, made on whatever is shown by then. */
type Change = Record<'before' | 'after' | 'shown', KnownSlides>

/**
 * Takes one change back, or makes it again: the one that leads from `before` to `after`. Whatever others have done since
 * `before` was there stays, also a slide that they have written on.
 */
export function changeKnownSlides({ before, after, shown }: Change): KnownSlides {
  const keys = joinOrder({ before, after, shown })
  const slides = keys.map((key) => {
    const [base, mine, theirs] = [before.get(key), after.get(key), shown.get(key)]
    if (!base) return theirs ?? mine
    if (!mine) return theirs && isWrittenOn(base, theirs, latePicture(base, theirs)) ? theirs : undefined
    return theirs && (joinSlide({ base, mine, theirs }, 'undo') as Slide)
  })
  const left = keys.map((key, index) => [key, slides[index]] as const)
  const changed = new Map(left.filter((entry): entry is [number, Slide] => entry[1] !== undefined))
  // Others may have deleted the rest, and no slideshow is without any.
  return changed.size > 0 ? changed : shown
}

/** The one that the slide was waiting for. */
const latePicture = (before: Slide, after: Slide) =>
  new Set(before.imagePending && !after.imagePending ? [after.image] : [])

/** Whether a change meets another in one place, such as a text: both together would be neither. */
export const areMixed = ({ before, after, shown }: Change): boolean =>
  [...before].some(
    ([key, base]) => joinSlide({ base, mine: after.get(key), theirs: shown.get(key) }, false) === null,
  )
