import type { IncomingMessage } from 'node:http'
import { join } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { type JsonRecord, listOf } from '../../src/models/core/json.ts'
import { isFiniteNumber } from '../../src/models/core/numbers.ts'
import { textForm } from '../../src/models/core/text.ts'
import type {
  CaptureAnswer,
  HeartbeatAnswer,
  JobAnswer,
  KnownAnswer,
  MediaEntry,
  PairingAnswer,
  PendingAnswer,
  StoreMediaAnswer,
} from '../../src/models/research/bridge-protocol.ts'
import type { ResearchJob, ResearchPhase } from '../../src/models/research/research-job.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { ServiceCore } from '../core/service-core.ts'
import { bridgeKey } from '../core/state-routes.ts'
import type { WorkPriority } from '../core/work-priority.ts'
import type { DiscoverPreviews } from './discover-previews.ts'
import { bridgePendingState, pickResearchClaim, RUN_AT_ONCE, withEvent } from './research-jobs.ts'
import { knownProfileViews, storeCapture } from './research-records.ts'
import { type ResearchWorkers, workerIdOf } from './research-workers.ts'

const capturedWithSlides = 3
const mostMediaPosts = 20
const mediaPostsAtOnce = 4
const mostSlides = 35
const maxCount = 10_000
/** A worker that waits for its pictures is still there. */
const renewalMs = 30_000
const foreign = 'Diese Recherche gehört bereits einer anderen Chrome-Sitzung.'

type StoredPost = JsonRecord & { id: string }

/** Saves the slides of a captured post, at most `limit` of them. */
export type SavePostImages = (
  post: StoredPost,
  limit: number,
) => Promise<Pick<MediaEntry, 'files' | 'errors'>>

interface BridgeRoutesOptions {
  core: ServiceCore
  workers: ResearchWorkers
  priority: Pick<WorkPriority, 'priorityState'>
  previews: DiscoverPreviews
  savePostImages: SavePostImages
}

