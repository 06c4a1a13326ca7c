import { randomUUID } from 'node:crypto'
import { clipText } from '../../src/models/core/clip-text.ts'
import { listOf, recordsOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { PendingAnswer } from '../../src/models/research/bridge-protocol.ts'
import {
  isActiveResearch,
  isNetworkFailure,
  type ResearchEvent,
  type ResearchJob,
  whyUnread,
} from '../../src/models/research/research-job.ts'
import { workspaceOf } from '../../src/models/workspace/workspaces.ts'
import { hasWorker, PRIORITY_WAIT_STATUS } from '../core/work-priority.ts'
import { similarResearchQuery } from './similar-topics.ts'

/** A nearly identical search that began so recently is the same wish. */
const mergeWindowMs = 10 * 60_000
const overlapMs = 5 * 60_000
const keptEvents = 100
const eventLength = 500

/** Stands for the time of the last change when the next free worker shall go on with a search at once. */
export const RUN_AT_ONCE = '1970-01-01T00:00:00.000Z'

type Wish = Pick<ResearchJob, 'keyword'> & { workspaceId: string } & Partial<ResearchJob>

/** A search that a person has asked for, as it begins. */
export function newSearch(wish: Wish, { at, text }: ResearchEvent): ResearchJob {
  return {
    id: randomUUID(),
    minShare: 0,
    minViews: 0,
    windowDays: 0,
    excludePostIds: [],
    userInitiated: true,
    status: 'pending',
    createdAt: at,
    measured: 0,
    candidates: 0,
    viewsKnown: 0,
    over50k: 0,
    over1m: 0,
    events: [{ at, text }],
    ...wish,
  }
}

export function withEvent(job: ResearchJob, text: string, at: string): ResearchEvent[] {
  const events = recordsOf(job.events) as unknown as ResearchEvent[]
  return [...events, { at, text: clipText(text, eventLength) }].slice(-keptEvents)
}

/** The worker lost the service, not the platform: the search can go on. */
export function isBridgeInterruptedJob(job: ResearchJob): boolean {
  if (job.status !== 'error') return false
  const stated = job.errorCode === 'bridge-interrupted' && job.resumeAllowed === true
  return stated || isNetworkFailure(recordsOf(job.events).at(-1)?.text)
}

/** One that pages may show, stop and resume. Captures for a creation belong to that creation. */
export function isVisibleSearch(job: ResearchJob): boolean {
  return job.publicSite === true || (job.userInitiated === true && !job.adaptationId)
}

export function namesPosts(job: ResearchJob): boolean {
  return postLinks(job.postUrls).length > 0
}

/** Of a search that reads posts; empty for one that looks for a topic. */
export function postIdIn({ postUrls }: ResearchJob): string {
  return /\/photo\/(\d+)/.exec(textForm(listOf(postUrls)[0]))?.[1] ?? ''
}

/** Workers start only what a person asked for. */
export function willBeStarted(job: ResearchJob): boolean {
  return job.userInitiated === true || job.status !== 'pending'
}

/** One that runs, or that a worker will take as soon as it can. */
export function keepsBrowserBusy(job: ResearchJob): boolean {
  return (job.status === 'pending' || job.status === 'running') && willBeStarted(job)
}

/** The topic search of a brand that keeps another one out. */
export function runningTopicSearch(
  jobs: readonly ResearchJob[],
  workspaceId: string,
): ResearchJob | undefined {
  return jobs.find((job) => keepsBrowserBusy(job) && ownedBy(job, workspaceId) && !namesPosts(job))
}

/** Why the pictures of a post are not being read any more, in German; empty while they are, and where nobody has tried. */
export function whyPostIsUnread(
  jobs: readonly ResearchJob[],
  {
    postId,
    workspaceId,
    pictures,
    at = Date.now(),
  }: {
    postId: string
    workspaceId: string
    /** As many as were seen there. */
    pictures?: number
    at?: number
  },
): string {
  // Reading it would change nothing.
  if (pictures === 1) return 'Dieser Beitrag hat nur ein Bild. Eine eigene Version braucht mindestens 2.'
  const last = jobs
    .filter((job) => ownedBy(job, workspaceId))
    .filter((job) => postLinks(job.postUrls).some((url) => url.endsWith(`/${postId}`)))
    .sort((a, b) => compareTimes(b.createdAt, a.createdAt))[0]
  if (!last) return ''
  // The next try may go better than an old one.
  const isOld = Math.abs(at - Date.parse(last.updatedAt ?? last.createdAt)) > mergeWindowMs
  return isOld && last.status !== 'paused' ? '' : whyUnread(last)
}

export function sameKeyword(left: unknown, right: unknown): boolean {
  const plain = (keyword: unknown) => textForm(keyword).trim().toLocaleLowerCase()
  return plain(left) === plain(right)
}

function postLinks(urls: unknown): string[] {
  const links = Array.isArray(urls) ? urls.map((url) => textForm(url).trim().toLowerCase()) : []
  return [...new Set(links.filter(Boolean))].sort()
}

function sameTarget(left: unknown, right: unknown): boolean {
  return postLinks(left).join('\n') === postLinks(right).join('\n')
}

interface SearchRequest {
  jobs: readonly ResearchJob[]
  workspaceId: string
  keyword: string
  postUrls?: readonly string[]
  at?: number
}

export type Admission =
  | { kind: 'create' }
  /** An active search already does it; a paused one is tried again; another one is in its way; or nearly the same. */
  | { kind: 'reuse-active' | 'requeue' | 'conflict' | 'merge'; job: ResearchJob }

/** Whether a request becomes a search of its own or belongs to one that is there. */
export function admitResearchJob({
  jobs,
  workspaceId,
  keyword,
  postUrls = [],
  at = Date.now(),
}: SearchRequest): Admission {
  // What a creation has read is that creation's.
  const own = jobs.filter((job) => ownedBy(job, workspaceId) && !job.adaptationId)
  const active = own
    .filter((job) => sameKeyword(job.keyword, keyword) && isActiveResearch(job))
    .sort((a, b) => compareTimes(b.updatedAt ?? b.createdAt, a.updatedAt ?? a.createdAt))
    .find((job) => sameTarget(job.postUrls, postUrls) || willBeStarted(job))
  if (active) {
    if (!sameTarget(active.postUrls, postUrls)) return { kind: 'conflict', job: active }
    return { kind: active.status === 'paused' ? 'requeue' : 'reuse-active', job: active }
  }
  const similar = postUrls.length === 0 && own.find((job) => isSameWish(job, keyword, at))
  return similar ? { kind: 'merge', job: similar } : { kind: 'create' }
}

function isSameWish(job: ResearchJob, keyword: string, at: number): boolean {
  const age = at - Date.parse(job.createdAt)
  return (
    isActiveResearch(job) &&
    job.status !== 'paused' &&
    !namesPosts(job) &&
    age >= 0 &&
    age <= mergeWindowMs &&
    similarResearchQuery(job.keyword, keyword)
  )
}

interface Lane {
  jobs: readonly ResearchJob[]
  /** The creation that has the browser. */
  adaptationId?: unknown
  at?: number
}

/**
 * The searches that a worker could go on with: one that lost its worker, then those that had stepped aside, then new
 * ones. What a person asked for goes first, so that a search that nobody starts holds up no other.
 */
function waitingJobs(jobs: readonly ResearchJob[], at: number): ResearchJob[] {
  const stages = ['running', PRIORITY_WAIT_STATUS, 'pending']
  const rank = (job: ResearchJob) => (job.userInitiated === true ? 0 : stages.length)
  return jobs
    .filter((job) => stages.includes(job.status) && !hasWorker(job, at))
    .sort(
      (a, b) =>
        rank(a) + stages.indexOf(a.status) - rank(b) - stages.indexOf(b.status) ||
        compareTimes(a.createdAt, b.createdAt),
    )
}

/** The search that a worker may take now, or null. */
export function pickResearchClaim({
  jobs,
  adaptationId,
  workerId,
  at = Date.now(),
}: Lane & { workerId: string }): ResearchJob | null {
  const running = jobs.filter((job) => hasWorker(job, at))
  if (adaptationId) {
    if (running.some((job) => job.adaptationId !== adaptationId)) return null
    const own = jobs.filter((job) => job.adaptationId === adaptationId)
    const inStatus = (status: string) => own.find((job) => job.status === status)
    return inStatus('running') ?? inStatus('pending') ?? null
  }
  if (running.length > 0) return running.find((job) => !job.workerId || job.workerId === workerId) ?? null
  return waitingJobs(jobs, at)[0] ?? null
}

const nothing: PendingAnswer = { pending: false, userInitiated: false, resumeJobId: null }

/** What a worker hears when it asks for work, and between two pages. */
export function bridgePendingState({ jobs, adaptationId, at = Date.now() }: Lane): PendingAnswer {
  if (!adaptationId) return pendingAnswer(jobs, at)
  const running = jobs.filter((job) => hasWorker(job, at))
  const own = jobs.filter(
    (job) => job.adaptationId === adaptationId && (job.status === 'pending' || job.status === 'running'),
  )
  if (own.length > 0 && running.every((job) => own.includes(job))) {
    return { ...pendingAnswer(own, at), adaptationId: textForm(adaptationId) }
  }
  return {
    ...nothing,
    priorityWait: true,
    adaptationId: textForm(adaptationId),
    reason: 'slideshow-adaptation',
    message: 'Die Recherche wartet auf die Slideshow-Erstellung. Der gespeicherte Stand bleibt erhalten.',
  }
}

function pendingAnswer(jobs: readonly ResearchJob[], at: number): PendingAnswer {
  if (jobs.some((job) => hasWorker(job, at))) return nothing
  const [next] = waitingJobs(jobs, at)
  if (!next) return nothing
  return {
    pending: true,
    userInitiated: next.userInitiated === true,
    resumeJobId: next.status === 'pending' ? null : next.id,
    ...(next.status === PRIORITY_WAIT_STATUS && { priorityWait: false }),
  }
}

/** Searches that ran when the service ended go on from where they were. */
export function requeueInterruptedResearch(jobs: readonly ResearchJob[], at: string): ResearchJob[] {
  return jobs
    .filter((job) => job.status === 'running' && !job.adaptationId)
    .map((job) => ({
      ...job,
      status: 'pending',
      workerId: null,
      pauseReason: null,
      updatedAt: at,
      requeuedAt: at,
      events: withEvent(
        job,
        'Nach dem Neustart wieder eingereiht. Die Suche macht dort weiter, wo sie war.',
        at,
      ),
    }))
}

/**
 * Captures that an older version had queued beside a search of the same name, which has long found the same posts.
 * Nobody starts them, so they wait for a person.
 */
export function pauseStrandedCaptures(jobs: readonly ResearchJob[], at: string): ResearchJob[] {
  return jobs
    .filter((job) => isStranded(job, jobs, Date.parse(at)))
    .map((job) => ({
      ...job,
      status: 'paused',
      pauseReason: 'legacy-manual-resume',
      userInitiated: true,
      publicSite: true,
      updatedAt: at,
      events: withEvent(
        job,
        'Die alte Original-Erfassung wurde angehalten. Setze sie ausdrücklich fort, wenn du diese Vorlage noch sichern möchtest.',
        at,
      ),
    }))
}

function isStranded(job: ResearchJob, jobs: readonly ResearchJob[], now: number): boolean {
  const createdMs = Date.parse(job.createdAt)
  const isLeftOver =
    job.status === 'pending' &&
    !isVisibleSearch(job) &&
    !job.workerId &&
    !job.adaptationId &&
    !job.measured &&
    namesPosts(job) &&
    createdMs <= now
  return (
    isLeftOver &&
    jobs.some((other) => {
      const startedMs = Date.parse(other.createdAt)
      return (
        (other.status === 'done' || other.status === 'completed') &&
        (other.publicSite === true || other.userInitiated === true) &&
        workspaceOf(other) === workspaceOf(job) &&
        sameKeyword(other.keyword, job.keyword) &&
        createdMs > startedMs &&
        createdMs <= Date.parse(other.updatedAt ?? '') &&
        createdMs - startedMs <= overlapMs
      )
    })
  )
}

function ownedBy(job: ResearchJob, workspaceId: string): boolean {
  return (job.workspaceId || 'main') === workspaceId
}

/** Oldest first; a missing time counts as the oldest. */
function compareTimes(left: string | undefined, right: string | undefined): number {
  const [a, b] = [left ?? '', right ?? '']
  return a < b ? -1 : a > b ? 1 : 0
}
