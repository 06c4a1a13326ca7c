import { roundTo } from '../core/numbers.ts'
import type { Slide, TextRole } from '../slide/slide-types.ts'
import { isTextRoleVisible } from '../slide/text-frames.ts'
import type { MeasureContext } from '../slide/text-measure.ts'
import { sizingContext } from '../slide/text-placement.ts'
import { drawnTextSizing, textAlign } from '../slide/text-sizing.ts'

/** Most texts are drawn this much narrower than the estimate that frames are sized with. */
const USUAL_SHARE = 0.85
const NARROWEST = 0.2

function usualContext(): MeasureContext {
  const wide = sizingContext()
  return {
    font: '',
    measureText(text) {
      wide.font = this.font
      return { width: wide.measureText(text).width * USUAL_SHARE }
    },
  }
}

function balanceRole(slide: Slide, role: TextRole): Slide {
  const design = slide.design!
  const [x, width] = [design[`${role}X`]!, design[`${role}Width`]!]
  const drawnIn = (ctx: MeasureContext, width: number) => {
    const frame = { [`${role}Width`]: width, [`${role}Height`]: 0.68 }
    return drawnTextSizing(ctx, { ...slide, design: { ...design, ...frame } }, role)
  }
  const count = drawnIn(usualContext(), width).fit.lines.length
  const wide = sizingContext()
  const isRoomy = (width: number) => {
    const { fit, requestedSize } = drawnIn(wide, width)
    return fit.lines.length <= count && fit.size === requestedSize
  }
  const written = slide[role].split('\n').length
  if (count === written || !isRoomy(width)) return slide

  let [low, high] = [NARROWEST, width]
  while (high - low > 0.005) {
    const middle = (low + high) / 2
    if (isRoomy(middle)) high = middle
    else low = middle
  }
  const align = textAlign(design, role)
  const free = width - high
  const shift = align === 'center' ? free / 2 : align === 'right' ? free : 0
  const frame = { [`${role}X`]: roundTo(x + shift, 4), [`${role}Width`]: roundTo(high, 4) }
  return { ...slide, design: { ...design, ...frame } }
}

/**
 * Narrows the frames of wrapped texts to where their lines are about equally long, so that no last line
 * holds a single short word.
 */
export function withBalancedLines(slide: Slide): Slide {
  const roles = (['title', 'body'] as const).filter((role) => isTextRoleVisible(slide, role))
  return roles.reduce(balanceRole, slide)
}
