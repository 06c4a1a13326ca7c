import { isNativeMacApp } from './native-app.ts'
import { SLIDE_HEIGHT, SLIDE_WIDTH } from './render-formats.ts'
import { textLayerStyle } from './slide-schema.ts'
import type { TextLayer, TextLook } from './slide-types.ts'
import { lookLineHeight, normalizeLookAmount, normalizeTextLook, tiktokFrameInset } from './text-looks.ts'
import {
  FONT_SIZE_RANGE,
  fittedText,
  fontDescription,
  lines,
  type MeasureContext,
  setCanvasLetterSpacing,
  type TextFit,
} from './text-measure.ts'
import { fontFamily } from './typography.ts'

const MOST_LINES = 30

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

export interface LayerSizingOptions {
  /** The desktop program and a paired phone fit every text into its frame, other pages only those with a look. */
  native?: boolean
  /** Of the frame, in pixels. */
  width?: number
  height?: number
}

export function layerTextSizing(
  ctx: MeasureContext,
  layer: TextLayer,
  {
    native = isNativeMacApp(),
    width = layer.width * SLIDE_WIDTH,
    height = layer.height * SLIDE_HEIGHT,
  }: LayerSizingOptions = {},
): LayerTextSizing {
  const { text, size, weight } = layer
  const look = normalizeTextLook(layer.look)
  const lookAmount = normalizeLookAmount(layer.lookAmount) ?? 1
  const style = textLayerStyle(layer)
  const layout = {
    family: fontFamily(layer.font),
    lineHeight: lookLineHeight(look) ?? style.lineHeight,
    letterSpacing: look ? 0 : style.letterSpacing,
    look,
    lookAmount,
    inset: Math.min(width * 0.2, tiktokFrameInset(look, size, lookAmount)),
  }
  const { family, lineHeight, letterSpacing, inset } = layout
  if (native || look) {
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
    return { ...layout, ...fit, lines: fit.lines.slice(0, MOST_LINES) }
  }
  ctx.font = fontDescription(weight, size, family)
  setCanvasLetterSpacing(ctx, letterSpacing * size)
  const wrapped = lines(ctx, text, width)
  setCanvasLetterSpacing(ctx, 0)
  const overflows = wrapped.length > MOST_LINES || wrapped.length * size * lineHeight > height
  return { ...layout, size, lines: wrapped.slice(0, MOST_LINES), overflows }
}
