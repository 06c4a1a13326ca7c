/*
 * Answers GET and POST on one path for slideshow creations: how far one is, and the start,
 * continuation or stop of one. Each request is first tied to a workspace, and a creation of
 * another workspace is treated as if it didn't exist. A GET picks one stored creation, joins it
 * with its draft and reports both in one answer. A POST is told apart by its action, and whatever
 * is neither a stop nor a leaving of pictures counts as a start. A stop writes the cancelled state
 * to the store first and ends the work afterwards.
 */
import type { IncomingMessage } from 'node:http'
import { publicImageLimit } from '../../src/models/ai/image-limit.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { type JsonRecord, listOf, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { type CreationJob, isOpenCreation } from '../../src/models/creation/creation-job.ts'
import type { CreationProgress } from '../../src/models/creation/creation-progress.ts'
import type { ContentLanguage } from '../../src/models/language/content-language.ts'
import { referenceFiles } from '../../src/models/references/reference-files.ts'
import type { RemixDetails } from '../../src/models/remix/remix-details.ts'
import type { CreationQueuePlace } from '../../src/models/status/creation-queue.ts'
import {
  belongsToWorkspace,
  type Workspace,
  workspaceFromRequest,
} from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { projectStatePost } from '../core/post-card.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { ContinueCreation } from './continue-creation.ts'
import { type CreationRecords, withEvent } from './creation-records.ts'
import { type CreationAndDraft, publicAdaptation, slidesInTheMaking } from './public-creation.ts'
import { mayHavePaid } from './recover-creations.ts'
import type { createStarts } from './start-creation.ts'

/**
 * Except for the store and the records, these are the handler's ways into the rest of the service.
 * The job that readWithDraft returns can have another status than the stored one, so progress and
 * the search for an open creation go by that job.
 */
export interface CreationRoutesOptions {
  store: DocumentStore
  records: CreationRecords
  starts: ReturnType<typeof createStarts>
  continueCreation: ContinueCreation
  /** Ends the work on a creation that is stopped. */
  cancel: (id: string) => void
  leavePictures: (draftId: string) => void
  brands: {
    workspaceFor(id: unknown): Workspace
    contentLanguageFor(workspace: Workspace, requested?: unknown, request?: IncomingMessage): ContentLanguage
  }
  readWithDraft: (job: CreationJob) => CreationAndDraft
  titleOf: (job: CreationJob) => string
  queueOf: (job: CreationJob) => CreationQueuePlace | null
  estimate: () => { estimate: number | null; samples: number }
  publicRemix: (job: CreationJob) => RemixDetails | null
}

const dayMs = 24 * 60 * 60 * 1000
const stoppedText = 'Erstellung gestoppt. Gesicherte Teilergebnisse bleiben erhalten.'

