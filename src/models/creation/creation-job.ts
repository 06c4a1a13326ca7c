import type { Recovery } from '../ai/recovery.ts'
import type { AiRequest } from '../ai/structured-task.ts'
import type { JsonRecord } from '../core/json.ts'
import type { CreatorOptions } from '../creator/creator-looks.ts'
import type { SlideWords } from '../creator/picture-scene.ts'
import type { SlideRole } from '../references/breakdown-taxonomy.ts'
import type { DeckSlot, InsertPurpose, InterpretedPlan } from '../remix/edit-plan.ts'
import type { RemixOptions } from '../remix/remix-options.ts'
import type {
  RemixBrief,
  RemixSlideText,
  RemixTextRequest,
  SimilaritySummary,
  TextVariant,
} from '../remix/remix-text.ts'
import type { StickerPlan, StickerRecord } from '../remix/sticker-plan.ts'
import type { Slide } from '../slide/slide-types.ts'
import type { SparePicture } from './native-images.ts'

/** States in which a creation waits for its turn or is being made. */
export const OPEN_CREATION_STATES = Object.freeze([
  'pending',
  'preparing',
  'pendingNative',
  'running',
] as const)

export type CreationStatus =
  | (typeof OPEN_CREATION_STATES)[number]
  | 'completed'
  /** Texts are there; some pictures need a decision. */
  | 'needsReview'
  | 'blocked'
  | 'cancelled'

export function isOpenCreation(job: { status?: unknown } | null | undefined): boolean {
  return (OPEN_CREATION_STATES as readonly unknown[]).includes(job?.status)
}

/** The service ended while pictures were being drawn: nobody knows whether they were paid for. */
export const DRAWING_CUT_OFF = 'native-process-unknown'

export interface CreationEvent {
  at: string
  /** German. */
  text: string
}

/** One slide as prepared: its texts, look and picture prompt, the picture itself still to come. */
export type PreparedSlide = Slide & {
  imagePrompt?: string
  /** What it said when its picture was thought of, where that isn't what it was prepared with. */
  sceneWords?: SlideWords
  /** Zero-based slide of the template. */
  sourceIndex?: number | null
  /** One-based slide of the template. */
  sourceSlide?: number | null
  visual?: JsonRecord
  /** Words on the template's slide, for a faithful own version. */
  sourceWords?: number
  /** Zero-based text of the variants that it shows; null for a slide with words of its own. */
  textIndex?: number | null
  /** Why the user's wishes put it in. */
  inserted?: InsertPurpose
  /** Zero-based slide of the template whose photos an inserted slide resembles. */
  styleSourceIndex?: number
  stickerWish?: string
}

/** Texts, prompts and pictures wait for the image step under this record. */
export interface CreationPreparation extends JsonRecord {
  version: 1 | 2 | 3
  status: 'pending-native-images'
  textStatus?: 'pending' | 'guarding' | 'complete'
  sourceIndices: (number | null)[]
  slides: PreparedSlide[]
  sourceId: string | null
  stylePolicyVersion: number
  stickers?: StickerPlan | null
}

/** What only an own version of a captured post has. */
export interface RemixJobFields {
  remix?: RemixOptions | null
  remixBrief?: RemixBrief
  remixInstructions?: InterpretedPlan | null
  /** The places of the finished slideshow, when wishes change them. */
  remixDeck?: DeckSlot[] | null
  remixRequest?: RemixTextRequest | null
  /** The roles of the written slides. */
  remixRoles?: SlideRole[]
  /** Whether the texts follow the explained structure. */
  breakdownUsed?: boolean
  breakdownError?: string | null
  textGenerationStatus?: 'pending' | 'running' | 'complete' | 'failed' | null
  textGenerationError?: string | null
  textVariants?: TextVariant[]
  /** Those of the first variant. */
  textSlides?: RemixSlideText[]
  /** What slides said each time before they were written again, by variant and slide: `1:0`. */
  textsBefore?: Record<string, RemixSlideText[]>
  /** Zero-based. */
  chosenVariant?: number
  /** Null while slides that came out too close to the template are still written again. */
  similarity?: SimilaritySummary | null
  textGuard?: { status: 'pending' | 'complete' | 'skipped' } | null
  musicMood?: string | null
  stickerTotal?: number
  remixStickers?: StickerRecord
}

/**
 * One slideshow on its way, from an idea or a captured post to a draft: the only state of a creation. It outlives
 * restarts, every step reads and writes it, and the interface follows it.
 */
export interface CreationJob extends JsonRecord, RemixJobFields {
  id: string
  workspaceId: string
  status: CreationStatus
  /** Missing for creations from a captured post. */
  creationKind?: 'idea'
  sourceId: string | null
  /** Of the inputs of an idea: the same wish never runs twice at a time. */
  fingerprint?: string
  idea?: string
  brand?: string
  benefit?: string
  format?: string
  language?: string
  languageFixed?: boolean
  slideCount?: number
  creatorOptions?: CreatorOptions
  hookStyle?: string
  title?: string
  storyboardId?: string
  approvedPlan?: JsonRecord
  automation?: { id: string; runId: string; name: string; creatorOptions?: CreatorOptions }
  imageDirection?: string
  stylePolicyVersion?: number
  execution?: string
  preparationRequested?: boolean
  createdAt: string
  updatedAt: string

  phase?: string | null
  preparationStage?: 'capture' | 'reference' | 'text' | 'images' | 'complete' | null
  preparationHandoff?: 'native-worker' | null
  /** Originals that were saved so far. */
  sourceImagesCaptured?: number
  sourceImagesTotal?: number
  analysisCount?: number
  analysisTotal?: number
  /** Zero-based. */
  analysisDone?: number[]
  /** The words of a version without choices are written while its pictures are made. */
  textRequest?: AiRequest | null
  nativeImageStatus?: 'waiting' | 'pending' | 'running' | 'complete' | 'limit' | 'partial' | null
  error?: string | null
  /** German. */
  errorDetail?: string | null
  /** What helps against it. */
  recovery?: Recovery | null
  /** Of the error that blocked it. */
  failureCode?: string | null
  token?: string | null
  cancelledAt?: string
  events?: CreationEvent[]

  imageCount?: number
  imageTotal?: number
  /** How many pictures are being made now. */
  imagesRunning?: number
  /** A picture or sticker is on its way, also while the texts are still being written. */
  isDrawing?: boolean
  /** The service ended meanwhile: no other picture is asked for until its owner goes on. */
  drawingCutOff?: boolean
  /** Its person stopped it while pictures were on their way. */
  droppedPictures?: boolean
  /** The finished pictures, each with its place. */
  nativeImages?: unknown
  /** Those of an earlier plan. */
  sparePictures?: SparePicture[]
  preparation?: CreationPreparation | null
  preparedSlides?: PreparedSlide[]
  draftId?: string | null
  /** Of the post's title, description and hashtags. */
  copyStatus?: 'completed' | 'failed'
  copyError?: string | null
  /** What was written for its post, should the slideshow be saved once more. */
  madeCopy?: JsonRecord | null
  /** Since then the draft can be edited while its pictures are made. */
  earlyDraftAt?: string | null
  partialDraftId?: string | null
  /** When that was saved; a person has changed it since if it says otherwise. */
  partialDraftAt?: string
  imagesPending?: number
  imageLimit?: JsonRecord | null
  carouselLexicon?: JsonRecord | null
  timings?: JsonRecord[]
}
