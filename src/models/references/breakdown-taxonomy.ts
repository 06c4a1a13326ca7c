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