/** The service's side of the protocol that research workers speak. The request road has checked their token. */
export function createBridgeRoutes(options: BridgeRoutesOptions): RouteHandler {
  const { core, workers, priority, previews, savePostImages } = options
  const { store, changes, now } = core

  const researchJobs = () => store.cachedList<ResearchJob>('job')
  const lane = () => ({ jobs: researchJobs(), adaptationId: priority.priorityState().adaptation?.id })

  function heartbeat(request: JsonRecord | null): HeartbeatAnswer {
    const before = bridgeKey(workers.status())
    workers.noteContact()
    if (request) workers.heartbeat(request)
    const status = workers.status()
    if (bridgeKey(status) !== before) changes.record('bridge', null)
    return { ok: true, updateRequired: status.updateRequired }
  }

  function claim(request: JsonRecord): JobAnswer {
    workers.noteContact()
    const worker = workers.seen(request)
    const job = pickResearchClaim({ ...lane(), workerId: worker.id })
    if (!job || !workers.mayClaim(worker, job)) return { job: null }
    const brand = store.get<{ channels?: { tiktok?: string | null } }>('workspace', job.workspaceId || 'main')
    return {
      job: store.put('job', {
        ...job,
        status: 'running',
        workerId: worker.id,
        pauseReason: null,
        // A campaign's search begins when its person presses the worker's button: from then on, it is theirs.
        ...(!job.adaptationId && { userInitiated: true }),
        researchProfileId: brand?.channels?.tiktok || null,
        updatedAt: now(),
      }),
    }
  }

  /** While its worker is busy, a search isn't handed to another one. */
  function renew(request: JsonRecord): void {
    const workerId = workerIdOf(request)
    const job = researchJobs().find((each) => each.status === 'running' && each.workerId === workerId)
    if (!job || job.updatedAt === RUN_AT_ONCE) return
    if (!(Math.abs(Date.now() - Date.parse(job.updatedAt ?? '')) < renewalMs)) {
      store.put('job', { ...job, updatedAt: now() })
    }
  }

  async function whileRenewing<Result>(
    request: JsonRecord,
    work: () => Result | Promise<Result>,
  ): Promise<Result> {
    workers.noteContact()
    renew(request)
    const renewal = setInterval(() => {
      workers.noteContact()
      renew(request)
    }, renewalMs).unref()
    try {
      return await work()
    } finally {
      clearInterval(renewal)
    }
  }

  /** A worker that outlived the service goes on with its search, which waits in the queue again since the restart. */
  function goOn(job: ResearchJob, request: JsonRecord): ResearchJob {
    const hasWaitedSince = job.status === 'pending' && job.requeuedAt && job.requeuedAt === job.updatedAt
    if (!hasWaitedSince) return job
    return store.put('job', { ...job, status: 'running', workerId: workerIdOf(request), updatedAt: now() })
  }

  function named(id: unknown, request: JsonRecord): ResearchJob | null {
    const job = store.get<ResearchJob>('job', textForm(id))
    return job && goOn(job, request)
  }

  function capturedFor(request: JsonRecord): ResearchJob | null {
    const id = textForm(request.researchJobId)
    const job = id ? named(id, request) : (researchJobs().find(({ status }) => status === 'running') ?? null)
    if (job?.workerId && job.workerId !== workerIdOf(request)) throw new AppError(foreign, { status: 409 })
    if (id && job?.status !== 'running') {
      throw new AppError('Diese Recherche ist nicht mehr aktiv.', { status: 409 })
    }
    return job
  }

  async function capture(request: JsonRecord): Promise<CaptureAnswer> {
    const { accounts, posts, mediaMode } = request
    const stored = storeCapture(store, { accounts, posts, job: capturedFor(request), now })
    previews.queue(stored.posts)
    const media: MediaEntry[] = []
    if (mediaMode !== 'none') {
      const withSlides = stored.posts.filter(({ slides }) => slides.length > 0).slice(0, capturedWithSlides)
      for (const post of withSlides) media.push(await storeSlides(post, mediaMode === 'preview'))
    }
    return { accounts: stored.accounts, posts: stored.posts.length, media }
  }

  async function storeSlides(post: StoredPost, onlyFirst: boolean): Promise<MediaEntry> {
    const { files, errors } = await savePostImages(post, onlyFirst ? 1 : mostSlides)
    return { id: post.id, files, errors }
  }

  async function storeMedia({ ids, mode }: JsonRecord): Promise<StoreMediaAnswer> {
    const wanted = new Set(
      listOf(ids)
        .map(textForm)
        .filter((id) => /^\d{8,25}$/.test(id)),
    )
    const waiting = [...wanted].slice(0, mostMediaPosts).values()
    const media: MediaEntry[] = []
    async function work(): Promise<void> {
      for (const id of waiting) {
        const post = store.get<StoredPost>('post', id)
        const slideCount = listOf(post?.slides).length
        media.push(
          post && slideCount > 0
            ? { ...(await storeSlides(post, mode !== 'full')), slideCount }
            : { id, files: [], errors: [{ error: 'no slides' }] },
        )
      }
    }
    await Promise.all(Array.from({ length: mediaPostsAtOnce }, work))
    return { media }
  }

  function progress(request: JsonRecord): ResearchJob {
    const job = named(request.id, request)
    if (!job) throw new AppError('Auftrag nicht gefunden.')
    // Stopped by a person: the worker reads it here, whatever it still reports.
    if (job.status === 'cancelled') return job
    if (job.workerId && job.workerId !== workerIdOf(request)) throw new AppError(foreign, { status: 409 })
    // Its person has started it anew: what stopped the run before doesn't stop this one.
    if (job.updatedAt === RUN_AT_ONCE && stops.includes(request.status)) return job
    return store.put('job', {
      ...job,
      ...reported(job, request),
      updatedAt: now(),
      events: said(job, request),
    })
  }

  const said = (job: ResearchJob, request: JsonRecord) =>
    withEvent(job, clipText(textForm(request.message), 500), now())

  const answers: Record<string, (request: JsonRecord) => unknown> = {
    claim,
    known: (request) =>
      whileRenewing(request, (): KnownAnswer => {
        const { handle, urls } = request
        return { known: knownProfileViews(store, { handle, urls, at: Date.now() }) }
      }),
    capture: (request) => whileRenewing(request, () => capture(request)),
    'store-media': (request) => whileRenewing(request, () => storeMedia(request)),
    progress,
  }

  return async (request, response, { path, url, fromLocalOrigin }) => {
    const posts = request.method === 'POST'
    if (path === '/api/pairing' && posts && fromLocalOrigin) {
      json(response, 200, pairing(core))
      return true
    }
    if (!path.startsWith('/api/bridge/')) return false
    const name = path.slice('/api/bridge/'.length)
    if (name === 'heartbeat') {
      json(response, 200, heartbeat(posts ? await body(request as IncomingMessage) : null))
      return true
    }
    if (name === 'pending') {
      const answer: PendingAnswer = bridgePendingState(lane())
      json(response, 200, answer)
      return true
    }
    if (name === 'job' && request.method === 'GET') {
      const job = store.get<ResearchJob>('job', url.searchParams.get('id') ?? '')
      json(response, 200, { job } satisfies JobAnswer)
      return true
    }
    const answer = posts && Object.hasOwn(answers, name) ? answers[name] : undefined
    if (!answer) return false
    json(response, 200, await answer(await body(request)))
    return true
  }
}

