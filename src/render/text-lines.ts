import { clamp } from '../models/core/numbers.ts'
import type { Frame, TextAlign, TextLook } from '../models/slide/slide-types.ts'
import {
  type LookBox,
  type LookMetrics,
  normalizeBoxColor,
  normalizeTextLook,
  tiktokBarRect,
  tiktokLineBoxes,
  tiktokLookMetrics,
} from '../models/slide/text-looks.ts'
import type { ColoredPiece } from '../models/slide/text-spans.ts'
import { pixelDensity, type SlideContext } from './canvas.ts'

type PaintMode = 'fill' | 'stroke'

const WRITTEN_FROM_THE_RIGHT =
  /[\p{Script=Arabic}\p{Script=Hebrew}\p{Script=Syriac}\p{Script=Thaana}\p{Script=Nko}]/u

/** The first letter decides which way a whole text runs: it puts marks and coloured words in their order. */
export function readingDirection(lines: readonly string[]): 'ltr' | 'rtl' {
  const firstLetter = /\p{L}/u.exec(lines.join(' '))?.[0] ?? ''
  return WRITTEN_FROM_THE_RIGHT.test(firstLetter) ? 'rtl' : 'ltr'
}

/** Fills or strokes one wrapped line. A coloured line starts where it would start without colours. */
export function paintLine(
  ctx: SlideContext,
  line: string,
  x: number,
  y: number,
  mode: PaintMode,
  runs?: readonly ColoredPiece[] | null,
): void {
  const paint = (text: string, left: number) =>
    mode === 'fill' ? ctx.fillText(text, left, y) : ctx.strokeText(text, left, y)
  if (!runs?.some((run) => run.color || run.stroke)) {
    paint(line, x)
    return
  }
  const fromLeft = ctx.direction === 'rtl' ? runs.toReversed() : runs
  const widths = fromLeft.map((run) => ctx.measureText(run.text).width)
  const total = widths.reduce((sum, width) => sum + width, 0)
  const align = ctx.textAlign
  let left = align === 'center' ? x - total / 2 : align === 'right' || align === 'end' ? x - total : x
  ctx.save()
  ctx.textAlign = 'left'
  const style = mode === 'fill' ? 'fillStyle' : 'strokeStyle'
  const own = ctx[style]
  for (const [index, run] of fromLeft.entries()) {
    ctx[style] = (mode === 'fill' ? run.color : run.stroke) ?? own
    paint(run.text, left)
    left += widths[index]!
  }
  ctx.restore()
}

/**
 * Cuts a text off at its frame only when it doesn't fit. Otherwise swashes, outlines and shadows may
 * reach over the edge, as letters do everywhere.
 */
export function clipOverflow(ctx: SlideContext, overflows: boolean, frame: Frame): void {
  if (!overflows) return
  ctx.beginPath()
  ctx.rect(frame.x, frame.y, frame.width, frame.height)
  ctx.clip()
}

/** Baselines of lines with a line height: each line stands in the middle of its own band. */
export function lineBaselines(
  ctx: SlideContext,
  count: number,
  size: number,
  lineHeight: number,
  top: number,
): number[] {
  const { fontBoundingBoxAscent, fontBoundingBoxDescent } = ctx.measureText('Mg')
  const ascent = fontBoundingBoxAscent ?? 0.8 * size
  const descent = fontBoundingBoxDescent ?? 0.2 * size
  const first = top + (size * lineHeight - ascent - descent) / 2 + ascent
  return Array.from({ length: count }, (_, index) => first + index * size * lineHeight)
}

/** Canvases measure shadows in their own pixels, whatever the scale of the drawing. */
export function setShadow(ctx: SlideContext, color: string, blur: number, offsetY: number): void {
  const density = pixelDensity(ctx)
  ctx.shadowColor = color
  ctx.shadowBlur = blur * density
  ctx.shadowOffsetX = 0
  ctx.shadowOffsetY = offsetY * density
}

export function clearShadow(ctx: SlideContext): void {
  ctx.shadowColor = 'transparent'
}

/** Outlines stay round at sharp corners of the letters. */
export function setOutline(ctx: SlideContext, width: number, color: string): void {
  ctx.lineWidth = width
  ctx.strokeStyle = color
  ctx.lineJoin = 'round'
  ctx.miterLimit = 2
}

