import { isRecord, type JsonRecord, recordOf } from '../core/json.ts'
import { clamp, isFiniteNumber } from '../core/numbers.ts'
import type { Frame, SlideDesign, TextRole } from './slide-types.ts'
import { plainText } from './text-spans.ts'

/** The smallest title or body frame that editor, renderer and generators use. */
export const MIN_TEXT_FRAME = Object.freeze({ width: 0.1, height: 0.035 })

const MARGINS = { left: 0.03, right: 0.97, top: 0.05, bottom: 0.95 }
const GAP = 0.025

export interface TextFrames {
  title: Frame
  body: Frame
  /** The single text block of older designs, from which missing role frames are derived. */
  legacy: Frame
}

export type TextFrameIssue = 'text-frame-out-of-bounds' | 'title-body-overlap'

export interface TextFrameValidation {
  valid: boolean
  issues: TextFrameIssue[]
  frames: TextFrames
  titleVisible: boolean
  bodyVisible: boolean
}

/** The slide fields read here; stored slides may hold anything in them. */
export interface TextFrameSlide {
  title?: unknown
  body?: unknown
  design?: unknown
}

function designOf(slide: TextFrameSlide | null | undefined): JsonRecord {
  return isRecord(slide?.design) ? slide.design : {}
}

/** Where a designed slide's texts stand. Not rounded: drawing and editing use the same numbers. */
export function normalizedTextFrames(design: Readonly<SlideDesign> | JsonRecord | null = {}): TextFrames {
  const keys = recordOf(design)
  const read = (key: string, fallback: number, min: number, max: number) => {
    const value = keys[key]
    return clamp(isFiniteNumber(value) ? value : fallback, min, max)
  }
  const { imagePlacement, textZone } = keys
  const beside = imagePlacement === 'left' || imagePlacement === 'right'
  const defaultX = imagePlacement === 'left' ? 0.52 : imagePlacement === 'right' ? 0.06 : 0.08
  const defaultY = textZone === 'top' ? 0.11 : textZone === 'bottom' ? 0.52 : 0.28

  const width = read('textWidth', beside ? 0.41 : 0.84, 0.18, 0.92)
  const height = read('textHeight', 0.48, 0.16, 0.78)
  const legacy: Frame = {
    x: read('textX', defaultX, MARGINS.left, MARGINS.right - width),
    y: read('textY', defaultY, MARGINS.top, MARGINS.bottom - height),
    width,
    height,
  }

  const roleFrame = (role: TextRole, defaultTop: number, defaultHeight: number, maxHeight: number): Frame => {
    const roleHeight = read(`${role}Height`, defaultHeight, MIN_TEXT_FRAME.height, maxHeight)
    const roleWidth = read(`${role}Width`, legacy.width, MIN_TEXT_FRAME.width, 0.92)
    return {
      x: read(`${role}X`, legacy.x, MARGINS.left, MARGINS.right - roleWidth),
      y: read(`${role}Y`, defaultTop, MARGINS.top, MARGINS.bottom - roleHeight),
      width: roleWidth,
      height: roleHeight,
    }
  }
  const title = roleFrame('title', legacy.y, Math.min(0.28, legacy.height * 0.48), 0.58)
  const bodyHeight = Math.max(0.16, legacy.height - title.height - GAP)
  const body = roleFrame('body', legacy.y + title.height + GAP, bodyHeight, 0.68)
  return { title, body, legacy }
}

/** Frames that only touch don't overlap; `gap` is how far each edge may reach into the other frame. */
export function textFramesOverlap(a: Frame, b: Frame, gap = 0): boolean {
  return (
    a.x < b.x + b.width - gap &&
    a.x + a.width > b.x + gap &&
    a.y < b.y + b.height - gap &&
    a.y + a.height > b.y + gap
  )
}

/** Whether a designed slide shows its title or body at all. */
export function isTextRoleVisible(slide: TextFrameSlide | null | undefined, role: TextRole): boolean {
  const design = designOf(slide)
  return (
    design[`${role}Visible`] !== false &&
    design[`${role}Opacity`] !== 0 &&
    plainText(slide?.[role]).trim() !== ''
  )
}

