import { SLIDE_HEIGHT, SLIDE_WIDTH } from './render-formats.ts'
import { textLayerStyle } from './slide-schema.ts'
import type { TextLayer, TextLook } from './slide-types.ts'
import { lookLineHeight, normalizeLookAmount, normalizeTextLook, tiktokFrameInset } from './text-looks.ts'
import { FONT_SIZE_RANGE, fittedText, type MeasureContext, type TextFit } from './text-measure.ts'
import { fontFamily } from './typography.ts'

/** How a text layer is drawn: everything but its colours. */
export interface LayerTextSizing extends TextFit {
  family: string
  /** A multiple of the font size. */
  lineHeight: number
  /** In em. */
  letterSpacing: number
  look: TextLook | null
  lookAmount: number
  /** Pixels kept free on each side for the look's outline or boxes. */
  inset: number
}

/** Fits a text layer into its frame, whose size is given in pixels. */
export function layerTextSizing(
  ctx: MeasureContext,
  layer: TextLayer,
  { width = layer.width * SLIDE_WIDTH, height = layer.height * SLIDE_HEIGHT } = {},
): LayerTextSizing {
  const { text, size, weight } = layer
  const look = normalizeTextLook(layer.look)
  const lookAmount = normalizeLookAmount(layer.lookAmount) ?? 1
  const style = textLayerStyle(layer)
  const lineHeight = lookLineHeight(look) ?? style.lineHeight
  const letterSpacing = look ? 0 : style.letterSpacing
  const inset = Math.min(width * 0.2, tiktokFrameInset(look, size, lookAmount))
  const family = fontFamily(layer.font)
  const fit = fittedText(
    ctx,
    text,
    width - 2 * inset,
    size,
    FONT_SIZE_RANGE.min,
    weight,
    family,
    height,
    lineHeight - 1,
    letterSpacing,
  )
  return { ...fit, family, lineHeight, letterSpacing, look, lookAmount, inset }
}
