import { recoveryIn } from '../../src/models/ai/recovery.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { recordOf, recordsOf } from '../../src/models/core/json.ts'
import { clamp } from '../../src/models/core/numbers.ts'
import { textForm } from '../../src/models/core/text.ts'
import { type CreationJob, DRAWING_CUT_OFF, isOpenCreation } from '../../src/models/creation/creation-job.ts'
import type { PublicCreation } from '../../src/models/creation/creation-progress.ts'
import { normalizeCreatorOptions } from '../../src/models/creator/creator-looks.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { photoGaps } from '../../src/models/drafts/pending-images.ts'
import { MAX_SLIDES, MIN_SLIDES } from '../../src/models/drafts/slide-mapping.ts'
import { normalizeContentLanguage } from '../../src/models/language/content-language.ts'
import type { Slide } from '../../src/models/slide/slide-types.ts'
import { harmonizeTypography } from '../../src/models/slide/text-frames.ts'
import { withTexts } from './image-step/draft-composition.ts'

const phases = ['reference', 'text', 'images', 'review'] as const
const stages = ['capture', 'reference', 'text', 'complete'] as const
const imageStates = ['waiting', 'pending', 'running', 'complete'] as const
const maxStickers = 12
const maxRunning = 8

const oneOf = <Value>(known: readonly Value[], value: unknown): Value | null =>
  known.find((each) => each === value) ?? null
const count = (value: unknown, max = MAX_SLIDES) => clamp(Math.round(Number(value)) || 0, 0, max)

/** What a screen may know of a creation. */
export function publicAdaptation(job: CreationJob): PublicCreation {
  const { status, sourceId, createdAt, storyboardId, partialDraftId, preparedSlides, preparation } = job
  const slideCount = (preparation?.slides ?? preparedSlides)?.length
  const imagesRunning = status === 'running' ? count(job.imagesRunning, maxRunning) : 0
  return {
    id: job.id,
    sourceId,
    imageDirection: textForm(job.imageDirection).slice(0, 2000),
    ...(job.creationKind === 'idea' && ideaInputs(job)),
    ...(storyboardId && { storyboardId }),
    status,
    phase: oneOf(phases, job.phase),
    preparationStage: oneOf(stages, job.preparationStage),
    preparationHandoff: job.preparationHandoff === 'native-worker' ? 'native-worker' : null,
    nativeImageStatus: oneOf(imageStates, job.nativeImageStatus),
    imageCount: count(job.imageCount),
    imageTotal: count(job.imageTotal || slideCount || job.analysisTotal),
    ...(imagesRunning > 0 && { imagesRunning }),
    ...(status === 'cancelled' && job.droppedPictures && { droppedPictures: true }),
    analysisCount: count(job.analysisCount),
    analysisTotal: count(job.analysisTotal),
    analysisDone: (job.analysisDone ?? [])
      .filter((index) => Number.isInteger(index) && index >= 0 && index < MAX_SLIDES)
      .slice(0, MAX_SLIDES),
    ...stickerCounts(job),
    partialDraftId: isDraftId(partialDraftId) ? partialDraftId : null,
    errorDetail:
      status === 'blocked' || status === 'needsReview'
        ? clipText(textForm(job.errorDetail), 500) || null
        : null,
    ...(status === 'blocked' || status === 'needsReview' ? { recovery: recoveryIn(job) } : {}),
    ...(status === 'blocked' && job.error === DRAWING_CUT_OFF && { errorCode: DRAWING_CUT_OFF }),
    startedAt: textForm(job.startedAt) || null,
    draftId: job.draftId ?? null,
    createdAt,
    updatedAt: job.updatedAt ?? createdAt,
    events: (job.events ?? []).slice(-8).map(({ at, text }) => ({ at, text: clipText(text, 500) })),
  }
}

