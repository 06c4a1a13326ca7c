/*
 * Holds types alone: the contract between the creation code and the remix functions that it is
 * handed as a parameter, so a test can pass just the few it needs. Stickers go through a lane that
 * holds one plan with its results, hands out items and runs them with a context. Texts go through
 * a request that is built once and then given to drafting or guarding, while a check needs only
 * its source texts and the variants.
 */
import type { AbortSignalLike, GenerateSelected } from '../../src/models/ai/structured-task.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import type { CreationJob, PreparedSlide } from '../../src/models/creation/creation-job.ts'
import type { Blueprint } from '../../src/models/references/blueprint.ts'
import type { Breakdown } from '../../src/models/references/breakdown-taxonomy.ts'
import type { ReferencePost } from '../../src/models/references/reference-post.ts'
import type { DeckSlot, InsertSlot, InterpretedPlan } from '../../src/models/remix/edit-plan.ts'
import type { RemixDetails } from '../../src/models/remix/remix-details.ts'
import type { RemixOptions } from '../../src/models/remix/remix-options.ts'
import type {
  RemixSlideText,
  RemixTextRequest,
  SimilaritySummary,
  TextVariant,
} from '../../src/models/remix/remix-text.ts'
import type {
  MadeSticker,
  StickerItem,
  StickerPlan,
  StickerRecord,
  StickerResult,
} from '../../src/models/remix/sticker-plan.ts'
import type { SlideDesign, SlideLayer } from '../../src/models/slide/slide-types.ts'
import type { Workspace } from '../../src/models/workspace/workspaces.ts'

interface StickerContext {
  job: JsonRecord
  workspaceId?: string
  signal?: AbortSignal
  /**
   * Both fields may be absent or null, so inserted slides, which have no source, fit too.
   */
  slides: readonly { sourceIndex?: number | null; design?: object | null }[]
  canWrite(): boolean
  write(text: string, fields: { remixStickers: StickerRecord }): void
}

/** The stickers of one own version, each made once. */
export interface StickerLane {
  /**
   * Can be null, so check it before reading its items.
   */
  readonly plan: StickerPlan | null
  /**
   * applyRemixStickers takes this same shape as its results.
   */
  readonly state: { readonly items: Readonly<Record<string, StickerResult>> }
  record(): StickerRecord
  /**
   * Gives undefined when it has no item to hand out, so the result must be checked before run.
   */
  claim(options?: { prefetch?: boolean }): StickerItem | undefined
  takeLocal(): StickerItem[]
  closePrefetch(): void
  /** For another try: what has failed, or was given up when the last one ended, is made after all. */
  reopen(): void
  run(item: StickerItem, context: StickerContext): Promise<void>
  drain(): Promise<void>
  readonly remaining: number
  readonly inflight: number
}

/**
 * Gets no write in its context, so storing what it made is left to its caller.
 */
type MakeSticker = (
  item: StickerItem,
  context: { job: JsonRecord; workspaceId?: string; imageStyle?: JsonRecord | null; signal?: AbortSignal },
) => Promise<MadeSticker>

export interface StickerTools {
  makeSticker: MakeSticker
  /**
   * plan and saved are unknown, so an implementation has to check their shape itself. inTurn
   * passes the request's result type through, and canRetry decides from the error whether another
   * attempt makes sense.
   */
  createStickerLane(options: {
    plan: unknown
    saved?: unknown
    makeSticker: MakeSticker
    inTurn<Made>(order: {
      signal?: AbortSignal
      request(): Promise<Made>
      canRetry(error: unknown): boolean
    }): Promise<Made>
  }): StickerLane
  /**
   * Generic over the slide, so callers get back the type they passed in. Results may be null or
   * undefined when there are none yet.
   */
  applyRemixStickers<
    Slide extends { title?: unknown; body?: unknown; design?: object | null; layers?: readonly SlideLayer[] },
  >(
    slides: readonly Slide[],
    stickers: { plan: unknown; results: StickerLane['state'] | null | undefined },
  ): Slide[]
}

