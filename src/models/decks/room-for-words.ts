import { clamp } from '../core/numbers.ts'
import { SLIDE_HEIGHT } from '../slide/render-formats.ts'
import { sizingContext } from '../slide/sizing-context.ts'
import type { Slide, SlideDesign } from '../slide/slide-types.ts'
import { isTextRoleVisible } from '../slide/text-frames.ts'
import { GENERATED_TEXT_AREA, LARGEST_MARGIN } from '../slide/text-placement.ts'
import { referenceTextBoxes, referenceTextSizing, textAlign } from '../slide/text-sizing.ts'

/** New texts on a template are never set smaller, in pixels of the 1080-wide slide. */
export const SMALLEST_NEW_TEXT = 40
const TITLE_HEIGHT = 0.27
/** What is smaller was no title, but a page number or the source of a quote. */
const TITLE_SIZE = 64
/** Of a title to its sentence. */
const LEAST_RATIO = 1.25
const GAP = 0.015

/**
 * Makes a template's frames fit for other words than its own: the title shows, leads its sentence and gets
 * the width that it needs. A template may have had a page number or a single digit there.
 */
export function withRoomForWords(slide: Slide): Slide {
  const { design, title } = slide
  if (!design || !title) return slide
  const { left, right, bottom } = GENERATED_TEXT_AREA
  const boxes = referenceTextBoxes(design)
  const hasBody = isTextRoleVisible(slide, 'body')
  const leads = design.titleVisible !== false && (!hasBody || boxes.title.y <= boxes.body.y)
  // What didn't lead its sentence was never aligned with it.
  const align = textAlign(design, hasBody && !leads ? 'body' : 'title')
  const sharesEdge = hasBody && align === 'left' && textAlign(design, 'body') === 'left'
  const edge = sharesEdge ? clamp(boxes.body.x, left, LARGEST_MARGIN) : left
  // Slides of an idea have their texts left of the middle, between what the platforms cover.
  const isBodyCentred = textAlign(design, 'body') === 'center'
  const middle = isBodyCentred ? clamp(boxes.body.x + boxes.body.width / 2, left + right - 0.5, 0.5) : 0.5
  const half = Math.min(middle - left, right - middle)
  const x = align === 'center' ? middle - half : edge
  const roomy: SlideDesign = {
    ...design,
    titleVisible: true,
    titleAlign: align,
    titleX: x,
    titleY: Math.min(leads ? boxes.title.y : boxes.body.y, bottom - TITLE_HEIGHT),
    titleWidth: align === 'center' ? 2 * half : right - x,
    titleHeight: TITLE_HEIGHT,
  }

  const ctx = sizingContext()
  const requested = referenceTextSizing(ctx, { ...slide, design: roomy }, 'title').requestedSize
  const sentence = hasBody ? referenceTextSizing(ctx, slide, 'body').requestedSize : 0
  roomy.titleFontSize = Math.max(TITLE_SIZE, requested, Math.round(sentence * LEAST_RATIO))
  const { fit, textTypography } = referenceTextSizing(ctx, { ...slide, design: roomy }, 'title')
  roomy.titleFontSize = Math.max(SMALLEST_NEW_TEXT, fit.size)
  roomy.titleHeight = (fit.lines.length * fit.size * textTypography.lineHeight) / SLIDE_HEIGHT
  const below = roomy.titleY! + roomy.titleHeight + GAP
  if (!hasBody) return { ...slide, design: roomy }
  // Without a frame of its own, the sentence would be placed anew, beside the title's edge.
  const { x: bodyX, width: bodyWidth } = boxes.body
  return { ...slide, design: { ...roomy, bodyX, bodyWidth, bodyY: Math.max(design.bodyY ?? 0, below) } }
}
