import { clipText } from '../core/clip-text.ts'
import { isRecord, type JsonRecord } from '../core/json.ts'
import { clamp, isFiniteNumber, roundTo } from '../core/numbers.ts'
import { randomUuid } from '../core/random-uuid.ts'
import { textForm } from '../core/text.ts'
import { isColor } from './colors.ts'
import { normalizeIconLayer } from './icons.ts'
import { isImageSource } from './image-source.ts'
import { normalizeTextLayerStyle } from './slide-schema.ts'
import type {
  Frame,
  IconLayer,
  ImageLayer,
  LineLayer,
  SlideLayer,
  TextAlign,
  TextLayer,
  TextRole,
} from './slide-types.ts'
import { normalizeStickerStyle } from './stickers.ts'
import { normalizedTextFrames } from './text-frames.ts'
import { isBoxedLook, normalizeBoxColor, normalizeLookAmount, normalizeTextLook } from './text-looks.ts'
import { clipTextSpans } from './text-spans.ts'

export const MAX_LAYERS = 20

/**
 * The limits of a layer. The editor brings values into them, the validator of stored slides refuses what
 * lies outside: one table, so that a saved slide is the slide that was edited.
 */
export const LAYER_RANGES = Object.freeze({
  x: { min: 0, max: 0.97, fallback: 0.1 },
  y: { min: 0, max: 0.97, fallback: 0.1 },
  width: { min: 0.02, max: 1, fallback: 0.8 },
  height: { min: 0.02, max: 1, fallback: 0.2 },
  opacity: { min: 0, max: 1, fallback: 1 },
  rotation: { min: -180, max: 180, fallback: 0 },
})
export const LAYER_WEIGHT = Object.freeze({ min: 100, max: 900, fallback: 400 })
/** In pixels of the 1080-wide slide, as the line width is. */
export const LAYER_TEXT_SIZE = Object.freeze({ min: 2, max: 160, fallback: 36 })
export const LAYER_LINE_WIDTH = Object.freeze({ min: 1, max: 80, fallback: 8 })
/** Visible characters. */
const LAYER_TEXT_LENGTH = 1000
const LAYER_FONT_LENGTH = 40
const PURPOSE_LENGTH = 120

/** Where layers may lie, and where a slide's own title and body may. */
export const EXTRA_BOUNDS = Object.freeze({ left: 0, right: 1, top: 0, bottom: 1 })
export const BASE_BOUNDS = Object.freeze({ left: 0.03, right: 0.97, top: 0.05, bottom: 0.95 })

export interface LayerGeometryOptions {
  /** The frame belongs to the slide's own title or body. */
  base?: boolean
  kind?: TextRole
}

export function isLayerId(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z0-9][\w-]{0,63}$/i.test(value)
}

export function createLayerId(): string {
  return `layer-${randomUuid()}`
}

export function clampLayer(value: unknown, fallback: number, min: number, max: number): number {
  return clamp(isFiniteNumber(value) ? value : fallback, min, max)
}

function readRange(
  value: unknown,
  { fallback, min, max }: { fallback: number; min: number; max: number },
): number {
  return clampLayer(value, fallback, min, max)
}

/** The role tag of an icon or line, such as "editorial-underline". */
export function layerPurpose({ purpose }: JsonRecord): { purpose?: string } {
  const text = typeof purpose === 'string' ? clipText(purpose.trim(), PURPOSE_LENGTH).trimEnd() : ''
  return text ? { purpose: text } : {}
}

export function textLayerFields(layer: JsonRecord): Omit<TextLayer, keyof LayerBase | 'type'> {
  const look = normalizeTextLook(layer.look)
  const lookAmount = normalizeLookAmount(layer.lookAmount)
  return {
    text: clipTextSpans(layer.text, LAYER_TEXT_LENGTH),
    font: textForm(layer.font).slice(0, LAYER_FONT_LENGTH) || 'classic',
    weight: Math.round(readRange(layer.weight, LAYER_WEIGHT)),
    size: roundTo(readRange(layer.size, LAYER_TEXT_SIZE), 2),
    color: isColor(layer.color) ? layer.color : '#ffffff',
    align: layer.align === 'center' || layer.align === 'right' ? (layer.align as TextAlign) : 'left',
    shadow: layer.shadow === true,
    ...(look && {
      look,
      ...(isBoxedLook(look) && { boxColor: normalizeBoxColor(layer.boxColor) }),
      ...(lookAmount !== null && { lookAmount }),
    }),
    ...normalizeTextLayerStyle(layer),
  }
}

export function lineLayerFields(layer: JsonRecord): Omit<LineLayer, keyof LayerBase | 'type'> {
  const width = typeof layer.strokeWidth === 'string' ? Number(layer.strokeWidth) : layer.strokeWidth
  return {
    color: isColor(layer.color) ? layer.color : '#cbb8f4',
    strokeWidth: readRange(width || undefined, LAYER_LINE_WIDTH),
    cap: layer.cap === 'butt' || layer.cap === 'square' ? layer.cap : 'round',
    ...layerPurpose(layer),
  }
}

export function iconLayerFields(layer: JsonRecord): Omit<IconLayer, keyof LayerBase | 'type'> {
  return { ...normalizeIconLayer(layer), ...layerPurpose(layer) }
}

export function imageLayerFields(layer: JsonRecord): Omit<ImageLayer, keyof LayerBase | 'type'> {
  return { src: textForm(layer.src), ...normalizeStickerStyle(layer) }
}

