import { creationFailure } from '../../../src/models/ai/recovery.ts'
import { messageOf } from '../../../src/models/core/app-error.ts'
import { recordOf } from '../../../src/models/core/json.ts'
import { textForm } from '../../../src/models/core/text.ts'
import { type CreationJob, isOpenCreation } from '../../../src/models/creation/creation-job.ts'
import { untilStored } from '../../core/until-stored.ts'
import type { CreationFields, CreationRecords } from '../creation-records.ts'
import type { CreationServices } from '../creation-services.ts'
import { cutOff } from '../recover-creations.ts'
import type { RemixServices } from '../remix-services.ts'
import { createEarlyStarts, type EarlyStarts } from './early-starts.ts'
import { createImageRun } from './image-run.ts'
import { createImportPicture } from './import-picture.ts'
import { claimJob, nextPrepared } from './job-claim.ts'
import { createLanes } from './lanes.ts'
import { createLateImages } from './late-images.ts'
import { createRegeneration, type Regeneration } from './regenerate-image.ts'

/** So long the first pictures may take until the slideshow is saved without the others. */
const EARLY_DRAFT_DEADLINE_MS = 90_000
/** How soon another look is worth it when somebody else's creation is in the way. */
const blockedRetryMs = 60_000

export interface ImageStep extends EarlyStarts, Regeneration {
  /** Makes the pictures of the oldest prepared creation, unless one is being made; resolves when they are done. */
  pump(): Promise<void>
  /** Ends what is being drawn for a creation. */
  cancel(id: string): void
  /** Whether a slide is about to get a picture from here that its editor doesn't show as on its way. */
  isMakingFor(draftId: string, slide: number): boolean
}

interface ImageStepOptions {
  services: CreationServices
  remix: RemixServices
  records: CreationRecords
}

/** The second half of every creation, one creation at a time. */
export function createImageStep({ services, remix, records }: ImageStepOptions): ImageStep {
  const lanes = createLanes(services.imagePool, remix, records)
  const lateImages = createLateImages(services)
  const importPicture = createImportPicture(services)
  const shared = { services, records, lanes, importPicture }
  const run = createImageRun({
    ...shared,
    remix,
    lateImages,
    earlyDraftMs: Number(process.env.RADAREZ_EARLY_DRAFT_MS ?? EARLY_DRAFT_DEADLINE_MS),
  })
  const controllers = new Map<string, AbortController>()
  let isActive = false

  const lookLater = () => setTimeout(() => void pump(), blockedRetryMs).unref()

  /** Left unsaid, it would keep all others waiting. */
  function block({ id }: CreationJob, prefix: string, error: unknown, code: string): Promise<void> {
    const failure = creationFailure(error)
    const fields: CreationFields = {
      status: 'blocked',
      phase: 'images',
      nativeImageStatus: 'waiting',
      error: code,
      ...failure,
      imagesRunning: 0,
      token: null,
    }
    return untilStored(() => void records.write(id, `${prefix}: ${failure.errorDetail}`, fields))
  }

  /** Waits for the browser, takes the oldest creation and makes it. */
  async function work(candidate: CreationJob): Promise<void> {
    const controller = new AbortController()
    const { signal } = controller
    let held = candidate.id
    controllers.set(held, controller)
    try {
      try {
        await services.awaitResearchYield({ adaptationId: candidate.id, signal })
      } catch (error) {
        const code = textForm(recordOf(error).code) || 'research-priority-timeout'
        if (!signal.aborted) await block(candidate, 'Native Bildschritte warten fehlgeschlagen', error, code)
        // Others may have become ready behind it.
        setImmediate(() => void pump())
        return
      }
      const claimed = claimJob(records)
      if (!claimed) {
        lookLater()
        return
      }
      // An older one may have become ready meanwhile: whoever cancels it must reach this run.
      controllers.delete(held)
      held = claimed.id
      controllers.set(held, controller)
      try {
        if (claimed.drawingCutOff) records.writeOwned(claimed, cutOff.text, cutOff.fields)
        else await run(claimed, signal)
      } catch (error) {
        if (records.owns(claimed)) {
          await block(claimed, 'Native Bildschritte blockiert', error, 'native-adaptation-failed')
        }
      } finally {
        setImmediate(() => void pump())
      }
    } finally {
      controllers.delete(held)
    }
  }

  async function pump(): Promise<void> {
    const candidate = isActive ? undefined : nextPrepared(records)
    if (!candidate) return
    isActive = true
    try {
      await work(candidate)
    } catch (error) {
      // The library can't be written to right now.
      console.error('A creation waits longer for its pictures:', messageOf(error))
      lookLater()
    } finally {
      isActive = false
    }
  }

  const regeneration = createRegeneration(shared)
  return {
    pump,
    cancel(id) {
      controllers.get(id)?.abort()
      lanes.drop(id)
    },
    isMakingFor(draftId, slide) {
      const isWaiting = (job: CreationJob) =>
        job.draftId === draftId && isOpenCreation(job) && job.status !== 'running'
      const waiting = records.list().filter(isWaiting)
      return regeneration.isRegenerating(draftId, slide) || waiting.some((job) => lateImages.owes(job, slide))
    },
    ...regeneration,
    ...createEarlyStarts({ ...shared, remix }),
  }
}
