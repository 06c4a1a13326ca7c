import { clipText } from '../models/core/clip-text.ts'
import { clamp, isFiniteNumber } from '../models/core/numbers.ts'
import {
  contrastRatio,
  isDarkInk,
  LINT_MIN_CONTRAST,
  relativeLuminance,
} from '../models/design-check/contrast.ts'
import { firstColor } from '../models/slide/colors.ts'
import { isOutlinedFont } from '../models/slide/fonts.ts'
import { hyphenationLoading } from '../models/slide/hyphenation.ts'
import { renderGeometry, SLIDE_HEIGHT, SLIDE_WIDTH } from '../models/slide/render-formats.ts'
import type { Frame, Slide, SlideDesign, TextAlign, TextRole } from '../models/slide/slide-types.ts'
import { isTextRoleVisible } from '../models/slide/text-frames.ts'
import { fontDescription } from '../models/slide/text-measure.ts'
import {
  drawnRank,
  drawnTextSizing,
  RANK_PLACE,
  referenceTextAnchor,
  type TextSizing,
  textAlign,
  textColor,
  textFontId,
} from '../models/slide/text-sizing.ts'
import { type Typography, typography } from '../models/slide/typography.ts'
import { paintAsOne, type SlideCanvasElement, type SlideContext, sizedContext, writeIn } from './canvas.ts'
import { drawExtraLayers } from './extra-layers.ts'
import { loadTypographyFonts } from './page-fonts.ts'
import { drawPhotoGround, hexWithAlpha } from './render-images.ts'
import {
  clipOverflow,
  drawLookLines,
  lineBaselines,
  paintLine,
  readingDirection,
  setOutline,
  setShadow,
  setTextShadow,
  TEXT_SHADOW,
} from './text-lines.ts'

export type DesignedSlide = Slide & { design: SlideDesign }

export interface DrawOptions {
  /** Draws the tall picture that is published, with the composition in its band. */
  publish?: boolean
  hideLayers?: boolean
  /** Leaves out what belongs to title and body; brand, progress and layers stay. */
  hideText?: boolean
  /** Leaves out brand and progress. */
  hideMarks?: boolean
  /** Draws a smaller picture of the same slide. */
  scale?: number
}

function opacityOf(value: unknown): number {
  return isFiniteNumber(value) ? clamp(value, 0, 1) : 1
}

/** Runs with the origin turned about the middle of a frame. */
function rotated(ctx: SlideContext, frame: Frame, degrees: unknown, paint: () => void): void {
  ctx.save()
  if (isFiniteNumber(degrees) && degrees !== 0) {
    const centerX = (frame.x + frame.width / 2) * SLIDE_WIDTH
    const centerY = (frame.y + frame.height / 2) * SLIDE_HEIGHT
    ctx.translate(centerX, centerY)
    ctx.rotate((degrees * Math.PI) / 180)
    ctx.translate(-centerX, -centerY)
  }
  paint()
  ctx.restore()
}

/*
 * Title and body
 */

/** The plate behind a text, which shows on all sides of it. A boxed look brings its own ground instead. */
function drawHighlight(ctx: SlideContext, design: SlideDesign, role: TextRole, sizing: TextSizing): void {
  const mode = design[`${role}Highlight`]
  if (sizing.boxColor || (mode !== 'dark' && mode !== 'light')) return
  const { x, y, width, height } = sizing.box
  const beside = Math.max(16, 0.3 * sizing.fit.size)
  const above = Math.max(8, 0.12 * sizing.fit.size)
  ctx.save()
  ctx.fillStyle = mode === 'dark' ? 'rgba(12,17,25,.88)' : 'rgba(255,255,255,.92)'
  ctx.beginPath()
  ctx.roundRect(
    x * SLIDE_WIDTH - beside,
    y * SLIDE_HEIGHT - above,
    width * SLIDE_WIDTH + 2 * beside,
    height * SLIDE_HEIGHT + 2 * above,
    14,
  )
  ctx.fill()
  ctx.restore()
}

