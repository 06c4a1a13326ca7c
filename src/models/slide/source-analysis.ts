import { AppError } from '../core/app-error.ts'
import { isRecord, type JsonRecord, listOf, recordOf } from '../core/json.ts'
import {
  type FieldRule,
  numberIn,
  oneOf,
  readFields,
  rule,
  trimmedText,
  trimmedTexts,
} from './field-rules.ts'
import type { ObservedImageStyle } from './slide-types.ts'

// What the analysis of a captured slideshow says about one of its slides.

export const CONTENT_INTENTS = Object.freeze([
  'hook',
  'context',
  'teaching',
  'reflection',
  'question',
  'conclusion',
  'photo-only',
  'unknown',
] as const)

export interface SourceContent {
  /** English name of the language of the slide's own text. */
  sourceLanguage: string
  /** The slide's words as they stand; `null` when the analysis gave none. */
  visibleText: string | null
  meaning: string
  naturalTranslation: string
  uncertainty: string
  intent: (typeof CONTENT_INTENTS)[number]
}

const shortText = trimmedText(120, 'Ungültiger Bildstil.')
const description = trimmedText(320, 'Ungültige Stilbeschreibung.')
const hints = trimmedTexts(12, 160, 'Ungültige Stilhinweise.')

const STYLE_RULES: { [Key in keyof Required<ObservedImageStyle>]: FieldRule } = {
  medium: shortText,
  technique: description,
  texture: shortText,
  edges: shortText,
  palette: trimmedTexts(8, 160, 'Ungültige Stilpalette.'),
  lighting: shortText,
  contrast: shortText,
  detailLevel: shortText,
  composition: description,
  avoid: hints,
  confidence: numberIn(0, 1, 2, 'Ungültige Stilkonfidenz.'),
  missingEvidence: hints,
}

export const STYLE_KEYS = Object.freeze(Object.keys(STYLE_RULES)) as readonly (keyof ObservedImageStyle)[]

/** A slide's image style counts as read only with all of these. */
export const STYLE_CORE = Object.freeze(STYLE_KEYS.slice(0, 9))

/** Of what a slide means, and of its translation. */
export const MEANING_LENGTH = 1600

const meaningText = rule(
  (value) => typeof value === 'string' && value.length <= MEANING_LENGTH,
  'Ungültige Inhaltsbedeutung.',
)

const CONTENT_RULES: { [Key in keyof SourceContent]: FieldRule } = {
  sourceLanguage: trimmedText(40, 'Ungültige Quellsprache.'),
  visibleText: rule(
    (value) => value === null || (typeof value === 'string' && value.length <= 2400),
    'Ungültiger sichtbarer Quelltext.',
  ),
  meaning: meaningText,
  naturalTranslation: meaningText,
  uncertainty: meaningText,
  intent: oneOf(CONTENT_INTENTS, 'Ungültige Inhaltsabsicht.'),
}

export function normalizeImageStyle(style: unknown): ObservedImageStyle | null {
  if (style === null || style === undefined) return null
  if (!isRecord(style)) throw new AppError('Ungültiger Bildstil.')
  return readFields<ObservedImageStyle>(STYLE_RULES, style, 'imageStyle', 'Unbekanntes Bildstilfeld.')
}

export function normalizeSourceContent(content: unknown): SourceContent | null {
  if (content === null || content === undefined) return null
  if (!isRecord(content)) throw new AppError('Ungültige Quelleninhaltsanalyse.')
  const fields = Object.entries(CONTENT_RULES).map(([key, { read }]) => [
    key,
    read(content[key] ?? null, key),
  ])
  if (Object.keys(content).some((key) => !Object.hasOwn(CONTENT_RULES, key))) {
    throw new AppError('Unbekanntes Inhaltsfeld.')
  }
  return Object.fromEntries(fields)
}

function analysedSlides(blueprint: unknown): JsonRecord[] | null {
  const slides = listOf(recordOf(blueprint).slides)
  return slides.length > 0 ? slides.map(recordOf) : null
}

function isBlank(value: unknown): boolean {
  return typeof value !== 'string' || value.trim() === ''
}

/** Whether a stored template analysis must be read again because it says too little about the texts. */
export function needsContentReanalysis(blueprint: unknown): boolean {
  const slides = analysedSlides(blueprint)
  if (!slides) return true
  return slides.some(({ content }) => {
    if (!isRecord(content)) return true
    return (
      !content.sourceLanguage ||
      isBlank(content.meaning) ||
      isBlank(content.naturalTranslation) ||
      !content.intent ||
      typeof content.uncertainty !== 'string' ||
      (content.visibleText !== null && typeof content.visibleText !== 'string')
    )
  })
}

/** Whether it must be read again because it says too little about the pictures. */
export function needsStyleReanalysis(blueprint: unknown): boolean {
  const slides = analysedSlides(blueprint)
  if (!slides || !isRecord(blueprint) || !blueprint.imageStyle) return true
  const isMissing = (value: unknown) => (Array.isArray(value) ? value.length === 0 : isBlank(value))
  return slides.some(({ imageStyle }) => {
    return !isRecord(imageStyle) || STYLE_CORE.some((key) => isMissing(imageStyle[key]))
  })
}

export function needsReferenceReanalysis(blueprint: unknown): boolean {
  return needsContentReanalysis(blueprint) || needsStyleReanalysis(blueprint)
}
