import { clipText } from '../core/clip-text.ts'
import { isRecord, type JsonRecord } from '../core/json.ts'
import { clamp, isFiniteNumber, roundTo } from '../core/numbers.ts'
import { textForm } from '../core/text.ts'
import { lowerCaseColor } from './colors.ts'
import { isImageSource } from './image-source.ts'
import { SLIDE_HEIGHT, SLIDE_WIDTH } from './render-formats.ts'
import { sharedArea } from './shared-area.ts'
import type { Frame, ImageLayer } from './slide-types.ts'

export const STICKER_OUTLINE_MAX = 40
/** Width that switching the outline on gives. */
export const STICKER_OUTLINE_DEFAULT = 14
/** Drag-and-drop data type of the sticker sheet. */
export const STICKER_MIME = 'application/x-radarez-sticker'

export const STICKER_STYLE_KEYS = Object.freeze([
  'flipX',
  'flipY',
  'outlineWidth',
  'outlineColor',
  'shadow',
  'behindText',
] as const)

type StickerStyleKey = (typeof STICKER_STYLE_KEYS)[number]
export type StickerStyle = Pick<ImageLayer, StickerStyleKey>
export type StickerStylePatch = { [Key in StickerStyleKey]: StickerStyle[Key] | undefined }

export type StickerPayload =
  { kind: 'icon'; name: string } | { kind: 'image'; url: string; width: number; height: number; name: string }

/** The calm spots that a sticker prefers, best first, as centre points. */
export const ANCHORS = Object.freeze([
  { x: 0.78, y: 0.2 },
  { x: 0.22, y: 0.2 },
  { x: 0.78, y: 0.78 },
  { x: 0.22, y: 0.78 },
  { x: 0.5, y: 0.14 },
  { x: 0.5, y: 0.84 },
  { x: 0.5, y: 0.5 },
])

export function normalizeStickerStyle(layer: object = {}): StickerStyle {
  const { flipX, flipY, outlineWidth, outlineColor, shadow, behindText } = layer as JsonRecord
  const width = typeof outlineWidth === 'string' ? Number(outlineWidth) : outlineWidth
  return {
    ...(flipX === true && { flipX }),
    ...(flipY === true && { flipY }),
    ...(isFiniteNumber(width) &&
      width >= 1 && {
        outlineWidth: Math.round(Math.min(width, STICKER_OUTLINE_MAX)),
        outlineColor: lowerCaseColor(outlineColor) ?? '#ffffff',
      }),
    ...(shadow === true && { shadow }),
    ...(behindText === true && { behindText }),
  }
}

/** Names every style key, so that applying the patch also removes what ends unset. */
export function stickerStylePatch(layer: object, changes: object): StickerStylePatch {
  const current = normalizeStickerStyle(layer)
  const style = normalizeStickerStyle({ ...current, ...changes })
  return Object.fromEntries(STICKER_STYLE_KEYS.map((key) => [key, style[key]])) as StickerStylePatch
}

/** The default frame of a picture; `aspect` is its width divided by its height. */
export function stickerSize(aspect?: unknown, width?: unknown): { width: number; height: number } {
  const ratio = isFiniteNumber(aspect) && aspect > 0 ? clamp(aspect, 0.2, 5) : 1
  let frameWidth = isFiniteNumber(width) ? width : clamp(0.22 * Math.sqrt(ratio), 0.18, 0.28)
  let height = (frameWidth * SLIDE_WIDTH) / (ratio * SLIDE_HEIGHT)
  if (height > 0.3) {
    frameWidth *= 0.3 / height
    height = 0.3
  }
  return { width: roundTo(frameWidth, 4), height: roundTo(height, 4) }
}

interface StickerSpot {
  x: number
  y: number
  cost: number
  /** How much of the sticker would lie on text or platform controls. */
  clash: number
}

interface Obstacles {
  text: Frame[]
  zones: Frame[]
  layers: Frame[]
}

const TOLERANCE = 1e-9

function usableFrames(frames: readonly Frame[]): Frame[] {
  return frames.filter(
    (frame) =>
      isRecord(frame) &&
      [frame.x, frame.y, frame.width, frame.height].every(isFiniteNumber) &&
      frame.width > 0 &&
      frame.height > 0,
  )
}

