import type { JsonRecord } from '../../src/models/core/json.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { WorkPriority } from '../core/work-priority.ts'
import { createCreationRecords } from './creation-records.ts'
import { type CreationRoutesOptions, createCreationRoutes } from './creation-routes.ts'
import type { CreationServices } from './creation-services.ts'
import { createImageStep } from './image-step/image-step.ts'
import type { RegenerateImage } from './image-step/regenerate-image.ts'
import { createOriginals, type OriginalsOptions } from './originals-capture.ts'
import { createPreparationQueue } from './preparation-queue.ts'
import { recoverCreations } from './recover-creations.ts'
import type { RemixServices } from './remix-services.ts'
import { createStarts, type StoryboardGate } from './start-creation.ts'
import { type AiRoute, prepareTemplate } from './template-preparation.ts'

interface CreationOptions extends Omit<CreationServices, 'workspaceFor' | 'awaitResearchYield'> {
  brands: CreationRoutesOptions['brands']
  priority: WorkPriority
  remix: RemixServices
  storyboards: StoryboardGate
  estimate: CreationRoutesOptions['estimate']
  aiRoute: AiRoute
  savePostImages: OriginalsOptions['download']
  /** Missing while nobody can look at posts. */
  wakeResearch?: OriginalsOptions['wakeResearch']
}

/** From an idea or a captured post to a draft. */
export function createCreation(options: CreationOptions) {
  const { brands, priority, remix, storyboards, estimate, aiRoute, ...others } = options
  const { savePostImages, wakeResearch = () => {} } = options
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
  const starts = createStarts({
    store,
    records,
    remix,
    storyboards,
    enqueue({ id, status }) {
      preparation.enqueue(id)
      if (status === 'pendingNative') setImmediate(() => void imageStep.pump())
    },
  })
  const routes: RouteHandler = createCreationRoutes({
    store,
    records,
    starts,
    brands,
    estimate,
    cancel(id) {
      preparation.cancel(id)
      imageStep.cancel(id)
    },
    titleOf: priority.creationTitle,
    queueOf: priority.creationQueueFor,
    publicRemix: remix.publicRemix,
  })
  return {
    /** Stored idea jobs are read as they are. */
    readIdeas: (job: JsonRecord): JsonRecord => job,
    /** True while ideas or post texts are being written. */
    preparesTexts: (): boolean => false,
    cancelIdeas: (): JsonRecord | null => null,
    isWritingCopy: (): boolean => false,
    dropCopyRequests: (): void => {},
    regenerateImage: imageStep.regenerateImage satisfies RegenerateImage,
    /** Goes on with what was being made when the service ended. */
    recover(): void {
      recoverCreations(records)
      void preparation.pump()
      void imageStep.pump()
    },
    routes,
  }
}