/** Of fonts that are written with one. */
function setFontOutline(ctx: SlideContext, size: number): void {
  setOutline(ctx, Math.max(5, 0.16 * size), 'rgba(12,15,22,.92)')
}

function drawStyledLines(ctx: SlideContext, design: SlideDesign, role: TextRole, sizing: TextSizing): void {
  const { box, fit, look, inset, textTypography } = sizing
  const { lines, runs, size } = fit
  const { lineHeight } = textTypography
  const align = textAlign(design, role)
  const color = textColor(design, role)
  const x = referenceTextAnchor(box, align, inset)
  const top = box.y * SLIDE_HEIGHT
  const width = box.width * SLIDE_WIDTH
  const frame = { x: box.x * SLIDE_WIDTH, y: top, width, height: box.height * SLIDE_HEIGHT }

  ctx.save()
  clipOverflow(ctx, fit.overflows, frame)
  ctx.font = fontDescription(textTypography.weight, size, textTypography.family)
  ctx.textAlign = align
  ctx.fillStyle = color
  if (look) {
    const { boxColor, lookAmount: amount } = sizing
    drawLookLines(ctx, { lines, runs, size, x, top, lineHeight, color, look, boxColor, align, amount, frame })
  } else {
    ctx.direction = readingDirection(lines)
    if (design[`${role}Shadow`] === true) setTextShadow(ctx, size)
    const baselines = lineBaselines(ctx, lines.length, size, lineHeight, top)
    if (isOutlinedFont(sizing.style)) {
      setFontOutline(ctx, size)
      for (const [i, line] of lines.entries()) paintLine(ctx, line, x, baselines[i]!, 'stroke', runs?.[i])
    }
    for (const [i, line] of lines.entries()) paintLine(ctx, line, x, baselines[i]!, 'fill', runs?.[i])
  }
  ctx.restore()
}

const RANK_WEIGHT = 700
const RANK_SIZE = 86

/** A title in dark letters stands on light ground, where a white number would be lost; in a box it tells nothing of it. */
function rankColor(design: SlideDesign, boxColor: string | null): string {
  const [ink, letters] = [firstColor(design.ink), textColor(design, 'title')]
  const isBoxed = boxColor !== null || design.titleHighlight === 'light'
  const onWhite = contrastRatio(relativeLuminance(ink), 1) ?? 0
  return !isBoxed && isDarkInk(relativeLuminance(letters)) && onWhite < LINT_MIN_CONTRAST ? letters : ink
}

/** What makes the title readable on a photo, an outline or a shadow, does the same for its number. */
function drawRankNumber(ctx: SlideContext, design: SlideDesign, rank: string, sizing: TextSizing): void {
  const { style, textTypography, look, lookAmount: amount, boxColor } = sizing
  const { left: x, baseline } = RANK_PLACE
  const number = `#${rank}`
  const color = rankColor(design, boxColor)
  ctx.save()
  ctx.globalAlpha = opacityOf(design.titleOpacity)
  ctx.font = fontDescription(RANK_WEIGHT, RANK_SIZE, textTypography.family)
  if (look && !boxColor) {
    const top = baseline - lineBaselines(ctx, 1, RANK_SIZE, 1, 0)[0]!
    drawLookLines(ctx, { lines: [number], size: RANK_SIZE, x, top, lineHeight: 1, color, look, amount })
  } else {
    if (design.titleShadow === true) setShadow(ctx, TEXT_SHADOW, 10, 5)
    ctx.fillStyle = color
    ctx.textAlign = 'left'
    if (!look && isOutlinedFont(style)) {
      setFontOutline(ctx, RANK_SIZE)
      ctx.strokeText(number, x, baseline)
    }
    ctx.fillText(number, x, baseline)
  }
  ctx.restore()
}

