import type { CapturedPost } from '../research/captured-records.ts'
import type { Blueprint } from './blueprint.ts'
import type { StoredBreakdown, TemplateTags } from './breakdown-taxonomy.ts'
import type { ReferenceFile } from './reference-files.ts'

/** A captured post that can serve as a template. What only some posts have is absent until it was made. */
export type ReferencePost = CapturedPost & {
  /** Saved originals; read them with `referenceFiles`. */
  files?: ReferenceFile[]
  /** What every slide does and looks like. */
  blueprint?: Blueprint | null
  /** The originals that the blueprint was read from. */
  analysisSignature?: string
  /** Why the post works. */
  breakdown?: StoredBreakdown | null
  templateTags?: TemplateTags | null
  /** The number of slides that the platform reported. */
  slideCount?: number
}
