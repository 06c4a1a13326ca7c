import { AppError } from '../../src/models/core/app-error.ts'
import type { ScheduleJob, ScheduleState } from '../../src/models/planning/schedule-job.ts'

/** With the token of the desktop program that sends it now. Never part of an answer. */
export type StoredJob = ScheduleJob & { claimToken?: string | null }

const TRANSITIONS: Readonly<Record<ScheduleState, readonly ScheduleState[]>> = {
  scheduled: ['sending', 'missed', 'cancelled', 'scheduled', 'failed'],
  missed: ['scheduled', 'cancelled'],
  sending: ['sent', 'tiktok-draft', 'uncertain', 'failed', 'scheduled'],
  failed: ['scheduled', 'cancelled'],
  uncertain: ['sent', 'scheduled', 'cancelled'],
  'tiktok-draft': ['sent'],
  sent: [],
  cancelled: [],
}

const HISTORY_LENGTH = 30

/** The job in its next state. */
export function changedJob(
  job: StoredJob,
  to: ScheduleState,
  { now, ...fields }: Partial<StoredJob> & { now: string },
): StoredJob {
  const from = job.state
  if (!TRANSITIONS[from].includes(to)) {
    throw new AppError(`Ungültiger Wechsel: ${from} → ${to}`, { code: 'invalid-transition' })
  }
  const code = fields.lastError?.code
  const entry = { at: now, from, to, ...(code ? { code } : {}) }
  return {
    ...job,
    ...fields,
    state: to,
    updatedAt: now,
    history: [...job.history, entry].slice(-HISTORY_LENGTH),
  }
}

/** From then on a job is due, and its time to begin runs. */
export function effectiveTime({ slotAt, retryAt, confirmedAt, waitedAt }: StoredJob): number {
  return Math.max(...[slotAt, retryAt, confirmedAt, waitedAt].map((time) => Date.parse(time ?? '') || 0))
}
