import { deepEqual } from '../../models/core/deep-values.ts'
import type { Slide } from '../../models/slide/slide-types.ts'

export interface SlideVersion {
  /** When it was saved, in milliseconds. */
  at: number
  slide: Slide
}

interface SavedDeck {
  at: number
  slides: readonly Slide[]
  /** The identity of each slide, by which a version is found when its slide has moved. */
  keys: readonly number[]
}

const LIMIT = 30

// Slides are never changed in place, so versions share what did not change.
const saved = new Map<string, SavedDeck[]>()

/** Keeps the deck as it was saved; answers whether there was anything new in it. */
export function recordSlideVersion(
  draftId: string | null,
  slides: readonly Slide[],
  keys: readonly number[],
  at: number = Date.now(),
): boolean {
  if (!draftId || slides.length === 0) return false
  const decks = saved.get(draftId) ?? []
  if (deepEqual(decks.at(-1)?.slides, slides)) return false
  saved.set(draftId, [...decks, { at, slides, keys }].slice(-LIMIT))
  return true
}

/** Earlier forms of one slide, the newest first. */
export function slideVersionsFor(draftId: string | null, key: number, current: Slide): SlideVersion[] {
  const versions: SlideVersion[] = []
  for (const { at, slides, keys } of (saved.get(draftId ?? '') ?? []).toReversed()) {
    const slide = slides[keys.indexOf(key)]
    if (
      slide &&
      ![current, ...versions.map((version) => version.slide)].some((known) => deepEqual(known, slide))
    ) {
      versions.push({ at, slide })
    }
  }
  return versions
}

/** How long ago a version was saved, as a German text with its values. */
export function versionTimeLabel(
  at: number,
  now: number = Date.now(),
): [string, Record<string, string | number>] {
  const minutes = Math.floor((now - at) / 60_000)
  if (minutes < 1) return ['gerade eben', {}]
  if (minutes < 60) return ['vor {n} Min.', { n: minutes }]
  const time = new Date(at)
  const twoDigits = (value: number) => String(value).padStart(2, '0')
  return ['{time}', { time: `${twoDigits(time.getHours())}:${twoDigits(time.getMinutes())}` }]
}
