import { isRecord, type JsonRecord } from '../core/json.ts'
import { clamp, isFiniteNumber, roundTo } from '../core/numbers.ts'
import { SLIDE_HEIGHT, SLIDE_WIDTH } from './render-formats.ts'
import { SAFE_ZONE_PLATFORMS, type SafeZone, safeZoneRects } from './safe-zones.ts'
import { sharedArea } from './shared-area.ts'
import { sizingContext } from './sizing-context.ts'
import type { Frame, SlideDesign, TextAlign, TextRole } from './slide-types.ts'
import { isTextRoleVisible, MIN_TEXT_FRAME, normalizedTextFrames, repairTextFrames } from './text-frames.ts'
import { tiktokFrameInset } from './text-looks.ts'
import { fontDescription, type MeasureContext } from './text-measure.ts'
import { drawnTextSizing, rankTitle, type TextSizing, textAlign } from './text-sizing.ts'
import { plainText } from './text-spans.ts'
import { applyTextTransform } from './typography.ts'

/*
 * Where text stands that the system places by itself. The same slide gets the same frames in the
 * interface and in the service, and only its frames change.
 */

export interface TextArea {
  left: number
  right: number
  /** Centred text is centred between this edge and the right one, not on the middle of the photo. */
  centerLeft: number
  top: number
  bottom: number
}

interface Column {
  x: number
  width: number
}

interface PlacedSlide {
  title?: string
  body?: string
  design?: SlideDesign | null
}

export const TEXT_ANCHORS = Object.freeze(['hook', 'upper', 'center', 'lower', 'cta'] as const)
export type TextAnchor = (typeof TEXT_ANCHORS)[number]
export type TextPosition = 'upper' | 'center' | 'lower'

/** Text hugs its words, but never gets a column narrower than this. */
const MIN_HUG_WIDTH = 0.2
/** Of a column that words are still to be fitted into. */
const MIN_COLUMN_WIDTH = 0.3
const ROLES: readonly TextRole[] = ['title', 'body']
/** Whatever begins further in stands beside something, and leaves a title no room. */
export const LARGEST_MARGIN = 0.12
/** Where the number of a ranked title ends, which is drawn at the top of the slide. */
const RANK_BOTTOM = 190 / SLIDE_HEIGHT

/** The part of the slide that no platform covers or cuts off. */
function sharedSafeArea(): TextArea {
  const zones = SAFE_ZONE_PLATFORMS.flatMap(safeZoneRects)
  const edges = (kinds: SafeZone['kind'][], edge: (zone: SafeZone) => number) =>
    zones.filter((zone) => kinds.includes(zone.kind)).map(edge)
  const cropWidths = zones.filter((zone) => zone.kind === 'crop' && zone.x === 0).map((zone) => zone.width)
  const left = roundTo(Math.max(0.03, ...cropWidths) + 14 / SLIDE_WIDTH, 4)
  return {
    left,
    right: roundTo(Math.min(0.97, ...edges(['rail', 'badge'], (zone) => zone.x)) - 1 / SLIDE_WIDTH, 4),
    centerLeft: left,
    top: roundTo(Math.max(0.05, ...edges(['badge'], (zone) => zone.y + zone.height)) + 12 / SLIDE_HEIGHT, 4),
    bottom: roundTo(Math.min(0.95, ...edges(['caption'], (zone) => zone.y)) - 20 / SLIDE_HEIGHT, 4),
  }
}

export const GENERATED_TEXT_AREA: Readonly<TextArea> = Object.freeze(sharedSafeArea())

/*
 * New text layers
 */

/** The free spot for a new text layer: the first one in reading order that covers the least. */
export function placeTextLayer(
  layers: readonly unknown[] = [],
  occupied: readonly Frame[] = [],
  size: { width: number; height: number } = { width: 0.62, height: 0.12 },
): { x: number; y: number } {
  const value = (given: unknown) => Number(given) || 0
  const taken = layers
    .filter(isRecord)
    .filter((layer) => layer.visible !== false && layer.opacity !== 0)
    .map(({ x, y, width, height }) => ({
      x: value(x),
      y: value(y),
      width: value(width),
      height: value(height),
    }))
    .concat(occupied.filter((frame) => isFiniteNumber(frame.x)))
  const limit = { x: roundTo(0.98 - size.width, 4), y: roundTo(0.98 - size.height, 4) }
  let best: { x: number; y: number; covered: number } | null = null
  for (let row = 0; row < 10; row++) {
    for (let column = 0; column < 10; column++) {
      const x = roundTo(0.06 + 0.09 * column, 4)
      const y = roundTo(0.06 + 0.09 * row, 4)
      if (x > limit.x || y > limit.y) continue
      const covered = taken.reduce((sum, frame) => {
        const { width, height } = sharedArea({ x, y, ...size }, frame)
        return sum + width * height
      }, 0)
      if (!best || covered < best.covered) best = { x, y, covered }
    }
  }
  return best ? { x: best.x, y: best.y } : { x: Math.max(0, limit.x), y: Math.max(0, limit.y) }
}