/** Overlap with all obstacles as a share of the frame's own area. */
function coveredShare(frame: Frame, obstacles: readonly Frame[]): number {
  let area = 0
  for (const other of obstacles) {
    const { width, height } = sharedArea(frame, other)
    area += width * height
  }
  return area / (frame.width * frame.height)
}

function distanceToAnchors(frame: Frame): number {
  const centerX = frame.x + frame.width / 2
  const centerY = frame.y + frame.height / 2
  const distances = ANCHORS.map((anchor, rank) => {
    const dy = ((centerY - anchor.y) * SLIDE_HEIGHT) / SLIDE_WIDTH
    return Math.hypot(centerX - anchor.x, dy) + 0.03 * rank
  })
  return Math.min(...distances)
}

function bestSpot(size: { width: number; height: number }, obstacles: Obstacles): StickerSpot | null {
  const margin = 0.04
  const step = 0.02
  const columns = Math.floor((1 - 2 * margin - size.width + TOLERANCE) / step)
  const rows = Math.floor((1 - 2 * margin - size.height + TOLERANCE) / step)
  let best: StickerSpot | null = null
  for (let row = 0; row <= rows; row++) {
    for (let column = 0; column <= columns; column++) {
      const frame = { x: margin + column * step, y: margin + row * step, ...size }
      const text = coveredShare(frame, obstacles.text)
      const zones = coveredShare(frame, obstacles.zones)
      const layers = coveredShare(frame, obstacles.layers)
      const cost = 10 * text + 6 * zones + 3 * layers + distanceToAnchors(frame)
      if (!best || cost < best.cost - TOLERANCE) best = { x: frame.x, y: frame.y, cost, clash: text + zones }
    }
  }
  return best
}

/** Finds a free spot for a new sticker, or takes the point where it was dropped. */
export function placeSticker({
  aspect = 1,
  width,
  text = [],
  zones = [],
  layers = [],
  drop = null,
}: {
  aspect?: number
  width?: number
  text?: readonly Frame[]
  zones?: readonly Frame[]
  layers?: readonly Frame[]
  drop?: { x: number; y: number } | null
} = {}): Frame {
  let size = stickerSize(aspect, width)
  if (drop && isFiniteNumber(drop.x) && isFiniteNumber(drop.y)) {
    return {
      x: roundTo(clamp(drop.x - size.width / 2, 0, 1 - size.width), 4),
      y: roundTo(clamp(drop.y - size.height / 2, 0, 1 - size.height), 4),
      ...size,
    }
  }
  const obstacles = { text: usableFrames(text), zones: usableFrames(zones), layers: usableFrames(layers) }
  let best = bestSpot(size, obstacles)
  // A smaller sticker is better than one that covers text or platform controls.
  for (let attempt = 0; attempt < 2 && best && best.clash > 0.02; attempt++) {
    const smaller = { width: roundTo(size.width * 0.8, 4), height: roundTo(size.height * 0.8, 4) }
    const spot = smaller.width < 0.12 ? null : bestSpot(smaller, obstacles)
    if (!spot || spot.clash >= best.clash) break
    best = spot
    size = smaller
  }
  const { x, y } = best ?? { x: (1 - size.width) / 2, y: (1 - size.height) / 2 }
  return { x: roundTo(x, 4), y: roundTo(y, 4), ...size }
}

/** A new sticker lies over the photo and earlier artwork, but under the extra texts. */
export function insertBelowText<Layer>(layers: readonly Layer[] = [], layer: Layer): Layer[] {
  const firstText = layers.findIndex((other) => isRecord(other) && other.type === 'text')
  return layers.toSpliced(firstText < 0 ? layers.length : firstText, 0, layer)
}

function parseRecord(data: unknown): unknown {
  if (typeof data !== 'string') return data
  try {
    return JSON.parse(data)
  } catch {
    return null
  }
}

/** What was dropped on the slide; `null` unless it is an icon or a picture that a slide may show. */
export function parseStickerPayload(data: unknown): StickerPayload | null {
  const payload = parseRecord(data)
  if (!isRecord(payload)) return null
  const { kind, name, url } = payload
  if (kind === 'icon' && typeof name === 'string') return { kind, name }
  if (kind !== 'image' || !isImageSource(url)) return null
  const pixels = (value: unknown) => {
    const read = Number(textForm(value))
    return Number.isFinite(read) ? read : 0
  }
  return {
    kind,
    url,
    width: pixels(payload.width),
    height: pixels(payload.height),
    name: clipText(textForm(name), 150),
  }
}
