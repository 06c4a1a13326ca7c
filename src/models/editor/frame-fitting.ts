/*
 * Measures text on a canvas context to find how tall a frame must be for its lines and how narrow
 * it may get before its longest word breaks. The height functions lay the text out with the shared
 * sizing code, turn the number of lines into a fraction of the slide and clamp it; the width
 * function looks at the widest word instead. A null height means there is nothing to fit, so
 * callers must handle it, whereas the width falls back to the smallest text frame.
 */
import { clamp, roundTo } from '../core/numbers.ts'
import { layerTextSizing } from '../slide/layer-sizing.ts'
import { LAYER_TEXT_SIZE } from '../slide/layers.ts'
import { SLIDE_HEIGHT, SLIDE_WIDTH } from '../slide/render-formats.ts'
import type { Frame, Slide, SlideLayer, TextRole } from '../slide/slide-types.ts'
import { MIN_TEXT_FRAME } from '../slide/text-frames.ts'
import { tiktokFrameInset } from '../slide/text-looks.ts'
import { fontDescription, type MeasureContext, setCanvasLetterSpacing } from '../slide/text-measure.ts'
import { drawnTextSizing } from '../slide/text-sizing.ts'
import { plainText } from '../slide/text-spans.ts'
import { applyTextTransform } from '../slide/typography.ts'
import { isBaseId, layerOf } from './slide-elements.ts'

/*
 * How large a text's frame must be for its text. Without a context to measure with, frames stay as they are.
 */

interface Wished {
  text?: string
  /** Of the frame, in fractions of the slide. */
  width?: number
}

/**
 * Fractions of the slide's height. The maximum is also the height of the trial frame in which a
 * base text is laid out.
 */
export const FRAME_HEIGHT_LIMITS: Readonly<Record<TextRole, { min: number; max: number }>> = Object.freeze({
  title: { min: 0.08, max: 0.58 },
  body: { min: 0.1, max: 0.68 },
})

/** Letters reach a little below their last line. */
const BELOW_LAST_LINE = 0.14

function heightOf(lines: number, size: number, lineHeight: number): number {
  // An empty layout still counts as one line. Two lines at size 100 with a line height of 1.1 take
  // 2 * 100 * 1.1 + 14 = 234 pixels, which are then divided by the slide's height.
  return (Math.max(1, lines) * size * lineHeight + size * BELOW_LAST_LINE) / SLIDE_HEIGHT
}

export function fittedBaseFrameHeight(
  ctx: MeasureContext | null,
  slide: Slide,
  role: TextRole,
  { text = slide[role], width }: Wished = {},
): number | null {
  if (!ctx || !slide.design || plainText(text).trim() === '') return null
  const { min, max } = FRAME_HEIGHT_LIMITS[role]
  const design = {
    ...slide.design,
    // From the top, so that the tallest frame has room.
    [`${role}Y`]: 0.05,
    [`${role}Height`]: max,
    ...(width !== undefined && { [`${role}Width`]: width }),
  }
  const { fit, textTypography } = drawnTextSizing(ctx, { ...slide, [role]: text, design }, role)
  return roundTo(clamp(heightOf(fit.lines.length, fit.size, textTypography.lineHeight), min, max), 4)
}

export function fittedLayerHeight(
  ctx: MeasureContext | null,
  layer: SlideLayer | null,
  { text, width }: Wished = {},
): number | null {
  if (!ctx || layer?.type !== 'text') return null
  // An empty string passed as text counts as given, since ?? falls back only on null and
  // undefined; the next check then returns null.
  const written = { ...layer, text: text ?? layer.text, width: width ?? layer.width }
  if (plainText(written.text).trim() === '') return null
  const { lines, size, lineHeight } = layerTextSizing(ctx, written, { height: SLIDE_HEIGHT })
  return roundTo(clamp(heightOf(lines.length, size, lineHeight), 0.02, 1), 4)
}

/** The narrowest frame that doesn't break the longest word. */
export function minFrameWidth(
  ctx: MeasureContext | null,
  slide: Slide,
  id: string,
  { renderedSize = 0 }: { renderedSize?: number } = {},
): number {
  const words = longestWord(ctx, slide, id, renderedSize)
  if (!words) return MIN_TEXT_FRAME.width
  const { width, inset } = words
  // The inset is needed on both sides, but the word need not fill less than 60 percent of the
  // result: a width of 300 with an inset of 40 needs 380, while an inset of 120 needs 500 and not
  // 540.
  const needed = inset > 0 ? Math.min(width + 2 * inset, width / 0.6) : width
  return roundTo(Math.max(MIN_TEXT_FRAME.width, (needed + 16) / SLIDE_WIDTH), 4)
}

function longestWord(ctx: MeasureContext | null, slide: Slide, id: string, renderedSize: number) {
  const wordsOf = (text: string) =>
    plainText(text)
      .split(/\s+/)
      .filter((word) => word !== '')
  const widest = (words: string[], font: string, spacing: number) => {
    ctx!.font = font
    // Spacing left on the shared context would be counted twice, since it is added per character
    // below.
    setCanvasLetterSpacing(ctx!, 0)
    return Math.max(...words.map((word) => ctx!.measureText(word).width + word.length * spacing))
  }
  if (!ctx) return null
  if (isBaseId(id)) {
    const { textTypography, requestedSize, look, lookAmount } = drawnTextSizing(ctx, slide, id)
    const words = wordsOf(applyTextTransform(slide[id], textTypography.transform, ctx))
    // Without this, Math.max over no words would give -Infinity as the width.
    if (words.length === 0) return null
    const size = Math.max(requestedSize, renderedSize)
    return {
      width: widest(words, fontDescription(textTypography.weight, size, textTypography.family), 0),
      inset: tiktokFrameInset(look, requestedSize, lookAmount),
    }
  }
  const layer = layerOf(slide, id)
  if (layer?.type !== 'text') return null
  const words = wordsOf(layer.text)
  if (words.length === 0) return null
  const size = Math.max(clamp(layer.size, LAYER_TEXT_SIZE.min, LAYER_TEXT_SIZE.max), renderedSize)
  const { family, letterSpacing, look, lookAmount } = layerTextSizing(ctx, { ...layer, size })
  return {
    width: widest(words, fontDescription(layer.weight, size, family), letterSpacing * size),
    inset: tiktokFrameInset(look, size, lookAmount),
  }
}

/** Lets a frame grow downwards, and up from where it would leave the slide. */
export function keepFrameInside(
  frame: Pick<Frame, 'y'>,
  wantedHeight: number,
  { yMin = 0, yMax = 1 }: { yMin?: number; yMax?: number } = {},
): { y: number; height: number } {
  const height = Math.min(wantedHeight, yMax - yMin)
  // The height is cut first, so the upper limit for y can't fall below yMin. With the default
  // limits, a frame at y 0.7 that wants 0.5 moves up to 0.5 and ends at 1.
  return { y: roundTo(clamp(frame.y, yMin, yMax - height), 4), height: roundTo(height, 4) }
}