function drawUnderline(
  ctx: SlideContext,
  design: SlideDesign,
  { box, fit, inset, textTypography }: TextSizing,
): void {
  const share = isFiniteNumber(design.underlineWidth) && design.underlineWidth ? design.underlineWidth : 0.32
  const length = clamp(share * SLIDE_WIDTH, 36, 860)
  const align = textAlign(design, 'title')
  const anchor = referenceTextAnchor(box, align, inset)
  const left = align === 'center' ? anchor - length / 2 : align === 'right' ? anchor - length : anchor
  const textHeight = Math.max(1, fit.lines.length) * fit.size * textTypography.lineHeight
  const y = Math.min(1320, box.y * SLIDE_HEIGHT + textHeight + 0.12 * fit.size)
  ctx.save()
  ctx.globalAlpha = opacityOf(design.titleOpacity)
  ctx.strokeStyle = firstColor(design.underlineColor, design.accent, design.ink)
  ctx.lineWidth = Math.max(8, 0.08 * fit.size)
  ctx.lineCap = 'round'
  ctx.beginPath()
  ctx.moveTo(left, y)
  ctx.lineTo(left + length, y)
  ctx.stroke()
  ctx.restore()
}

/**
 * Draws a title or body with all that belongs to it, as the finished slide shows it: rotation, plate, look,
 * rank number and underline. The context's origin must be that of the composition. Outlines, shadows
 * and plates reach over the text's frame, so a canvas of its own needs a margin around it. The fonts must
 * have loaded.
 */
export function drawSlideText(ctx: SlideContext, slide: DesignedSlide, role: TextRole): TextSizing {
  const { design } = slide
  const sizing = drawnTextSizing(ctx, slide, role)
  const rank = role === 'title' ? drawnRank(slide) : null
  if (rank) drawRankNumber(ctx, design, rank.rank, sizing)
  paintAsOne(ctx, opacityOf(design[`${role}Opacity`]), (target) => {
    rotated(target, sizing.box, design[`${role}Rotation`], () => {
      drawHighlight(target, design, role, sizing)
      drawStyledLines(target, design, role, sizing)
    })
  })
  if (role === 'title' && design.titleUnderline === true) drawUnderline(ctx, design, sizing)
  return sizing
}

/*
 * Decorations
 */

/** Of brand and counter. */
const SMALL_WEIGHT = 500

function drawGlassPanel(ctx: SlideContext, design: SlideDesign, hasPhoto: boolean, hasRank: boolean): void {
  const beside = design.imagePlacement === 'left' || design.imagePlacement === 'right'
  const x = design.imagePlacement === 'left' ? 520 : 65
  const y = hasRank && !beside ? 205 : 125
  const height = hasRank && !beside ? 1040 : 1100
  ctx.save()
  ctx.beginPath()
  ctx.roundRect(x, y, beside ? 495 : 950, height, 45)
  ctx.fillStyle = hasPhoto ? hexWithAlpha('#36413d', 0.7) : hexWithAlpha(design.background, 0.88)
  ctx.fill()
  ctx.strokeStyle = hexWithAlpha(firstColor(design.ink), 0.22)
  ctx.lineWidth = 2
  ctx.stroke()
  ctx.restore()
}

const BRAND_CORNERS: ReadonlyMap<unknown, [x: number, y: number, align: TextAlign]> = new Map([
  ['top-left', [88, 98, 'left']],
  ['top-right', [992, 98, 'right']],
  ['bottom-left', [88, 1280, 'left']],
  ['bottom-right', [992, 1280, 'right']],
])

function drawBrand(ctx: SlideContext, design: SlideDesign, brand: string, family: string): void {
  const corner = BRAND_CORNERS.get(design.brandPlacement)
  if (!brand || !corner) return
  const [x, y, align] = corner
  const hasProgress = design.progressStyle === 'counter' || design.progressStyle === 'dots'
  // Long names are set narrower at the bottom, where the progress marks begin.
  const room = hasProgress && y > SLIDE_HEIGHT / 2 ? 300 : SLIDE_WIDTH
  ctx.save()
  ctx.fillStyle = hexWithAlpha(firstColor(design.ink), 0.82)
  ctx.font = fontDescription(SMALL_WEIGHT, 22, family)
  ctx.textAlign = align
  ctx.fillText(clipText(brand, 40), x, y, room)
  ctx.restore()
}