function ideaInputs(job: CreationJob): Partial<PublicCreation> {
  const { hookStyle, slideCount = 6 } = job
  return {
    workspaceId: clipText(job.workspaceId || 'main', 80),
    creationKind: 'idea',
    creatorOptions: normalizeCreatorOptions(job.creatorOptions),
    idea: clipText(textForm(job.idea), 500),
    brand: clipText(textForm(job.brand), 100),
    benefit: clipText(textForm(job.benefit), 1000),
    format: clipText(textForm(job.format) || 'How-to', 100),
    language: normalizeContentLanguage(job.language) ?? 'de',
    slideCount: clamp(slideCount, MIN_SLIDES, MAX_SLIDES),
    ...(hookStyle && { hookStyle: hookStyle.slice(0, 20) }),
  }
}

function stickerCounts({ remixStickers, stickerTotal }: CreationJob): Partial<PublicCreation> {
  const total = count(remixStickers?.total || stickerTotal, maxStickers)
  if (total === 0) return {}
  return {
    stickerTotal: total,
    stickerCount: count(remixStickers?.done, maxStickers),
    stickerFailed: count(remixStickers?.failed, maxStickers),
  }
}

/** Earlier versions noted there how the saving went. */
function isDraftId(id: unknown): id is string {
  return typeof id === 'string' && /^[\w-]{8,80}$/.test(id)
}

export interface CreationAndDraft {
  job: CreationJob
  /** Null also for one in the trash, where it can't be edited. */
  draft: Draft | null
  /** Slides of the draft that still need a photo. */
  gaps: readonly number[] | null
}

/** A creation with its slideshow as both are now. Who gave the last missing photo, or threw it away, has decided. */
export function withItsDraft(stored: CreationJob, findDraft: (id: string) => Draft | null): CreationAndDraft {
  const { partialDraftId } = stored
  // What was saved when it stopped may be deleted for good since: nothing leads there.
  const job = partialDraftId && !findDraft(partialDraftId) ? { ...stored, partialDraftId: null } : stored
  const saved = job.draftId ? findDraft(job.draftId) : null
  // Deleted for good, there is none to restore. While it is made, it can't be.
  if (job.draftId && !saved && !isOpenCreation(job)) {
    return { job: { ...job, status: 'cancelled', draftId: null }, draft: null, gaps: null }
  }
  const draft = saved?.trashedAt ? null : saved
  const gaps = draft && photoGaps(draft.slides)
  const isOpen = job.status === 'needsReview' || job.status === 'blocked'
  const isThrownAway = Boolean(job.draftId) && !draft
  const decided = isThrownAway ? 'cancelled' : gaps?.length === 0 ? 'completed' : null
  if (isOpen && decided) return { job: { ...job, status: decided }, draft, gaps }
  const isShort =
    job.status === 'completed' && gaps?.some((index) => wasPassedOver(draft?.slides[index], job))
  return { job: isShort ? { ...job, status: 'needsReview' } : job, draft, gaps }
}

/** Whether a slide has come back since that was gone while pictures were made. */
function wasPassedOver(slide: Slide | undefined, { preparation, nativeImages }: CreationJob): boolean {
  if (!slide?.imagePrompt) return false
  const made = new Set(recordsOf(nativeImages).map(({ index }) => index))
  return (preparation?.slides ?? []).some(
    ({ imagePrompt }, place) => !made.has(place) && clipText(imagePrompt ?? '', 3000) === slide.imagePrompt,
  )
}

const emptySlide = { title: '', body: '', image: '', imagePrompt: '', design: null, layers: [] }

/** The slides with the words and the pictures that are there. */
export function slidesInTheMaking(job: CreationJob): Slide[] {
  const images = new Map(recordsOf(job.nativeImages).map((image) => [image.index, textForm(image.assetURL)]))
  const prepared = withTexts(job)
  const total = images.size > 0 ? count(job.imageTotal) : 0
  const slides: Slide[] = prepared.length > 0 ? prepared : Array.from({ length: total }, () => emptySlide)
  const shown = slides.map((slide, index): Slide => {
    const image = images.get(index) ?? ''
    // The prompt is nobody's reading.
    return { ...slide, imagePrompt: '', image, design: slide.design && { ...recordOf(slide.design) } }
  })
  // In the sizes that they are saved with.
  return harmonizeTypography(shown)
}
