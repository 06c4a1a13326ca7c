import type { JsonRecord } from '../core/json.ts'

export interface CriticNote {
  /** 0 to 10. */
  score: number
  note: string
  /** The one-based slide that the advice is for; 0 for the whole post. */
  slide: number
}

/** What the AI thinks of a finished slideshow. */
export interface CriticReview extends JsonRecord {
  hook: CriticNote
  variety: CriticNote
  brand: CriticNote
  summary: string
}
