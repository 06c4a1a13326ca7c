import { deepEqual } from '../core/deep-values.ts'
import { writtenText } from '../drafts/draft-signature.ts'
import type { Slide } from '../slide/slide-types.ts'
import { createSlideKeys, type SlideKeys } from './slide-keys.ts'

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

interface SlideMemory {
  /** Of every editor that the slideshow is opened in: versions are found by them. */
  keys: SlideKeys
  // Slides are never changed in place, so versions share what did not change.
  decks: SavedDeck[]
}

const memories = new Map<string, SlideMemory>()

/** The keys of a slideshow's slides: the same whenever it is opened, as long as there are versions of it. */
export function slideKeysOf(draftId: string | null): SlideKeys {
  return memories.get(draftId ?? '')?.keys ?? createSlideKeys()
}

/** Keeps the deck as it was saved; answers whether there was anything new in it. */
export function recordSlideVersion(
  draftId: string | null,
  slides: readonly Slide[],
  slideKeys: SlideKeys,
  at: number = Date.now(),
): boolean {
  if (!draftId || slides.length === 0) return false
  const { keys, decks } = memories.get(draftId) ?? { keys: slideKeys, decks: [] }
  if (deepEqual(decks.at(-1)?.slides, slides)) return false
  const saved = { at, slides, keys: keys.follow(slides) }
  memories.set(draftId, { keys, decks: [...decks, saved].slice(-LIMIT) })
  return true
}

/** Earlier forms of one slide, the newest first; `allowed` takes away what may not come back. */
export function slideVersionsFor(
  draftId: string | null,
  key: number,
  current: Slide,
  allowed = (slide: Slide) => slide,
): SlideVersion[] {
  const versions: SlideVersion[] = []
  const known = new Set([writtenText(current)])
  for (const { at, slides, keys } of (memories.get(draftId ?? '')?.decks ?? []).toReversed()) {
    const saved = slides[keys.indexOf(key)]
    const slide = saved && allowed(saved)
    if (!slide || known.has(writtenText(slide))) continue
    known.add(writtenText(slide))
    versions.push({ at, slide })
  }
  return versions
}

/** As it was saved, with the time that its film has given it since. Without one, its scene would go to a new slide. */
export function restoredSlide({ slide }: SlideVersion, now: Slide): Slide {
  const { videoDurationSeconds: _, videoTransition: _before, ...saved } = slide
  const { videoDurationSeconds, videoTransition } = now
  return {
    ...saved,
    ...(videoDurationSeconds && { videoDurationSeconds }),
    ...(videoTransition && { videoTransition }),
  }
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
