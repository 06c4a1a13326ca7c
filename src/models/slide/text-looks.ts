import { isRecord, type JsonRecord, recordOf, recordsOf } from '../core/json.ts'
import { clamp, isFiniteNumber, roundTo } from '../core/numbers.ts'
import { lowerCaseColor } from './colors.ts'
import type { FontStyleId, TextAlign, TextLook, TextRole } from './slide-types.ts'
import { plainText } from './text-spans.ts'

export const TIKTOK_LOOKS: readonly TextLook[] = Object.freeze([
  'tiktok-classic',
  'tiktok-box',
  'tiktok-plain',
  'tiktok-bar',
])
/** Only these carry a box colour. */
export const BOXED_LOOKS: readonly TextLook[] = Object.freeze(['tiktok-box', 'tiktok-bar'])
export const LOOK_AMOUNT_RANGE = Object.freeze({ min: 0.3, max: 2 })
export const TIKTOK_LOOK_FONT: FontStyleId = 'inter'
export const TIKTOK_LOOK_WEIGHT = 700
export const TIKTOK_DEFAULT_BOX = '#ffffff'

/** The palette of box colours with the ink drawn on each. */
export const TIKTOK_BOX_COLORS: readonly Readonly<{ box: string; ink: string }>[] = Object.freeze(
  [
    { box: '#ffffff', ink: '#000000' },
    { box: '#000000', ink: '#ffffff' },
    { box: '#fe2c55', ink: '#ffffff' },
    { box: '#25f4ee', ink: '#000000' },
    { box: '#f7d046', ink: '#000000' },
    { box: '#ff933d', ink: '#000000' },
    { box: '#3496f0', ink: '#ffffff' },
    { box: '#78c25e', ink: '#ffffff' },
  ].map((color) => Object.freeze(color)),
)

/** Sizes in pixels of the 1080-wide canvas. */
export interface LookMetrics {
  look: TextLook | null
  strokeWidth: number
  strokeColor: string | null
  /** Space kept free on each side of the text frame, so that outline and box stay inside. */
  inset: number
  /** How far a box or bar reaches beyond the text on each side. */
  padX: number
  radius: number
  shadow: { color: string; blur: number; offsetY: number } | null
  /** Of the bar only. */
  opacity?: number
}

export interface LookBox {
  x: number
  y: number
  width: number
  height: number
  radius: number
}

export interface LookOptions {
  boxColor?: unknown
}

export function normalizeTextLook(value: unknown): TextLook | null {
  return TIKTOK_LOOKS.find((look) => look === value) ?? null
}

export function isBoxedLook(look: unknown): boolean {
  return BOXED_LOOKS.some((boxed) => boxed === look)
}

export function normalizeBoxColor(value: unknown, fallback: string = TIKTOK_DEFAULT_BOX): string {
  return lowerCaseColor(value) ?? fallback
}

/** The strength to store; `null` for the normal one, which is never stored. */
export function normalizeLookAmount(value: unknown): number | null {
  if (!isFiniteNumber(value)) return null
  const amount = roundTo(clamp(value, LOOK_AMOUNT_RANGE.min, LOOK_AMOUNT_RANGE.max), 2)
  return amount === 1 ? null : amount
}

export function inkForBox(boxColor: unknown): string {
  const box = normalizeBoxColor(boxColor)
  const known = TIKTOK_BOX_COLORS.find((color) => color.box === box)
  if (known) return known.ink
  const byte = (position: number) => Number.parseInt(box.slice(position, position + 2), 16)
  // Whole numbers: a colour right on the border (0.6 of white) falls on the same side everywhere.
  const brightness = 2126 * byte(1) + 7152 * byte(3) + 722 * byte(5)
  return brightness > 153 * 10_000 ? '#000000' : '#ffffff'
}

export function lookLineHeight(look: unknown): number | null {
  const known = normalizeTextLook(look)
  if (!known) return null
  return isBoxedLook(known) ? 1.3 : 1.16
}