/*
 * Anchors
 */

/** Where the text of a generated slide belongs; `textPosition` is what the generator asked for. */
export function generatedTextAnchor({
  index = 0,
  total = 1,
  textPosition,
  body = 'center',
}: {
  index?: number
  total?: number
  textPosition?: unknown
  /** The anchor of the format's middle slides. */
  body?: unknown
} = {}): TextAnchor {
  const hint = textPosition === 'upper' || textPosition === 'lower' ? textPosition : null
  if (index === 0) return hint === 'lower' ? 'lower' : 'hook'
  if (hint) return hint
  if (total > 2 && index === total - 1) return 'cta'
  return TEXT_ANCHORS.find((anchor) => anchor === body) ?? 'center'
}

/** How an image prompt names the place that the text needs. */
export function anchorTextPosition(anchor: unknown): TextPosition {
  if (anchor === 'hook' || anchor === 'upper') return 'upper'
  return anchor === 'lower' || anchor === 'cta' ? 'lower' : 'center'
}

/*
 * Measuring
 */

function measure(ctx: MeasureContext, slide: PlacedSlide, role: TextRole, width: number): TextSizing {
  const { top, bottom } = GENERATED_TEXT_AREA
  const design = { ...slide.design, [`${role}Width`]: width, [`${role}Height`]: bottom - top }
  return drawnTextSizing(ctx, { ...slide, design }, role)
}

/** Leaves a tenth more than the lines take, so that stacked frames stay apart. */
function neededHeight(ctx: MeasureContext, slide: PlacedSlide, role: TextRole, width: number): number {
  const { fit, textTypography, inset } = measure(ctx, slide, role, width)
  const content = fit.lines.length * fit.size * textTypography.lineHeight + 2 * inset
  return (content * 1.1 + 10) / SLIDE_HEIGHT
}

function neededWidth(ctx: MeasureContext, slide: PlacedSlide, role: TextRole, maxWidth: number): number {
  const { fit, textTypography, inset } = measure(ctx, slide, role, maxWidth)
  ctx.font = fontDescription(textTypography.weight, fit.size, textTypography.family)
  const widest = Math.max(0, ...fit.lines.map((line) => ctx.measureText(line).width))
  return Math.min(maxWidth, (widest * 1.04 + 2 * inset + 16) / SLIDE_WIDTH)
}

/** At the requested size, so that fitting doesn't have to break or shrink the word. */
function longestWordWidth(ctx: MeasureContext, slide: PlacedSlide, role: TextRole): number {
  const words = plainText(slide[role]).split(/\s+/)
  const longest = words.reduce((longest, word) => (word.length > longest.length ? word : longest), '')
  if (!longest) return 0
  const { textTypography, requestedSize, look, lookAmount } = measure(ctx, slide, role, 0.5)
  ctx.font = fontDescription(textTypography.weight, requestedSize, textTypography.family)
  const { width } = ctx.measureText(applyTextTransform(longest, textTypography.transform, ctx))
  return (width * 1.06 + 2 * tiktokFrameInset(look, requestedSize, lookAmount)) / SLIDE_WIDTH
}

/*
 * Columns
 */

function fullColumn(area: TextArea, align: TextAlign): Column {
  const x = align === 'center' ? area.centerLeft : area.left
  return { x, width: area.right - x }
}

function hugColumn(column: Column, wantedWidth: number, align: TextAlign): Column {
  const width = Math.min(column.width, wantedWidth)
  const free = column.width - width
  return { x: column.x + (align === 'center' ? free / 2 : align === 'right' ? free : 0), width }
}