/** Starts creations, stops them, and tells how far they are. */
export function createCreationRoutes(options: CreationRoutesOptions): RouteHandler {
  const { store, records, starts, continueCreation, cancel, leavePictures, brands } = options

  // An id of the wrong type or shape never reaches the store. An unknown id and one of another
  // workspace both give null, so callers can't tell them apart.
  function findJob(id: unknown, workspaceId: string): CreationJob | null {
    const job = typeof id === 'string' && /^[\w-]{1,80}$/.test(id) ? records.find(id) : null
    return job && belongsToWorkspace(job, workspaceId) ? job : null
  }

  // Stopping twice is harmless: a cancelled creation comes back unchanged, before the check that
  // refuses ended ones with 409. A blocked one may be stopped as well.
  function stop({ jobId, ageMs }: JsonRecord, workspaceId: string): CreationJob {
    if (typeof jobId !== 'string' || !/^[\w-]{1,80}$/.test(jobId)) throw new AppError('Ungültiger Auftrag.')
    const job = findJob(jobId, workspaceId)
    if (!job) throw new AppError('Entwurfsauftrag nicht gefunden.', { status: 404 })
    if (job.status === 'cancelled') return job
    if (!isOpenCreation(job) && job.status !== 'blocked') {
      throw new AppError('Dieser Auftrag ist bereits beendet.', { status: 409 })
    }
    // One time serves the age check and all that is stored below. With an ageMs of 60000, a stop
    // that arrives at 12:01 was meant at 12:00 and is refused if the creation started at 12:00:30.
    // Without a usable ageMs the comparison is false and the stop counts as made now.
    const now = records.now()
    // A phone that was away brings its stop late. Whoever has continued since wants the slideshow.
    if (Number(ageMs) > 0 && Date.parse(now) - Number(ageMs) < Date.parse(textForm(job.startedAt))) {
      throw new AppError('Dieser Auftrag ist bereits beendet.', { status: 409 })
    }
    // The captures that belong to the creation are cancelled in the same transaction as the
    // creation itself, so neither is stored as stopped without the other.
    const stopped = store.transaction(() => {
      for (const capture of store.list<JsonRecord & { id: string }>('job')) {
        const isOpen = ['pending', 'running', 'paused'].includes(textForm(capture.status))
        if (capture.adaptationId !== jobId || !isOpen) continue
        const events = [...listOf(capture.events), { at: now, text: stoppedText }]
        store.put('job', { ...capture, status: 'cancelled', updatedAt: now, events })
      }
      // Clearing the token and the running status takes the creation away from its image run:
      // writeOwned and touch then store nothing. mayHavePaid gets the job as it was before these
      // changes.
      return store.put<CreationJob>('adaptation-job', {
        ...job,
        status: 'cancelled',
        token: null,
        imagesRunning: 0,
        droppedPictures: mayHavePaid(job),
        cancelledAt: now,
        updatedAt: now,
        error: null,
        errorDetail: null,
        recovery: null,
        events: withEvent(job.events, now, stoppedText),
      })
    })
    // Comes after the transaction, so work that is ended here already finds the creation
    // cancelled.
    cancel(jobId)
    return stopped
  }

  /** The other variants of its idea that are still to be made: each has pictures to pay for. */
  const variantsOf = ({ id, idea, hookStyle, workspaceId }: CreationJob): string[] =>
    records
      .list()
      .filter((job) => hookStyle && job.hookStyle && job.idea === idea && isOpenCreation(job))
      .filter((job) => job.id !== id && job.workspaceId === workspaceId)
      .map((job) => job.id)

  // A known jobId continues that creation, and the rest of the input is ignored. isNew then means
  // that it was no longer open, which the handler answers with 201 instead of 200.
  function start(input: JsonRecord, request: IncomingMessage, workspace: Workspace) {
    const known = findJob(input.jobId, workspace.id)
    if (known) return { job: continueCreation(known), isNew: !isOpenCreation(known) }
    const isRemix = input.intent === 'remix'
    if (isRemix && !/^\d{8,30}$/.test(textForm(input.sourceId))) {
      throw new AppError('Ein Remix benötigt eine gültige Vorlage.')
    }
    const language = brands.contentLanguageFor(workspace, input.language, request)
    const hasIdea = typeof input.idea === 'string' && input.idea.trim() !== ''
    const context = { workspace, language }
    // A remix goes by its post even when an idea was sent along. An idea of nothing but spaces
    // counts as none.
    return !isRemix && hasIdea ? starts.fromIdea(input, context) : starts.fromPost(input, context)
  }

  function progressOf(stored: CreationJob): CreationProgress {
    const { job, draft, gaps } = options.readWithDraft(stored)
    // Photos that were chosen after a limit may be gone from the slideshow since: what is missing now is news.
    const isNews = job.status === 'needsReview' && (!job.imageLimit || job.imageLimit.resolved)
    // For news the old limit is dropped as a whole and replaced by a plain failure. With gaps of
    // [2] in a draft of four slides, the answer then carries missing [2] and total 4.
    const limit = isNews ? { reason: 'failed' } : job.imageLimit
    const post = job.sourceId ? store.get('post', job.sourceId) : null
    const originals = referenceFiles(post)
    const { estimate, samples } = options.estimate()
    // The slides in the making are sent only until there is a draft; from then on the draft
    // carries them. missingPhotos is null when the gaps are unknown, which differs from 0.
    return {
      job: {
        ...publicAdaptation(job),
        title: clipText(options.titleOf(job), 110),
        queue: options.queueOf(job),
        missingPhotos: gaps?.length ?? null,
        ...(limit && {
          imageLimit: publicImageLimit({
            ...limit,
            ...(gaps && { missing: gaps, total: draft?.slides.length }),
          }),
        }),
      },
      slides: draft ? [] : slidesInTheMaking(job),
      originals,
      source: post && { ...recordOf(projectStatePost(post)), previewFiles: originals.slice(0, 1) },
      estimateSeconds: estimate,
      estimateSamples: samples,
      message: job.events?.at(-1)?.text ?? job.status,
      draft,
      remix: options.publicRemix(job),
    }
  }

  // Blocked creations and those that need a review count as open here, as long as they changed
  // within the last day. The filter makes a new array, so sorting leaves the cached list alone,
  // and drafts are read from the newest on until one creation fits.
  function newestOpen(workspaceId: string): CreationJob | null {
    const since = Date.parse(records.now()) - dayMs
    const isEnded = ({ status }: CreationJob) => status === 'completed' || status === 'cancelled'
    return (
      records
        .list()
        .filter(
          (job) =>
            !isEnded(job) && belongsToWorkspace(job, workspaceId) && Date.parse(job.updatedAt) >= since,
        )
        .sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : -1))
        // Photos that came another way have ended it, too.
        .find((job) => !isEnded(options.readWithDraft(job).job)) ?? null
    )
  }

  /** Most slideshows were made by hand. */
  const makerOf = (id: string, workspaceId: string) =>
    records
      .list()
      .find(
        (job) => [job.draftId, job.partialDraftId].includes(id) && belongsToWorkspace(job, workspaceId),
      ) ?? null

  // False hands the request back unanswered, for another path as well as for another method.
  return async (request, response, { path, url }) => {
    if (path !== '/api/public-adapt') return false
    if (request.method === 'GET') {
      const { searchParams } = url
      const workspaceId = workspaceFromRequest(request)
      const isActive = searchParams.get('active') === '1'
      const named = searchParams.get('jobId')
      const draftId = searchParams.get('draftId')
      // A jobId wins over a draftId, and that over the active flag. A jobId that isn't found
      // doesn't fall back to the others.
      const job = named
        ? findJob(named, workspaceId)
        : draftId
          ? makerOf(draftId, workspaceId)
          : isActive
            ? newestOpen(workspaceId)
            : null
      // Having no active creation, or a draft without one, is a normal answer with 200. The 404 is
      // left for requests with neither of these two parameters.
      if (job) json(response, 200, progressOf(job))
      else if (isActive || draftId) json(response, 200, { job: null })
      else json(response, 404, { job: null, error: 'Entwurfsauftrag nicht gefunden.' })
      return true
    }
    if (request.method !== 'POST') return false
    const input = await body(request)
    const workspace = brands.workspaceFor(workspaceFromRequest(request, input))
    if (input.action === 'cancel') {
      // Has to be read before the stop, which returns a cancelled creation in either case.
      const wasStopped = findJob(input.jobId, workspace.id)?.status === 'cancelled'
      const stopped = stop(input, workspace.id)
      const message = wasStopped ? 'Erstellung bereits gestoppt.' : stoppedText
      json(response, 200, { job: publicAdaptation(stopped), variants: variantsOf(stopped), message })
      return true
    }
    if (input.action === 'leave-pictures') {
      // An unknown creation, or one without a draft, is passed over, and the answer is the same.
      const { draftId } = findJob(input.jobId, workspace.id) ?? {}
      if (draftId) leavePictures(draftId)
      json(response, 200, {})
      return true
    }
    const { job, isNew } = start(input, request, workspace)
    const message = job.events?.at(-1)?.text ?? 'Deine Slideshow wird bereits vorbereitet.'
    json(response, isNew ? 201 : 200, { job: publicAdaptation(job), message })
    return true
  }
}