interface Position {
  /** Zero-based. */
  index: number
  total: number
}

/** Whose slide it is, and which one. */
export interface SlideMarks extends Position {
  brand: string
}

function drawProgress(
  ctx: SlideContext,
  design: SlideDesign,
  { index, total }: Position,
  y: number,
  family: string,
): void {
  const ink = firstColor(design.ink)
  ctx.save()
  if (design.progressStyle === 'counter') {
    ctx.fillStyle = hexWithAlpha(ink, 0.78)
    ctx.font = fontDescription(SMALL_WEIGHT, 20, family)
    ctx.textAlign = 'center'
    ctx.fillText(`${index + 1} / ${total}`, SLIDE_WIDTH / 2, y)
  }
  if (design.progressStyle === 'dots') {
    const count = clamp(Math.round(design.progressCount || total), 1, 10)
    const active = clamp(Math.round(design.progressActive || index + 1), 1, count)
    for (let dot = 0; dot < count; dot++) {
      ctx.fillStyle = hexWithAlpha(ink, dot === active - 1 ? 0.95 : 0.36)
      ctx.beginPath()
      ctx.arc(SLIDE_WIDTH / 2 + (dot - (count - 1) / 2) * 27, y, 7, 0, 2 * Math.PI)
      ctx.fill()
    }
  }
  ctx.restore()
}

/** The brand lies below the texts, the progress above them. */
export function drawSlideMark(
  ctx: SlideContext,
  slide: DesignedSlide,
  mark: 'brand' | 'progress',
  { brand, ...position }: SlideMarks,
): void {
  const { design } = slide
  const { family } = typography(textFontId(design, 'body'), 'body', design)
  if (mark === 'brand') drawBrand(ctx, design, brand, family)
  else drawProgress(ctx, design, position, drawnRank(slide) ? 1180 : 1270, family)
}

/** Draws a slide that has a design: ground, decorations, texts and layers from back to front. */
export async function drawReference(
  canvas: SlideCanvasElement,
  slide: DesignedSlide,
  { index, total, brand, spoken }: SlideMarks & { spoken: string },
  { publish = false, hideLayers = false, hideText = false, hideMarks = false, scale }: DrawOptions = {},
): Promise<void> {
  const { design } = slide
  const rank = drawnRank(slide)
  const format = renderGeometry(publish ? 'tiktok' : 'draft')
  const ctx = sizedContext(canvas, format.width, format.height, scale)
  writeIn(ctx, spoken)
  const fonts: Record<TextRole, Typography> = {
    title: typography(textFontId(design, 'title'), 'title', design),
    body: typography(textFontId(design, 'body'), 'body', design),
  }
  const small = { family: fonts.body.family, weight: SMALL_WEIGHT }
  const rankFont = { family: fonts.title.family, weight: RANK_WEIGHT }
  await loadTypographyFonts(fonts.title, fonts.body, small, ...(rank ? [rankFont] : []))

  for (const role of ['title', 'body'] as const) drawnTextSizing(ctx, slide, role)
  await hyphenationLoading()

  const hasPhoto = await drawPhotoGround(ctx, slide, format)
  ctx.save()
  ctx.translate(0, format.safe.y)
  if (design.layout === 'glass') drawGlassPanel(ctx, design, hasPhoto, rank !== null)
  if (!hideLayers) await drawExtraLayers(ctx, slide.layers, { pass: 'behind' })
  const marks = { index, total, brand }
  if (!hideMarks) drawSlideMark(ctx, slide, 'brand', marks)
  for (const role of ['title', 'body'] as const) {
    // The look of a text without words would be left on the slide as an empty bar.
    if (!hideText && isTextRoleVisible(slide, role)) drawSlideText(ctx, slide, role)
  }
  if (!hideMarks) drawSlideMark(ctx, slide, 'progress', marks)
  if (!hideLayers) await drawExtraLayers(ctx, slide.layers, { pass: 'front' })
  ctx.restore()
}