/** What every layer has, whatever its type. */
export type LayerBase = Pick<
  SlideLayer,
  'id' | 'x' | 'y' | 'width' | 'height' | 'visible' | 'opacity' | 'rotation' | 'locked' | 'groupId'
>

/** The marks that are stored only when set. */
export function layerMarks({ locked, groupId }: JsonRecord): Pick<LayerBase, 'locked' | 'groupId'> {
  return { ...(locked === true && { locked }), ...(isLayerId(groupId) && { groupId }) }
}

function readLayerBase(layer: JsonRecord): Omit<LayerBase, 'id'> {
  const read = (key: keyof typeof LAYER_RANGES) => roundTo(readRange(layer[key], LAYER_RANGES[key]), 4)
  const width = read('width')
  const height = read('height')
  return {
    x: roundTo(Math.min(read('x'), 1 - width), 4),
    y: roundTo(Math.min(read('y'), 1 - height), 4),
    width,
    height,
    visible: layer.visible !== false,
    opacity: read('opacity'),
    rotation: read('rotation'),
    ...layerMarks(layer),
  }
}

/** Reads any stored or half-built layer; `null` when there is nothing to read. */
export function normalizeClientLayer(layer: unknown, index = 0): SlideLayer | null {
  if (!isRecord(layer)) return null
  const id = isLayerId(layer.id) ? layer.id : `layer-${index + 1}`
  const base = readLayerBase(layer)
  switch (layer.type) {
    case 'image':
      return { id, type: 'image', ...base, ...imageLayerFields(layer) }
    case 'icon':
      return { id, type: 'icon', ...base, ...iconLayerFields(layer) }
    case 'line':
      return { id, type: 'line', ...base, ...lineLayerFields(layer) }
    default:
      return { id, type: 'text', ...base, ...textLayerFields(layer) }
  }
}

/** The first layer with an id keeps it; a later one, and one without a usable id, gets a free one. */
function withUniqueIds(layers: SlideLayer[], given: readonly unknown[]): SlideLayer[] {
  const taken = new Set<string>()
  const owners = layers.map((layer, index) => {
    const isOwner = layer.id === given[index] && !taken.has(layer.id)
    if (isOwner) taken.add(layer.id)
    return isOwner
  })
  return layers.map((layer, index) => {
    if (owners[index]) return layer
    let id = layer.id
    for (let number = 1; taken.has(id); number++) id = `layer-${number}`
    taken.add(id)
    return id === layer.id ? layer : { ...layer, id }
  })
}

/**
 * The layers as the editor works with them. Everything given out here can be stored: pictures from
 * elsewhere, which the service refuses with the whole slide, are left out.
 */
export function normalizeClientLayers(layers: unknown): SlideLayer[] {
  if (!Array.isArray(layers)) return []
  const readable = layers
    .slice(0, MAX_LAYERS)
    .map((given: unknown, index) => ({ given, layer: normalizeClientLayer(given, index) }))
    .filter((entry): entry is { given: JsonRecord; layer: SlideLayer } => {
      return entry.layer !== null && (entry.layer.type !== 'image' || isImageSource(entry.layer.src))
    })
  return withUniqueIds(
    readable.map((entry) => entry.layer),
    readable.map((entry) => entry.given.id),
  )
}

function toNumber(value: unknown): unknown {
  return typeof value === 'string' && value.trim() !== '' ? Number(value) : value
}

/** Brings a frame into bounds, whatever was typed into its fields; everything else of the record stays. */
export function clampLayerGeometry<Value extends object>(
  frame: Value,
  { base = false, kind = 'title' }: LayerGeometryOptions = {},
): Value & Frame {
  const given = frame as JsonRecord
  const [x, y, width, height] = [given.x, given.y, given.width, given.height].map(toNumber)
  if (base) {
    const keys = { [`${kind}X`]: x, [`${kind}Y`]: y, [`${kind}Width`]: width, [`${kind}Height`]: height }
    return { ...frame, ...normalizedTextFrames(keys)[kind] }
  }
  const clampedWidth = clampLayer(width, 0.02, 0.02, 1)
  const clampedHeight = clampLayer(height, 0.02, 0.02, 1)
  return {
    ...frame,
    x: clampLayer(x, 0, 0, 1 - clampedWidth),
    y: clampLayer(y, 0, 0, 1 - clampedHeight),
    width: clampedWidth,
    height: clampedHeight,
  }
}

export function alignedLayerGeometry<Value extends object>(
  frame: Value,
  horizontal: 'left' | 'center' | 'right' | null | undefined,
  vertical: 'top' | 'middle' | 'bottom' | null | undefined,
  options: LayerGeometryOptions = {},
): Value & Frame {
  const clamped = clampLayerGeometry(frame, options)
  const bounds = options.base ? BASE_BOUNDS : EXTRA_BOUNDS
  const { width, height } = clamped
  const xs = {
    left: bounds.left,
    center: bounds.left + (bounds.right - bounds.left - width) / 2,
    right: bounds.right - width,
  }
  const ys = {
    top: bounds.top,
    middle: bounds.top + (bounds.bottom - bounds.top - height) / 2,
    bottom: bounds.bottom - height,
  }
  return {
    ...clamped,
    x: horizontal ? (xs[horizontal] ?? clamped.x) : clamped.x,
    y: vertical ? (ys[vertical] ?? clamped.y) : clamped.y,
  }
}
