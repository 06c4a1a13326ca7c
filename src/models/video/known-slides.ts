import { recordOf, recordsOf } from '../core/json.ts'
import { textForm } from '../core/text.ts'
import { slideText } from '../drafts/draft-signature.ts'
import { plainText } from '../slide/text-spans.ts'
import { type KnownSlide, MAX_SHOTS, type Shot, slideFingerprint, textKey } from './video-project.ts'

// Stored slides have no id. A video project remembers how each one looked, and finds it again by that after the
// slideshow was edited.

type Appearance = Omit<KnownSlide, 'key'>

const appearances = new WeakMap<object, Appearance>()

export function appearanceOf(slide: unknown): Appearance {
  const record = recordOf(slide)
  const known = appearances.get(record)
  if (known) return known
  const { title, body, image, design, layers } = record
  const texts = [title, body, ...recordsOf(layers).map(({ type, text }) => (type === 'text' ? text : ''))]
  const pictures = [image, ...recordsOf(layers).map(({ src }) => src)].map(textForm).join('')
  const appearance: Appearance = {
    text: texts.map(plainText).join(' ').replace(/\s+/g, ' ').trim().slice(0, 600),
    picture: pictures && textKey(pictures),
    look: textKey(slideText({ title, body, image, design, layers })),
  }
  appearances.set(record, appearance)
  return appearance
}

export function hasStoredDuration(slide: unknown): boolean {
  return Object.hasOwn(recordOf(slide), 'videoDurationSeconds')
}

/** As a project remembers it. Projects of earlier versions only have the fingerprint of its texts, in their shots. */
export type Remembered = Pick<KnownSlide, 'key'> & Partial<Appearance>

export function rememberedFrom(shots: readonly Shot[]): (Remembered | undefined)[] {
  const known: (Remembered | undefined)[] = []
  for (const { slideIndex, slideKey } of shots) {
    // No slideshow has as many slides as a film may have shots.
    if (slideIndex < MAX_SHOTS) known[slideIndex] ??= { key: slideKey }
  }
  return known
}

const wordsOf = (text: string) => new Set(text.toLowerCase().match(/[\p{L}\p{N}]+/gu))

/** From 0 to 1. */
function likeness(one: string, other: string): number {
  if (one === other) return 1
  const [words, others] = [wordsOf(one), wordsOf(other)]
  const shared = [...words].filter((word) => others.has(word))
  return shared.length / Math.max(1, words.size, others.size)
}

/** Whether a slide still says what it did, or shows a picture that no other has. */
export function isSameContent(known: Remembered, slide: unknown, slides: readonly unknown[]): boolean {
  const { picture, look } = appearanceOf(slide)
  if (known.look === look) return true
  const isItsOwn = picture && slides.filter((other) => appearanceOf(other).picture === picture).length === 1
  return (isItsOwn && known.picture === picture) || isSameText(known, slide)
}

/** But for a correction. Without texts, the picture tells. */
export function isSameText(known: Remembered, slide: unknown): boolean {
  const { text, picture } = appearanceOf(slide)
  return known.text || text ? likeness(known.text ?? '', text) >= 0.5 : known.picture === picture
}

/** All of them say something else at once, each on its own picture: they were translated, or put into other words. */
export function areReworded(known: readonly KnownSlide[], slides: readonly unknown[]): boolean {
  if (known.length !== slides.length) return false
  const now = slides.map(appearanceOf)
  return now.every(({ text, picture }, index) => {
    const before = known[index]!
    return before.picture === picture && (before.text !== text || text === '')
  })
}

/** More than anything else can be alike. */
const SAME_LOOK = 8
/** More than a photo of another slide with nearly the same words. */
const SAME_PLACE_AND_TEXT = 7

/** "Outfit 3" becomes "Outfit 2" once another one is deleted: then a number tells the place, not the slide. */
const withoutNumbers = (text: string) => text.replace(/\p{N}+/gu, '')

function resemblance(known: Remembered, slide: unknown, isOwnPicture: boolean): number {
  if (known.text === undefined) return known.key === slideFingerprint(slide) ? SAME_LOOK : 0
  const now = appearanceOf(slide)
  if (known.look === now.look) return SAME_LOOK
  const alike = known.text && now.text ? likeness(known.text, now.text) : 0
  return (alike >= 0.5 ? 4 * alike : 0) + (isOwnPicture && known.picture === now.picture ? 2 : 0)
}