export function validateTextFrames(slide: TextFrameSlide | null = {}): TextFrameValidation {
  const frames = normalizedTextFrames(designOf(slide))
  const titleVisible = isTextRoleVisible(slide, 'title')
  const bodyVisible = isTextRoleVisible(slide, 'body')
  const isInside = ({ x, y, width, height }: Frame) => x >= 0 && y >= 0 && x + width <= 1 && y + height <= 1
  const issues: TextFrameIssue[] = []
  if (!isInside(frames.title) || !isInside(frames.body)) issues.push('text-frame-out-of-bounds')
  if (titleVisible && bodyVisible && textFramesOverlap(frames.title, frames.body, 0.002)) {
    issues.push('title-body-overlap')
  }
  return { valid: issues.length === 0, issues, frames, titleVisible, bodyVisible }
}

/** The design keys that hold a title and a body frame. */
function frameKeys(title: Frame, body: Frame): SlideDesign {
  return {
    titleX: title.x,
    titleY: title.y,
    titleWidth: title.width,
    titleHeight: title.height,
    bodyX: body.x,
    bodyY: body.y,
    bodyWidth: body.width,
    bodyHeight: body.height,
  }
}

/** Moves overlapping texts apart; only when there is no room are both frames made lower. */
export function repairTextFrames(slide: TextFrameSlide | null = {}): {
  design: SlideDesign
  validation: TextFrameValidation
  changed: boolean
} {
  const design: SlideDesign = { ...designOf(slide) }
  const validation = validateTextFrames(slide)
  if (!validation.issues.includes('title-body-overlap')) return { design, validation, changed: false }
  const title = { ...validation.frames.title }
  const body = { ...validation.frames.body }
  if (title.y + title.height + GAP + body.height <= MARGINS.bottom) {
    body.y = title.y + title.height + GAP
  } else if (body.y - title.height - GAP >= MARGINS.top) {
    title.y = body.y - title.height - GAP
  } else {
    const room = MARGINS.bottom - MARGINS.top - GAP
    const factor = Math.min(1, room / (title.height + body.height))
    title.height *= factor
    body.height *= factor
    title.y = MARGINS.top
    body.y = title.y + title.height + GAP
  }
  const repaired = { ...design, ...frameKeys(title, body) }
  return { design: repaired, validation: validateTextFrames({ ...slide, design: repaired }), changed: true }
}

/** What must agree before two slides may share a font size. */
function typographySignature(design: JsonRecord, role: TextRole): string {
  return JSON.stringify([
    design[`${role}FontStyle`] || design.fontStyle || 'classic',
    design[`${role}FontWeight`] ?? null,
    design[`${role}LineHeight`] ?? null,
    design[`${role}TextTransform`] || 'none',
    design.layout || '',
    design.titleScale || '',
  ])
}

/** Gives a text role one font size across a deck, where all slides use the role alike. */
export function harmonizeTypography<Slides>(slides: Slides): Slides {
  if (!Array.isArray(slides) || slides.length < 2) return slides
  const harmonized: unknown[] = slides.map((slide) =>
    isRecord(slide) && isRecord(slide.design) ? { ...slide, design: { ...slide.design } } : slide,
  )
  for (const role of ['title', 'body'] as const) {
    const key = `${role}FontSize`
    const designs = harmonized
      .filter((slide) => isRecord(slide) && isRecord(slide.design) && isTextRoleVisible(slide, role))
      .map((slide) => (slide as { design: JsonRecord }).design)
      .filter((design) => isFiniteNumber(design[key]) && design[key] > 0)
    if (designs.length < 2) continue
    if (new Set(designs.map((design) => typographySignature(design, role))).size > 1) continue
    const sizes = designs.map((design) => design[key] as number).sort((a, b) => a - b)
    if (sizes.at(-1)! / sizes[0]! > 1.25) continue
    const median = sizes[Math.floor(sizes.length / 2)]!
    for (const design of designs) design[key] = median
  }
  return harmonized as Slides
}