/** The horizontal span of a frame, held inside the safe area. */
export function safeFrameColumn(
  design: SlideDesign | null = {},
  role: TextRole = 'title',
  area: TextArea = GENERATED_TEXT_AREA,
): Column {
  const keys = design ?? {}
  const [ownX, ownWidth] = [keys[`${role}X`], keys[`${role}Width`]]
  const x = isFiniteNumber(ownX) ? ownX : area.centerLeft
  const frameWidth = isFiniteNumber(ownWidth) ? ownWidth : area.right - area.centerLeft
  let left = Math.max(area.left, x)
  let right = Math.min(area.right, x + frameWidth)
  if (textAlign(keys, role) === 'center') {
    const middle = clamp(x + frameWidth / 2, area.left + 0.15, area.right - 0.15)
    const half = Math.min(middle - area.left, area.right - middle, frameWidth / 2)
    left = middle - half
    right = middle + half
  }
  const width = Math.min(area.right - area.left, Math.max(MIN_COLUMN_WIDTH, right - left))
  return { x: roundTo(clamp(left, area.left, area.right - width), 4), width: roundTo(width, 4) }
}

/**
 * For texts that are fitted again. Frames that hug short words are narrower than any column, which would grow from
 * their left edge and take centred words out of the middle.
 */
export function withWholeColumns(design: SlideDesign): SlideDesign {
  const columns = ROLES.map((role): SlideDesign => {
    const [x, width] = [design[`${role}X`], design[`${role}Width`]]
    if (!isFiniteNumber(x) || !isFiniteNumber(width) || width >= MIN_COLUMN_WIDTH) return {}
    const align = textAlign(design, role)
    const grown = MIN_COLUMN_WIDTH - width
    const start = x - (align === 'center' ? grown / 2 : align === 'right' ? grown : 0)
    return { [`${role}X`]: start, [`${role}Width`]: MIN_COLUMN_WIDTH }
  })
  return Object.assign({}, design, ...columns)
}

function frameKeys(role: TextRole, frame: Frame): SlideDesign {
  return {
    [`${role}X`]: roundTo(frame.x, 4),
    [`${role}Y`]: roundTo(frame.y, 4),
    [`${role}Width`]: roundTo(frame.width, 4),
    [`${role}Height`]: roundTo(frame.height, 4),
  }
}

/*
 * Generated slides
 */

export interface PlaceOptions {
  anchor?: unknown
  area?: TextArea
  ctx?: MeasureContext
  /** Between title and body. */
  gap?: number
  /** Reserves room above the text, for instance for an accent in the corner. */
  minTop?: number
}

function blockTop(anchor: unknown, area: TextArea, height: number): number {
  switch (anchor) {
    case 'upper':
      return area.top + 0.04
    case 'lower':
      return area.bottom - 0.03 - height
    case 'hook':
      return 0.33 - height / 2
    case 'cta':
      return 0.62 - height / 2
    default:
      return 0.45 - height / 2
  }
}

/** A text that shows nothing still gets a frame that can be typed into, beside the other one. */
function frameForEmptyRole(role: TextRole, block: { top: number; bottom: number }, area: TextArea): number {
  const { height } = MIN_TEXT_FRAME
  const gap = 0.022
  const below = block.bottom + gap
  const above = block.top - height - gap
  if (role === 'body') return below + height <= area.bottom ? below : Math.max(area.top, above)
  return above >= area.top ? above : Math.min(area.bottom - height, below)
}

