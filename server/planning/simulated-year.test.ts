/*
 * Plays 365 days of planning and posting through the scheduler, claims and publisher, with a clock
 * that the test moves by hand. Each simulated day may change the zone or the clock, saves the
 * posting rhythm, plans three posts and then steps from one due time to the next, handing due jobs
 * to an imitated platform that records the clicks. The store and the data folder outlive a
 * restart, while the service objects are built anew. At the end the states of all jobs are
 * compared with the clicks.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { AppError } from '../../src/models/core/app-error.ts'
import { draftDigest } from '../../src/models/drafts/draft-digest.ts'
import type { ScheduleJob } from '../../src/models/planning/schedule-job.ts'
import { dayKey } from '../../src/models/planning/time-zones.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { aDraft, aReviewedRequest } from '../../tests/support/publishing.ts'
import { openDocumentStore } from '../core/document-store.ts'
import { createPublisher } from '../publishing/publisher.ts'
import { createScheduleClaims } from './schedule-claims.ts'
import { createScheduler } from './scheduler.ts'

const minute = 60_000
const hour = 60 * minute
const day = 24 * hour
const begin = Date.parse('2026-01-05T06:00:00Z')
const cap = 3
const zones = ['Europe/Berlin', 'America/New_York', 'Asia/Tokyo', 'Australia/Lord_Howe']
const rhythm = { channel: 'tiktok', times: ['02:30', '09:00', '18:30'], weekdays: [0, 1, 2, 3, 4, 5, 6], cap }

/** The same numbers in every run. */
function seeded(seed: number): () => number {
  // The seed must not be 0, or the state would stay 0 for good. Products stay below 2^53 and are
  // therefore exact. Seed 7919 gives 7919 × 48271 / 2147483647 first, about 0.178.
  let state = seed
  return () => {
    state = (state * 48271) % 2147483647
    return state / 2147483647
  }
}

/**
 * A year of a person who plans three posts a day, travels, closes the lid and corrects the clock, on a computer that
 * is restarted at any moment. Both clock changes lie in it.
 */
