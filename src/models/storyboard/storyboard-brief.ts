import { clipAtSentence } from '../core/clip-at-sentence.ts'
import type { JsonRecord } from '../core/json.ts'
import { clamp } from '../core/numbers.ts'
import { textForm } from '../core/text.ts'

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
  kind?: 'create' | 'remix'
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
    topic: textForm(topic).trim().slice(0, 300),
    audience: audienceOf(brand),
    hook: '',
    slideCount: clamp(Math.round(Number(slideCount)) || 6, 2, 35),
    tone: '',
    brand: textForm(brand?.brand).trim().slice(0, 100),
    language: textForm(language) || textForm(brand?.language) || 'de',
    ...(kind === 'remix' && source?.id ? { sourceId: textForm(source.id) } : {}),
  }
}

function audienceOf(brand: JsonRecord | null | undefined): string {
  if (brand?.audience) return clipAtSentence(textForm(brand.audience), 160)
  const [firstSentence = ''] = textForm(brand?.benefit).split(/(?<=[.!?])\s/)
  return clipAtSentence(firstSentence, 120)
}