/** Sizes the frames of a generated slide to their text and stacks them inside the safe area. */
export function placeGeneratedText<Slide extends PlacedSlide>(
  slide: Slide,
  {
    anchor = 'center',
    area = GENERATED_TEXT_AREA,
    ctx = sizingContext(),
    gap = 0.022,
    minTop = 0,
  }: PlaceOptions = {},
): Slide {
  const design = slide.design
  if (!isRecord(design)) return slide
  const written = ROLES.filter((role) => isTextRoleVisible(slide, role))
  if (written.length === 0) return slide

  // A ranked title is going to stand below its number.
  const measured = { ...slide, design: { ...design, titleY: RANK_BOTTOM } }
  const texts = written.map((role) => {
    const align = textAlign(design, role)
    const full = fullColumn(area, align)
    const wanted = Math.max(Math.min(full.width, MIN_HUG_WIDTH), neededWidth(ctx, measured, role, full.width))
    const column = hugColumn(full, wanted, align)
    const height = Math.max(MIN_TEXT_FRAME.height, neededHeight(ctx, measured, role, column.width))
    return { role, ...column, height }
  })
  const gaps = texts.length > 1 ? gap : 0
  const textHeight = texts.reduce((sum, text) => sum + text.height, 0)
  const room = area.bottom - area.top
  const squeeze = Math.min(1, (room - gaps) / textHeight)
  const blockHeight = textHeight * squeeze + gaps
  const rankBottom = written[0] === 'title' && rankTitle(slide.title) ? RANK_BOTTOM : 0
  const top = clamp(
    Math.max(blockTop(anchor, area, blockHeight), minTop, rankBottom),
    area.top,
    Math.max(area.top, area.bottom - blockHeight),
  )

  let placed: SlideDesign = { ...design }
  let y = top
  for (const { role, x, width, height } of texts) {
    placed = { ...placed, ...frameKeys(role, { x, y, width, height: height * squeeze }) }
    y += height * squeeze + gaps
  }
  const block = { top: roundTo(top, 4), bottom: y - gaps }
  for (const role of ROLES) {
    if (written.includes(role)) continue
    const column = fullColumn(area, textAlign(design, role))
    const frame = { ...column, y: frameForEmptyRole(role, block, area), height: MIN_TEXT_FRAME.height }
    placed = { ...placed, ...frameKeys(role, frame) }
  }
  const [first, last] = [written[0]!, written.at(-1)!]
  const bottom = placed[`${last}Y`]! + placed[`${last}Height`]!
  return {
    ...slide,
    design: {
      ...placed,
      textX: placed[`${first}X`],
      textY: placed[`${first}Y`],
      textWidth: Math.max(...written.map((role) => placed[`${role}Width`]!)),
      textHeight: roundTo(clamp(bottom - placed[`${first}Y`]!, 0.16, 0.78), 4),
    },
  }
}

/*
 * Chosen by hand
 */

const ZONE_ANCHORS = { top: 'upper', middle: 'center', bottom: 'lower' } as const
export type TextZone = keyof typeof ZONE_ANCHORS

/** What the texts of a slide take up together, if they have places of their own. */
function textBlock(slide: PlacedSlide): { top: number; height: number } | null {
  const design = slide.design ?? {}
  if (!isFiniteNumber(design.titleY) && !isFiniteNumber(design.bodyY)) return null
  const frames = normalizedTextFrames(design)
  const shown = ROLES.filter((role) => isTextRoleVisible(slide, role)).map((role) => frames[role])
  if (shown.length === 0) return null
  const top = Math.min(...shown.map(({ y }) => y))
  return { top, height: Math.max(...shown.map(({ y, height }) => y + height)) - top }
}

const zoneTop = (zone: TextZone, height: number) => blockTop(ZONE_ANCHORS[zone], GENERATED_TEXT_AREA, height)

/** Where the texts are, also after they were moved by hand. */
export function textZoneOf(slide: PlacedSlide): TextZone {
  const block = textBlock(slide)
  if (!block) return slide.design?.textZone ?? 'middle'
  const distance = (zone: TextZone) => Math.abs(zoneTop(zone, block.height) - block.top)
  return (['middle', 'top', 'bottom'] as const).reduce((best, zone) =>
    distance(zone) < distance(best) ? zone : best,
  )
}

/** Moves both texts as they stand to each other. */
export function moveToTextZone(slide: PlacedSlide, textZone: TextZone): SlideDesign {
  const block = textBlock(slide)
  if (!block) return { textZone }
  const { top, bottom } = GENERATED_TEXT_AREA
  const { title, body } = normalizedTextFrames(slide.design)
  const wanted = clamp(zoneTop(textZone, block.height), top, Math.max(top, bottom - block.height))
  const by = wanted - block.top
  return { textZone, titleY: roundTo(title.y + by, 4), bodyY: roundTo(body.y + by, 4) }
}

/*
 * Frames of a template
 */

export interface FitOptions {
  area?: TextArea
  ctx?: MeasureContext
  /** Smaller stored font sizes are raised to this. */
  minSize?: number
  /** Shrinks oversized frames to their text. */
  hug?: boolean
}

interface FitRequest extends Required<FitOptions> {
  slide: PlacedSlide
  role: TextRole
}