function pairing({ store, root, port }: ServiceCore): PairingAnswer {
  return {
    token: textForm(store.get('settings', 'bridge')?.token),
    extensionPath: join(root, 'dist/extension'),
    base: `http://127.0.0.1:${port()}`,
  }
}

const statuses: readonly unknown[] = ['running', 'paused', 'priority-wait', 'done', 'error']
const stops: readonly unknown[] = ['paused', 'priority-wait', 'error']
const phases: readonly unknown[] = ['search', 'profiles', 'details']

/** What a report changes; what it leaves out stays, but for the place within the phase. */
function reported(job: ResearchJob, request: JsonRecord): Partial<ResearchJob> {
  const status = statuses.includes(request.status) ? (request.status as ResearchJob['status']) : job.status
  const place = (value: unknown) => Math.max(0, Number(value) || 0)
  const count = (stored: unknown, ...sent: unknown[]) => {
    const value = sent.find((each) => isFiniteNumber(each) && each >= 0)
    return value === undefined ? Number(stored) || 0 : Math.min(maxCount, Math.floor(Number(value)))
  }
  return {
    status,
    pauseReason: pauseReason(job, request, status),
    ...(phases.includes(request.phase) && { phase: request.phase as ResearchPhase }),
    current: place(request.current),
    total: place(request.total),
    pages: count(job.pages, request.pages),
    pageCap: count(job.pageCap, request.pageCap),
    measured: count(job.measured, request.measured),
    candidates: count(job.candidates, request.candidates),
    target: count(job.target, request.target),
    viewsKnown: count(job.viewsKnown, request.viewsKnown),
    over50k: count(job.over50k, request.over50k, request.viewsAtLeast50k),
    over1m: count(job.over1m, request.over1m, request.viewsAtLeast1m),
    ...(request.pageCapReached === true && { pageCapReached: true }),
    errorCode:
      status !== 'error'
        ? null
        : request.errorCode === 'bridge-interrupted'
          ? request.errorCode
          : (job.errorCode ?? null),
    resumeAllowed: status === 'error' && request.status === 'error' && request.resumeAllowed === true,
  }
}

function pauseReason(
  job: ResearchJob,
  request: JsonRecord,
  status: ResearchJob['status'],
): ResearchJob['pauseReason'] {
  if (status === 'priority-wait') return 'slideshow-adaptation'
  if (status !== 'paused') return null
  return (textForm(request.pauseReason) as ResearchJob['pauseReason']) || job.pauseReason || 'security'
}
