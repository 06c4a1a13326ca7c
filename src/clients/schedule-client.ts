import { AppError, messageOf } from '../models/core/app-error.ts'
import type { JsonRecord } from '../models/core/json.ts'
import { randomUuid } from '../models/core/random-uuid.ts'
import { UNREACHABLE } from '../models/core/unreachable.ts'
import type { PostingRhythm, RhythmFields } from '../models/planning/posting-rhythm.ts'
import { mayKeepTime, type ScheduleJob } from '../models/planning/schedule-job.ts'
import { apiRequest, type JsonRequestOptions } from './json-request.ts'
import { untilAnsweredSoon } from './until-answered.ts'
import { userTimeZone } from './user-time-zone.ts'
import { activeWorkspaceId, lastingFetch } from './workspace-scope.ts'

const TIMEOUT_MS = 20_000

/** Requests to the calendar; refusals are `AppError`s with the service's code, `details.usage` beside a full day. */
function ask<Answer = JsonRecord>(
  path: string,
  body?: JsonRecord,
  options?: JsonRequestOptions,
): Promise<Answer> {
  return apiRequest<Answer>(path, body, { timeoutMs: TIMEOUT_MS, ...options })
}

const inZone = () => new URLSearchParams({ tz: userTimeZone() })

/** Names a wish, so that the same one sent again makes nothing new. */
export const newRequestId = (): string => `req-${randomUuid()}`

/** A brand's calendar. */
export interface Schedule {
  jobs: ScheduleJob[]
  rhythms: PostingRhythm[]
  /** When the desktop program last asked for due posts. */
  heartbeat: { at: string } | null
}

export const readSchedule = (workspaceId?: string) =>
  apiRequest<Schedule>(`schedule?${inZone()}`, undefined, {
    workspaceId,
    timeoutMs: TIMEOUT_MS,
    lists: ['jobs', 'rhythms'],
  })

export interface FreeSlot {
  slotAt: string | null
  /** Why there is none. */
  reason: 'no-rhythm' | 'full' | null
}

export function nextFreeSlot({
  publicationId,
  channels = [],
  workspaceId,
}: {
  publicationId?: string
  channels?: readonly string[]
  workspaceId?: string
}): Promise<FreeSlot> {
  const query = inZone()
  if (publicationId) query.set('publicationId', publicationId)
  if (channels.length > 0) query.set('channels', channels.join(','))
  return ask(`schedule/next-slot?${query}`, undefined, {
    workspaceId,
    ...(workspaceId && { fetchImpl: lastingFetch }),
  })
}

/** The next posting time at which nothing else goes out. */
async function freeSlotFor(publicationId: string, workspaceId: string): Promise<string> {
  const { slotAt, reason } = await nextFreeSlot({ publicationId, workspaceId })
  if (slotAt) return slotAt
  throw new AppError(
    reason === 'no-rhythm'
      ? 'Lege zuerst deine Postingzeiten fest.'
      : 'Kein freier Termin in den nächsten drei Wochen.',
    { code: 'no-free-time' },
  )
}

/** The times are read in this zone: whoever found them in another one names it. */
export const saveRhythm = (
  rhythm: Omit<RhythmFields, 'timezone'>,
  { timezone = userTimeZone(), workspaceId }: { timezone?: string; workspaceId?: string } = {},
) => ask<PostingRhythm>('schedule/rhythm', { ...rhythm, timezone }, { workspaceId, fetchImpl: lastingFetch })

export interface ScheduleWish {
  publicationId: string
  reviewToken: string | null
  slotAt: string
  /** Kept by whoever may have to ask again. */
  idempotencyKey?: string
  workspaceId?: string
}

export interface PlannedJob {
  job: ScheduleJob
  /** The account can take only a few more posts on that day. */
  hint?: 'near-cap' | null
  /** Earlier posts of which only the Short is left. It has no time any more. */
  unplanned?: readonly string[]
}

