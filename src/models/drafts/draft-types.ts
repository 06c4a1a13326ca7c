import type { JsonRecord } from '../core/json.ts'
import type { Slide } from '../slide/slide-types.ts'

export type DraftTheme = 'paper' | 'blue' | 'dark' | 'photo'

/** Made from a template whose texts are in another language. */
export interface PendingTranslation {
  from?: string
  to: string
}

/** A saved slideshow as the service stores it. */
export interface Draft {
  id: string
  workspaceId: string
  title: string
  slides: Slide[]
  /** A content language code. */
  language: string
  format: string
  theme: DraftTheme
  /** The brand name that the draft was written for. */
  brand: string
  image: string
  caption: string
  idea?: string
  creatorOptions?: JsonRecord
  /** Snapshot of the captured post that the draft was made from. */
  source: JsonRecord | null
  sourceImageRightsConfirmed: boolean
  createdAt?: string
  updatedAt: string
  example?: true
  exampleKey?: string
  attribution?: unknown
  archivedAt?: string | null
  trashedAt?: string | null
  /** When it came back from the trash. */
  restoredAt?: string
  template?: unknown
  automation?: unknown
  starterTemplate?: unknown
  videoMusicSelection?: JsonRecord
  musicMood?: string
  carouselLexicon?: { version?: string; profileId?: string; sourceIds?: string[] }
  pendingTranslation?: unknown
  /** Images that arrived for a slide after the draft was saved, by marker. */
  lateImages?: Record<string, string>
  /** Names of its last saves: an editor that got no answer knows its own by them, whatever others wrote since. */
  saves?: string[]
  publishCopy?: JsonRecord
}
