import { join } from 'node:path'
import type { Locale } from '../../src/locales/translate.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { oneLine } from '../../src/models/core/text.ts'
import type { CreationJob } from '../../src/models/creation/creation-job.ts'
import { pictureOrder, type SlideWords } from '../../src/models/creator/picture-scene.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { writeFileAtomically } from '../core/atomic-file.ts'
import { readableDocument } from '../core/parse-document.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { WorkPriority } from '../core/work-priority.ts'
import { type ContinueOptions, createContinueCreation } from './continue-creation.ts'
import { createCreationRecords } from './creation-records.ts'
import { type CreationRoutesOptions, createCreationRoutes } from './creation-routes.ts'
import type { CreationServices } from './creation-services.ts'
import { createIdeaJobs, type IdeasRecord } from './idea-jobs.ts'
import { createIdeasRoute } from './ideas-route.ts'
import { createImageStep } from './image-step/image-step.ts'
import { createLateImages } from './image-step/late-images.ts'
import { createLegacyWorkerRoutes } from './legacy-worker-routes.ts'
import { createOriginals, type OriginalsOptions } from './originals-capture.ts'
import { partialRemixDraft } from './partial-draft.ts'
import { createPreparationQueue } from './preparation-queue.ts'
import { withItsDraft } from './public-creation.ts'
import { holdBackCreations, recoverCreations } from './recover-creations.ts'
import type { RemixServices } from './remix-services.ts'
import { createStarts, type StoryboardGate } from './start-creation.ts'
import { type AiRoute, prepareTemplate } from './template-preparation.ts'
import { type ReviewedCreation, reviewNativeAdaptation } from './visual-review.ts'

interface CreationOptions extends Omit<CreationServices, 'workspaceFor' | 'awaitResearchYield'> {
  brands: CreationRoutesOptions['brands'] & { requestUiLocale(): Locale }
  priority: WorkPriority
  remix: RemixServices
  storyboards: StoryboardGate
  estimate: CreationRoutesOptions['estimate']
  aiRoute: AiRoute
  /** Saves what stopped versions can still give. */
  savePartialDrafts: (partialDraft: (job: JsonRecord) => JsonRecord | null) => void
  savePostImages: OriginalsOptions['download']
  awaitRunAgain: ContinueOptions['awaitRunAgain']
  wakeResearch: OriginalsOptions['wakeResearch']
}

/** How often stopped versions are looked for that have something to save. */
const partialDraftsMs = 4000

/** From an idea or a captured post to a draft. */
export function createCreation(options: CreationOptions) {
  const { brands, priority, remix, storyboards, estimate, aiRoute, awaitRunAgain, ...others } = options
  const { savePostImages, savePartialDrafts, wakeResearch } = options
  const { store, now } = others.core
  const { workspaceFor } = brands
  const services: CreationServices = {
    ...others,
    workspaceFor,
    awaitResearchYield: priority.awaitCreationResearchYield,
  }
  const records = createCreationRecords({ store, now })
  const imageStep = createImageStep({ services, remix, records })
  const originals = createOriginals({
    store,
    records,
    media: others.media,
    download: savePostImages,
    wakeResearch,
  })
  const preparation = createPreparationQueue({
    services,
    records,
    onPrepared: imageStep.pump,
    prepareTemplate: (job) =>
      prepareTemplate(job, { services, remix, records, originals, aiRoute, ...imageStep }),
  })
  const readWithDraft = (job: CreationJob) =>
    withItsDraft(job, (id) => readableDocument<Draft>(store, 'draft', id))
  const begins = {
    store,
    records,
    storyboards,
    readWithDraft,
    enqueue({ id, status }: CreationJob) {
      preparation.enqueue(id)
      if (status === 'pendingNative') setImmediate(() => void imageStep.pump())
    },
  }
  const continueCreation = createContinueCreation({
    ...begins,
    awaitRunAgain,
    isDrawingFor: (draftId) => imageStep.isRegenerating(draftId) || services.isDrawingFor(draftId),
  })
  const starts = createStarts({ ...begins, remix, continueCreation })
  const ideas = createIdeaJobs({ store, generate: others.generate, now })
  const creationRoutes = createCreationRoutes({
    store,
    records,
    starts,
    continueCreation,
    brands,
    estimate,
    cancel(id) {
      preparation.cancel(id)
      imageStep.cancel(id)
    },
    leavePictures: imageStep.leavePictures,
    readWithDraft,
    titleOf: priority.creationTitle,
    queueOf: priority.creationQueueFor,
    publicRemix: remix.publicRemix,
  })
  const savePartial = () =>
    savePartialDrafts((job) =>
      partialRemixDraft(job as CreationJob, workspaceFor(job.workspaceId), {
        ...remix,
        locale: brands.requestUiLocale(),
      }),
    )

  return {
    /** Settles a search for ideas that ended with the service. */
    readIdeas: (job: JsonRecord): JsonRecord => ({ ...ideas.settle(job as unknown as IdeasRecord) }),
    /** A creation as the activity list shows it. */
    readCreation(stored: JsonRecord): JsonRecord {
      const { job, gaps } = readWithDraft(stored as CreationJob)
      const queue = priority.creationQueueFor(job)
      return { ...job, title: priority.creationTitle(job), queue, missingPhotos: gaps?.length ?? null }
    },
    /** True while ideas or post texts are being written. */
    preparesTexts: ideas.busy,
    cancelIdeas(id: string): JsonRecord | null {
      const record = ideas.cancel(id)
      return record && { ...record }
    },
    regenerateImage: imageStep.regenerateImage,
    isMakingFor: imageStep.isMakingFor,
    /** The words to order a picture with after an idea that a creation may have had, also for a copied slide. */
    pictureOrderOf(idea: string, now: SlideWords): string {
      const planned = records
        .list()
        .flatMap(({ preparation }) => preparation?.slides ?? [])
        .filter(({ imagePrompt }) => imagePrompt && oneLine(clipText(imagePrompt, 3000)) === idea)
      const slides = planned.length > 0 ? planned : [now]
      const orders = slides.map((slide) => pictureOrder({ ...slide, imagePrompt: idea }, now))
      return orders.includes(idea) ? idea : (orders[0] ?? idea)
    },
    startIdeaCreation: starts.forAutomation,
    /** Compares a creation's pictures with its template's and keeps the report. No creation waits for it. */
    async review(creation: ReviewedCreation, signal?: AbortSignal) {
      const { generate, media, core } = others
      const report = await reviewNativeAdaptation(creation, { generate, readMedia: media.read, signal })
      const file = join(core.data, 'ai', `native-review-${creation.job.id}.json`)
      await writeFileAtomically(file, JSON.stringify(report, null, 2))
      return report
    },
    /** Nothing in the making goes on before its owner says so. */
    holdBack: () => holdBackCreations(records, createLateImages(services).clear),
    /** Goes on with what was being made when the service ended. */
    recover(): void {
      recoverCreations(records, createLateImages(services).clear)
      void preparation.pump()
      void imageStep.pump()
      setInterval(savePartial, partialDraftsMs).unref()
    },
    routes: [
      creationRoutes,
      createIdeasRoute(ideas, brands),
      createLegacyWorkerRoutes({ store, records, brands }),
    ] satisfies RouteHandler[],
  }
}
