import type { CSSProperties } from 'react'
import { layerOf } from '../../../models/editor/slide-elements.ts'
import { layerTextSizing } from '../../../models/slide/layer-sizing.ts'
import { SLIDE_HEIGHT, SLIDE_WIDTH } from '../../../models/slide/render-formats.ts'
import { textLayerStyle } from '../../../models/slide/slide-schema.ts'
import type { Slide, TextAlign, TextRole } from '../../../models/slide/slide-types.ts'
import { fontDescription, type MeasureContext } from '../../../models/slide/text-measure.ts'
import { drawnRank, drawnTextSizing, textAlign, textColor } from '../../../models/slide/text-sizing.ts'
import { readingDirection } from '../../../render/text-lines.ts'

/** How a field lies over the painted text, letter on letter. */
export interface FieldGeometry {
  lines: readonly string[]
  style: CSSProperties
  /** The text had to be made smaller than it should be. */
  isShrunk: boolean
}

const NO_ROOM = '\u200b'

/**
 * The slide as it is painted while a text is typed. A ranked title is then whole: its number can be typed, too.
 */
export function slideWhileTyping(slide: Slide, role: TextRole): Slide {
  return role === 'title' && drawnRank(slide) ? { ...slide, title: NO_ROOM + slide.title } : slide
}

interface DrawnText {
  lines: readonly string[]
  size: number
  requestedSize: number
  family: string
  weight: number
  lineHeight: number
  letterSpacing: number
  inset: number
  align: TextAlign
  color: string
  isUppercase: boolean
  /** Where the first line stands, where that isn't the middle of its band. */
  firstBaseline?: number
}

function baseText(ctx: MeasureContext, slide: Slide, role: TextRole): DrawnText {
  const typed = slideWhileTyping(slide, role)
  const { fit, requestedSize, inset, textTypography } = drawnTextSizing(ctx, typed, role)
  const { family, weight, lineHeight, transform } = textTypography
  const design = slide.design ?? {}
  return {
    lines: fit.lines.map((line) => line.replace(NO_ROOM, '')),
    size: fit.size,
    ...{ requestedSize, family, weight, lineHeight, inset },
    letterSpacing: 0,
    align: textAlign(design, role),
    color: textColor(design, role),
    isUppercase: transform === 'uppercase',
  }
}

function layerText(ctx: MeasureContext, slide: Slide, id: string): DrawnText | null {
  const layer = layerOf(slide, id)
  if (layer?.type !== 'text') return null
  const { lines, size, family, lineHeight, letterSpacing, inset, look } = layerTextSizing(ctx, layer)
  const isCentred = look !== null || textLayerStyle(layer).explicitLineHeight
  return {
    ...{ lines, size, family, lineHeight, letterSpacing, inset },
    requestedSize: layer.size,
    weight: layer.weight,
    align: layer.align,
    color: layer.color,
    isUppercase: false,
    ...(!isCentred && { firstBaseline: size * lineHeight }),
  }
}

/** `scale` is pixels of the page per pixel of the slide. */
export function fieldGeometry(
  ctx: MeasureContext | null,
  slide: Slide,
  id: string,
  scale: number,
): FieldGeometry | null {
  if (!ctx) return null
  const text = id === 'title' || id === 'body' ? baseText(ctx, slide, id) : layerText(ctx, slide, id)
  if (!text) return null
  const { size, lineHeight, inset } = text
  let top = 0
  if (text.firstBaseline !== undefined) {
    ctx.font = fontDescription(text.weight, size, text.family)
    const { fontBoundingBoxAscent: ascent = 0.8 * size, fontBoundingBoxDescent: descent = 0.2 * size } =
      ctx.measureText('Mg')
    top = text.firstBaseline - ((size * lineHeight - ascent - descent) / 2 + ascent)
  }
  return {
    lines: text.lines,
    isShrunk: text.requestedSize - size > 0.5,
    style: {
      top: top * scale,
      insetInline: inset * scale,
      caretColor: text.color,
      direction: readingDirection(text.lines),
      fontFamily: text.family,
      fontSize: size * scale,
      fontWeight: text.weight,
      letterSpacing: text.letterSpacing ? `${text.letterSpacing}em` : undefined,
      lineHeight: `${size * lineHeight * scale}px`,
      textAlign: text.align,
      textTransform: text.isUppercase ? 'uppercase' : undefined,
    },
  }
}

/** A frame in pixels of the page. */
export function frameStyle(
  frame: { x: number; y: number; width: number; height: number; rotation?: number },
  scale: number,
): CSSProperties {
  const [x, y] = [frame.x * SLIDE_WIDTH * scale, frame.y * SLIDE_HEIGHT * scale]
  return {
    width: frame.width * SLIDE_WIDTH * scale,
    height: frame.height * SLIDE_HEIGHT * scale,
    transform: `translate(${x}px, ${y}px) rotate(${frame.rotation ?? 0}deg)`,
  }
}