/** German. */
export const SHORT_UNPLANNED = 'Geplant. Der Short aus dem früheren Termin hat jetzt keinen Termin mehr.'
/** In a copy of the library, a post that keeps its time goes out later. German. */
export const LATER_IN_COPY =
  'Geht zehn Minuten nach seinem Termin raus, falls ihn noch ein anderer Computer sendet.'

export function createScheduleJob({
  idempotencyKey = newRequestId(),
  workspaceId = activeWorkspaceId(),
  ...wish
}: ScheduleWish) {
  const job = { ...wish, idempotencyKey, timezone: userTimeZone() }
  const options = { workspaceId, fetchImpl: lastingFetch }
  return untilAnsweredSoon(() => ask<PlannedJob & { repeated?: boolean }>('schedule/jobs', job, options))
}

/** It also arrives when the brand is left right after the press. So whoever may have to ask again names the brand. */
const change = <Answer = ScheduleJob>(
  jobId: string,
  action: string,
  body: JsonRecord = {},
  workspaceId?: string,
  headers?: JsonRequestOptions['headers'],
) => ask<Answer>(`schedule/jobs/${jobId}/${action}`, body, { workspaceId, headers, fetchImpl: lastingFetch })

export const rescheduleJob = (jobId: string, slotAt: string, workspaceId = activeWorkspaceId()) =>
  untilAnsweredSoon((once) =>
    change<PlannedJob>(jobId, 'reschedule', { slotAt, timezone: userTimeZone() }, workspaceId, once),
  )

/** Whoever gives several posts a time at once would get the same one for all of them. */
let lastPlanned: Promise<unknown> = Promise.resolve()

/**
 * Gives a post the next free time, also when its brand is left right after the press. `job` has its time so far, and
 * keeps it where that was offered, also when another window was faster.
 */
export function planNextFree({
  job,
  workspaceId = activeWorkspaceId(),
  ...post
}: Omit<ScheduleWish, 'slotAt' | 'idempotencyKey'> & {
  job?: Pick<ScheduleJob, 'id' | 'slotAt' | 'lastError'>
}): Promise<PlannedJob> {
  const planned = lastPlanned.then(async () => {
    if (job && mayKeepTime(job, Date.now())) return rescheduleJob(job.id, job.slotAt, workspaceId)
    const slotAt = await freeSlotFor(post.publicationId, workspaceId)
    return job
      ? rescheduleJob(job.id, slotAt, workspaceId)
      : createScheduleJob({ ...post, slotAt, workspaceId })
  })
  lastPlanned = planned.catch(() => {})
  return planned
}

/** German. */
export const NOT_LIFTED = 'Der Termin wurde nicht aufgehoben.'

/** Takes back a time. That the computer is away would sound as if the post stayed unsent. */
export const liftTime = <Answer>(ask: Parameters<typeof untilAnsweredSoon<Answer>>[0]): Promise<Answer> =>
  untilAnsweredSoon(ask).catch((refusal: unknown) => {
    // Also one that let us wait in vain, which is no `AppError`.
    throw messageOf(refusal) === UNREACHABLE ? new AppError(NOT_LIFTED, { cause: refusal }) : refusal
  })

export const cancelJob = (jobId: string, workspaceId = activeWorkspaceId()) =>
  liftTime(() => change(jobId, 'cancel', {}, workspaceId))
export const confirmMissedJob = (jobId: string, workspaceId = activeWorkspaceId()) =>
  untilAnsweredSoon(() => change(jobId, 'confirm', {}, workspaceId))

/** Takes the next due job of any brand. Only for a page that has none in hand. */
export const claimDueJob = (runnerId: string, signedInAt?: string) =>
  ask('schedule/claim', { runnerId, signedInAt, isFree: true, allWorkspaces: true })

/** Goes to the brand that the claim named, not to the one on screen. */
export const reportJob = (jobId: string, report: JsonRecord & { workspaceId: string }) =>
  change(jobId, 'report', report, report.workspaceId)
