import { pairInPlace } from '../core/deep-values.ts'
import { slideText } from '../drafts/draft-signature.ts'
import type { Slide } from '../slide/slide-types.ts'
import { plainText } from '../slide/text-spans.ts'

export interface SlideKeys {
  /**
   * The keys of a deck, slide by slide. A slide keeps its key while it is edited, moved, or brought back. Others may
   * have deleted one and added another in one go: `byOthers` tells them apart by what they hold.
   */
  follow(slides: readonly Slide[], options?: { byOthers?: boolean }): readonly number[]
  /** Where a slide of an earlier state is in this one; -1 when it is gone. */
  find(slide: Slide, slides: readonly Slide[]): number
  /** Slides that an undo is about to bring back, with the keys that they have. */
  recall(slides: readonly Slide[], keys: readonly number[]): void
}

const REMEMBERED = 100

/** Saving and opening fill in what a new slide doesn't have yet. */
const isSame = (one: Slide, other: Slide) => slideText(one) === slideText(other)

function wordsOf({ title, body }: Slide): Set<string> {
  const parts = new Intl.Segmenter(undefined, { granularity: 'word' }).segment(plainText(`${title} ${body}`))
  return new Set(Array.from(parts).flatMap(({ segment, isWordLike }) => (isWordLike ? [segment] : [])))
}

/** Whether others may have written on a slide: half of its words are still there, or one of its elements. */
function isRewritten(before: Slide, after: Slide): boolean {
  const [old, words] = [wordsOf(before), wordsOf(after)]
  // What is stored may lack them.
  const [layers, left] = [before.layers ?? [], after.layers ?? []]
  const isEmpty = old.size === 0 && !before.image && layers.length === 0
  const ids = new Set(layers.map(({ id }) => id))
  const shared = [...words].filter((word) => old.has(word)).length
  const fewer = Math.min(old.size, words.size)
  return isEmpty || (fewer > 0 && shared * 2 >= fewer) || left.some(({ id }) => ids.has(id))
}

/**
 * Stored slides have no id. In their place stand these keys, by which whatever belongs to a slide finds it: answers
 * that arrive late, and its saved versions.
 *
 * Every slideshow has keys of its own, kept beside its versions (`slide-versions.ts`), so they are the same when it is
 * opened again. Both end with the page, so a key is never stored. To hold on to a slide of the open slideshow, take
 * `editor.slideKeys.follow(slides)[index]`; the index is then `follow(slides).indexOf(key)`.
 */
export function createSlideKeys(): SlideKeys {
  let last: readonly Slide[] = []
  let keys: readonly number[] = []
  let gone: { slide: Slide; key: number }[] = []
  let next = 1
  const keyOf = new WeakMap<Slide, number>()

  const slideKeys: SlideKeys = {
    follow(slides, { byOthers = false } = {}) {
      if (slides === last) return keys
      const taken = new Set<number>()
      const take = (key: number | undefined) => {
        if (key === undefined || taken.has(key)) return undefined
        taken.add(key)
        return key
      }
      const found: (number | undefined)[] = slides.map(() => undefined)
      const findEach = (find: (slide: Slide, index: number) => number | undefined) => {
        for (const [index, slide] of slides.entries()) found[index] ??= take(find(slide, index))
      }
      const byObject = new Map(last.map((slide, index) => [slide, keys[index]!]))
      findEach((slide) => byObject.get(slide))
      findEach((slide) => keyOf.get(slide))
      // A copy, which undo or another opening has brought. Of several that are equal, as after "Duplicate", each is itself.
      const isCopy = (slide: Slide, index: number) => !taken.has(keys[index]!) && isSame(slide, last[index]!)
      pairInPlace(slides.length, last.length, (index, place) => {
        found[index] ??= isCopy(slides[index]!, place) ? take(keys[place]) : undefined
        return found[index] === keys[place]
      })
      findEach((slide) => keys.find((_key, place) => isCopy(slide, place)))
      // Moved or joined by others, who have written on it as well.
      for (const part of ['title', 'body', 'image'] as const) {
        const isLeft = (slide: Slide, index: number) =>
          !taken.has(keys[index]!) && last[index]?.[part] === slide[part]
        findEach((slide, index) => {
          if (!slide[part]) return undefined
          return isLeft(slide, index) ? keys[index] : keys.find((_key, other) => isLeft(slide, other))
        })
      }
      if (slides.length === last.length) {
        // Edited in place, the usual case, or moved as well.
        const isIt = (slide: Slide, index: number) => !byOthers || isRewritten(last[index]!, slide)
        findEach((slide, index) => (isIt(slide, index) ? keys[index] : undefined))
        findEach((slide) => keys.find((key, index) => !taken.has(key) && isIt(slide, index)))
      }
      findEach((slide) => gone.findLast((other) => !taken.has(other.key) && isSame(other.slide, slide))?.key)
      findEach(() => next++)
      const left = last.map((slide, index) => ({ slide, key: keys[index]! }))
      gone = [...gone, ...left].filter(({ key }) => !taken.has(key)).slice(-REMEMBERED)
      last = slides
      keys = found as number[]
      for (const [index, slide] of slides.entries()) keyOf.set(slide, keys[index]!)
      return keys
    },
    find: (slide, slides) => slideKeys.follow(slides).indexOf(keyOf.get(slide) ?? 0),
    recall(slides, known) {
      for (const [index, slide] of slides.entries()) keyOf.set(slide, known[index]!)
    },
  }
  return slideKeys
}
