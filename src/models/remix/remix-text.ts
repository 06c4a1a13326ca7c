import type { CtaType, HookType, PostFormat, SlideRole } from '../references/breakdown-taxonomy.ts'
import type { TextBudget } from '../slide/text-budget.ts'
import type { RemixMode } from './remix-request.ts'

/** One slide that is to be written. */
export type StructureEntry = {
  /** Position in the new text, from 1. */
  slide: number
  /** Position in the template, from 0. */
  sourceIndex: number
  role: SlideRole
  job: string
  /** Words on the template's slide. */
  words: number
  meaning: string
  /** Only for a faithful version. */
  sourceText?: string
  /** The user's wish for this slide. */
  instruction?: string
}

export interface DeckFacts {
  hookType: HookType
  hookFormula: string | null
  format: PostFormat
  ctaType: CtaType
  productSlide: number | null
}

/** How a template writes, without any of its words. */
export interface StyleFacts {
  averageWords: number
  wordsPerSlide: number[]
  usesEmoji: boolean
  numberedSlides: number
  exclamations: number
  questions: number
  mostlyUppercase: boolean
}

/** What a person says of a version besides its topic. Empty where nothing was said. */
export interface RemixBrief {
  audience: string
  /** An idea for the opening. */
  hook: string
  tone: string
}

/** Everything that the texts of an own version are written from. Its creation keeps it for later rewrites. */
export type RemixTextRequest = {
  task: 'remix-slides'
  workspaceId: string
  language: string
  brand: string
  benefit: string
  mode: RemixMode
  /** Words per slide of a faithful version. */
  textBudgets?: Readonly<TextBudget>[]
  highlight: string
  brief?: RemixBrief
  instructions?: string
  variants: 1 | 2
  keepHook: boolean
  slideCount: number
  templateTopic: string
  deck: DeckFacts | null
  structure: StructureEntry[]
  style: StyleFacts
  /** The template's own words, to keep away from. They never travel with the request. */
  sourceTexts: string[]
}

export type RemixSlideText = {
  title: string
  body: string
  /** What its photo shows, in English. */
  imageSubject: string
}

export interface TextVariant {
  slides: RemixSlideText[]
}

/** A text that is still too close to the template, or too short. Positions begin at 0. */
export interface SimilarityFlag {
  variant: number
  index: number
  score: number
  reason: 'similar' | 'short'
}

export interface SimilaritySummary {
  threshold: number
  /** Whether slides were sent back to be written more freely. */
  retried: boolean
  rewritten: number
  flagged: SimilarityFlag[]
  rewriteError: string | null
  /** By variant and slide. */
  scores: number[][]
}
