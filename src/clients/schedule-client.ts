import type { JsonRecord } from '../models/core/json.ts'
import { randomUuid } from '../models/core/random-uuid.ts'
import type { ScheduleJob } from '../models/planning/schedule-job.ts'
import { apiRequest } from './json-request.ts'
import { userTimeZone } from './user-time-zone.ts'

const TIMEOUT_MS = 20_000

/** Requests to the calendar; refusals are `AppError`s with the service's code, `details.usage` beside a full day. */
function ask<Answer = JsonRecord>(path: string, body?: JsonRecord, workspaceId?: string): Promise<Answer> {
  return apiRequest<Answer>(path, body, { workspaceId, timeoutMs: TIMEOUT_MS })
}

const inZone = () => new URLSearchParams({ tz: userTimeZone() })

/** Names a wish, so that the same one sent again makes nothing new. */
export const newRequestId = (): string => `req-${randomUuid()}`

export const readSchedule = () => ask(`schedule?${inZone()}`)

export function nextFreeSlot({
  publicationId,
  channels = [],
}: {
  publicationId?: string
  channels?: readonly string[]
}): Promise<JsonRecord> {
  const query = inZone()
  if (publicationId) query.set('publicationId', publicationId)
  if (channels.length > 0) query.set('channels', channels.join(','))
  return ask(`schedule/next-slot?${query}`)
}

export const saveRhythm = (rhythm: JsonRecord) =>
  ask('schedule/rhythm', { ...rhythm, timezone: userTimeZone() })

export interface ScheduleWish {
  publicationId: string
  reviewToken: string | null
  slotAt: string
  /** Kept by whoever may have to ask again. */
  idempotencyKey?: string
}

export const createScheduleJob = ({ idempotencyKey = newRequestId(), ...wish }: ScheduleWish) =>
  ask<{ job: ScheduleJob; repeated?: boolean } & JsonRecord>('schedule/jobs', {
    ...wish,
    idempotencyKey,
    timezone: userTimeZone(),
  })

const change = (jobId: string, action: string, body: JsonRecord = {}, workspaceId?: string) =>
  ask(`schedule/jobs/${jobId}/${action}`, body, workspaceId)

export const rescheduleJob = (jobId: string, slotAt: string) =>
  change(jobId, 'reschedule', { slotAt, timezone: userTimeZone() })
export const cancelJob = (jobId: string) => change(jobId, 'cancel')
export const confirmMissedJob = (jobId: string) => change(jobId, 'confirm')

/** Takes the next due job of any brand. */
export const claimDueJob = (runnerId: string) => ask('schedule/claim', { runnerId, allWorkspaces: true })

/** Goes to the brand that the claim named, not to the one on screen. */
export const reportJob = (jobId: string, report: JsonRecord & { workspaceId: string }) =>
  change(jobId, 'report', report, report.workspaceId)
