/*
 * Builds, cleans and compares the brief that a storyboard is planned from. `storyboardBrief` makes
 * the first one out of a topic, a brand and, for a remix, a source; `normalizeBrief` takes any
 * value and brings each field into its allowed length or range. `isSameBrief` then tells whether
 * two briefs ask for the same plan.
 */
import { clipAtSentence } from '../core/clip-at-sentence.ts'
import { type JsonRecord, recordOf } from '../core/json.ts'
import { clamp } from '../core/numbers.ts'
import { firstSentence } from '../core/sentence-ends.ts'
import { textForm } from '../core/text.ts'
import { wishedSlideCount } from '../creator/creation-wishes.ts'
import { MAX_SLIDES, MIN_SLIDES } from '../drafts/slide-mapping.ts'
import { normalizeContentLanguage } from '../language/content-language.ts'
import { notedAudience } from '../workspace/brand-benefit.ts'
import { cardText } from './card-text.ts'

export type StoryboardKind = 'create' | 'remix'

export interface StoryboardBrief extends JsonRecord {
  topic: string
  audience: string
  hook: string
  slideCount: number
  tone: string
  brand: string
  language: string
  /** The captured post that a remix is made from. */
  sourceId?: string
}

interface BriefInput {
  kind?: StoryboardKind
  topic?: unknown
  slideCount?: unknown
  brand?: JsonRecord | null
  source?: { id?: unknown } | null
  language?: unknown
}

/** What a storyboard is planned from, before the user adds to it. */
export function storyboardBrief({
  kind,
  topic,
  slideCount,
  brand,
  source,
  language,
}: BriefInput): StoryboardBrief {
  return {
    topic: cardText(topic, 300),
    audience: audienceOf(brand),
    hook: '',
    slideCount: wishedSlideCount(slideCount),
    tone: '',
    brand: textForm(brand?.brand).trim().slice(0, 100),
    language: textForm(language) || textForm(brand?.language) || 'de',
    ...(kind === 'remix' && source?.id ? { sourceId: textForm(source.id) } : {}),
  }
}

function audienceOf(brand: JsonRecord | null | undefined): string {
  // A named audience goes first, then one noted in the benefit. Failing both, the first sentence
  // of the benefit stands in, with a shorter limit of 120 characters.
  const benefit = textForm(brand?.benefit)
  const named = textForm(brand?.audience) || notedAudience(benefit)
  return named ? clipAtSentence(named, 160) : clipAtSentence(firstSentence(benefit), 120)
}

/** The brief as it is stored, whatever was sent. */
export function normalizeBrief(value: unknown, kind: StoryboardKind): StoryboardBrief {
  const given = recordOf(value)
  // A remix keeps the id only when it is 8 to 30 digits; otherwise the field is there but empty.
  // Other kinds don't get the field at all.
  const sourceId = textForm(given.sourceId)
  return {
    topic: cardText(given.topic, 300),
    audience: cardText(given.audience, 200),
    hook: cardText(given.hook, 200),
    slideCount: slideCountOf(given.slideCount),
    tone: cardText(given.tone, 120),
    brand: cardText(given.brand, 100),
    language: normalizeContentLanguage(given.language) ?? 'de',
    ...(kind === 'remix' ? { sourceId: /^\d{8,30}$/.test(sourceId) ? sourceId : '' } : {}),
  }
}

function slideCountOf(value: unknown): number {
  // Null and undefined become NaN and end as 6, because `Number(null)` would be 0 and be raised to
  // the minimum. An empty text does become 0 and takes that way.
  const count = Number(value ?? Number.NaN)
  return Number.isFinite(count) ? clamp(Math.round(count), MIN_SLIDES, MAX_SLIDES) : 6
}

/**
 * `sourceId` is not among them, so two briefs that differ only in their source count as the same.
 */
const BRIEF_FIELDS = ['topic', 'audience', 'hook', 'slideCount', 'tone', 'brand', 'language'] as const

/** The service counts the cards, and knows what the brand is called: neither is a change of the brief. */
export const untypedIn = ({ slideCount, brand }: StoryboardBrief) => ({ slideCount, brand })

/** Whether both ask for the same plan. */
export function isSameBrief(one: StoryboardBrief, other: StoryboardBrief): boolean {
  // Compared as text, so a slide count of 7 equals "7".
  return BRIEF_FIELDS.every((field) => String(one[field]) === String(other[field]))
}
