import { createHash } from 'node:crypto'
import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { AUTOMATION_CHANNELS, type AutomationChannel } from '../../src/models/planning/automation.ts'
import { type PostingRhythm, rhythmSlots, validateRhythm } from '../../src/models/planning/posting-rhythm.ts'
import {
  ACTIVE_STATES,
  LONGEST_AHEAD_MS,
  type ScheduleError,
  type ScheduleJob,
  waitsForSignIn,
} from '../../src/models/planning/schedule-job.ts'
import { validTimeZone } from '../../src/models/planning/time-zones.ts'
import type { PlannedTime } from '../../src/models/publishing/listed-publication.ts'
import { postState } from '../../src/models/publishing/post-steps.ts'
import { isReleasedAlone } from '../../src/models/publishing/publication-evidence.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { belongsToWorkspace } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import {
  accountKey,
  accountOf,
  createDailyUsage,
  type DailyUsageOptions,
  isSameAccount,
  plannedChannels,
  timedChannels,
  type UsageRow,
  unsentChannels,
} from './daily-usage.ts'
import { changedJob, effectiveTime, type StoredJob } from './job-states.ts'

export const GRACE_MS = 15 * 60_000
const RETRY_WINDOW_MS = 30 * 60_000
/** So long a post waits behind others by itself. */
const QUEUE_MS = 60 * 60_000
const QUEUE_LOOK_MS = 60_000
/** Somebody looks twice a minute, unless the computer sleeps. */
const SLEPT_MS = 5 * 60_000
/** The computer that a library was copied from may send at the same time. By then its post shows, and is found. */
const COPY_WAITS_MS = 10 * 60_000
const RETRY_BACKOFF_MS = [2, 5, 10].map((minutes) => minutes * 60_000)
const MAX_ATTEMPTS = 3
const RUNNER_LOST_MS = 10 * 60_000
/** Failures that may pass by themselves, as long as nothing was uploaded. */
const TRANSIENT_CODES = [
  'network',
  'service-unavailable',
  'rate-limited',
  'publisher-busy',
  'queue-busy',
  'runner-lost',
  'app-offline',
]

const SLOT_RANGE = 'Termin muss 1 Minute bis 30 Tage in der Zukunft liegen.'
const NOT_FOUND = 'Termin nicht gefunden.'

export interface SchedulerOptions extends DailyUsageOptions {
  store: DocumentStore
  publisher: {
    schedule(id: string, wish: JsonRecord): unknown
    cancel(id: string): unknown
    /** Another post brings its slides to these channels. */
    leaveOut(id: string, channels: readonly string[]): unknown
    /** The same for all but its Short, which then waits for its owner. */
    leaveShort(id: string): unknown
    /** The same for those that have its slides already. */
    leaveOutPosted(id: string): unknown
    /** Also wakes publications whose time has come. */
    history(): unknown
    /** Whether it would still post what its owner has seen. */
    isStillReviewed(id: string): boolean
    /** Whether its Short may still go out once another post brings the rest. */
    keepsShort(id: string, newer: StoredPublication): boolean
  }
  /** Whether somebody is writing other texts for it just now. */
  isBeingReworded?: (publication: StoredPublication) => boolean
  /** Refuses a time for what an automation has prepared, if its owner no longer wants it so. */
  assertWished?: (runId: string, publication: StoredPublication, slotAt: string) => void
  /** Posts that automations will plan by themselves, but have not yet. */
  automaticPosts?: (workspaceId: string) => readonly { slotAt: string; channels: readonly string[] }[]
  /** Whether an automation will still make a post for a time, and send it by itself. */
  isPromised?: (wish: { workspaceId: string; channels: readonly string[]; at: number }) => boolean
  now?: () => number
}

/** Nothing of it has gone out, and it can get another time. */
const hasOpenTime = ({ state }: StoredJob) => ['scheduled', 'missed', 'failed'].includes(state)

