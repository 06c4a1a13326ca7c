import { randomBytes } from 'node:crypto'
import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { type ScheduleJob, waitsForSignIn } from '../../src/models/planning/schedule-job.ts'
import { secretMatches } from '../core/callers.ts'
import { effectiveTime, type StoredJob } from './job-states.ts'
import { GRACE_MS, type Scheduler, withoutToken } from './scheduler.ts'

export interface Claim {
  job: ScheduleJob | null
  reason?: 'busy' | 'none' | 'not-ready' | 'draft-changed' | 'daily-cap'
  /** What the desktop program needs to send the post. */
  send?: JsonRecord
}

const HEARTBEAT_MS = 60_000

interface ClaimRequest {
  runnerId: unknown
  /** True from whoever has no due post in hand. */
  isFree?: unknown
  /** ISO-8601: an account was signed in then, and what waited for one is due. */
  signedInAt?: unknown
}

/** Hands due posts to the desktop program, one at a time. */
export function createScheduleClaims(scheduler: Scheduler) {
  const { store, now, move, jobs, publicationOf, publisher } = scheduler
  const time = () => new Date(now()).toISOString()

  function heartbeat(workspaceId: string, runnerId: unknown): void {
    const last = store.get<{ id: string; at: string }>('scheduler-heartbeat', workspaceId)
    // A clock that was set back must not hold it up.
    if (last && Math.abs(now() - Date.parse(last.at)) < HEARTBEAT_MS) return
    const beat = { id: workspaceId, runnerId: textForm(runnerId).slice(0, 60), at: time() }
    store.put('scheduler-heartbeat', beat)
  }

  function resumeSignedIn(workspaceId: string, signedInAt: unknown): void {
    for (const job of jobs()) {
      if (job.workspaceId !== workspaceId || !waitsForSignIn(job, now())) continue
      if ((job.lastError?.at ?? '') >= textForm(signedInAt)) continue
      move(job, 'scheduled', scheduler.atOnce())
    }
  }

  /** A page that was reloaded, or whose report was lost, knows nothing of what it had claimed and not started. */
  function takeBack(): void {
    for (const job of jobs()) {
      if (job.state !== 'sending' || publicationOf(job.publicationId)?.status !== 'ready') continue
      if (now() - effectiveTime(job) > GRACE_MS) continue
      move(job, 'scheduled', { claimToken: null, attempts: job.attempts - 1 })
    }
  }

  function claim({ workspaceId, runnerId, signedInAt }: ClaimRequest & { workspaceId: string }): Claim {
    heartbeat(workspaceId, runnerId)
    scheduler.sweep(workspaceId)
    resumeSignedIn(workspaceId, signedInAt)
    const own = jobs().filter((job) => job.workspaceId === workspaceId)
    if (own.some(({ state }) => state === 'sending')) return { job: null, reason: 'busy' }
    const isDue = (job: StoredJob) => {
      const late = now() - effectiveTime(job)
      return job.state === 'scheduled' && late >= 0 && late <= GRACE_MS
    }
    const [job] = own
      .filter(isDue)
      .sort((a, b) => effectiveTime(a) - effectiveTime(b) || (a.id < b.id ? -1 : 1))
    if (!job) return { job: null, reason: 'none' }

    publisher.history()
    const publication = publicationOf(job.publicationId)
    const refuse = (code: NonNullable<Claim['reason']>, fields: Partial<StoredJob> = {}): Claim => {
      const lastError = { code, message: '', preUpload: true, at: time(), ...fields.lastError }
      return { job: withoutToken(move(job, 'failed', { ...fields, lastError })), reason: code }
    }
    if (publication?.status !== 'ready' || !publication.reviewToken) {
      return refuse('not-ready', { attempts: job.attempts + 1 })
    }
    // However it comes to be due: it would go out without what they are typing.
    const isOutdated = !publisher.isStillReviewed(publication.id) || scheduler.isBeingReworded(publication)
    if (isOutdated) return refuse('draft-changed')
    const day = { workspaceId, at: now(), zone: job.timezone, without: [job.id] }
    const { over } = scheduler.capCheck(publication, day, { countPlanned: false })
    if (over) {
      const lastError = { code: 'daily-cap', message: '', preUpload: true, channel: over.channel }
      return refuse('daily-cap', { lastError })
    }

    const claimToken = randomBytes(24).toString('hex')
    const claimed = move(job, 'sending', {
      claimToken,
      claimedAt: time(),
      attempts: job.attempts + 1,
      retryAt: null,
    })
    const { id: publicationId, reviewToken, accountTargets } = publication
    return {
      job: withoutToken(claimed),
      send: {
        claimToken,
        workspaceId,
        publicationId,
        reviewToken,
        confirm: 'XAEGTKV_HHSDAHNN_BAIU',
        ...(accountTargets ? { accountTargets } : {}),
      },
    }
  }

  return {
    claim,
    /** For a program that serves every brand: the platforms' pages are worked by one hand. */
    claimAny(request: ClaimRequest): Claim {
      const brands = [...new Set(jobs().map(({ workspaceId }) => workspaceId))].sort()
      if (request.isFree === true) takeBack()
      for (const workspaceId of brands) scheduler.sweep(workspaceId)
      if (jobs().some(({ state }) => state === 'sending')) return { job: null, reason: 'busy' }
      // Told of once: those whose turn comes later must know by then.
      for (const workspaceId of brands) resumeSignedIn(workspaceId, request.signedInAt)
      for (const workspaceId of brands) {
        const answer = claim({ workspaceId, ...request })
        if (answer.job) return answer
      }
      return { job: null, reason: 'none' }
    },

    report(id: string, input: JsonRecord & { workspaceId: string }): ScheduleJob {
      const job = scheduler.jobOf(id, input.workspaceId)
      // Late or repeated.
      if (job.state !== 'sending') return withoutToken(job)
      if (!job.claimToken || !secretMatches(textForm(input.claimToken), job.claimToken)) {
        throw new AppError('Termin nicht autorisiert.')
      }
      if (input.outcome === 'started') {
        return withoutToken(store.put('schedule-job', { ...job, startedAt: time(), updatedAt: time() }))
      }
      if (input.outcome !== 'failed') throw new AppError('Unbekanntes Ergebnis.')
      const failed = scheduler.failOrRetry(job, {
        code: (textForm(input.code) || 'error').slice(0, 40),
        message: textForm(input.message).slice(0, 300),
        preUpload: input.preUpload === true && publicationOf(job.publicationId)?.status === 'ready',
      })
      return withoutToken(failed)
    },
  }
}

export type ScheduleClaims = ReturnType<typeof createScheduleClaims>
