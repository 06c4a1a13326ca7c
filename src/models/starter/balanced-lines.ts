/*
 * Balances wrapped text by searching for the narrowest frame that still gives the same number of
 * lines at the same font size. Each trial width is measured through the sizing used for drawing,
 * on a copy of the slide. The title is handled first and the body then works on the resulting
 * slide.
 */
import { roundTo } from '../core/numbers.ts'
import { sizingContext } from '../slide/sizing-context.ts'
import type { Slide, TextRole } from '../slide/slide-types.ts'
import { isTextRoleVisible } from '../slide/text-frames.ts'
import { drawnTextSizing, textAlign } from '../slide/text-sizing.ts'

const NARROWEST = 0.2
const TALL = 0.58

function balanceRole(slide: Slide, role: TextRole): Slide {
  const design = slide.design!
  const [x, width] = [design[`${role}X`]!, design[`${role}Width`]!]
  const ctx = sizingContext()
  const fitIn = (width: number) => {
    const frame = { [`${role}Width`]: width, [`${role}Height`]: TALL }
    return drawnTextSizing(ctx, { ...slide, design: { ...design, ...frame } }, role).fit
  }
  const { lines, size } = fitIn(width)
  // As many lines as the text has itself means nothing was wrapped, so the frame stays.
  if (lines.length === slide[role].split('\n').length) return slide

  let [low, high] = [NARROWEST, width]
  // The upper bound is at all times a width known to keep the lines. From 0.2 to 0.82 this takes
  // seven halvings.
  while (high - low > 0.005) {
    const middle = (low + high) / 2
    const fit = fitIn(middle)
    if (fit.lines.length === lines.length && fit.size === size) high = middle
    else low = middle
  }
  // The anchored edge or centre must not move: a centred frame at 0.1, narrowed from 0.8 to 0.6,
  // moves to 0.2.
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
