import { AppError } from '../../src/models/core/app-error.ts'
import { listOf } from '../../src/models/core/json.ts'
import type { CreationJob } from '../../src/models/creation/creation-job.ts'
import { creationSteps } from '../../src/models/creation/creation-steps.ts'
import { withoutUnfinished } from '../../src/models/drafts/draft-presentation.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { approvedCreatorPlan, approvedRemixFields } from '../../src/models/storyboard/approved-plan.ts'
import type { Storyboard } from '../../src/models/storyboard/storyboard-cards.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { type CreationFields, type CreationRecords, withEvent } from './creation-records.ts'
import type { CreationAndDraft } from './public-creation.ts'
import type { StoryboardGate } from './start-creation.ts'

export interface ContinueOptions {
  store: DocumentStore
  records: CreationRecords
  storyboards: Pick<StoryboardGate, 'markBuilding'>
  readWithDraft: (job: CreationJob) => CreationAndDraft
  enqueue: (job: CreationJob) => void
  /** Tells the automation's run that had given up on a creation. */
  awaitRunAgain: (runId: string, jobId: string) => void
  /** Whether its person has ordered a picture for a slide, in the editor or beside the original, which isn't there yet. */
  isDrawingFor: (draftId: string) => boolean
}

/** Lets a creation that has stopped wait for its turn again. */
export type ContinueCreation = (job: CreationJob) => CreationJob

/**
 * A creation knows all that it is made of: texts that were approved, what was prepared, pictures that are finished.
 * So nothing is asked for or compared, and nothing is paid for twice.
 */
export function createContinueCreation(options: ContinueOptions): ContinueCreation {
  const { store, records, storyboards, readWithDraft, enqueue, awaitRunAgain, isDrawingFor } = options

  /** It was free for another try since the creation has stopped. */
  function holdStoryboard({ id, storyboardId, approvedPlan }: CreationJob): void {
    const storyboard = storyboardId ? store.get<Storyboard>('storyboard', storyboardId) : null
    if (storyboard?.status !== 'approved') return
    const plan =
      storyboard.kind === 'remix' ? approvedRemixFields(storyboard) : approvedCreatorPlan(storyboard)
    // Not by its time: a clock may have been wrong.
    if (JSON.stringify(plan) === JSON.stringify(approvedPlan)) storyboards.markBuilding(storyboard, id)
  }

  return (job) => {
    const { job: current, gaps } = readWithDraft(job)
    if (!creationSteps(current, gaps?.length ?? null).includes('continue')) return job
    // What was saved when it stopped is the same slideshow.
    if ([job.draftId, job.partialDraftId].some((id) => id && isDrawingFor(id))) {
      // It would be made, and paid for, a second time. An automation tries again by itself.
      const text = 'Ein Bild für diese Slideshow entsteht gerade. Versuche es danach noch einmal.'
      throw new AppError(text, { status: 409, code: 'creation-busy' })
    }
    const now = records.now()
    const isPrepared = job.preparation?.status === 'pending-native-images'
    const continued = store.transaction(() => {
      resumeCaptures(store, job.id, now)
      holdStoryboard(job)
      takeFromTrash(store, job.draftId, now)
      return store.put<CreationJob>('adaptation-job', {
        ...job,
        // One that was deleted for good is made anew.
        draftId: current.draftId,
        ...(editedPartial(store, job) ?? takeBackPartial(store, job, now)),
        execution: 'native-direct',
        preparationRequested: true,
        status: isPrepared ? 'pendingNative' : 'pending',
        ...(isPrepared ? { nativeImageStatus: 'pending' } : { preparationStage: null }),
        error: null,
        errorDetail: null,
        recovery: null,
        failureCode: null,
        drawingCutOff: false,
        droppedPictures: false,
        token: null,
        startedAt: now,
        updatedAt: now,
        events: withEvent(
          job.events,
          now,
          'Auftrag wird fortgesetzt. Gesicherte Ergebnisse bleiben erhalten.',
        ),
      })
    })
    enqueue(continued)
    if (job.automation) awaitRunAgain(job.automation.runId, job.id)
    return continued
  }
}

/** What was saved when it stopped is the same slideshow, unless a person has made it one of its own. */
export function takeBackPartial(
  store: DocumentStore,
  { partialDraftId, partialDraftAt }: CreationJob,
  now: string,
): CreationFields {
  const partial = partialDraftId ? store.get<Draft>('draft', partialDraftId) : null
  if (!partial) return {}
  // What is made from here on has a place of its own when this stops again.
  if (partial.updatedAt !== partialDraftAt || isPosted(store, partial.id)) return { partialDraftId: null }
  store.put('draft', { ...partial, trashedAt: partial.trashedAt ?? now })
  return { partialDraftId: null }
}

/** What a person wrote on it since is part of the whole. That only works once pictures are all that it lacks. */
function editedPartial(store: DocumentStore, job: CreationJob): CreationFields | null {
  const { partialDraftId, partialDraftAt, preparation, textGenerationStatus } = job
  if (preparation?.status !== 'pending-native-images' || textGenerationStatus !== 'complete') return null
  const partial = partialDraftId ? store.get<Draft>('draft', partialDraftId) : null
  if (!partial || partial.trashedAt || partial.updatedAt === partialDraftAt) return null
  if (isPosted(store, partial.id)) return null
  store.put('draft', { ...partial, title: withoutUnfinished(partial.title) })
  return { draftId: partial.id, partialDraftId: null }
}

const isPosted = (store: DocumentStore, id: string) =>
  store.cachedList('publication').some(({ draftId }) => draftId === id)

/** Another slideshow would lack what its person wrote on this one, and ask for its missing pictures a second time. */
function takeFromTrash(store: DocumentStore, draftId: CreationJob['draftId'], now: string): void {
  const draft = draftId ? store.get<Draft>('draft', draftId) : null
  if (draft?.trashedAt) store.put('draft', { ...draft, trashedAt: null, restoredAt: now })
}

/** Whoever goes on has seen to what the capture of the originals waited for. */
function resumeCaptures(store: DocumentStore, adaptationId: string, now: string): void {
  for (const job of store.list('job')) {
    if (job.adaptationId !== adaptationId || job.status !== 'paused') continue
    const text = 'Nach ausdrücklichem Wiederholen wird die Original-Erfassung fortgesetzt.'
    store.put('job', {
      ...job,
      id: String(job.id),
      status: 'running',
      // The oldest of all, so that it is given to a worker at once.
      updatedAt: new Date(0).toISOString(),
      events: [...listOf(job.events), { at: now, text }],
    })
  }
}