/** For every slide, its place among the remembered ones; -1 for a new one. */
export function findSlides(
  known: readonly (Remembered | undefined)[],
  slides: readonly unknown[],
  shots: readonly Shot[],
): readonly number[] {
  const timed = slides.filter(hasStoredDuration).length
  const inFilm = new Set(shots.map(({ slideIndex }) => slideIndex)).size
  // Slides got their times from the film: with fewer of them, one is new, and another one gone.
  const areTheSame = slides.length === known.length && (timed === 0 || timed >= inFilm)
  // Where only photos were swapped, its film would count "Outfit 3" before "Outfit 2".
  return areTheSame ? findNumbered(known, slides, shots) : findByLines(known, slides, shots, withoutNumbers)
}

/** Each line with its number, as all films were made until the third of January 2027. */
export const findNumbered: typeof findSlides = (known, slides, shots) =>
  findByLines(known, slides, shots, (text) => text)

function findByLines(
  known: readonly (Remembered | undefined)[],
  slides: readonly unknown[],
  shots: readonly Shot[],
  lineOf: (text: string) => string,
): readonly number[] {
  const found = slides.map(() => -1)
  const pictures = Array.from(known, (remembered) => remembered?.picture)
  // One photo, or a logo, on all slides tells none of them from another.
  const isOwn = pictures.map(
    (picture) => Boolean(picture) && pictures.filter((other) => other === picture).length === 1,
  )
  const pairs = slides.flatMap((slide, index) => {
    const { text } = appearanceOf(slide)
    const texts = Array.from(known, (remembered) =>
      remembered?.text && text ? likeness(lineOf(remembered.text), lineOf(text)) : 0,
    )
    // Whoever swaps two photos has moved no slide: it still says what was said there, and nowhere else.
    const hasStayed =
      texts[index]! >= 0.5 && texts.every((other, place) => place === index || other < texts[index]!)
    const likenesses = Array.from(known, (remembered, place) => {
      const alike = remembered ? resemblance(remembered, slide, isOwn[place]!) : 0
      return hasStayed && place === index ? Math.max(alike, SAME_PLACE_AND_TEXT) : alike
    })
    // What is most like a slide that is still there was copied from it, however much it is like one that is gone.
    const most = Math.max(...likenesses)
    const nearest = [...likenesses.keys()].filter((place) => likenesses[place] === most)
    // In a list of alike lines, words don't tell which one it was.
    if (most === 0 || (nearest.length > 1 && most < SAME_LOOK)) return []
    // Of two that look the same, the one that stands there.
    return nearest.map((place) => ({ index, place, alike: place === index ? most + 0.5 : most }))
  })
  const isFree = (place: number) => known[place] !== undefined && !found.includes(place)
  for (const { index, place } of pairs.sort((a, b) => b.alike - a.alike)) {
    if (found[index] === -1 && isFree(place)) found[index] = place
  }
  const all = [...slides.keys()]
  const timed = all.filter((index) => hasStoredDuration(slides[index]))
  const isInFilm = (place: number) => shots.some(({ slideIndex }) => slideIndex === place)
  // Slides got their times from the film: one without is new, or was left out, and must not take the place of another.
  const isOpenTo = (index: number) => {
    const isNew = timed.length > 0 && !timed.includes(index)
    return (place: number) => isFree(place) && !(isNew && isInFilm(place))
  }
  const isShownBy = (slide: unknown, place: number) =>
    isOwn[place] && pictures[place] === appearanceOf(slide).picture
  const isCopied = (index: number) =>
    pairs.some(
      (pair) => pair.index === index && (pair.alike >= SAME_LOOK || isShownBy(slides[index], pair.place)),
    )
  /** What has nothing left but its neighbours was rewritten in place, unless it is a copy of another one. */
  const findInPlace = (index: number, row: readonly number[]) => {
    if (found[index] !== -1 || isCopied(index)) return
    const at = row.indexOf(index)
    const [previous, next] = [found[row[at - 1]!] ?? -1, found[row[at + 1]!] ?? known.length]
    const isAfter = at === 0 || previous !== -1
    found[index] = [isAfter ? previous + 1 : -1, next - 1].find(isOpenTo(index)) ?? -1
  }
  // Nor does it part two neighbours. With fewer times than slides that were there, it may be one that was left out.
  const row = timed.length === known.length ? timed : all
  for (const index of timed) findInPlace(index, row)
  for (const index of all) findInPlace(index, all)
  return found
}
