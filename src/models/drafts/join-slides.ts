import { deepEqual } from '../core/deep-values.ts'
import { isRecord, type JsonRecord, recordOf } from '../core/json.ts'
import { DARK_INK, LIGHT_INK } from '../design-check/contrast.ts'
import { createSlideKeys } from '../editor/slide-keys.ts'
import type { Slide } from '../slide/slide-types.ts'
import { storedPart, writtenText } from './draft-signature.ts'
import { BOTH_CHANGED, joinSlide, type Versions } from './join-slide.ts'
import { MAX_SLIDES } from './slide-mapping.ts'

/**
 * The slides of two editors: what one has added, deleted or moved, with what the other wrote on them. `late` names the
 * photos that a creation has put in. Nobody wrote on a slide that only got one.
 */
export function joinSlides(
  { base, mine, theirs }: Versions<unknown>,
  late: ReadonlySet<unknown>,
  mineWins: boolean,
): unknown[] | typeof BOTH_CHANGED {
  if (!isDeck(base) || !isDeck(mine) || !isDeck(theirs)) return BOTH_CHANGED
  const before = new Map(base.map((slide, index) => [index + 1, slide]))
  const own = knownSlides(base, mine)
  const other = knownSlides(base, theirs, -1)
  const slides: unknown[] = []
  for (const key of joinOrder({ before, after: own, shown: other })) {
    const versions = { base: before.get(key), mine: own.get(key), theirs: other.get(key) }
    if (!versions.base) slides.push(versions.mine ?? versions.theirs)
    else if (versions.mine && versions.theirs) {
      // What a creation has put there gives way to whoever chose something else.
      const joined = joinSlide(versions, mineWins || !isWrittenOn(versions.base, versions.theirs, late))
      if (!joined) return BOTH_CHANGED
      slides.push(joined)
    } else {
      // One of them has deleted it.
      const left = versions.mine ?? versions.theirs
      const isWritten = left && isWrittenOn(versions.base, left, late)
      if (isWritten && !mineWins) return BOTH_CHANGED
      if (isWritten && versions.mine) slides.push(left)
    }
  }
  // Each may have deleted what the other left.
  return slides.length === 0 || slides.length > MAX_SLIDES ? BOTH_CHANGED : slides
}

const isDeck = (slides: unknown): slides is Slide[] => Array.isArray(slides) && slides.every(isRecord)

/** An edited deck by the places that its slides had before, from 1. New ones lie beyond, on the given side. */
function knownSlides(base: readonly Slide[], edited: readonly Slide[], side = 1): Map<number, Slide> {
  const slideKeys = createSlideKeys()
  slideKeys.follow(base)
  const keys = [...slideKeys.follow(edited, { byOthers: true })]
  const isNew = (key = base.length + 1) => key > base.length
  for (let from = 0; from < keys.length; from++) {
    const end = keys.findIndex((key, index) => index >= from && !isNew(key))
    const next = end < 0 ? keys.length : end
    // As many as are missing between the same two: they were written anew.
    const [before, after] = [keys[from - 1] ?? 0, keys[next] ?? base.length + 1]
    const missing = [...base.keys()]
      .map((index) => index + 1)
      .filter((key) => key > before && key < after && !keys.includes(key))
    if (missing.length === next - from) keys.splice(from, missing.length, ...missing)
    from = next
  }
  return new Map(
    edited.map((slide, index) => [isNew(keys[index]) ? keys[index]! * side : keys[index]!, slide]),
  )
}

/**
 * Whether a person did it: not a creation whose photo came, for which its letters were made readable, and not the film
 * that gives slides their times.
 */
export function isWrittenOn(before: Slide, after: Slide, late: ReadonlySet<unknown>): boolean {
  const { image, design } = before
  const hasOnlyCome =
    !image && late.has(after.image) && isMadeReadable(storedDesign(before), storedDesign(after))
  return writtenText(hasOnlyCome ? { ...after, image, design } : after) !== writtenText(before)
}

const storedDesign = ({ design }: Slide) => recordOf(storedPart(design))

/** Whether a creation may have done all that differs. People crop, arrange and colour as well. */
function isMadeReadable(before: JsonRecord, after: JsonRecord): boolean {
  return [...new Set([before, after].flatMap(Object.keys))].every(
    (trait) =>
      deepEqual(before[trait], after[trait]) ||
      /^overlay$|(Shadow|Highlight)$/.test(trait) ||
      (trait.endsWith('Color') && [LIGHT_INK, DARK_INK].includes(String(after[trait]))),
  )
}

type Keys = Pick<ReadonlyMap<number, unknown>, 'keys' | 'has'>

/** The order that is shown, changed as `before` became `after`. */
export function joinOrder({ before, after, shown }: Record<'before' | 'after' | 'shown', Keys>): number[] {
  const common = [...before.keys()].filter((key) => after.has(key))
  const isMoved = [...after.keys()].filter((key) => before.has(key)).join() !== common.join()
  return isMoved ? orderOf(after, shown) : orderOf(shown, after)
}

/** The first order, in which each slide of the other stands after the same one as there. */
function orderOf(first: Keys, other: Keys): number[] {
  const order = [...first.keys()]
  let place = 0
  for (const key of other.keys()) {
    const known = order.indexOf(key)
    if (known < 0) order.splice(place, 0, key)
    place = (known < 0 ? place : known) + 1
  }
  return order
}
