import { deepEqual } from '../core/deep-values.ts'
import type { Slide } from '../slide/slide-types.ts'

export interface SlideKeys {
  /** The keys of a deck, slide by slide. A slide keeps its key while it is edited, moved, or brought back. */
  follow(slides: readonly Slide[]): readonly number[]
  /** Where a slide of an earlier state is in this one; -1 when it is gone. */
  find(slide: Slide, slides: readonly Slide[]): number
}

const REMEMBERED = 100

/**
 * Stored slides have no id. While a deck is open, these keys stand for its slides, so that what arrives late
 * finds its slide.
 */
export function createSlideKeys(): SlideKeys {
  let last: readonly Slide[] = []
  let keys: readonly number[] = []
  let gone: { slide: Slide; key: number }[] = []
  let next = 1
  const keyOf = new WeakMap<Slide, number>()

  const slideKeys: SlideKeys = {
    follow(slides) {
      if (slides === last) return keys
      const left = new Map(keys.map((key, index) => [key, last[index]!]))
      const take = (key: number | undefined) => {
        if (key !== undefined) left.delete(key)
        return key
      }
      const byObject = new Map(last.map((slide, index) => [slide, keys[index]!]))
      const found = slides.map((slide) => {
        const key = byObject.get(slide)
        return left.has(key ?? 0) ? take(key) : undefined
      })
      const findEqual = (slide: Slide) => [...left].find(([, other]) => deepEqual(slide, other))?.[0]
      const followed = slides.map((slide, index) => {
        if (found[index] !== undefined) return found[index]
        // Edited in place, the usual case, or a copy that undo has brought back.
        const sameLength = slides.length === last.length
        const inPlace = sameLength && left.has(keys[index]!) ? keys[index] : undefined
        const key = take(findEqual(slide) ?? inPlace)
        if (key !== undefined) return key
        const returned = gone.findLast((other) => deepEqual(other.slide, slide))
        if (returned) gone = gone.filter((other) => other !== returned)
        return returned?.key ?? next++
      })
      gone = [...gone, ...[...left].map(([key, slide]) => ({ slide, key }))].slice(-REMEMBERED)
      last = slides
      keys = followed
      for (const [index, slide] of slides.entries()) keyOf.set(slide, keys[index]!)
      return keys
    },
    find: (slide, slides) => slideKeys.follow(slides).indexOf(keyOf.get(slide) ?? 0),
  }
  return slideKeys
}