export function tiktokLookMetrics(look: unknown, fontSize: number, amount: unknown = 1): LookMetrics {
  const size = Math.max(1, fontSize || 0)
  const strength = normalizeLookAmount(amount) ?? 1
  const known = normalizeTextLook(look)
  const none: LookMetrics = {
    look: known,
    strokeWidth: 0,
    strokeColor: null,
    inset: 0,
    padX: 0,
    radius: 0,
    shadow: null,
  }
  switch (known) {
    case 'tiktok-classic':
      return {
        ...none,
        strokeWidth: Math.max(4 * Math.min(1, strength), 0.16 * size * strength),
        strokeColor: '#000000',
        inset: (Math.max(4, 0.16 * size) * Math.max(1, strength)) / 2,
        shadow: {
          color: 'rgba(0,0,0,.38)',
          blur: Math.max(2, 0.09 * size),
          offsetY: Math.max(1, 0.035 * size),
        },
      }
    case 'tiktok-box':
      return { ...none, inset: 0.3 * size, padX: 0.3 * size, radius: 0.24 * size * strength }
    case 'tiktok-plain': {
      const alpha = Math.min(0.85, 0.5 * Math.sqrt(strength))
      return {
        ...none,
        shadow: {
          color: `rgba(0,0,0,${alpha.toFixed(3)})`,
          blur: Math.max(3, 0.2 * size * strength),
          offsetY: Math.max(1, 0.045 * size * strength),
        },
      }
    }
    case 'tiktok-bar':
      return {
        ...none,
        inset: 0.42 * size,
        padX: 0.42 * size,
        radius: 0.1 * size,
        opacity: clamp(0.92 * strength, 0.3, 1),
      }
    case null:
      return none
  }
}

/** Computed from the requested size, which fitting only makes smaller: it always suffices. */
export function tiktokFrameInset(look: unknown, fontSize: number, amount: unknown = 1): number {
  return tiktokLookMetrics(look, fontSize, amount).inset
}

/** The one band behind a whole text block. */
export function tiktokBarRect({
  lines = 0,
  size,
  lineHeight = 1.3,
  frameX = 0,
  frameWidth = 0,
  top = 0,
  amount = 1,
}: {
  lines?: number
  size: number
  lineHeight?: number
  frameX?: number
  frameWidth?: number
  top?: number
  amount?: unknown
}): (LookBox & { opacity: number }) | null {
  if (!(lines >= 1) || !(frameWidth > 0)) return null
  const { radius, opacity } = tiktokLookMetrics('tiktok-bar', size, amount)
  const height = lines * size * lineHeight
  return {
    x: frameX,
    y: top,
    width: frameWidth,
    height,
    radius: Math.min(radius, height / 2),
    opacity: opacity!,
  }
}

/** One box per wrapped line, `null` for empty lines. `x` is the text anchor of the alignment. */
export function tiktokLineBoxes({
  widths = [],
  size,
  lineHeight = 1.3,
  x = 0,
  top = 0,
  align = 'left',
  amount = 1,
}: {
  widths?: readonly number[]
  size: number
  lineHeight?: number
  x?: number
  top?: number
  align?: TextAlign
  amount?: unknown
}): (LookBox | null)[] {
  const { padX, radius } = tiktokLookMetrics('tiktok-box', size, amount)
  const step = size * lineHeight
  // A pixel taller than the step: no hairline shows between the boxes of two lines.
  const height = step + 1
  return widths.map((width, index) => {
    if (!(width > 0)) return null
    const textLeft = align === 'center' ? x - width / 2 : align === 'right' ? x - width : x
    return {
      x: textLeft - padX,
      y: top + index * step - (index > 0 ? 0.5 : 0),
      width: width + 2 * padX,
      height,
      radius: Math.min(radius, height / 2),
    }
  })
}

/** What a look sets on a title or body; `null` removes a key. */
export function tiktokDesignChanges(
  role: TextRole,
  look: unknown,
  { boxColor }: LookOptions = {},
): JsonRecord {
  const known = normalizeTextLook(look)
  if (!known) return { [`${role}TextLook`]: null, [`${role}BoxColor`]: null, [`${role}LookAmount`]: null }
  const boxed = isBoxedLook(known)
  return {
    [`${role}TextLook`]: known,
    [`${role}BoxColor`]: boxed ? normalizeBoxColor(boxColor) : null,
    [`${role}FontStyle`]: TIKTOK_LOOK_FONT,
    [`${role}FontWeight`]: TIKTOK_LOOK_WEIGHT,
    [`${role}LineHeight`]: lookLineHeight(known),
    [`${role}Color`]: boxed ? inkForBox(boxColor) : '#ffffff',
    [`${role}Align`]: 'center',
    [`${role}Shadow`]: false,
    [`${role}Highlight`]: 'none',
  }
}

