import { isRecord, type JsonRecord } from '../core/json.ts'
import { clamp, isFiniteNumber, roundTo } from '../core/numbers.ts'
import { lowerCaseColor } from './colors.ts'

/** The version that every writer produces. Version 2 added the typography of text layers. */
export const SLIDE_SCHEMA_VERSION = 2

/** Drawing values only: a default is never written into a stored layer. */
export const TEXT_LAYER_DEFAULTS = Object.freeze({
  lineHeight: 1.2,
  letterSpacing: 0,
  strokeWidth: 0,
  strokeColor: '#111118',
})

export const TEXT_LAYER_LIMITS = Object.freeze({
  lineHeight: Object.freeze({ min: 0.8, max: 2.4 }),
  letterSpacing: Object.freeze({ min: -0.1, max: 0.5 }),
  strokeWidth: Object.freeze({ min: 0.01, max: 0.25 }),
})

/** `lineHeight` counts font sizes, `letterSpacing` and `strokeWidth` are fractions of one. */
export interface TextLayerStyle {
  lineHeight?: number
  letterSpacing?: number
  strokeWidth?: number
  strokeColor?: string
}

export interface EffectiveTextLayerStyle extends Required<TextLayerStyle> {
  /** Lines stand in centred boxes only when the layer states its line height, even if it is the default. */
  explicitLineHeight: boolean
}

const STYLE_FIELDS = ['lineHeight', 'letterSpacing', 'strokeWidth', 'strokeColor'] as const

export function slideSchemaVersion(slide: unknown): number {
  const version = isRecord(slide) ? slide.schemaVersion : undefined
  return Number.isInteger(version) && (version as number) >= 1 ? (version as number) : 1
}

export function normalizeTextLayerStyle(layer: object = {}): TextLayerStyle {
  const given = layer as JsonRecord
  const style: TextLayerStyle = {}
  if (isFiniteNumber(given.lineHeight)) {
    const { min, max } = TEXT_LAYER_LIMITS.lineHeight
    style.lineHeight = roundTo(clamp(given.lineHeight, min, max), 2)
  }
  if (isFiniteNumber(given.letterSpacing)) {
    const { min, max } = TEXT_LAYER_LIMITS.letterSpacing
    const spacing = roundTo(clamp(given.letterSpacing, min, max), 3)
    if (spacing !== 0) style.letterSpacing = spacing
  }
  if (isFiniteNumber(given.strokeWidth) && given.strokeWidth > 0) {
    const { min, max } = TEXT_LAYER_LIMITS.strokeWidth
    style.strokeWidth = roundTo(clamp(given.strokeWidth, min, max), 3)
    style.strokeColor = lowerCaseColor(given.strokeColor) ?? TEXT_LAYER_DEFAULTS.strokeColor
  }
  return style
}

export function textLayerStyle(layer: object = {}): EffectiveTextLayerStyle {
  const style = normalizeTextLayerStyle(layer)
  return { ...TEXT_LAYER_DEFAULTS, ...style, explicitLineHeight: style.lineHeight !== undefined }
}

function migrateLayerToVersion2(layer: unknown): unknown {
  if (!isRecord(layer) || layer.type !== 'text') return layer
  if (!STYLE_FIELDS.some((field) => Object.hasOwn(layer, field))) return layer
  const { lineHeight, letterSpacing, strokeWidth, strokeColor, ...rest } = layer
  return { ...rest, ...normalizeTextLayerStyle(layer) }
}

/** The step at version N lifts a slide to version N + 1 without changing how it looks. */
const MIGRATIONS: Record<number, (slide: JsonRecord) => JsonRecord> = {
  1: (slide) => ({
    ...slide,
    ...(Array.isArray(slide.layers) && { layers: slide.layers.map(migrateLayerToVersion2) }),
    schemaVersion: 2,
  }),
}

/** Gives back the very same slide when it is up to date, or written by a newer build. */
export function migrateSlide<Value>(slide: Value): Value {
  if (!isRecord(slide)) return slide
  let current: JsonRecord = slide
  for (let version = slideSchemaVersion(current); version < SLIDE_SCHEMA_VERSION; ) {
    const step = MIGRATIONS[version]
    if (!step) break
    current = step(current)
    version = slideSchemaVersion(current)
  }
  return current as Value
}

/** Gives back the very same list when no slide changed. */
export function migrateSlides<Value>(slides: Value): Value {
  if (!Array.isArray(slides)) return slides
  const migrated = slides.map(migrateSlide)
  return migrated.some((slide, index) => slide !== slides[index]) ? (migrated as Value) : slides
}

export function migrateDraft<Value>(draft: Value): Value {
  if (!isRecord(draft)) return draft
  const slides = migrateSlides(draft.slides)
  return slides === draft.slides ? draft : { ...draft, slides }
}