export const TEXT_SHADOW = 'rgba(10,16,22,.55)'

/** The soft shadow of texts without a look. */
export function setTextShadow(ctx: SlideContext, size: number): void {
  setShadow(ctx, TEXT_SHADOW, Math.max(3, 0.12 * size), Math.max(1, 0.06 * size))
}

export interface LookLines {
  lines: readonly string[]
  runs?: readonly ColoredPiece[][] | null
  size: number
  /** The anchor of the alignment. */
  x: number
  top: number
  lineHeight: number
  color: string
  look: TextLook | null
  boxColor?: string | null
  align?: TextAlign
  amount?: number
  /** What a bar spans; without it the bar hugs the text. */
  frame?: { x: number; width: number } | null
}

/**
 * Corner radii of a line's box, clockwise from the top left. Where the next line's box goes on, the
 * corner is square: the lines share one outline without notches.
 */
function boxCorners(boxes: readonly (LookBox | null)[], index: number): number[] {
  const { x, width, radius } = boxes[index]!
  const corners = (neighbour: LookBox | null | undefined) =>
    neighbour
      ? [neighbour.x - x, x + width - neighbour.x - neighbour.width].map((free) => clamp(free, 0, radius))
      : [radius, radius]
  const [topLeft, topRight] = corners(boxes[index - 1])
  const [bottomLeft, bottomRight] = corners(boxes[index + 1])
  return [topLeft!, topRight!, bottomRight!, bottomLeft!]
}

function paintGround(ctx: SlideContext, request: LookLines, metrics: LookMetrics): void {
  const { lines, size, x, top, lineHeight, align = 'left', amount = 1, frame } = request
  const widths = lines.map((line) => (line.trim() ? ctx.measureText(line).width : 0))
  ctx.save()
  ctx.fillStyle = normalizeBoxColor(request.boxColor)
  ctx.beginPath()
  if (metrics.look === 'tiktok-box') {
    const boxes = tiktokLineBoxes({ widths, size, lineHeight, x, top, align, amount })
    for (const [index, box] of boxes.entries()) {
      if (box) ctx.roundRect(box.x, box.y, box.width, box.height, boxCorners(boxes, index))
    }
  } else {
    const widest = Math.max(...widths) + 2 * metrics.padX
    const hugging =
      align === 'center' ? x - widest / 2 : align === 'right' ? x - widest + metrics.padX : x - metrics.padX
    const bar = tiktokBarRect({
      lines: lines.length,
      size,
      lineHeight,
      frameX: frame?.x ?? hugging,
      frameWidth: frame?.width ?? widest,
      top,
      amount,
    })
    if (bar) {
      ctx.globalAlpha *= bar.opacity
      ctx.roundRect(bar.x, bar.y, bar.width, bar.height, bar.radius)
    }
  }
  ctx.fill()
  ctx.restore()
}

/** Paints lines in the style of a caption: outlined, shadowed, in boxes or on a bar. */
export function drawLookLines(ctx: SlideContext, request: LookLines): void {
  const look = normalizeTextLook(request.look)
  if (!look) return
  const { lines, runs, size, x, top, lineHeight, align = 'left', amount = 1 } = request
  const metrics = tiktokLookMetrics(look, size, amount)
  const baselines = lineBaselines(ctx, lines.length, size, lineHeight, top)
  const paintAll = (mode: PaintMode) => {
    for (const [index, line] of lines.entries())
      paintLine(ctx, line, x, baselines[index]!, mode, runs?.[index])
  }
  if (look === 'tiktok-box' || look === 'tiktok-bar') paintGround(ctx, request, metrics)

  ctx.save()
  ctx.direction = readingDirection(lines)
  ctx.textAlign = align
  ctx.fillStyle = request.color
  if (metrics.shadow) setShadow(ctx, metrics.shadow.color, metrics.shadow.blur, metrics.shadow.offsetY)
  if (metrics.strokeColor) {
    setOutline(ctx, metrics.strokeWidth, metrics.strokeColor)
    paintAll('stroke')
    clearShadow(ctx)
  }
  paintAll('fill')
  ctx.restore()
}