interface TextOptions {
  request: RemixTextRequest
  generate: GenerateSelected
  signal?: AbortSignalLike
}

interface WrittenTexts {
  slides: RemixSlideText[]
  variants: TextVariant[]
  musicMood: string | null
  similarity: SimilaritySummary
}

/** What own versions of captured posts need besides: the rules of remixes, and what is known of a post. */
export interface RemixServices extends StickerTools {
  publicRemix(job: CreationJob): RemixDetails | null
  /**
   * Asked before normalizeRemixOptions: when it says no, createStarts stores null as the job's
   * options.
   */
  hasRemixOptions(request: unknown): boolean
  normalizeRemixOptions(input: unknown): RemixOptions
  sameRemixOptions(left: unknown, right: unknown): boolean
  /**
   * Can resolve to null, so a caller needs a path without a plan.
   */
  interpretRemixInstructions(request: {
    instructions: unknown
    slideCount: number
    language: string
    workspace: Workspace
    generate: GenerateSelected
    signal?: AbortSignal
  }): Promise<InterpretedPlan | null>
  changesDeck(plan: InterpretedPlan): boolean
  /**
   * Source slides and inserts share one list in final order and are told apart by kind.
   */
  remixDeck(plan: InterpretedPlan, slideCount: number): DeckSlot[]
  /**
   * Gives both source fields as null instead of leaving them out; deckSlides removes them. The
   * prompt is built by the caller, once subject and design are known.
   */
  insertedRemixSlide(request: {
    entry: InsertSlot
    neighbour: { design?: SlideDesign | null } | null
    position: number
    workspace: Workspace
    imagePrompt: (photo: { subject: string; design: SlideDesign | null }) => string
  }): Omit<PreparedSlide, 'sourceIndex' | 'sourceSlide'> & { sourceIndex: null; sourceSlide: null }
  buildRemixTextRequest(request: {
    job: Omit<CreationJob, 'remix'> & { remix: RemixOptions }
    source: JsonRecord
    blueprint: Blueprint
    breakdown: Breakdown | null
    indices: readonly number[]
    settings: { brand?: string; benefit?: string; language?: string }
  }): RemixTextRequest
  /**
   * A null index stands for an inserted slide, which has no template slide behind it.
   */
  planRemixStickers(request: { blueprint: Blueprint; indices: readonly (number | null)[] }): StickerPlan
  /**
   * Comes without a version, because planStickers merges these lists with the planned ones and
   * sets it there.
   */
  wishedStickers(deck: readonly DeckSlot[]): Pick<StickerPlan, 'items' | 'placements'>
  /**
   * The texts come back even when there are offenders. writeTexts only counts them, and zero
   * completes the text step.
   */
  draftRemixText(options: TextOptions): Promise<WrittenTexts & { offenders: readonly unknown[] }>
  /**
   * Needs no generate, so approved words can be compared with the template without a new draft.
   */
  checkRemixText(sourceTexts: readonly string[], variants: readonly TextVariant[]): SimilaritySummary
  guardRemixText(
    options: TextOptions & { variants: readonly TextVariant[]; musicMood?: string | null },
  ): Promise<WrittenTexts>
  /** Reads the saved originals of a post. */
  analyzePost(
    postId: string,
    options: {
      workspaceId: string
      signal?: AbortSignal
      onProgress?(progress: { completed: number; total: number; done: number[] }): void
      onBatch?(timing: JsonRecord): void
    },
  ): Promise<ReferencePost>
  /**
   * Answers at once; fresh tells explain whether it has to call ensureBreakdown.
   */
  readBreakdown(post: JsonRecord | null): { breakdown: Breakdown | null; fresh: boolean }
  /**
   * Has no empty result: a failure is a rejection, which explain turns into null unless it was
   * aborted.
   */
  ensureBreakdown(
    postId: string,
    options: { language: string; workspaceId: string; signal?: AbortSignal },
  ): Promise<Breakdown>
}
