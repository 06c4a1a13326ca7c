import { isRecord } from '../core/json.ts'
import { clamp, isFiniteNumber } from '../core/numbers.ts'
import { keepUnderlined } from './editorial-underline.ts'
import { SLIDE_HEIGHT } from './render-formats.ts'
import type { Slide, SlideDesign, TextRole } from './slide-types.ts'
import { MIN_TEXT_FRAME, repairTextFrames, validateTextFrames } from './text-frames.ts'
import type { MeasureContext } from './text-measure.ts'
import { drawnTextSizing, referenceTextBoxes } from './text-sizing.ts'
import { plainText } from './text-spans.ts'

/**
 * The design fields whose change fits a frame to its text again. Heights and positions are not among
 * them: a frame that was dragged keeps its height until its text or its style changes.
 */
export const FIT_TRIGGERS: Readonly<Record<TextRole, readonly (keyof SlideDesign)[]>> = Object.freeze({
  title: [
    'titleFontSize',
    'titleFontStyle',
    'fontStyle',
    'titleTextLook',
    'titleLookAmount',
    'titleWidth',
    'titleScale',
    'titleVisible',
  ],
  body: [
    'bodyFontSize',
    'bodyFontStyle',
    'fontStyle',
    'bodyTextLook',
    'bodyLookAmount',
    'bodyWidth',
    'bodyVisible',
  ],
})

export interface FitContext {
  /** Without one, as in the service, frames stay as they are. */
  context?: MeasureContext | null
}

type FittedSlide = Partial<Pick<Slide, 'title' | 'body' | 'design'>>

const BOTTOM_LIMIT = 0.95
const EXTRA_HEIGHT_PX = 8
/** Smaller changes are left alone, so that typing doesn't change the slide with every letter. */
const SMALLEST_CHANGE = 0.004

/** The height that a title or body takes below the top of its frame. */
export function fittedFrameHeight(
  slide: FittedSlide,
  role: TextRole,
  { context }: FitContext,
): number | null {
  const { design } = slide
  if (!context || !isRecord(design) || plainText(slide[role]).trim() === '') return null
  const room = Math.max(MIN_TEXT_FRAME.height, BOTTOM_LIMIT - referenceTextBoxes(design)[role].y)
  const inRoom = { ...slide, design: { ...design, [`${role}Height`]: room } }
  const { fit, textTypography, inset } = drawnTextSizing(context, inRoom, role)
  const content = fit.lines.length * fit.size * textTypography.lineHeight + 2 * inset + EXTRA_HEIGHT_PX
  return clamp(content / SLIDE_HEIGHT, MIN_TEXT_FRAME.height, room)
}

/** After an edit, lets the frames of the touched texts follow their lines. */
export function autoFitTextFrames<Edited extends FittedSlide>(
  slide: Edited,
  { textKeys = [], designKeys = [] }: { textKeys?: readonly string[]; designKeys?: readonly string[] },
  fitContext: FitContext,
): Edited {
  let fitted = slide
  for (const role of ['title', 'body'] as const) {
    const { design } = fitted
    const isTouched = textKeys.includes(role) || FIT_TRIGGERS[role].some((key) => designKeys.includes(key))
    const height = design && isTouched ? fittedFrameHeight(fitted, role, fitContext) : null
    if (height === null) continue
    const stored = design?.[`${role}Height`]
    if (isFiniteNumber(stored) && Math.abs(height - stored) < SMALLEST_CHANGE) continue
    fitted = { ...fitted, design: { ...design, [`${role}Height`]: height } }
  }
  return fitted
}

/** Fits the frames to words that an AI wrote. Where a title takes more lines than before, the sentence below makes room. */
export function fitNewWords(before: Slide, written: Slide, fitContext: FitContext): Slide {
  const textKeys = (['title', 'body'] as const).filter((role) => written[role] !== before[role])
  const fitted = autoFitTextFrames(written, { textKeys }, fitContext)
  const { issues, frames } = validateTextFrames(before)
  const isStacked = frames.title.y <= frames.body.y && !issues.includes('title-body-overlap')
  const { design, changed } = repairTextFrames(fitted)
  return keepUnderlined(written, fitted.design && isStacked && changed ? { ...fitted, design } : fitted)
}