function applyChanges<Value extends JsonRecord>(record: Value, changes: JsonRecord): Value {
  const changed: JsonRecord = { ...record }
  for (const [key, value] of Object.entries(changes)) {
    if (value === null || value === undefined) delete changed[key]
    else changed[key] = value
  }
  return changed as Value
}

export function applyTikTokLookToDesign<Design>(
  design: Design,
  look: unknown,
  options: LookOptions = {},
): Design {
  if (!isRecord(design)) return design
  return applyChanges(design, {
    ...tiktokDesignChanges('title', look, options),
    ...tiktokDesignChanges('body', look, options),
  })
}

/** Keeps the layer's strength, line height, letter spacing and outline. */
export function applyTikTokLookToLayer<Layer>(
  layer: Layer,
  look: unknown,
  { boxColor }: LookOptions = {},
): Layer {
  if (!isRecord(layer) || layer.type !== 'text') return layer
  const known = normalizeTextLook(look)
  if (!known) return applyChanges(layer, { look: null, boxColor: null, lookAmount: null })
  const boxed = isBoxedLook(known)
  return applyChanges(layer, {
    look: known,
    boxColor: boxed ? normalizeBoxColor(boxColor) : null,
    font: TIKTOK_LOOK_FONT,
    weight: TIKTOK_LOOK_WEIGHT,
    color: boxed ? inkForBox(boxColor) : '#ffffff',
    align: 'center',
    shadow: false,
  })
}

export function applyTikTokLookToSlide<Slide>(slide: Slide, look: unknown, options: LookOptions = {}): Slide {
  if (!isRecord(slide)) return slide
  return {
    ...slide,
    ...(isRecord(slide.design) && { design: applyTikTokLookToDesign(slide.design, look, options) }),
    ...(Array.isArray(slide.layers) && {
      layers: slide.layers.map((layer) => applyTikTokLookToLayer(layer, look, options)),
    }),
  }
}

interface LookTarget {
  look: TextLook | null
  boxColor: unknown
}

function lookTargets(slide: unknown): LookTarget[] {
  if (!isRecord(slide)) return []
  const hasText = (value: unknown) => plainText(value).trim() !== ''
  const { design } = slide
  const roles = isRecord(design)
    ? (['title', 'body'] as const)
        .filter((role) => hasText(slide[role]) && design[`${role}Visible`] !== false)
        .map((role) => ({
          look: normalizeTextLook(design[`${role}TextLook`]),
          boxColor: design[`${role}BoxColor`],
        }))
    : []
  const layers = recordsOf(slide.layers)
    .filter((layer) => layer.type === 'text' && layer.visible !== false && hasText(layer.text))
    .map((layer) => ({ look: normalizeTextLook(layer.look), boxColor: layer.boxColor }))
  return [...roles, ...layers]
}

/** Whether the slide has anything that a look could change. */
export function slideHasLookText(slide: unknown): boolean {
  return isRecord(slide) && (isRecord(slide.design) || lookTargets(slide).length > 0)
}

export function slideTikTokLook(slide: unknown): TextLook | 'mixed' | null {
  const targets = lookTargets(slide)
  if (targets.length > 0) {
    const first = targets[0]!.look
    return targets.every((target) => target.look === first) ? first : 'mixed'
  }
  const design = recordOf(recordOf(slide).design)
  const look = normalizeTextLook(design.titleTextLook)
  return look === normalizeTextLook(design.bodyTextLook) ? look : null
}

export function slideTikTokBoxColor(slide: unknown): string {
  const boxed = lookTargets(slide).find(
    (target) => isBoxedLook(target.look) && lowerCaseColor(target.boxColor),
  )
  return normalizeBoxColor(boxed?.boxColor)
}
