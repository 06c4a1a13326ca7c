import type { CtaType, HookType, PostFormat, SlideRole } from '../references/breakdown-taxonomy.ts'
import type { ReferenceFile } from '../references/reference-files.ts'
import type { RemixMode } from './remix-request.ts'
import type { SimilarityFlag } from './remix-text.ts'

export const REMIX_STAGES = Object.freeze(['read', 'write', 'build', 'check'] as const)
export type RemixStage = (typeof REMIX_STAGES)[number] | 'done'

export interface SlideCopy {
  title: string
  body: string
}

/** What a screen may know of the similarity to the template. */
export interface PublicSimilarity {
  threshold: number
  retried: boolean
  rewritten: number
  flagged: SimilarityFlag[]
}

/** The part of a creation's progress that only an own version of a captured post has. */
export interface RemixDetails {
  mode: RemixMode
  highlight: string
  variantCount: 1 | 2
  textStatus: 'pending' | 'running' | 'complete' | 'failed'
  variants: { slides: SlideCopy[] }[]
  similarity: PublicSimilarity | null
  keepHook: boolean
  stage: RemixStage
  breakdown: { hookType: HookType; format: PostFormat; ctaType: CtaType; roles: SlideRole[] } | null
  roles: SlideRole[]
  /** For each text, the position of the original that it stands for. */
  sources: number[]
  /** Whether the texts follow the explained structure. */
  keptStructure: boolean
  chosenVariant: number
  sourceFiles: ReferenceFile[]
  /** By the position of the slide's text. */
  images: { index: number; url: string }[]
}
