import { isRecord, listOf, recordOf } from '../core/json.ts'

// The few words with which every captured post is explained, and the explanation itself.

export const SLIDE_ROLES = Object.freeze([
  'hook',
  'setup',
  'value',
  'proof',
  'twist',
  'payoff',
  'cta',
] as const)
export type SlideRole = (typeof SLIDE_ROLES)[number]

export const HOOK_TYPES = Object.freeze([
  'relatable-pov',
  'story-tease',
  'bold-claim',
  'contrarian',
  'mistake',
  'numbered-list',
  'question',
  'before-after',
  'curiosity-gap',
  'result-proof',
] as const)
export type HookType = (typeof HOOK_TYPES)[number]

export const FORMATS = Object.freeze([
  'listicle',
  'storytime',
  'transformation',
  'comparison',
  'tutorial',
  'lessons',
  'pov-meme',
  'product-reveal',
  'choice-poll',
  'moodboard',
] as const)
export type PostFormat = (typeof FORMATS)[number]

export const CTA_TYPES = Object.freeze([
  'none',
  'follow',
  'comment',
  'save',
  'soft-product',
  'hard-cta',
] as const)
export type CtaType = (typeof CTA_TYPES)[number]

export const BREAKDOWN_VERSION = 1
export const TIP_COUNT = 3

export interface BreakdownSlide {
  role: SlideRole
  /** What the slide does for the viewer. */
  job: string
  /** The words on it. */
  text: string
  words: number
  mentionsProduct: boolean
}

/** Counted, never guessed. Slide numbers begin at 1. */
export interface BreakdownFacts {
  slideCount: number
  wordsPerSlide: number[]
  averageWords: number
  maxWords: number
  productSlide: number | null
  ctaSlide: number | null
  usesEmoji: boolean
}

/** Why a post works, slide by slide. */
export interface Breakdown {
  version: typeof BREAKDOWN_VERSION
  /** The language of the explanation. */
  language: 'de' | 'en'
  slides: BreakdownSlide[]
  hookType: HookType
  /** The hook as a pattern with [placeholders]. */
  hookFormula: string
  format: PostFormat
  ctaType: CtaType
  tips: string[]
  facts: BreakdownFacts
  /** What the answer had wrong, and what stands there now. */
  repairs: { field: string; from: string | number; to: string | number }[]
  analyzedAt: string
}

export interface StoredBreakdown extends Breakdown {
  /** The originals and the caption that it explains. */
  signature: string
  /** What the model was given to read. */
  input: 'text' | 'on-device-text' | 'images'
  provider: string | null
  model: string | null
}

/** By which posts are found and labelled. */
export interface TemplateTags {
  format: PostFormat | null
  hookType: HookType | null
  ctaType: CtaType | null
  slideCount: number | null
  analyzedAt: string | null
}

/** Whether a stored explanation can be used, and fits a post with this many slides. */
export function isValidBreakdown(value: unknown, slideCount?: number | null): value is Breakdown {
  if (!isRecord(value) || value.version !== BREAKDOWN_VERSION || !Array.isArray(value.slides)) return false
  const { slides, hookType, hookFormula, format, ctaType, tips } = value
  return (
    (slideCount ?? slides.length) === slides.length &&
    slides.every(
      (slide) => isRecord(slide) && isOneOf(SLIDE_ROLES, slide.role) && typeof slide.job === 'string',
    ) &&
    isOneOf(HOOK_TYPES, hookType) &&
    isOneOf(FORMATS, format) &&
    isOneOf(CTA_TYPES, ctaType) &&
    typeof hookFormula === 'string' &&
    listOf(tips).length === TIP_COUNT
  )
}

export function templateTagsFrom(breakdown: unknown): TemplateTags | null {
  if (!isRecord(breakdown)) return null
  const { format, hookType, ctaType, slides, analyzedAt } = breakdown
  const slideCount = recordOf(breakdown.facts).slideCount ?? (Array.isArray(slides) ? slides.length : null)
  return {
    format: isOneOf(FORMATS, format) ? format : null,
    hookType: isOneOf(HOOK_TYPES, hookType) ? hookType : null,
    ctaType: isOneOf(CTA_TYPES, ctaType) ? ctaType : null,
    slideCount: typeof slideCount === 'number' ? slideCount : null,
    analyzedAt: typeof analyzedAt === 'string' ? analyzedAt : null,
  }
}

function isOneOf<Label extends string>(labels: readonly Label[], value: unknown): value is Label {
  return labels.some((label) => label === value)
}
