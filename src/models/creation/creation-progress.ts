import type { PublicImageLimit } from '../ai/image-limit.ts'
import type { Recovery } from '../ai/recovery.ts'
import type { CreatorOptions } from '../creator/creator-looks.ts'
import type { Draft } from '../drafts/draft-types.ts'
import type { ReferenceFile } from '../references/reference-files.ts'
import type { RemixDetails } from '../remix/remix-details.ts'
import type { Slide } from '../slide/slide-types.ts'
import type { CreationQueuePlace } from '../status/creation-queue.ts'
import type { CreationEvent, CreationStatus, DRAWING_CUT_OFF } from './creation-job.ts'

/** A creation as a screen may see it. */
export interface PublicCreation {
  id: string
  sourceId: string | null
  imageDirection: string
  /** Only for creations from an idea, with everything down to `hookStyle`. */
  creationKind?: 'idea'
  workspaceId?: string
  creatorOptions?: CreatorOptions
  idea?: string
  brand?: string
  benefit?: string
  format?: string
  language?: string
  slideCount?: number
  hookStyle?: string
  /** The approved storyboard that is built. Whoever starts the creation again sends it along. */
  storyboardId?: string

  status: CreationStatus
  phase: 'reference' | 'text' | 'images' | 'review' | null
  preparationStage: 'capture' | 'reference' | 'text' | 'complete' | null
  preparationHandoff: 'native-worker' | null
  nativeImageStatus: 'waiting' | 'pending' | 'running' | 'complete' | null
  imageCount: number
  imageTotal: number
  /** How many pictures are being made now; missing for none. */
  imagesRunning?: number
  /** Some were on their way when its person stopped it, and are asked for again once it goes on. */
  droppedPictures?: true
  analysisCount: number
  analysisTotal: number
  /** Zero-based slides of the template that have been read. */
  analysisDone: number[]
  /** Only for own versions with stickers. */
  stickerTotal?: number
  stickerCount?: number
  stickerFailed?: number
  /** What a version that ended early could still give. */
  partialDraftId: string | null
  /** German; only for `blocked` and `needsReview`. */
  errorDetail: string | null
  /** What helps against it. */
  recovery?: Recovery | null
  errorCode?: typeof DRAWING_CUT_OFF
  /** Of its last try; null during the first. */
  startedAt: string | null
  /** Its slideshow, from the first save on; it may be in the trash by now. */
  draftId: string | null
  createdAt: string
  updatedAt: string
  events: CreationEvent[]
}

/** What `GET /api/public-adapt` answers for a creation. */
export interface CreationProgress {
  job: PublicCreation & {
    title: string
    /** Null for the one that is worked on. */
    queue: CreationQueuePlace | null
    imageLimit?: PublicImageLimit | null
    /** Slides of its draft without a photo; null while there is no draft that can be opened. */
    missingPhotos: number | null
  }
  /**
   * The slides as far as they are made, in their final order: first without words or without a picture, later with
   * both. Empty until either is there. From the moment there is a `draft`, that one is newer.
   */
  slides: Slide[]
  /** The saved slides of the captured post that an own version is made of. */
  originals: ReferenceFile[]
  /** The captured post itself; null for ideas. */
  source: Record<string, unknown> | null
  /** How long a creation usually takes; null while too few were made. */
  estimateSeconds: number | null
  estimateSamples: number
  /** What happened last, in the language of the request. */
  message: string
  /** From the first save on, while pictures may still be missing. */
  draft: Draft | null
  remix: RemixDetails | null
}
