import { roundTo } from '../core/numbers.ts'
import type { Slide } from '../slide/slide-types.ts'

/**
 * A sentence stands right below its title, however many lines that takes. Templates with designs of their
 * own may leave more room between the two.
 */
export function withBodyUnderTitle(slide: Slide, mayStandApart = true): Slide {
  const { titleY, titleHeight, titleVisible, bodyY, bodyVisible } = slide.design ?? {}
  if (!slide.title || !slide.body || bodyVisible === false || titleVisible === false || bodyY! < titleY!)
    return slide
  const below = roundTo(titleY! + titleHeight! + 0.012, 4)
  const isApart = mayStandApart && bodyY! > below
  return isApart ? slide : { ...slide, design: { ...slide.design, bodyY: below } }
}