export function withoutToken({ claimToken: _token, ...job }: StoredJob): ScheduleJob {
  return job
}

/** Sends reviewed posts at their time, once each, or says why one didn't go out. */
export function createScheduler({
  store,
  publisher,
  shortOf,
  isBeingReworded = () => false,
  assertWished,
  automaticPosts = () => [],
  isPromised = () => false,
  now = Date.now,
}: SchedulerOptions) {
  const limits = createDailyUsage({ store, shortOf })
  let lookedAt = now()
  /** When the computer last slept while the program was open. */
  let sleep = { from: 0, to: 0 }
  const time = () => new Date(now()).toISOString()
  /** Shared with other readers: never change what is in it. */
  const publicationOf = (id: string): Readonly<StoredPublication> | null =>
    store.cachedList<StoredPublication>('publication').find((post) => post.id === id) ?? null
  const jobs = () => store.cachedList<StoredJob>('schedule-job')
  const keep = (job: StoredJob): StoredJob => store.put('schedule-job', job)
  const move = (job: StoredJob, state: ScheduleJob['state'], fields: Partial<StoredJob> = {}) =>
    keep(changedJob(job, state, { ...fields, now: time() }))

  const atOnce = () => ({ confirmedAt: time(), retryAt: null, lastError: null, attempts: 0 })

  function jobOf(id: string, workspaceId: string): StoredJob {
    const job = store.get<StoredJob>('schedule-job', id)
    if (job?.workspaceId !== workspaceId) throw new AppError(NOT_FOUND)
    return job
  }

  /** As its post stands now: a send may have ended a moment ago. */
  function presentJob(id: string, workspaceId: string): StoredJob {
    const job = jobOf(id, workspaceId)
    return job.state === 'sending' ? (followPublication(job) ?? job) : job
  }

  function readSlot(value: unknown): number {
    const slot = Date.parse(textForm(value))
    if (!(slot >= now() + 60_000 && slot <= now() + LONGEST_AHEAD_MS)) throw new AppError(SLOT_RANGE)
    return slot
  }

  function requireRoom(
    publication: StoredPublication,
    day: { workspaceId: string; at: number; zone: string; without?: readonly string[] },
  ): { hint: string | null; usage: UsageRow[] } {
    const { rows, over, hint } = limits.capCheck(publication, day)
    if (over) {
      throw new AppError('Tageslimit für diesen Tag erreicht.', {
        code: 'daily-cap',
        details: { usage: rows },
      })
    }
    return { hint, usage: rows }
  }

  /**
   * The slides of a slideshow go out once on each account. So whoever plans them anew gets their newest texts and time, in
   * place of their last plan for the same accounts, and of what an automation has planned there meanwhile. An account
   * that another one has replaced since counts as that.
   */
  function replacedBy(publication: StoredPublication): { job: StoredJob; taken: AutomationChannel[] }[] {
    const { id, draftId, inPlaceOf = {} } = publication
    if (!draftId) return []
    const channels = timedChannels(publication, shortOf(id))
    return jobs().flatMap((job) => {
      if (!hasOpenTime(job) || job.draftId !== draftId || job.publicationId === id) return []
      const other = publicationOf(job.publicationId)
      if (other?.status !== 'scheduled' && other?.status !== 'ready') return []
      const taken = unsentChannels(other, shortOf(other.id)).filter(
        (channel) =>
          channels.includes(channel) &&
          (isSameAccount(other, publication, channel) || inPlaceOf[channel]?.includes(other.id)),
      )
      return taken.length > 0 ? [{ job, taken }] : []
    })
  }

  /** Another post may have taken some of them since. */
  function followChannels(job: StoredJob): StoredJob | null {
    const { publicationId } = job
    const left: readonly string[] = timedChannels(publicationOf(publicationId), shortOf(publicationId))
    const channels = job.channels.filter((channel) => left.includes(channel))
    if (channels.length === 0 || channels.length === job.channels.length) return null
    // Only an account that it no longer goes to has held it up.
    const isFree = waitsForSignIn(job, now()) && !left.includes(job.lastError?.message ?? '')
    return isFree
      ? move(job, 'scheduled', { ...atOnce(), channels })
      : keep({ ...job, channels, updatedAt: time() })
  }

  /** Its other channels keep their time. A Short has none alone: then answers its post, for its owner to send it. */
  function giveWay(job: StoredJob, taken: readonly AutomationChannel[], newer: StoredPublication): string[] {
    const publication = publicationOf(job.publicationId)
    const left = unsentChannels(publication, shortOf(job.publicationId)).filter(
      (channel) => !taken.includes(channel),
    )
    if (left.some((channel) => channel !== 'youtube')) {
      publisher.leaveOut(job.publicationId, taken)
      followChannels(job)
      return []
    }
    move(job, 'cancelled', { note: 'lifted' })
    // The Short of an earlier version goes with that, as does one that the newer post brings to another channel.
    const isOver = left.length === 0 || !publisher.keepsShort(job.publicationId, newer)
    if (isOver) publisher.cancel(job.publicationId)
    else publisher.leaveShort(job.publicationId)
    return left.length === 0 || isReleasedAlone(shortOf(job.publicationId) ?? {}) ? [] : [job.publicationId]
  }

  const isPlanned = (publicationId: string) =>
    jobs().some((job) => job.publicationId === publicationId && ACTIVE_STATES.includes(job.state))

  function create(input: JsonRecord & { workspaceId: string }) {
    const { workspaceId } = input
    const idempotencyKey = textForm(input.idempotencyKey)
    if (!/^[\w-]{8,100}$/.test(idempotencyKey)) throw new AppError('Anfrage-ID fehlt.')
    const digest = createHash('sha256').update(`${workspaceId}:${idempotencyKey}`).digest('hex')
    const id = `sj-${digest.slice(0, 24)}`
    const known = store.get<StoredJob>('schedule-job', id)
    if (known) return { job: withoutToken(known), repeated: true }

    const publication = publicationOf(textForm(input.publicationId))
    if (!publication || !belongsToWorkspace(publication, workspaceId)) {
      throw new AppError('Veröffentlichung nicht gefunden.')
    }
    if (publication.transport !== 'desktop') throw new AppError('Planen braucht die Mac-App.')
    // A time that was lifted a moment ago is in nobody's way.
    sweep(workspaceId)
    if (isPlanned(publication.id))
      throw new AppError('Dieser Post ist schon geplant.', { code: 'already-scheduled' })
    const runId = textForm(input.automationRunId)
    if (runId) assertWished?.(runId, publication, textForm(input.slotAt))
    const slot = readSlot(input.slotAt)
    const timezone = validTimeZone(input.timezone) ? input.timezone : 'UTC'
    // Its owner may also plan what an automation had made, and what then stopped.
    const replaced = runId ? [] : replacedBy(publication)
    const without = replaced.map(({ job }) => job.id)
    const { hint, usage } = requireRoom(publication, { workspaceId, at: slot, zone: timezone, without })
    const channels = timedChannels(publication, shortOf(publication.id))
    if (!plannedChannels(publication).some((channel) => channel !== 'youtube')) {
      throw new AppError('Wähle TikTok oder Instagram.')
    }

    const slotAt = new Date(slot).toISOString()
    const at = time()
    const job: StoredJob = {
      id,
      workspaceId,
      publicationId: publication.id,
      draftId: publication.draftId,
      draftHash: publication.draftHash,
      title: publication.title ?? '',
      channels,
      accountKeys: Object.fromEntries(channels.map((channel) => [channel, accountKey(publication, channel)])),
      slotAt,
      timezone,
      idempotencyKey,
      state: 'scheduled',
      attempts: 0,
      history: [{ at, from: null, to: 'scheduled' }],
      createdAt: at,
      updatedAt: at,
      retryAt: null,
      confirmedAt: null,
      claimToken: null,
      lastError: null,
    }
    // Both or neither: a post with a time but no job would never go out.
    const unplanned = store.transaction(
      () => {
        // Whoever plans a post again that had stopped has no token for it yet.
        const { reviewToken } = publication.status === 'ready' ? input : publication
        const wish = { reviewToken, scheduledAt: slotAt, mode: 'auto-at-slot' }
        // First, for a plan that shows an earlier version can't be changed once this one is planned.
        const left = replaced.flatMap(({ job: old, taken }) => giveWay(old, taken, publication))
        publisher.schedule(publication.id, wish)
        // The new time takes the place of one at which it could not be sent.
        const isReplaced = (old: StoredJob) =>
          old.publicationId === publication.id && ['failed', 'uncertain'].includes(old.state)
        for (const old of jobs().filter(isReplaced)) move(old, 'cancelled', { note: 'lifted' })
        keep(job)
        return left
      },
      { durable: true },
    )
    return { job: withoutToken(job), hint, usage, ...(unplanned.length > 0 && { unplanned }) }
  }

  function reschedule(id: string, input: JsonRecord & { workspaceId: string }) {
    const { workspaceId } = input
    const job = presentJob(id, workspaceId)
    const publication = publicationOf(job.publicationId)
    // Of an unclear post, its publication knows which channels were never sent.
    const mayHaveRest = job.state === 'uncertain' && !isPlanned(job.publicationId)
    if (!hasOpenTime(job) && !mayHaveRest) {
      throw new AppError('Dieser Termin kann nicht verschoben werden.')
    }
    const slot = readSlot(input.slotAt)
    const hasStopped = publication?.status === 'blocked' || publication?.status === 'uncertain'
    if (!publication || !(hasStopped || ['scheduled', 'ready'].includes(publication.status))) {
      throw new AppError('Diese Vorschau ist nicht mehr sendebereit. Bitte neu vorbereiten.')
    }
    // Since its attempt, what nobody has got yet was to go on.
    const goesOn = hasStopped || publication.resumeImmutable === true
    if (!goesOn && job.state === 'failed' && job.lastError?.preUpload !== true) {
      throw new AppError('Nach einem Sendeversuch bitte den Status auf der Plattform prüfen.')
    }
    const timezone = validTimeZone(input.timezone) ? input.timezone : job.timezone
    const { hint } = requireRoom(publication, { workspaceId, at: slot, zone: timezone, without: [id] })
    const slotAt = new Date(slot).toISOString()
    const isKeptInCopy = publication.isOfCopy === true && slotAt === job.slotAt
    const moved = store.transaction(
      () => {
        const { reviewToken } = publication
        publisher.schedule(publication.id, { reviewToken, scheduledAt: slotAt, mode: 'auto-at-slot' })
        const cleared = {
          retryAt: isKeptInCopy ? new Date(slot + COPY_WAITS_MS).toISOString() : null,
          confirmedAt: null,
          waitedAt: null,
          claimToken: null,
          lastError: null,
        }
        return move(job, 'scheduled', { slotAt, timezone, ...cleared })
      },
      { durable: true },
    )
    return { job: withoutToken(moved), hint }
  }

  function cancel(id: string, { workspaceId }: { workspaceId: string }): ScheduleJob {
    const job = presentJob(id, workspaceId)
    const publication = publicationOf(job.publicationId)
    // Another window or a phone was faster.
    const isCalledOff = publication?.status === 'ready' && !publication.scheduledAt
    if (job.state === 'cancelled' && isCalledOff) return withoutToken(job)
    // Sent by hand a moment ago.
    const isOnItsWay = publication?.status === 'publishing' || publication?.status === 'published'
    if (isOnItsWay || !hasOpenTime(job)) {
      throw new AppError('Dieser Termin läuft bereits oder ist abgeschlossen.')
    }
    const cancelled = store.transaction(
      () => {
        const hasTime = publication?.scheduledAt && ['scheduled', 'ready'].includes(publication.status)
        if (hasTime) publisher.cancel(publication.id)
        return move(job, 'cancelled')
      },
      { durable: true },
    )
    return withoutToken(cancelled)
  }

  /** The only way in which a missed post still goes out. */
  function confirmMissed(id: string, { workspaceId }: { workspaceId: string }): ScheduleJob {
    const job = jobOf(id, workspaceId)
    // Another window was faster: it goes out all the same.
    const isConfirmed = Boolean(job.confirmedAt) && !['missed', 'failed', 'cancelled'].includes(job.state)
    if (isConfirmed) return withoutToken(job)
    if (job.state !== 'missed') throw new AppError('Nur verpasste Termine können bestätigt werden.')
    return withoutToken(move(job, 'scheduled', { confirmedAt: time(), retryAt: null }))
  }

  /** Its owner has taken back its time, elsewhere than in the plan. */
  const isLifted = (publication: StoredPublication | null) =>
    !publication?.scheduledAt || publication.scheduleMode !== 'auto-at-slot' || Boolean(publication.trashedAt)
  function lifted(job: StoredJob): StoredJob {
    const stopped = job.state === 'sending' ? move(job, 'failed', { claimToken: null }) : job
    return move(stopped, 'cancelled', { note: 'lifted' })
  }

  function failOrRetry(job: StoredJob, failure: ScheduleError): StoredJob {
    const publication = publicationOf(job.publicationId)
    if (publication?.status === 'ready' && isLifted(publication)) return lifted(job)
    const lastError = { ...failure, at: time() }
    const backoff = RETRY_BACKOFF_MS[Math.min(Math.max(job.attempts, 1), RETRY_BACKOFF_MS.length) - 1]!
    const retry = now() + backoff
    const begin = Date.parse(job.confirmedAt ?? job.slotAt)
    // Nothing went wrong: it is the next one's turn soon.
    if (failure.preUpload && failure.code === 'publisher-busy' && now() <= begin + QUEUE_MS) {
      const retryAt = new Date(now() + QUEUE_LOOK_MS).toISOString()
      return move(job, 'scheduled', { retryAt, claimToken: null, lastError, attempts: job.attempts - 1 })
    }
    const mayRetry =
      failure.preUpload &&
      TRANSIENT_CODES.includes(failure.code) &&
      job.attempts < MAX_ATTEMPTS &&
      retry <= begin + RETRY_WINDOW_MS &&
      publication?.status === 'ready'
    if (!mayRetry) return move(job, 'failed', { claimToken: null, lastError })
    return move(job, 'scheduled', { retryAt: new Date(retry).toISOString(), claimToken: null, lastError })
  }

  /** Follows what became of a post. Only its publication knows. */
  function followPublication(job: StoredJob): StoredJob | null {
    const publication = publicationOf(job.publicationId)
    const states = job.channels
      .filter((channel) => channel !== 'youtube')
      .map(
        (channel): string | undefined => publication?.channels?.[channel as 'tiktok' | 'instagram']?.status,
      )
    const all = (...allowed: string[]) =>
      states.length > 0 && states.every((state) => allowed.includes(state ?? ''))
    const sentAt = time()
    if (job.state !== 'sending') {
      return all('published') ? move(job, 'sent', { sentAt, resolvedFrom: job.state }) : null
    }
    if (!publication) {
      const lastError = { code: 'missing-publication', message: '', preUpload: false }
      return move(job, 'uncertain', { lastError, claimToken: null })
    }
    const { status } = publication
    if (status === 'published' || all('published', 'pending-review')) {
      return move(job, 'sent', { sentAt, pendingReview: states.includes('pending-review') })
    }
    if (states.includes('inbox-draft') && all('published', 'pending-review', 'inbox-draft')) {
      return move(job, 'tiktok-draft', { sentAt })
    }
    const message = textForm(publication.error).slice(0, 300)
    if (status === 'uncertain' || states.includes('uncertain')) {
      const lastError = { code: 'uncertain', message, preUpload: false }
      return move(job, 'uncertain', { lastError, claimToken: null })
    }
    if (status === 'blocked') {
      const lastError = { code: 'blocked', message, preUpload: all('blocked', 'ready') }
      return move(job, 'failed', { lastError, claimToken: null })
    }
    const isIdle = status === 'ready' || status === 'scheduled'
    if (isIdle && isLifted(publication)) return lifted(job)
    // Also when the clock was set back since: nothing else is sent until then.
    if (!isIdle || Math.abs(now() - Date.parse(job.claimedAt ?? '')) <= RUNNER_LOST_MS) return null
    return failOrRetry(job, { code: 'runner-lost', message: '', preUpload: true })
  }

  const isSending = () =>
    store.cachedList<StoredPublication>('publication').some(({ status }) => status === 'publishing')

  function sweepJob(job: StoredJob): StoredJob | null {
    if (job.state === 'scheduled' || job.state === 'missed') {
      const publication = publicationOf(job.publicationId)
      const { status } = publication ?? {}
      // Started by hand since; how that ended is for the post to say.
      const isStarted = ['publishing', 'blocked', 'uncertain'].includes(status ?? '')
      if (status === 'published') return move(job, 'cancelled', { note: 'sent-manually' })
      if (isLifted(publication) || isStarted) return lifted(job)
      publisher.leaveOutPosted(job.publicationId)
      if (job.state === 'missed') {
        // The clock was ahead for a while.
        return Date.parse(job.slotAt) > now()
          ? move(job, 'scheduled', { lastError: null })
          : followChannels(job)
      }
      const lateMs = now() - effectiveTime(job)
      const begin = Date.parse(job.confirmedAt ?? job.slotAt)
      if (lateMs <= GRACE_MS) {
        const waits = lateMs >= QUEUE_LOOK_MS && now() <= begin + QUEUE_MS && isSending()
        return waits ? keep({ ...job, waitedAt: time() }) : followChannels(job)
      }
      // It may have waited for another post once, and been held up by something else since.
      const hasWaited = effectiveTime(job) === Date.parse(job.waitedAt ?? '')
      const endedAt = effectiveTime(job) + GRACE_MS
      // Whoever had left the program open would keep it open the next time, and close the lid again.
      const hasSlept = sleep.from <= endedAt && endedAt <= sleep.to
      const code = hasWaited ? 'publisher-busy' : hasSlept ? 'slept' : null
      const lastError = code && { code, message: '', preUpload: true }
      return move(job, 'missed', { claimToken: null, lastError })
    }
    if (job.state === 'failed') {
      const publication = publicationOf(job.publicationId)
      const { status, trashedAt } = publication ?? {}
      // Else it would go out with the next sign-in.
      if (trashedAt || (status === 'ready' && isLifted(publication))) return lifted(job)
      // Else it would wait for its owner beside the newer version. Its Short goes the way of its post.
      const isReplaced = (channel: string) =>
        channel === 'youtube' || postState({ ...publication }, channel) === 'replaced'
      if (publication?.replacedBy && job.channels.every(isReplaced)) return lifted(job)
      if (status === 'published') return move(job, 'cancelled', { note: 'sent-manually' })
      if (status === 'ready') publisher.leaveOutPosted(job.publicationId)
      return followChannels(job)
    }
    return ['sending', 'uncertain', 'tiktok-draft'].includes(job.state) ? followPublication(job) : null
  }

  /** Brings every job up to date with the clock and its publication. */
  function sweep(workspaceId?: string): ScheduleJob[] {
    if (now() - lookedAt > SLEPT_MS) sleep = { from: lookedAt, to: now() }
    lookedAt = now()
    return jobs()
      .filter((job) => workspaceId === undefined || job.workspaceId === workspaceId)
      .flatMap((job) => sweepJob(job) ?? [])
      .map(withoutToken)
  }

  /**
   * Nothing goes out by itself any more of what is planned now. What had stopped, or was about to leave when the copy was
   * made, may be out since. Returns how many posts wait for their owner.
   */
  function holdBack(): number {
    const isAboutToLeave = ({ state, publicationId }: StoredJob) =>
      state === 'sending' && publicationOf(publicationId)?.status === 'ready'
    const held = jobs().filter((job) => hasOpenTime(job) || isAboutToLeave(job))
    for (const job of held) {
      const preUpload = job.lastError?.preUpload !== false
      const lastError = { code: 'older-copy', message: '', preUpload, at: time() }
      // Old ones that its owner has seen stay as old as they are.
      if (job.state === 'failed' || job.state === 'missed') keep({ ...job, lastError })
      else move(job, 'failed', { lastError, retryAt: null, claimToken: null })
    }
    return held.length
  }

  function rhythmsOf(workspaceId: string): PostingRhythm[] {
    return store
      .list<PostingRhythm>('posting-rhythm')
      .filter((rhythm) => rhythm.workspaceId === workspaceId)
      .sort((a, b) => (a.id < b.id ? -1 : 1))
  }

  function saveRhythm(workspaceId: string, input: JsonRecord): PostingRhythm {
    const rhythm = validateRhythm(input)
    return store.put('posting-rhythm', {
      id: `${workspaceId}:${rhythm.channel}`,
      workspaceId,
      ...rhythm,
      updatedAt: time(),
    })
  }

  interface SlotWish {
    workspaceId: string
    publicationId?: string | null
    channels?: readonly string[] | null
    after?: number
    timezone?: unknown
  }

  /** What isn't prepared yet will most likely go to the same account. */
  const lastPostTo = (channel: AutomationChannel, workspaceId: string): StoredPublication | undefined =>
    store
      .cachedList<StoredPublication>('publication')
      .filter((post) => belongsToWorkspace(post, workspaceId) && plannedChannels(post).includes(channel))
      .sort((a, b) => (a.createdAt < b.createdAt ? 1 : -1))[0]

  function nextFreeSlot({ workspaceId, publicationId, channels, after = now(), timezone }: SlotWish) {
    const publication = publicationId ? publicationOf(publicationId) : null
    const wanted: readonly string[] =
      channels ?? timedChannels(publication, publication && shortOf(publication.id))
    const rhythms = rhythmsOf(workspaceId).filter(
      ({ enabled, channel }) => enabled !== false && wanted.includes(channel),
    )
    const [first] = rhythms
    if (!first) return { slotAt: null, reason: 'no-rhythm' as const }
    const zone = validTimeZone(timezone) ? timezone : first.timezone
    sweep(workspaceId)
    const planned = jobs().filter(
      (job) => job.workspaceId === workspaceId && ACTIVE_STATES.includes(job.state),
    )
    const taken = new Set(
      [...planned, ...automaticPosts(workspaceId)]
        .filter(({ channels }) => channels.some((channel) => wanted.includes(channel)))
        .map(({ slotAt }) => Date.parse(slotAt)),
    )
    const from = Math.max(after, now() + 60_000)
    const slots = new Set(rhythms.flatMap((rhythm) => rhythmSlots(rhythm, from)))
    const toAccounts = AUTOMATION_CHANNELS.filter((channel) => wanted.includes(channel)).flatMap(
      (channel) => {
        const post = publication ?? lastPostTo(channel, workspaceId)
        return post ? [{ post, channel }] : []
      },
    )
    const isFull = (at: number) =>
      toAccounts.some(({ post, channel }) => {
        const { used, cap } = limits.usage(post, channel, { workspaceId, at, zone })
        return used >= cap
      })
    const times = [...slots].sort((a, b) => a - b)
    const isFree = (at: number) => !taken.has(at) && !isFull(at)
    // Where automations fill every posting time, two posts share one.
    const free =
      times.find((at) => !isPromised({ workspaceId, channels: wanted, at }) && isFree(at)) ??
      times.find(isFree)
    if (free === undefined) return { slotAt: null, reason: 'full' as const }
    return { slotAt: new Date(free).toISOString(), reason: null }
  }

  function usageToday(workspaceId: string, zone: unknown): UsageRow[] {
    const day = { workspaceId, at: now(), zone: validTimeZone(zone) ? zone : 'UTC' }
    const accounts = new Map<string, [StoredPublication, AutomationChannel]>()
    for (const publication of store.cachedList<StoredPublication>('publication')) {
      if (!belongsToWorkspace(publication, workspaceId)) continue
      for (const channel of plannedChannels(publication)) {
        // A login may have had another account before, which is asked for by its name.
        const key = `${accountKey(publication, channel)} ${accountOf(publication, channel)}`
        accounts.set(key, [publication, channel])
      }
    }
    return [...accounts.values()].map(([publication, channel]) => limits.usage(publication, channel, day))
  }

  /** Everything that the calendar shows of a brand. */
  function state(workspaceId: string, zone: unknown): JsonRecord {
    sweep(workspaceId)
    const own = jobs()
      .filter((job) => job.workspaceId === workspaceId)
      .sort((a, b) => (a.slotAt < b.slotAt ? -1 : a.slotAt > b.slotAt ? 1 : 0))
    return {
      jobs: own.map(withoutToken),
      rhythms: rhythmsOf(workspaceId),
      usage: usageToday(workspaceId, zone),
      caps: {
        tiktok: limits.capFor(workspaceId, 'tiktok'),
        instagram: limits.capFor(workspaceId, 'instagram'),
        youtube: limits.capFor(workspaceId, 'youtube'),
      },
      heartbeat: store.get('scheduler-heartbeat', workspaceId),
      missed: own.filter((job) => job.state === 'missed').length,
    }
  }

  /** The time of each post that has yet to go out, or should have. */
  function plannedTimes(): Map<string, PlannedTime> {
    // What has just gone out elsewhere may leave a post fewer channels.
    sweep()
    const hasEnded = ({ publicationId }: StoredJob) =>
      ['published', 'blocked', 'uncertain'].includes(publicationOf(publicationId)?.status ?? '')
    const isCalledOff = ({ publicationId }: StoredJob) => {
      const publication = publicationOf(publicationId)
      return ['ready', 'scheduled'].includes(publication?.status ?? '') && isLifted(publication)
    }
    const open = jobs().filter((job) =>
      job.state === 'sending' ? !hasEnded(job) : hasOpenTime(job) && !isCalledOff(job),
    )
    return new Map(
      open.map((job) => {
        const { id, slotAt, lastError, publicationId, state } = job
        const time = { id, slotAt, lastError }
        if (waitsForSignIn(job, now())) {
          return [
            publicationId,
            { ...time, state: 'scheduled', lacksAccount: lastError?.message || job.channels[0] },
          ]
        }
        return [publicationId, { ...time, state }]
      }),
    )
  }

  return {
    plannedTimes,
    create,
    reschedule,
    cancel,
    confirmMissed,
    sweep,
    holdBack,
    usageToday,
    saveRhythm,
    rhythmsOf,
    nextFreeSlot,
    state,
    // For the hand-over to the desktop program.
    jobOf,
    jobs,
    move,
    atOnce,
    failOrRetry,
    publicationOf,
    isBeingReworded,
    capCheck: limits.capCheck,
    capFor: limits.capFor,
    now,
    store,
    publisher,
  }
}

export type Scheduler = ReturnType<typeof createScheduler>