/** The column a template's text needs: in the safe area, and wide enough for its longest word. */
function fitColumn({ slide, role, area, ctx, hug }: FitRequest): Column {
  const design = slide.design ?? {}
  const align = textAlign(design, role)
  const full = fullColumn(area, align)
  const word = longestWordWidth(ctx, slide, role)
  let column = safeFrameColumn(design, role, area)
  if (word > column.width) {
    // A text at the slide's left margin stays in line with the other one.
    const isAtMargin = align === 'left' && column.x <= LARGEST_MARGIN
    const width = Math.min(isAtMargin ? area.right - column.x : full.width, word)
    const grown = width - column.width
    const x = column.x - (align === 'center' ? grown / 2 : align === 'right' ? grown : 0)
    column = { x: roundTo(clamp(x, full.x, full.x + full.width - width), 4), width: roundTo(width, 4) }
  }
  if (!hug) return column
  const text = neededWidth(ctx, slide, role, column.width)
  const wanted = Math.max(Math.min(column.width, MIN_HUG_WIDTH), word, text)
  return column.width > wanted + 0.04 ? hugColumn(column, wanted, align) : column
}

function fitFrame(request: FitRequest): SlideDesign {
  const { slide, role, area, ctx, hug } = request
  const design = slide.design ?? {}
  const column = fitColumn(request)
  const room = area.bottom - area.top
  const needed = Math.min(room, neededHeight(ctx, slide, role, column.width))
  const [ownY, ownHeight] = [design[`${role}Y`], design[`${role}Height`]]
  const startHeight = hug ? MIN_TEXT_FRAME.height : isFiniteNumber(ownHeight) ? ownHeight : 0.2
  let y = clamp(isFiniteNumber(ownY) ? ownY : 0.3, area.top, area.bottom - 0.06)
  let height = Math.min(room, Math.max(needed, startHeight))
  if (y + height > area.bottom) {
    if (area.bottom - y >= needed) height = area.bottom - y
    else y = Math.max(area.top, area.bottom - height)
  }
  y = roundTo(y, 4)
  return frameKeys(role, { ...column, y, height: Math.min(height, area.bottom - y) })
}

/** Brings two frames that had to be moved apart back between the edges of the area. */
function stackInArea(design: SlideDesign, area: TextArea): SlideDesign {
  const gap = 0.02
  const [upper, lower]: TextRole[] = design.titleY! < design.bodyY! ? ['title', 'body'] : ['body', 'title']
  const upperHeight = design[`${upper!}Height`]!
  const lowerHeight = design[`${lower!}Height`]!
  const upperY = Math.max(area.top, design[`${upper!}Y`]!)
  const lowerY = Math.max(
    design[`${lower!}Y`]!,
    upperY > design[`${upper!}Y`]! ? upperY + upperHeight + gap : 0,
  )
  if (lowerY + lowerHeight <= area.bottom) {
    return { ...design, [`${upper!}Y`]: upperY, [`${lower!}Y`]: lowerY }
  }
  const total = upperHeight + lowerHeight + gap
  const room = area.bottom - Math.max(area.top, Math.min(upperY, area.bottom - total))
  const factor = Math.min(1, (room - gap) / (total - gap))
  const y = roundTo(area.bottom - Math.min(total, room), 4)
  const height = roundTo(upperHeight * factor, 4)
  const below = roundTo(y + height + gap, 4)
  return {
    ...design,
    [`${upper!}Y`]: y,
    [`${upper!}Height`]: height,
    [`${lower!}Y`]: below,
    [`${lower!}Height`]: roundTo(Math.min(lowerHeight * factor, area.bottom - below), 4),
  }
}

/** Moves a template's own frames just enough to lie inside the safe area. */
export function fitDesignToSafeArea<Slide extends PlacedSlide>(
  slide: Slide,
  { area = GENERATED_TEXT_AREA, ctx = sizingContext(), minSize = 26, hug = false }: FitOptions = {},
): Slide {
  if (!isRecord(slide.design)) return slide
  const written = ROLES.filter((role) => isTextRoleVisible(slide, role))
  let design: SlideDesign = { ...slide.design }
  for (const role of written) {
    const size = design[`${role}FontSize`]
    if (isFiniteNumber(size) && size < minSize) design = { ...design, [`${role}FontSize`]: minSize }
    design = { ...design, ...fitFrame({ slide: { ...slide, design }, role, area, ctx, minSize, hug }) }
  }
  if (written.length > 1) {
    const repaired = repairTextFrames({ ...slide, design })
    if (repaired.changed) design = stackInArea(repaired.design, area)
  }
  const rounded: JsonRecord = { ...design }
  for (const role of ROLES) {
    for (const key of [`${role}X`, `${role}Y`, `${role}Width`, `${role}Height`]) {
      if (isFiniteNumber(rounded[key])) rounded[key] = roundTo(rounded[key], 4)
    }
  }
  return { ...slide, design: rounded }
}
