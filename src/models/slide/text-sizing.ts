import { recordsOf } from '../core/json.ts'
import { isFiniteNumber } from '../core/numbers.ts'
import { firstColor } from './colors.ts'
import { isNotesHeader } from './notes-header.ts'
import { SLIDE_HEIGHT, SLIDE_WIDTH } from './render-formats.ts'
import type { Frame, Slide, SlideDesign, TextAlign, TextLook, TextRole } from './slide-types.ts'
import { normalizedTextFrames, type TextFrames } from './text-frames.ts'
import {
  isBoxedLook,
  normalizeBoxColor,
  normalizeLookAmount,
  normalizeTextLook,
  tiktokFrameInset,
} from './text-looks.ts'
import { FONT_SIZE_RANGE, fittedText, type MeasureContext, type TextFit } from './text-measure.ts'
import { type ColoredPiece, hasTextSpans, lineRuns } from './text-spans.ts'
import { applyTextTransform, type Typography, typography } from './typography.ts'

/** How the title or body of a designed slide is drawn: everything but its colours and ground. */
export interface TextSizing {
  /** In fractions of the slide. */
  box: Frame
  /** Font id. */
  style: string
  textTypography: Typography
  requestedSize: number
  fit: TextFit & { runs?: ColoredPiece[][] }
  look: TextLook | null
  /** Pixels kept free on each side for the look's outline or boxes. */
  inset: number
  lookAmount: number
  /** The ground of a boxed look. */
  boxColor: string | null
}

type SizedSlide = Partial<Pick<Slide, 'title' | 'body' | 'design'> & { layers: unknown }>

const TITLE_SIZE = 76
const BODY_SIZE = 36

/** A look leaves at least three fifths of the frame's width to the text. */
const LARGEST_INSET_SHARE = 0.2

export interface RankTitle {
  rank: string
  rest: string
}

/** "#3 Lange Wege": the number stands by itself and only the rest is the title. */
export function rankTitle(title: unknown): RankTitle | null {
  const match = typeof title === 'string' ? /^#([1-9]\d?)\s+(.+)$/.exec(title) : null
  return match && { rank: match[1]!, rest: match[2]! }
}

/** The largest size a text is drawn at. */
export function requestedTextSize(design: SlideDesign, role: TextRole): number {
  const own = design[`${role}FontSize`]
  if (isFiniteNumber(own) && own > 0) return Math.min(own, FONT_SIZE_RANGE.max)
  if (role === 'body') return BODY_SIZE
  switch (design.titleScale) {
    case 'compact':
      return 58
    case 'large':
      return 96
    default:
      return TITLE_SIZE
  }
}

export function textFontId(design: SlideDesign, role: TextRole): string {
  const own = design[`${role}FontStyle`]
  if (own) return own
  switch (design.fontStyle) {
    case 'sans':
      return 'classic'
    case 'mono':
      return 'typewriter'
    default:
      return design.fontStyle || 'classic'
  }
}

export function textAlign(design: SlideDesign, role: TextRole): TextAlign {
  const align = design[`${role}Align`] ?? design.align ?? (design.layout === 'centered' ? 'center' : 'left')
  return align === 'center' || align === 'right' ? align : 'left'
}

export function textColor(design: SlideDesign, role: TextRole): string {
  return role === 'title'
    ? firstColor(design.titleColor, design.accent, design.ink)
    : firstColor(design.bodyColor, design.ink)
}

export function referenceTextBoxes(design?: SlideDesign | null): TextFrames {
  return normalizedTextFrames(design ?? {})
}

/** Sizes a text as it is drawn; `textOverride` stands for the slide's own text. */
export function referenceTextSizing(
  ctx: MeasureContext,
  slide: SizedSlide,
  role: TextRole,
  textOverride?: string,
): TextSizing {
  const design = slide.design ?? {}
  const box = referenceTextBoxes(design)[role]
  const style = textFontId(design, role)
  const textTypography = typography(style, role, design)
  const requestedSize = requestedTextSize(design, role)
  const text = applyTextTransform(textOverride ?? slide[role], textTypography.transform, ctx)

  const look = normalizeTextLook(design[`${role}TextLook`])
  const lookAmount = normalizeLookAmount(design[`${role}LookAmount`]) ?? 1
  const width = box.width * SLIDE_WIDTH
  const inset = look
    ? Math.min(width * LARGEST_INSET_SHARE, tiktokFrameInset(look, requestedSize, lookAmount))
    : 0

  const fit = fittedText(
    ctx,
    text,
    width - 2 * inset,
    requestedSize,
    FONT_SIZE_RANGE.min,
    textTypography.weight,
    textTypography.family,
    box.height * SLIDE_HEIGHT,
    textTypography.lineHeight - 1,
  )
  const runs = hasTextSpans(text) ? lineRuns(text, fit.lines) : null
  return {
    box,
    style,
    textTypography,
    requestedSize,
    fit: runs ? { ...fit, runs } : fit,
    look,
    inset,
    lookAmount,
    boxColor: look && isBoxedLook(look) ? normalizeBoxColor(design[`${role}BoxColor`]) : null,
  }
}

/** Where the number of a ranked title stands, in pixels. */
export const RANK_PLACE = Object.freeze({ left: 100, baseline: 165, right: 300 })

/** The number that is drawn apart from the title, unless something stands where the number would. */
export function drawnRank({ title, design, layers }: SizedSlide): RankTitle | null {
  const { x, y } = referenceTextBoxes(design).title
  const isCovered = x * SLIDE_WIDTH < RANK_PLACE.right && y * SLIDE_HEIGHT < RANK_PLACE.baseline
  return isCovered || recordsOf(layers).some(isNotesHeader) ? null : rankTitle(title)
}

/** Sizes what is drawn in the frame itself: a ranked title without its number. */
export function drawnTextSizing(ctx: MeasureContext, slide: SizedSlide, role: TextRole): TextSizing {
  const rest = role === 'title' ? drawnRank(slide)?.rest : undefined
  return referenceTextSizing(ctx, slide, role, rest)
}

/** Where lines of an alignment are anchored, in pixels from the left edge of the slide. */
export function referenceTextAnchor(box: Frame, align: TextAlign, inset = 0): number {
  const left = box.x * SLIDE_WIDTH
  const width = box.width * SLIDE_WIDTH
  if (align === 'center') return left + width / 2
  return align === 'right' ? left + width - inset : left + inset
}