async function liveThroughYear(seed: number) {
  // All chance comes from this one stream, so one call more or less shifts every event after it.
  const random = seeded(seed)
  const chance = (share: number) => random() < share
  const pick = <Value>(values: readonly Value[]): Value => values[Math.floor(random() * values.length)]!
  let passed = 0
  /** How far the computer's clock is off. */
  let skew = 0
  let zone = 'Europe/Berlin'
  // `passed` only grows, but a new `skew` can throw this clock back, so a later reading may be the
  // smaller one.
  const now = () => begin + passed + skew
  // In memory: ten thousand changes wait for no disk.
  const store = openDocumentStore({ file: ':memory:' })
  const data = await mkdtemp(join(tmpdir(), 'radarez-year-'))

  function start() {
    const publisher = createPublisher({ data, store, now: () => new Date(now()).toISOString() })
    publisher.recover()
    const scheduler = createScheduler({ store, publisher, shortOf: () => null, now })
    return { publisher, scheduler, claims: createScheduleClaims(scheduler) }
  }
  let service = start()
  // The old objects are dropped without notice, as when a process dies. A `sendDue` under way
  // still holds them, so it must report nothing more after this call.
  const restart = () => {
    service = start()
  }

  store.put('draft', aDraft())
  const { id: first } = await service.publisher.prepare(await aReviewedRequest({ channels: ['tiktok'] }))
  // One publication goes through `prepare` and is the pattern for the others, which are put
  // straight into the store. It is never scheduled itself.
  const reviewed = store.get<StoredPublication>('publication', first)!
  let made = 0
  function review(): StoredPublication {
    const id = `post-${++made}`
    const draft = store.put('draft', aDraft({ id: `draft-${made}` }))
    const own = { id, draftId: draft.id, draftHash: draftDigest(draft), fingerprint: id, imageHashes: [id] }
    return store.put('publication', { ...reviewed, ...own, createdAt: new Date(now()).toISOString() })
  }

  /** Every final click on the platform. */
  const clicks: { id: string; at: number }[] = []

  function sendDue(): void {
    const { publisher, claims } = service
    const { job, send } = claims.claimAny({ runnerId: 'mac' })
    if (!job || !send) return
    const report = (outcome: object) =>
      claims.report(job.id, { workspaceId: 'main', claimToken: send.claimToken, ...outcome })
    // One draw decides: below 0.05 the claim is left without any report, below 0.15 the network
    // fails before the upload, and the other 85 percent reach the desktop start.
    const fate = random()
    if (fate < 0.05) restart()
    else if (fate < 0.15) report({ outcome: 'failed', code: 'network', preUpload: true })
    else {
      const { desktopToken } = publisher.desktopStart(job.publicationId, send)
      report({ outcome: 'started' })
      const tell = (status: string, fields: object = {}) => {
        const eventId = `${status}-${desktopToken}`.slice(0, 100)
        const event = { workspaceId: 'main', eventId, desktopToken, platform: 'tiktok', status }
        publisher.desktopProgress(job.publicationId, { ...event, ...fields })
      }
      if (chance(0.05)) tell('blocked', { error: 'Abgemeldet.' })
      else post(job, tell)
    }
  }
  function post({ publicationId, timezone }: ScheduleJob, tell: (status: string, fields?: object) => void) {
    tell('submitting')
    // Counted before the outcome is known, because a post whose answer is lost may be out all the
    // same and has to count towards the cap.
    clicks.push({ id: publicationId, at: now() })
    const today = dayKey(now(), timezone)
    // Earlier clicks are sorted into days by the zone of the present job. Its own click is already
    // among them, so a third passes and a fourth fails.
    const posts = clicks.filter(({ at }) => dayKey(at, timezone) === today)
    expect(posts.length, `posts on ${today}`).toBeLessThanOrEqual(cap)
    const url = `https://www.tiktok.com/@my.shop/photo/74${String(clicks.length).padStart(17, '0')}`
    const receipt = { confirmed: true, account: 'my.shop', profileId: 'tt-1', contentMatched: true, url }
    const fate = random()
    if (fate < 0.05) restart()
    else if (fate < 0.1) tell('uncertain', { error: 'Keine Antwort.' })
    else tell('published', { receipt: { ...receipt, signal: 'explicit-success' } })
  }

  function workOnPlan(): void {
    const { scheduler } = service
    const brand = { workspaceId: 'main', timezone: zone }
    /** What is refused is no fault. */
    const attempt = (action: () => unknown) => {
      try {
        action()
      } catch (error) {
        if (!(error instanceof AppError)) throw error
      }
    }
    for (let count = 0; count < 3; count++) {
      const { id: publicationId, reviewToken } = review()
      // This stands outside `attempt`, so a refusal to find a slot fails the test.
      const { slotAt } = scheduler.nextFreeSlot({ ...brand, publicationId })
      const idempotencyKey = `wish-${publicationId}`
      attempt(() => scheduler.create({ ...brand, publicationId, reviewToken, slotAt, idempotencyKey }))
    }
    // The state is read once for each job, so a job gets one action at most in a pass. Missed and
    // failed ones that are passed over can have their turn on another day.
    for (const { id, state, publicationId } of scheduler.jobs()) {
      if (state === 'missed' && chance(0.5)) attempt(() => scheduler.confirmMissed(id, brand))
      if (state === 'scheduled' && chance(0.03)) attempt(() => scheduler.cancel(id, brand))
      if (state === 'failed' && chance(0.3)) {
        const { slotAt } = scheduler.nextFreeSlot({ ...brand, publicationId })
        attempt(() => scheduler.reschedule(id, { ...brand, slotAt }))
      }
    }
  }

  const finished: ScheduleJob[] = []
  /** What has been over for days makes no difference, except to the time that this test takes. */
  function putAway(): void {
    for (const job of store.list<ScheduleJob>('schedule-job')) {
      // A job stamped by a clock 30 hours slow and judged by one 26 hours fast looks 56 hours too
      // old, so at least 64 of the 120 hours have really passed.
      if (job.state === 'scheduled' || Date.parse(job.updatedAt) > now() - 5 * day) continue
      finished.push(job)
      store.removeDoc('schedule-job', job.id)
      store.removeDoc('publication', job.publicationId)
      store.removeDoc('draft', job.draftId)
    }
  }

  for (let date = 1; date <= 365; date++) {
    if (date % 7 === 0) putAway()
    if (chance(0.03)) zone = pick(zones)
    // The error is set, not added, so errors do not pile up. Two of the six choices put the clock
    // right.
    if (chance(0.05)) skew = pick([0, 0, 2 * hour, -3 * hour, 26 * hour, -30 * hour])
    service.scheduler.saveRhythm('main', { ...rhythm, timezone: zone })
    workOnPlan()
    // It looks every half a minute while somebody is there.
    for (let look = 0; look < 3; look++) sendDue()
    // Days are measured without `skew`, so a corrected clock neither shortens nor repeats one.
    while (passed < date * day) {
      // Now and then it sleeps; else it looks soon after the next post is due.
      const waits = service.scheduler
        .jobs()
        .filter(({ state }) => state === 'scheduled')
        .map(({ slotAt, retryAt }) => Date.parse(retryAt ?? slotAt) - now())
        .filter((wait) => wait > 0)
      // With the next post due in two hours it wakes up to a minute after that; with none due it
      // looks again after six hours. A long sleep can run past more than one due time.
      const wait = chance(0.1) ? random() * 14 * hour : Math.min(6 * hour, ...waits) + random() * minute
      passed = Math.min(passed + wait, date * day)
      if (chance(0.05)) restart()
      sendDue()
    }
  }
  // A quiet month, in which nothing new is planned.
  for (let look = 0; look < 30 * 12; look++) {
    passed += 2 * hour
    sendDue()
  }
  const jobs = [...finished, ...store.list<ScheduleJob>('schedule-job')]
  store.close()
  await rm(data, { recursive: true })
  return { jobs, clicks }
}

/** Why a post did not go out, or may not have. */
const REASONS = ['blocked', 'daily-cap', 'network', 'runner-lost', 'uncertain']

test('through a whole year every post goes out once at most, within its limits, or says why not', async () => {
  const { jobs, clicks } = await liveThroughYear(7919)
  const clicked = new Set(clicks.map(({ id }) => id))
  expect(clicked.size).toBe(clicks.length)
  // Without a lower bound, a run in which hardly anything is posted would pass too. 365 × 3 = 1095
  // posts are reviewed.
  expect(clicks.length).toBeGreaterThan(500)
  const wrong = jobs.filter(({ state, publicationId, lastError }) => {
    const isSent = state === 'sent' || state === 'uncertain'
    // This goes both ways: a job called sent without a click is wrong, and so is a click whose job
    // claims another end.
    if (isSent !== clicked.has(publicationId)) return true
    if (['sent', 'missed', 'cancelled'].includes(state)) return false
    return !REASONS.includes(lastError?.code ?? '')
  })
  expect(wrong.map(({ id, state, note, history }) => ({ id, state, note, history }))).toEqual([])
  // It never waits, so only a computer that has much else to do takes this long.
}, 300_000)
