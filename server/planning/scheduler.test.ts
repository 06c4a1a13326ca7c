/*
 * Tests planning, handing over and reporting of scheduled posts against a document store in a
 * temporary folder, with a clock that stands still until a test moves it. Some tests use a small
 * publisher written here, which changes the stored publication and little else; others open a
 * publishing room and build their own scheduler over its publisher. A typical test plans a post,
 * moves the clock to its time, claims it, reports a failure or rewrites the publication, and then
 * sweeps. What counts in the end is the stored job: its state, its channels and its note.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { type ScheduleJob, whyUnsent } from '../../src/models/planning/schedule-job.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import { channelSteps, postSteps } from '../../src/models/publishing/post-steps.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import {
  accounts,
  aDraft,
  aReviewedRequest,
  aSlidePicture,
  openPublishingRoom,
} from '../../tests/support/publishing.ts'
import { type CoreStore, openDocumentStore } from '../core/document-store.ts'
import { type VideoWorkRecord, withoutVideo } from '../publishing/video-services.ts'
import { type Claim, createScheduleClaims, type ScheduleClaims } from './schedule-claims.ts'
import { createScheduler, type Scheduler } from './scheduler.ts'

/**
 * These variables are shared by the tests and set anew before each one. The scheduler reads the
 * clock and the three answers below it through functions, so a test can assign to them midway and
 * the next call sees the new value.
 */
let folder: string
let store: CoreStore
let scheduler: Scheduler
let claims: ScheduleClaims
let clock: number
/** Posts whose slideshow has been edited since its review. */
let edited: string[]
/**
 * The answer of `shortOf` for whichever post is asked about; null stands for no Short.
 */
let short: JsonRecord | null
let automatic: { slotAt: string; channels: string[] }[]

const minute = 60_000
const brand = { workspaceId: 'main' }

beforeEach(() => {
  edited = []
  short = null
  automatic = []
  // A Wednesday, weekday 3 in the rhythms below, and 09:00 in Berlin. Tests that expect a certain
  // slot or a full day depend on this start.
  clock = Date.parse('2026-12-23T08:00:00Z')
  folder = mkdtempSync(join(tmpdir(), 'radarez-schedule-'))
  store = openDocumentStore({ file: join(folder, 'library.sqlite') })
  // Merges on the top level only: a `channels` field replaces the stored one as a whole. The
  // publication has to exist already, as the `!` claims.
  const change = (id: string, fields: JsonRecord) =>
    store.put('publication', { ...store.get<JsonRecord & { id: string }>('publication', id)!, ...fields })
  scheduler = createScheduler({
    store,
    shortOf: () => short,
    now: () => clock,
    automaticPosts: () => automatic,
    publisher: {
      // The time is written onto the publication itself, where tests read it back. The id
      // 'refused' throws before anything is written, which lets a test check that a refused post
      // leaves no job behind.
      schedule(id, { scheduledAt, mode }) {
        if (id === 'refused') throw new Error('Zuerst die konkrete Vorschau vorbereiten.')
        change(id, { status: 'scheduled', scheduledAt, scheduleMode: mode })
      },
      isStillReviewed: (id) => !edited.includes(id),
      keepsShort: () => true,
      cancel: (id) => change(id, { status: 'ready', scheduledAt: null }),
      leaveShort: () => {},
      leaveOutPosted: () => {},
      // The answer is fixed: instagram is left, whichever channel is to go. This fits
      // 'own-elsewhere' below, which has tiktok and instagram and loses tiktok.
      leaveOut: (id) => change(id, { channels: { instagram: { status: 'ready' } } }),
      // Reading the history also changes it: a scheduled publication whose time has come is set to
      // ready, while its `scheduledAt` stays. One planned for 08:10 turns ready when the clock
      // shows 08:10. Without a readable time the date is NaN, the comparison is false, and the
      // record is left alone.
      history() {
        for (const { id, status, scheduledAt } of store.list('publication')) {
          const isDue = status === 'scheduled' && Date.parse(String(scheduledAt)) <= clock
          if (isDue) change(String(id), { status: 'ready' })
        }
      },
    },
  })
  claims = createScheduleClaims(scheduler)
})
afterEach(() => {
  // Closed before its folder goes, because some systems refuse to delete a file that is still
  // open.
  store.close()
  rmSync(folder, { recursive: true, force: true })
})

/**
 * Builds the record from these defaults and not from what is stored. A test that calls it again
 * for the same id therefore has to pass whatever must survive, such as `scheduledAt` and
 * `scheduleMode`.
 */
const publication = (id: string, fields: JsonRecord = {}) =>
  store.put('publication', {
    id,
    workspaceId: 'main',
    draftId: `draft-${id}`,
    transport: 'desktop',
    status: 'ready',
    reviewToken: 'reviewed',
    channels: { tiktok: { status: 'ready' } },
    ...fields,
  })
const inMinutes = (minutes: number) => new Date(clock + minutes * minute).toISOString()
/**
 * Creates the publication if there is none yet, then plans it that many minutes from the clock's
 * present time. The idempotency key is made of the id and the minutes, not of the clock, so
 * repeating a call with both unchanged is the same wish. `fields` come last and can replace the
 * key, the workspace or anything else.
 */
function plan(id: string, minutes = 10, fields: JsonRecord = {}) {
  if (!store.get('publication', id)) publication(id)
  const idempotencyKey = `wish-${id}-${minutes}`
  const wish = { ...brand, publicationId: id, reviewToken: 'reviewed', slotAt: inMinutes(minutes) }
  return scheduler.create({ ...wish, idempotencyKey, ...fields }).job
}
/**
 * Reads the job afresh from the store. What `plan` returned shows the job as it was when created,
 * so checks made after a sweep or a claim go through here.
 */
const jobOf = ({ id }: ScheduleJob) => store.get<ScheduleJob & { id: string }>('schedule-job', id)!
const claim = () => claims.claim({ ...brand, runnerId: 'mac' })
/**
 * Reports a failure before any upload, by default a passing one. The token has to be the one from
 * the latest claim.
 */
const fail = (job: ScheduleJob, claimToken: unknown, code = 'network', message = '') =>
  claims.report(job.id, { ...brand, claimToken, outcome: 'failed', code, message, preUpload: true })

// Planned at 08:00 for 08:10, so the first claim finds nothing due. At 08:10 it is handed over,
// and a second claim hears 'busy' because the first has not been settled.
test('a planned post is handed over once at its time, and follows what became of it', () => {
  const job = plan('a')
  expect(claim()).toEqual({ job: null, reason: 'none' })
  clock += 10 * minute
  const { send } = claim()
  expect(send).toMatchObject({ publicationId: 'a', reviewToken: 'reviewed' })
  expect(claim()).toEqual({ job: null, reason: 'busy' })
  // Only the publication changes here; no report is made. Asking for the state must be enough for
  // the job to follow it to 'sent'.
  publication('a', { status: 'published', channels: { tiktok: { status: 'published' } } })
  expect(scheduler.state('main', 'UTC')).toMatchObject({ jobs: [{ state: 'sent' }] })
  // The state is what the GET route sends out, whereas the token authorises a report on the job.
  // It must not turn up anywhere in that answer, hence the search through the whole text.
  expect(JSON.stringify(scheduler.state('main', 'UTC'))).not.toContain(String(send?.claimToken))
  expect(jobOf(job).history.map(({ to }) => to)).toEqual(['scheduled', 'sending', 'sent'])
})

test('what its owner plans takes the place of earlier plans for the same slides and channels', () => {
  // Also on a day that is full with them.
  scheduler.saveRhythm('main', {
    channel: 'tiktok',
    times: ['09:00'],
    weekdays: [1],
    timezone: 'UTC',
    cap: 3,
  })
  // With a cap of 3, 'automatic', 'own' and 'own-elsewhere' fill the day for tiktok, as the post
  // for the second account counts for itself. 'newest' would be a fourth, yet gets its time
  // because it replaces others.
  const [tiktok, instagram] = [{ tiktok: { status: 'ready' } }, { instagram: { status: 'ready' } }]
  // `becomes` is the state expected once 'newest' is planned for tiktok. A plan survives where it
  // goes to another channel or account; 'own-elsewhere' loses tiktok but keeps its time for
  // instagram.
  const earlier = [
    { id: 'automatic', channels: tiktok, automationRunId: 'run', becomes: 'cancelled' },
    { id: 'automatic-elsewhere', channels: instagram, automationRunId: 'run', becomes: 'scheduled' },
    {
      id: 'automatic-for-second-account',
      channels: tiktok,
      automationRunId: 'run',
      accountTargets: { tiktok: { profileId: 'second', expectedHandle: 'second.shop' } },
      becomes: 'scheduled',
    },
    { id: 'own', channels: tiktok, becomes: 'cancelled' },
    { id: 'own-elsewhere', channels: { ...tiktok, ...instagram }, becomes: 'scheduled' },
  ]
  // A draft id of its own for each, or planning the second would already take the place of the
  // first.
  const planned = earlier.map(({ id, channels, automationRunId, accountTargets }, index) => {
    // Each is planned for itself first.
    publication(id, { channels, draftId: `for-${id}`, automationRunId, accountTargets })
    return plan(id, 20 + index)
  })
  // The draft id stands in the job as well as in the publication, so both records are moved to the
  // common draft. From here on, the five count as plans for the same slides.
  for (const { id, publicationId } of planned) {
    for (const [kind, key] of [['schedule-job', id] as const, ['publication', publicationId] as const]) {
      store.put(kind, { ...store.get(kind, key)!, id: key, draftId: 'both' })
    }
  }
  publication('newest', { draftId: 'both' })
  expect(plan('newest', 50).state).toBe('scheduled')
  expect(planned.map((job) => jobOf(job).state)).toEqual(earlier.map(({ becomes }) => becomes))
  expect(store.get('publication', 'own')).toMatchObject({ status: 'ready', scheduledAt: null })
  // Also with a post that an automation had made, but not where that plans by itself.
  publication('of-automation', { draftId: 'both', automationRunId: 'run' })
  // The run id in the wish, and not just in the publication, marks a plan that the automation
  // makes by itself. Such a plan leaves the owner's 'newest' alone.
  const byItself = plan('of-automation', 60, { automationRunId: 'run' })
  // Same id and minutes as before, so this makes no new job but returns the existing one by its
  // key. The last line uses the same way to look it up.
  expect(jobOf(plan('newest', 50)).state).toBe('scheduled')
  // Has to go first, since a post that is already planned refuses a second time. The next line
  // then plans it without a run id, as its owner would, and this time 'newest' gives way.
  scheduler.cancel(byItself.id, brand)
  plan('of-automation', 70)
  expect(jobOf(plan('newest', 50)).state).toBe('cancelled')
})

/**
 * Serves both as text in the test's title and as the value compared below to tell the two kinds of
 * case apart.
 */
const elsewhere = 'with one for another channel'
test.each([
  { post: 'has not begun', begun: false, isEdited: false, anew: 'without it' },
  { post: 'was refused at its first time', begun: true, isEdited: false, anew: 'without it' },
  { post: 'was refused, and has a newer version', begun: true, isEdited: true, anew: 'without it' },
  { post: 'has not begun', begun: false, isEdited: false, anew: elsewhere },
  { post: 'was refused at its first time', begun: true, isEdited: false, anew: elsewhere },
])(
  'a Short whose post $post waits for its owner only when the post is planned without it: planned anew $anew',
  async ({ begun, isEdited, anew: how }) => {
    const works: VideoWorkRecord[] = []
    // The publisher and `shortOf` look into the same array, so a work pushed later in the test is
    // seen by both.
    const video = { ...withoutVideo, history: () => works }
    const room = await openPublishingRoom({ now: () => new Date(clock).toISOString(), video })
    try {
      const { publisher, store: library } = room
      const shortOf = (id: string) => works.find(({ publicationId }) => publicationId === id)
      const planning = createScheduler({ store: library, publisher, shortOf, now: () => clock })
      const planFor = ({ id, reviewToken }: { id: string; reviewToken?: string | null }, minutes: number) => {
        const wish = { ...brand, publicationId: id, reviewToken, idempotencyKey: `in-${minutes}-minutes` }
        return planning.create({ ...wish, slotAt: inMinutes(minutes) })
      }
      const withShort = await publisher.prepare(await aReviewedRequest())
      const { id } = withShort
      // A post that was refused is made by claiming it and reporting each of its channels as
      // blocked. Its Short is already rendered by then and waits for the post.
      if (begun) {
        const { desktopToken, channels } = room.claim(withShort)
        for (const platform of channels) {
          publisher.desktopProgress(id, { desktopToken, platform, status: 'blocked', error: 'Abgemeldet.' })
        }
        works.push({ publicationId: id, status: 'rendered-waiting-social' })
      }
      // The Short is switched on in the stored record before planning, so that the first plan is
      // made for a post that has one.
      library.put('publication', { ...library.get('publication', id), id, youtubeEnabled: true })
      const { job } = planFor(withShort, 10)
      clock += minute
      // An edited post differs in its draft and its pictures. Otherwise the same slides are
      // prepared with another title only.
      if (isEdited) library.put('draft', aDraft({ slides: aDraft().slides.toReversed() }))
      const images = isEdited ? { images: [await aSlidePicture(3), await aSlidePicture(4)] } : {}
      const anew = await publisher.prepare(
        await aReviewedRequest({ tiktokTitle: 'Frischen Kaffee erkennen', ...images }),
      )
      const short = { youtubeEnabled: true, youtubeChannelId: 'UCloma123456' }
      // Here the new post brings its own Short for a named YouTube channel, while the earlier one
      // names none. In the other cases the new post has no Short at all.
      const goesElsewhere = how === elsewhere
      if (goesElsewhere)
        library.put('publication', { ...library.get('publication', anew.id), id: anew.id, ...short })
      // `unplanned` names the earlier post, which has lost its time and whose Short now needs a
      // decision from its owner.
      expect(planFor(anew, 20)).toMatchObject({ unplanned: [id] })
      expect(library.get('schedule-job', job.id)).toMatchObject({ state: 'cancelled' })
      // With another Short on the way, the earlier post has nothing left but to be thrown away,
      // even though its own Short is still waiting. The checks after this block are for the cases
      // without one.
      if (goesElsewhere) {
        const post = {
          ...library.get<StoredPublication>('publication', id)!,
          youtube: { status: 'waiting-social' },
        }
        expect(postSteps(post)).toEqual(['trash'])
        return
      }
      const left = { status: 'youtube-only', channels: {}, youtubeEnabled: true, scheduledAt: null }
      const post = library.get<StoredPublication>('publication', id)!
      expect(post).toMatchObject(left)
      // What had begun would go on by itself.
      expect(Boolean(post.cancelledAt)).toBe(begun)
      // The Short is still there to be sent, but as a step for the owner to take and not by
      // itself.
      expect(channelSteps({ ...post, youtube: { status: 'waiting-social' } }, 'youtube')).toContain('send')
    } finally {
      await room.close()
    }
  },
)

test.each(['plans', 'sends'])(
  'a Short that its owner has released goes on when its owner %s a newer version, and what was refused elsewhere stays',
  async (does) => {
    const works: VideoWorkRecord[] = []
    const room = await openPublishingRoom({
      now: () => new Date(clock).toISOString(),
      video: { ...withoutVideo, history: () => works },
    })
    try {
      const { publisher, store: library } = room
      const shortOf = (id: string) => works.find(({ publicationId }) => publicationId === id)
      const planning = createScheduler({ store: library, publisher, shortOf, now: () => clock })
      const planFor = ({ id, reviewToken }: { id: string; reviewToken?: string | null }, minutes: number) => {
        const wish = { ...brand, publicationId: id, reviewToken, idempotencyKey: `in-${minutes}-minutes` }
        return planning.create({ ...wish, slotAt: inMinutes(minutes) })
      }
      const before = await publisher.prepare(await aReviewedRequest())
      const { id, fingerprint } = before
      // Starts the post, so that there is something to abandon two lines further down.
      room.claim(before)
      library.put('publication', { ...library.get('publication', id), id, youtubeEnabled: true })
      const { cancelledAt } = publisher.abandonDesktop(id, brand)
      // `takesBack` holds the very time at which the post was abandoned, which ties the approval
      // to that cancellation. Together with the resume below it makes the Short released.
      const youtubeStartApproval = { fingerprint, confirm: 'START_YOUTUBE_ONLY', takesBack: cancelledAt }
      works.push({ publicationId: id, status: 'rendered-waiting-social', youtubeStartApproval })
      const confirm = CONFIRMATIONS.resume
      // Resumed and planned for tiktok alone. Instagram stays refused, which the last check relies
      // on.
      planFor(publisher.desktopResume(id, { ...brand, fingerprint, confirm, channels: ['tiktok'] }), 60)

      clock += minute
      const { tiktok } = accounts
      const anew = await publisher.prepare(
        await aReviewedRequest({
          tiktokTitle: 'Frischen Kaffee erkennen',
          channels: ['tiktok'],
          accountTargets: { tiktok },
        }),
      )
      // No `unplanned` in the answer: the Short was released, so there is nothing to ask its owner
      // about, although the post itself loses its time for tiktok.
      if (does === 'plans') expect(planFor(anew, 20)).not.toHaveProperty('unplanned')
      else {
        const { desktopToken } = publisher.desktopStart(anew.id, {
          ...brand,
          reviewToken: anew.reviewToken,
          accountTargets: { tiktok },
          confirm: CONFIRMATIONS.publish,
        })
        const { profileId } = tiktok
        const receipt = { confirmed: true, account: 'my.shop', profileId, signal: 'explicit-success' }
        // The channel is reported as submitting first and published after that, both with the
        // token that `desktopStart` gave out.
        for (const status of ['submitting', 'published']) {
          publisher.desktopProgress(anew.id, { desktopToken, platform: 'tiktok', status, receipt })
        }
      }
      const post = library.get<StoredPublication>('publication', id)!
      expect(post).toMatchObject({ cancelledAt: null, youtubeEnabled: true, scheduledAt: null })
      // Instagram was not part of the new post, so its owner can still continue it from the
      // earlier one.
      expect(channelSteps({ ...post }, 'instagram')).toContain('continue')
    } finally {
      await room.close()
    }
  },
)

// Whether the Short goes out is read from `cancelledAt` of the earlier post: set, it stays at
// home; unset, because tiktok is already out, it still follows its post.
test.each([
  { post: 'was refused and planned anew stays at home', isPartlyOut: false },
  { post: 'is out on another channel still goes out', isPartlyOut: true },
])('the Short of a post that $post once a newer version is sent', async ({ isPartlyOut }) => {
  const works: VideoWorkRecord[] = []
  const room = await openPublishingRoom({
    now: () => new Date(clock).toISOString(),
    video: { ...withoutVideo, history: () => works },
  })
  try {
    const { publisher, store: library } = room
    const before = await publisher.prepare(await aReviewedRequest())
    const { id } = before
    const publish = (postId: string, desktopToken: string, platform: string) => {
      // The cast just satisfies the types. At run time the account of the given platform is looked
      // up, which can be instagram as well.
      const { profileId } = accounts[platform as 'tiktok']
      const receipt = { confirmed: true, account: 'my.shop', profileId, signal: 'explicit-success' }
      for (const status of ['submitting', 'published']) {
        publisher.desktopProgress(postId, { desktopToken, platform, status, receipt })
      }
    }
    const refused = room.claim(before)
    for (const platform of refused.channels) {
      const { desktopToken } = refused
      // In the partly sent case tiktok succeeds and the remaining channel is refused; in the other
      // case both are refused.
      if (isPartlyOut && platform === 'tiktok') publish(id, desktopToken, platform)
      else publisher.desktopProgress(id, { desktopToken, platform, status: 'blocked', error: 'Abgemeldet.' })
    }
    works.push({ publicationId: id, status: 'rendered-waiting-social' })
    library.put('publication', { ...library.get('publication', id), id, youtubeEnabled: true })
    // Planned directly with the publisher, with no scheduler involved, so what follows is the
    // publisher's own doing.
    publisher.schedule(id, { reviewToken: null, scheduledAt: inMinutes(60), mode: 'auto-at-slot' })

    clock += minute
    library.put('draft', aDraft({ slides: aDraft().slides.toReversed() }))
    const images = [await aSlidePicture(3), await aSlidePicture(4)]
    const newer = await publisher.prepare(await aReviewedRequest({ images }))
    // The time is taken back before the newer version is claimed. The earlier post is thus no
    // longer planned when the newer one goes out, and must be marked as replaced all the same.
    publisher.cancel(id)
    const { desktopToken, channels } = room.claim(newer)
    for (const platform of channels) publish(newer.id, desktopToken, platform)
    const replaced = library.get<StoredPublication>('publication', id)!
    expect([replaced.replacedBy, Boolean(replaced.cancelledAt)]).toEqual([newer.id, !isPartlyOut])
  } finally {
    await room.close()
  }
})

// The earlier post is planned for 08:10 and the newer one, a minute later, for 08:21. In the third
// case the earlier time is already cancelled when the newer post arrives.
test.each([
  { what: 'slides', slides: true, lifted: false },
  { what: 'text', slides: false, lifted: false },
  { what: 'text, once it has no time any more,', slides: false, lifted: true },
])('whoever plans a post with new $what replaces its earlier version', async ({ slides, lifted }) => {
  const room = await openPublishingRoom({ now: () => new Date(clock).toISOString() })
  try {
    const { publisher, store: library } = room
    const planning = createScheduler({ store: library, publisher, shortOf: () => null, now: () => clock })
    const planned = async (input: JsonRecord, minutes: number) => {
      const { id, reviewToken } = await publisher.prepare(await aReviewedRequest(input))
      const wish = { ...brand, publicationId: id, reviewToken, idempotencyKey: `in-${minutes}-minutes` }
      return planning.create({ ...wish, slotAt: inMinutes(minutes) }).job
    }
    const before = await planned({}, 10)
    const { publicationId: id } = before
    // Only the case with new slides has a Short as well; for a new text it is switched off.
    library.put('publication', { ...library.get('publication', id), id, youtubeEnabled: slides })
    if (lifted) planning.cancel(before.id, brand)
    clock += minute
    if (slides) library.put('draft', aDraft({ slides: aDraft().slides.toReversed() }))
    const images = [await aSlidePicture(3), await aSlidePicture(4)]
    // A new text leaves draft and pictures as they were and changes just the title given to the
    // request.
    const after = await planned(slides ? { images } : { tiktokTitle: 'Guten Kaffee sofort erkennen' }, 20)
    // In the lifted case this was true before the newer post was planned, so there `replacedBy`
    // below is the check that tells something.
    expect(library.get('schedule-job', before.id)).toMatchObject({ state: 'cancelled' })
    expect(library.get('schedule-job', after.id)).toMatchObject({ state: 'scheduled' })
    // Else both would wait beside each other, should this time be taken away.
    expect(library.get('publication', id)).toMatchObject({ replacedBy: after.publicationId })
  } finally {
    await room.close()
  }
})

// The post for both channels is planned for 08:20 and the one for tiktok, where it is planned at
// all, for 08:10. Once tiktok is out through the new post, the claim at 08:20 must start instagram
// alone.
test.each(['plans', 'sends'])(
  'of a planned post whose owner %s one channel anew, the others still go out at their time',
  async (does) => {
    const room = await openPublishingRoom({ now: () => new Date(clock).toISOString() })
    try {
      const { publisher, store: library } = room
      const planning = createScheduler({ store: library, publisher, shortOf: () => null, now: () => clock })
      const handOver = createScheduleClaims(planning)
      const { tiktok } = accounts
      const planned = await publisher.prepare(await aReviewedRequest({ automationRunId: 'run' }))
      const anew = await publisher.prepare(
        await aReviewedRequest({ channels: ['tiktok'], accountTargets: { tiktok } }),
      )
      const planFor = ({ id, reviewToken }: typeof anew, minutes: number) => {
        const wish = { ...brand, publicationId: id, reviewToken, idempotencyKey: `in-${minutes}-minutes` }
        return planning.create({ ...wish, slotAt: inMinutes(minutes) }).job
      }
      const due = () => handOver.claim({ ...brand, runnerId: 'mac' }).send ?? {}
      const { id } = planFor(planned, 20)
      if (does === 'plans') planFor(anew, 10)
      clock += 10 * minute
      const { reviewToken } = anew
      const byHand = { ...brand, reviewToken, accountTargets: { tiktok }, confirm: CONFIRMATIONS.publish }
      // What a claim hands over serves directly as the input of `desktopStart`. When sending by
      // hand nothing is claimed, and the owner's confirmation takes its place.
      const { desktopToken } = publisher.desktopStart(anew.id, does === 'plans' ? due() : byHand)
      const { profileId } = tiktok
      const receipt = { confirmed: true, account: 'my.shop', profileId, signal: 'explicit-success' }
      for (const status of ['submitting', 'published']) {
        publisher.desktopProgress(anew.id, { desktopToken, platform: 'tiktok', status, receipt })
      }
      clock += 10 * minute
      expect(publisher.desktopStart(planned.id, due()).channels).toEqual(['instagram'])
      // The job has to shrink together with the publication; otherwise the plan would still
      // promise tiktok.
      expect(library.get('schedule-job', id)).toMatchObject({ state: 'sending', channels: ['instagram'] })
    } finally {
      await room.close()
    }
  },
)

// `left` lists the channels that the earlier post may still be sent to. A new post for one of two
// channels leaves the plan standing for the other, a new post for both ends it.
test.each([
  { does: 'plans', channels: ['tiktok'], becomes: 'scheduled', left: ['instagram'] },
  { does: 'sends', channels: ['tiktok'], becomes: 'scheduled', left: ['instagram'] },
  { does: 'plans', channels: ['tiktok', 'instagram'], becomes: 'cancelled', left: [] },
  // Else it would go out although its owner stops the new one.
  { does: 'sends', channels: ['tiktok', 'instagram'], becomes: 'cancelled', left: [] },
])(
  'once another account was connected, whoever $does a planned post for it on $channels takes its place there, and its time is $becomes',
  async ({ does, channels, becomes, left }) => {
    const room = await openPublishingRoom({ now: () => new Date(clock).toISOString() })
    try {
      const { publisher, store: library } = room
      const planning = createScheduler({ store: library, publisher, shortOf: () => null, now: () => clock })
      const planFor = ({ id, reviewToken }: { id: string; reviewToken?: string | null }, minutes: number) => {
        const wish = { ...brand, publicationId: id, reviewToken, idempotencyKey: `in-${minutes}-minutes` }
        return planning.create({ ...wish, slotAt: inMinutes(minutes) }).job
      }
      const before = planFor(await publisher.prepare(await aReviewedRequest()), 20)
      clock += minute
      const today = { ...accounts, tiktok: { profileId: 'tt-2', expectedHandle: 'new.shop' } }
      // Keeps the targets of just those channels that the new post goes to, so targets and
      // channels agree in the request.
      const accountTargets = Object.fromEntries(
        Object.entries(today).filter(([channel]) => channels.includes(channel)),
      )
      const connectedAccounts = { tiktok: ['new.shop'], instagram: ['my.shop'] }
      const request = { channels, accountTargets, connectedAccounts }
      const anew = await publisher.prepare(await aReviewedRequest(request))
      // So far nothing but a look was taken at it.
      planning.sweep()
      // Preparing a post takes nothing away, and neither does a sweep after it. The earlier plan
      // changes once the new post is really planned or started.
      expect(library.get('schedule-job', before.id)).toMatchObject({ channels: ['tiktok', 'instagram'] })
      const { reviewToken } = anew
      const sending = { ...brand, reviewToken, accountTargets, confirm: CONFIRMATIONS.publish }
      if (does === 'plans') planFor(anew, 60)
      else publisher.desktopStart(anew.id, sending)
      // Sending by hand goes past this scheduler, so a sweep is needed before the job shows what
      // has become of the post.
      planning.sweep()
      expect(library.get('schedule-job', before.id)).toMatchObject({ state: becomes })
      const earlier = library.get<StoredPublication>('publication', before.publicationId)!
      // Once `replacedBy` is set the post counts as having nothing left, whatever its `channels`
      // still hold.
      expect(earlier.replacedBy ? [] : Object.keys(earlier.channels), 'may still be sent').toEqual(left)
    } finally {
      await room.close()
    }
  },
)

// The first post goes to one tiktok account and its repetition to a second one. A newer version
// for the first account must leave the repetition's plan alone, although draft and channel are the
// same.
test('what its owner plans again of an automation’s post, for another account, keeps its time beside a newer version', async () => {
  const room = await openPublishingRoom({ now: () => new Date(clock).toISOString() })
  try {
    const { publisher, store: library } = room
    const planning = createScheduler({ store: library, publisher, shortOf: () => null, now: () => clock })
    const planFor = ({ id, reviewToken }: { id: string; reviewToken?: string | null }, minutes: number) => {
      const wish = { ...brand, publicationId: id, reviewToken, idempotencyKey: `in-${minutes}-minutes` }
      return planning.create({ ...wish, slotAt: inMinutes(minutes) }).job
    }
    const { tiktok } = accounts
    const toTiktok = { channels: ['tiktok'], accountTargets: { tiktok } }
    // Hides the shared variable of the same name within this test, as `elsewhere` below does with
    // the constant further up.
    const automatic = await publisher.prepare(await aReviewedRequest({ ...toTiktok, automationRunId: 'run' }))
    const { desktopToken } = publisher.desktopStart(automatic.id, {
      ...brand,
      reviewToken: automatic.reviewToken,
      accountTargets: { tiktok },
      confirm: CONFIRMATIONS.publish,
    })
    const { profileId } = tiktok
    const receipt = { confirmed: true, account: 'my.shop', profileId, signal: 'explicit-success' }
    // The post has to be out before it can serve as the source of a repetition here.
    for (const status of ['submitting', 'published']) {
      publisher.desktopProgress(automatic.id, { desktopToken, platform: 'tiktok', status, receipt })
    }
    const elsewhere = await publisher.republish(automatic.id, {
      ...brand,
      fingerprint: automatic.fingerprint,
      requestId: crypto.randomUUID(),
      channels: ['tiktok'],
      confirm: CONFIRMATIONS.republish,
      contentReviewed: true,
      accountTargets: { tiktok: { profileId: 'tt-2', expectedHandle: 'second.shop' } },
    })
    const job = planFor(elsewhere, 60)
    clock += minute
    library.put('draft', aDraft({ slides: aDraft().slides.toReversed() }))
    const images = [await aSlidePicture(3), await aSlidePicture(4)]
    planFor(await publisher.prepare(await aReviewedRequest({ ...toTiktok, images })), 120)
    expect(library.get('schedule-job', job.id)).toMatchObject({ state: 'scheduled' })
  } finally {
    await room.close()
  }
})

// Follows the gap between claim and start: the job is already handed over at 08:10 when its owner
// takes the time back.
test('a due post whose time is taken back while its accounts are checked stays at home', async () => {
  const room = await openPublishingRoom({ now: () => new Date(clock).toISOString() })
  try {
    const { publisher, store: library } = room
    const planning = createScheduler({ store: library, publisher, shortOf: () => null, now: () => clock })
    const handOver = createScheduleClaims(planning)
    const { id: publicationId, reviewToken } = await publisher.prepare(await aReviewedRequest())
    const wish = { ...brand, publicationId, reviewToken, idempotencyKey: 'only-once' }
    const { job } = planning.create({ ...wish, slotAt: inMinutes(10) })
    clock += 10 * minute
    const { send } = handOver.claim({ ...brand, runnerId: 'mac' })
    publisher.cancel(publicationId)
    // The hand-over alone does not entitle anyone to start; the publisher looks at the post again
    // and refuses.
    expect(() => publisher.desktopStart(publicationId, send)).toThrow()
    handOver.report(job.id, { ...brand, claimToken: send?.claimToken, outcome: 'failed', preUpload: true })
    // The runner reports a failure, but the job ends as lifted and not as failed, since it was the
    // owner who took the time away.
    expect(library.get('schedule-job', job.id)).toMatchObject({ state: 'cancelled', note: 'lifted' })
  } finally {
    await room.close()
  }
})

// The same runner says that it is free although it was handed a job before. It gets the job again
// with a new token, where a claim that doesn't say so hears 'busy'.
test('a due post whose page is reloaded while it looks at the accounts goes out at once, and never twice', () => {
  const job = plan('a')
  const askAnew = () => claims.claimAny({ runnerId: 'mac', isFree: true })
  clock += 10 * minute
  const before = askAnew().send
  clock += minute
  const after = askAnew().send
  expect(after).toMatchObject({ publicationId: 'a' })
  // The earlier token has lost its right with the second hand-over, so a late report from the page
  // before the reload can't end the new attempt.
  expect(() => fail(job, before?.claimToken)).toThrow('Termin nicht autorisiert.')
  // Handing over again counts as the same attempt and uses up none of the tries.
  expect(jobOf(job)).toMatchObject({ state: 'sending', attempts: 1 })
  // From the moment the publication is being published, being free no longer helps: another
  // hand-over now could send the post twice.
  publication('a', { status: 'publishing', scheduledAt: job.slotAt, scheduleMode: 'auto-at-slot' })
  expect(askAnew().reason).toBe('busy')
})

test('a publication that can no longer be read is not sent, and holds up no other', () => {
  plan('torn')
  plan('whole')
  // Written past `store.put`, which takes an object and could not leave half a JSON text behind.
  // 'torn' was planned first for the same minute, so it would be in the way of 'whole' if its
  // error ended the claim.
  store.database.exec(`UPDATE docs SET value = '{"id":' WHERE kind = 'publication' AND id = 'torn'`)
  clock += 10 * minute
  expect(claim().send).toMatchObject({ publicationId: 'whole' })
  expect(scheduler.state('main', 'UTC').jobs).toHaveLength(2)
})

// Due at 08:10 and first looked at at 08:26. Being 16 minutes late with nothing in its way is too
// much, and the job becomes missed.
test('a post whose time went by while the program was closed waits for a word of its user', () => {
  const job = plan('a')
  clock += 26 * minute
  expect(claim().job).toBeNull()
  expect(jobOf(job).state).toBe('missed')
  const sendNow = () => scheduler.confirmMissed(job.id, brand)
  const { confirmedAt } = sendNow()
  clock += minute
  // The second press changes nothing, not even `confirmedAt`, although the clock has moved on by a
  // minute.
  expect(sendNow(), 'pressed in two windows').toMatchObject({ state: 'scheduled', confirmedAt })
  expect(claim().send).toMatchObject({ publicationId: 'a' })
  // Confirming while the post is being sent reports its state and does not set it back to
  // scheduled, which would allow a second hand-over.
  expect(sendNow().state).toBe('sending')
  expect(claim().reason).toBe('busy')
})

// What tells the two apart is the scheduler that sweeps. The first one existed before the gap and
// lived through it; the second is created after the time has passed.
test('a post that was missed says whether the program was closed, or its computer asleep', () => {
  const options = { store, publisher: scheduler.publisher, shortOf: () => null, now: () => clock }
  const asleep = plan('a')
  clock += 10 * 60 * minute
  // Whoever looks at one brand first takes nothing from the others.
  scheduler.sweep('other')
  scheduler.sweep()
  expect(whyUnsent(jobOf(asleep))).toContain('hat inzwischen geschlafen')

  const closed = plan('b')
  clock += 10 * 60 * minute
  // A second scheduler over the same store plays the reopened program. It shares the jobs, but not
  // what the first one remembers about its sweeps.
  const reopened = createScheduler(options)
  clock += minute
  reopened.sweep()
  expect(whyUnsent(jobOf(closed))).toContain('Die App war geschlossen')
})

// The clock jumps a day ahead, the sweep marks the 09:00 post as missed, and the clock is set
// right again. The next sweep has to put it back on the plan, neither sending it at once nor
// leaving it missed.
test('a post that was missed by a clock ahead of time goes out at its time after all', () => {
  const job = plan('a', 60)
  clock += 24 * 60 * minute
  scheduler.sweep()
  expect(jobOf(job).state).toBe('missed')
  clock -= 24 * 60 * minute
  scheduler.sweep()
  expect(claim().reason).toBe('none')
  clock += 60 * minute
  expect(claim().send).toMatchObject({ publicationId: 'a' })
})

// Cancelling twice has to give the same answer twice and not an error, since the second device
// doesn't know about the first.
test('a missed post that its user takes off the plan, on computer and phone at once, keeps no time', () => {
  const job = plan('missed')
  clock += 26 * minute
  // Asking for the state is what turns the job into a missed one here.
  scheduler.state('main', 'UTC')
  // Ready, but with whatever `scheduledAt` the record still carries. Cancelling has to clear that
  // time, which the last check looks for.
  store.put('publication', { ...store.get<{ id: string }>('publication', 'missed')!, status: 'ready' })
  for (const _device of ['computer', 'phone']) {
    expect(scheduler.cancel(job.id, brand)).toMatchObject({ state: 'cancelled' })
  }
  expect(store.get('publication', 'missed')).toMatchObject({ status: 'ready', scheduledAt: null })
})

// Fails at 08:10, is due again at 08:12, fails, is due again at 08:17, and the third failure is
// final. Right after each of the first two, a claim must find nothing.
test('a passing failure is tried again after a pause, three times at most', () => {
  const job = plan('a')
  clock += 10 * minute
  for (const pause of [2, 5]) {
    fail(job, claim().send?.claimToken)
    expect(claim().reason).toBe('none')
    clock += pause * minute
  }
  fail(job, claim().send?.claimToken)
  expect(jobOf(job)).toMatchObject({ state: 'failed', attempts: 3, lastError: { code: 'network' } })
})

// Two brands are due at once and both lack their account. A sign-in is mentioned in a single
// claim, and has to count for the post of the second brand too when the first one fails again.
test('whoever has signed in is told of once, and no brand keeps the post of another one waiting', () => {
  const ask = (signedInAt?: string) => claims.claimAny({ runnerId: 'mac', isFree: true, signedInAt })
  // Uses `jobOfPost`, declared just below; that works because it is first called after both exist.
  // The workspace is taken from the hand-over, since a report has to name the brand of its job.
  const signedOut = ({ send }: Claim) =>
    claims.report(String(jobOfPost(send).id), {
      workspaceId: String(send?.workspaceId),
      claimToken: send?.claimToken,
      outcome: 'failed',
      code: 'reauth',
      preUpload: true,
    })
  const jobOfPost = (send: Claim['send']) =>
    scheduler.jobs().find(({ publicationId }) => publicationId === send?.publicationId)!
  for (const workspaceId of ['bakery', 'garden']) {
    publication(workspaceId, { workspaceId })
    plan(workspaceId, 10, { workspaceId })
  }
  clock += 10 * minute
  signedOut(ask())
  // The first claim gave one brand and this one gives the other: a post that waits for its account
  // does not block the next.
  signedOut(ask())
  clock += 30 * minute
  const first = ask(inMinutes(0))
  expect(first.send).toMatchObject({ publicationId: 'bakery' })
  // Only the garden's account is back.
  signedOut(first)
  // No sign-in is named this time. The garden's post comes up because the one mentioned before
  // still holds for it.
  expect(ask().send).toMatchObject({ publicationId: 'garden' })
})

test('a post that waited for its account goes out as soon as somebody signs in, the same day', () => {
  const job = plan('a')
  const signIn = () => claims.claim({ ...brand, runnerId: 'mac', signedInAt: inMinutes(0) })
  clock += 10 * minute
  // For this code the message names the channel, which shows up again as `lacksAccount`.
  fail(job, claim().send?.claimToken, 'reauth', 'tiktok')
  clock += 300 * minute
  expect(scheduler.plannedTimes().get('a')).toMatchObject({ state: 'scheduled', lacksAccount: 'tiktok' })
  // Five hours late and still scheduled, not missed. Without word of a sign-in it is not handed
  // over either.
  expect(claim()).toEqual({ job: null, reason: 'none' })
  const { send } = signIn()
  expect(send).toMatchObject({ publicationId: 'a' })
  fail(job, send?.claimToken, 'reauth')
  clock += 24 * 60 * minute
  // A day later the sign-in comes too late for the first post, which would otherwise go out long
  // after its time.
  expect(signIn()).toEqual({ job: null, reason: 'none' })

  const other = plan('lifted')
  clock += 10 * minute
  fail(other, claim().send?.claimToken, 'reauth')
  scheduler.publisher.cancel('lifted')
  clock += minute
  expect(signIn(), 'its owner has taken back its time').toEqual({ job: null, reason: 'none' })

  // After three days the post is missed, and its owner confirms it. Its slot is long past, yet the
  // sign-in a minute later must still bring it out, because the confirmation asks for sending now.
  const missed = plan('missed')
  clock += 3 * 24 * 60 * minute
  scheduler.sweep()
  scheduler.confirmMissed(missed.id, brand)
  fail(missed, claim().send?.claimToken, 'account-mismatch')
  clock += minute
  expect(signIn().send, 'its owner wants it sent now').toMatchObject({ publicationId: 'missed' })
})

// In the second case the code is 'network', which would usually be tried again. The publication is
// already being published by then, and that weighs more than the `preUpload` of the report.
test.each([
  { why: 'another account is signed in', code: 'account-mismatch', status: 'ready' },
  { why: 'something may have been uploaded', code: 'network', status: 'publishing' },
])('nothing is tried again when $why', ({ code, status }) => {
  const job = plan('a')
  clock += 10 * minute
  const { send } = claim()
  publication('a', { status, scheduledAt: job.slotAt, scheduleMode: 'auto-at-slot' })
  // A wrong token is refused and leaves the job as it was, so the rightful report on the next line
  // still gets through.
  expect(() => fail(job, 'guessed', code)).toThrow('Termin nicht autorisiert.')
  fail(job, send?.claimToken, code)
  expect(jobOf(job).state).toBe('failed')
})

// While `short` is null the plan lists youtube beside tiktok. Once the Short is cancelled, a sweep
// takes it out of the existing job, and a post planned later never gets it.
test('a post that is planned anew promises no Short that its owner has stopped', () => {
  publication('a', { youtubeEnabled: true })
  const job = plan('a')
  expect(job.channels).toEqual(['tiktok', 'youtube'])
  short = { status: 'rendered-waiting-social', cancelled: true }
  scheduler.sweep()
  expect(jobOf(job).channels).toEqual(['tiktok'])
  publication('b', { youtubeEnabled: true })
  expect(plan('b').channels).toEqual(['tiktok'])
})

// Being in `edited` makes `isStillReviewed` answer false. The claim then fails the job itself and
// says why, with no report from a runner.
test('a draft that changed since its review stays at home, and waits for nobody once a newer version was prepared', () => {
  const withShort = { youtubeEnabled: true }
  publication('a', withShort)
  const job = plan('a')
  edited = ['a']
  clock += 10 * minute
  expect(claim()).toMatchObject({ reason: 'draft-changed', job: { state: 'failed' } })
  // With a newer version named in `replacedBy` there is nothing left to decide, so the failed job
  // is closed as lifted.
  publication('a', { ...withShort, status: 'blocked', replacedBy: 'b' })
  scheduler.sweep()
  expect(jobOf(job)).toMatchObject({ state: 'cancelled', note: 'lifted' })
})

test('the same wish makes one job, a refused one none', () => {
  const wish = { idempotencyKey: 'the-same-wish' }
  // The same key with another time returns the first job; the 20 minutes are ignored. The next
  // line has a key of its own and is refused, because the post already has a time.
  expect(plan('a', 10, wish).id).toBe(plan('a', 20, wish).id)
  expect(() => plan('a', 30)).toThrow('Dieser Post ist schon geplant.')
  publication('refused')
  expect(() => plan('refused')).toThrow('Zuerst die konkrete Vorschau vorbereiten.')
  // The publisher threw while 'refused' was being planned, and no job may remain from that.
  expect(scheduler.jobs()).toHaveLength(1)
})

// The posts lie at 10:00 and 11:00 in Berlin and use up the cap of 2. The slot at 18:00 is still
// empty that day, but the next free one is 09:00 on the day after, which is 08:00 UTC.
test('an account gets no more posts a day than its limit, in its own zone', () => {
  const rhythm = { channel: 'tiktok', times: ['09:00', '18:00'], weekdays: [0, 1, 2, 3, 4, 5, 6] }
  scheduler.saveRhythm('main', { ...rhythm, timezone: 'Europe/Berlin', cap: 2 })
  plan('a', 60, { timezone: 'Europe/Berlin' })
  plan('b', 120, { timezone: 'Europe/Berlin' })
  publication('c')
  expect(() => plan('c', 180, { timezone: 'Europe/Berlin' })).toThrow('Tageslimit für diesen Tag erreicht.')
  const next = scheduler.nextFreeSlot({ ...brand, publicationId: 'c', timezone: 'Europe/Berlin' })
  expect(next).toEqual({ slotAt: '2026-12-24T08:00:00.000Z', reason: null })
  // Asked before the post is prepared, too.
  const early = scheduler.nextFreeSlot({ ...brand, channels: ['tiktok'], timezone: 'Europe/Berlin' })
  expect(early).toEqual(next)
  // An automation will have posted there by itself.
  automatic = [{ slotAt: '2026-12-24T08:00:00.000Z', channels: ['tiktok', 'instagram'] }]
  const free = scheduler.nextFreeSlot({ ...brand, publicationId: 'c', timezone: 'Europe/Berlin' })
  // The automatic post takes the 09:00 slot without being a job. It counts as one of two for that
  // day, so 18:00 in Berlin, 17:00 UTC, is still open.
  expect(free.slotAt).toBe('2026-12-24T17:00:00.000Z')
})

// The post went out on tiktok at 07:55, which fills the cap of 1 there. It still needs instagram
// alone, so neither the limit nor the rhythm of tiktok may push it to another day.
test('a post that is out on one channel still goes to the other on a day that is full for the first', () => {
  const rhythm = { channel: 'tiktok', times: ['09:00'], weekdays: [3], timezone: 'UTC', cap: 1 }
  scheduler.saveRhythm('main', rhythm)
  const tiktok = { status: 'published', completedAt: inMinutes(-5) }
  publication('half', { channels: { tiktok, instagram: { status: 'ready' } } })
  scheduler.saveRhythm('main', { ...rhythm, channel: 'instagram', times: ['12:00'] })
  const { slotAt } = scheduler.nextFreeSlot({ ...brand, publicationId: 'half' })
  expect(slotAt).toBe('2026-12-23T12:00:00.000Z')
  // Shares the draft of 'half' and goes to tiktok two days later. Since 'half' is already out
  // there, planning it takes nothing from this one.
  publication('newer', { draftId: 'draft-half' })
  const newer = plan('newer', 2 * 24 * 60)
  expect(plan('half').channels).toEqual(['instagram'])
  // Where it no longer goes, it takes nobody's place.
  expect(jobOf(newer).state).toBe('scheduled')
  clock += 10 * minute
  expect(claim().send).toMatchObject({ publicationId: 'half' })
})

test('brands that post to one account share its limit, also once it was connected again', () => {
  const target = (profileId: string, expectedHandle = 'loma') => ({
    accountTargets: { tiktok: { profileId, expectedHandle } },
  })
  const rhythm = { channel: 'tiktok', times: ['09:00'], weekdays: [1], timezone: 'UTC', cap: 2 }
  scheduler.saveRhythm('main', rhythm)
  const sent = {
    status: 'published',
    channels: { tiktok: { status: 'published', completedAt: inMinutes(-5) } },
  }
  publication('kiln', { workspaceId: 'kiln', ...sent, ...target('of-kiln', '@Loma') })
  publication('neighbour', { workspaceId: 'kiln', ...sent, ...target('of-neighbour', 'neighbour') })
  publication('before', { ...target('earlier') })
  plan('before')
  publication('c', target('now'))
  expect(() => plan('c')).toThrow('Tageslimit für diesen Tag erreicht.')
  // Whoever looks at the accounts asks for the name that a login has now, whichever post came first.
  for (const name of ['loma.old', 'loma.new']) publication(name, target('renamed', name))
  const named = scheduler.usageToday('main', 'UTC').map(({ account }) => account)
  expect(named).toEqual(expect.arrayContaining(['loma.old', 'loma.new']))
})

// `note` is what the job says after the second sweep. For a published post it is that it was sent
// by hand; where the outcome is unclear or refused, the time merely counts as lifted.
test.each([
  ['published', 'sent-manually'],
  ['uncertain', 'lifted'],
  ['blocked', 'lifted'],
])(
  'a missed post that was sent by hand, and is %s since, no longer says that nothing was sent',
  (status, note) => {
    const job = plan('a')
    clock += 26 * minute
    scheduler.sweep()
    const sent = { ...store.get<JsonRecord & { id: string }>('publication', 'a')!, status }
    store.put('publication', { ...sent, channels: { tiktok: { status } } })
    scheduler.sweep()
    expect(jobOf(job)).toMatchObject({ state: 'cancelled', note })
  },
)

// The failed job and the new one belong to the same post. Planning anew closes the first, and
// cancelling that one afterwards must not take the time away from the second, as the check on the
// publication shows.
test('a post that failed and is planned anew, or sent by hand, no longer waits for its owner', () => {
  const failed = plan('a')
  clock += 10 * minute
  fail(failed, claim().send?.claimToken, 'account-mismatch')
  const anew = plan('a', 20)
  expect(jobOf(failed).state).toBe('cancelled')
  expect(() => scheduler.cancel(failed.id, brand)).toThrow('abgeschlossen')
  expect(store.get('publication', 'a')).toMatchObject({ status: 'scheduled', scheduledAt: anew.slotAt })

  clock += 20 * minute
  fail(anew, claim().send?.claimToken, 'account-mismatch')
  publication('a', { status: 'published', channels: { tiktok: { status: 'published' } } })
  // Nobody is told that it was called off.
  expect(() => scheduler.cancel(anew.id, brand)).toThrow('abgeschlossen')
  scheduler.sweep()
  expect(jobOf(anew)).toMatchObject({ state: 'cancelled', note: 'sent-manually' })
})

// `first` is what instagram reports right after the hand-over; `status` and `instagram` are what
// the post and that channel show later. Tiktok stays ready throughout and is the part that needs a
// new time.
test.each([
  { case: 'is still unclear', first: 'uncertain', status: 'uncertain', instagram: 'uncertain' },
  { case: 'was found', first: 'uncertain', status: 'blocked', instagram: 'published' },
  { case: 'was found, and the rest goes on', first: 'uncertain', status: 'ready', instagram: 'published' },
  { case: 'is live, and the rest goes on', first: 'published', status: 'ready', instagram: 'published' },
])(
  'what a post left unsent gets one new time, asked for anywhere: its other channel $case',
  ({ first, status, instagram }) => {
    // The new time is asked for once by moving the old job and once by planning the post again.
    // After planning again the old job can no longer be moved, as that would give tiktok two
    // times.
    for (const id of ['from-plan', 'from-own-page']) {
      const tiktok = { status: 'ready' }
      publication(id, { channels: { tiktok, instagram: tiktok } })
      const job = plan(id)
      clock += 10 * minute
      claim()
      // An unclear channel makes the whole post unclear; one that went out leaves the post blocked
      // with tiktok open.
      const stopped = first === 'uncertain' ? first : 'blocked'
      publication(id, { status: stopped, channels: { tiktok, instagram: { status: first } } })
      scheduler.sweep()
      const resumeImmutable = status === 'ready'
      publication(id, { status, resumeImmutable, channels: { tiktok, instagram: { status: instagram } } })
      const move = () => scheduler.reschedule(job.id, { ...brand, slotAt: inMinutes(20) })
      if (id === 'from-plan') move()
      else {
        plan(id, 20)
        expect(move).toThrow('Dieser Termin kann nicht verschoben werden.')
      }
      scheduler.sweep()
      // The comparison also checks the length, so it fails if a second open job remains beside the
      // new one.
      const open = scheduler.jobs().filter((one) => one.publicationId === id && one.state !== 'cancelled')
      expect(open).toMatchObject([{ state: 'scheduled', channels: ['tiktok'], slotAt: inMinutes(20) }])
    }
  },
)

// The publisher lifts the time without telling the scheduler. `plannedTimes` has to notice this
// without a sweep, and planning again closes the leftover job instead of being refused by it.
test('a post whose time was lifted counts as planned no longer, and can be planned again at once', () => {
  const job = plan('a')
  scheduler.publisher.cancel('a')
  expect(scheduler.plannedTimes().get('a')).toBeUndefined()
  expect(plan('a', 20).state).toBe('scheduled')
  expect(jobOf(job)).toMatchObject({ state: 'cancelled', note: 'lifted' })
  // Its owner only wants to look at it again by then.
  publication('a', {
    status: 'scheduled',
    scheduledAt: inMinutes(30),
    scheduleMode: 'review-at-due-time',
  })
  expect(scheduler.plannedTimes().get('a')).toBeUndefined()
})

// Post a is claimed at 08:10 and never reported. The clock then goes back a day, where nothing is
// due, and on to 08:16, when b is due too. Which of the two goes out is left open; something has
// to.
test('a hand-over that came to nothing holds up no other post, even when the clock is set back', () => {
  plan('a')
  plan('b', 15)
  clock += 10 * minute
  claim()
  clock -= 24 * 60 * minute
  expect(claim().reason).toBe('none')
  clock += (24 * 60 + 6) * minute
  expect(claim().send).toBeDefined()
})

/**
 * `sendsFor` counts the minutes that the other post goes on after this one was due, so 25 keeps it
 * waiting from 08:10 to 08:35.
 */
const queues = [
  { what: 'behind a long one', sendsFor: 25, becomes: 'sending' },
  { what: 'behind others for hours', sendsFor: 120, becomes: 'missed', why: 'publisher-busy' },
  {
    what: 'while the computer sleeps in the middle of another',
    sendsFor: 40,
    sleeps: true,
    becomes: 'missed',
    why: 'slept',
  },
]
test.for(queues)('a post that is due $what is $becomes', ({ sendsFor, sleeps, becomes, why }) => {
  const job = plan('a')
  const startedAt = inMinutes(5)
  publication('by-hand', { status: 'publishing', startedAt })
  // Goes on minute by minute, with a sweep in each unless the computer sleeps. Those sweeps see
  // that the publisher is busy, which explains the delay; without them the gap looks like sleep.
  for (let minutes = 0; minutes < 10 + sendsFor; minutes++) {
    clock += minute
    if (!sleeps) scheduler.sweep()
  }
  scheduler.sweep()
  publication('by-hand', { status: 'published', startedAt, completedAt: inMinutes(0) })
  clock += minute
  // In the first case it is now 08:36 and the post 26 minutes late, yet it is handed over. With
  // nothing in its way it would have been missed, as a post was above after 16 minutes.
  claim()
  expect(jobOf(job)).toMatchObject({ state: becomes, ...(why && { lastError: { code: why } }) })
})

// At 08:12 a sweep sees the post waiting behind another, then it fails for want of a network. When
// it is missed at last, the reason has to be the long sleep and not the wait noted earlier.
test('a post that once waited behind another and was missed for another reason since says so', () => {
  const job = plan('a')
  clock += 10 * minute
  const startedAt = inMinutes(-1)
  publication('by-hand', { status: 'publishing', startedAt })
  clock += 2 * minute
  scheduler.sweep()
  publication('by-hand', { status: 'published', startedAt, completedAt: inMinutes(0) })
  fail(job, claim().send?.claimToken, 'network')
  // The computer sleeps until the next morning.
  clock += 12 * 60 * minute
  scheduler.sweep()
  expect(jobOf(job)).toMatchObject({ state: 'missed', lastError: { code: 'slept' } })
})

// Brings four jobs into different states: missed, failed, still to come, and just handed over.
// Once held back, none of them may claim that its post was not sent, because another computer may
// have done so.
test('an older copy sends nothing by itself, and of nothing that had yet to go out it says that it was not sent', () => {
  plan('missed')
  clock += 60 * minute
  scheduler.sweep()
  const failed = plan('failed')
  clock += 10 * minute
  fail(failed, claim().send?.claimToken, 'design-check')
  plan('later', 60)
  plan('about-to-leave')
  clock += 10 * minute
  expect(claim().send).toMatchObject({ publicationId: 'about-to-leave' })

  scheduler.holdBack()
  // Asked as a free runner, which would otherwise get the handed-over job again.
  expect(claims.claimAny({ runnerId: 'mac', isFree: true })).toEqual({ job: null, reason: 'none' })
  for (const job of scheduler.jobs())
    expect(whyUnsent(job), job.publicationId).toContain('vielleicht eine Kopie')

  // The other computer may send it then, and only what is out can be found.
  const [kept] = scheduler.jobs().filter(({ publicationId }) => publicationId === 'later')
  publication('later', { isOfCopy: true })
  // In two windows.
  for (let times = 0; times < 2; times++) scheduler.reschedule(kept!.id, { ...brand, slotAt: kept!.slotAt })
  clock = Date.parse(kept!.slotAt) + 9 * minute
  // Nine minutes after its time the post of a copy is still kept back, and after ten it is handed
  // over. An ordinary post goes out at its very minute.
  expect(claim().reason).toBe('none')
  clock += minute
  expect(claim().send).toMatchObject({ publicationId: 'later' })
})

// Six reports are more than the three tries a network failure gets, and one minute is less than
// its shortest pause. A busy publisher therefore neither uses up tries nor makes the post wait
// longer.
test('a publisher that is just finishing ends no plan, however often it is asked', () => {
  const job = plan('a')
  clock += 10 * minute
  for (let times = 0; times < 6; times++) {
    fail(job, claim().send?.claimToken, 'publisher-busy')
    clock += minute
  }
  expect(claim().send).toMatchObject({ publicationId: 'a' })
})

// The first post is out on tiktok and refused on instagram. The new one goes to tiktok with other
// slides and a Short of its own, and must take neither the plan for instagram nor the Short from
// the first.
test('a Short that is out stays with its post, whose other channel is planned again', async () => {
  const room = await openPublishingRoom({ now: () => new Date(clock).toISOString() })
  try {
    const { publisher, store: library } = room
    const planning = createScheduler({ store: library, publisher, shortOf: () => null, now: () => clock })
    const planned = async (post: { id: string; reviewToken?: string | null }, minutes: number) => {
      const { id, reviewToken } = post
      const wish = { ...brand, publicationId: id, reviewToken, idempotencyKey: `in-${minutes}-minutes` }
      return planning.create({ ...wish, slotAt: inMinutes(minutes) })
    }
    const first = await publisher.prepare(await aReviewedRequest())
    const { desktopToken } = room.claim(first)
    library.put('publication', {
      ...library.get('publication', first.id),
      id: first.id,
      youtubeEnabled: true,
    })
    const { profileId } = accounts.tiktok
    const receipt = { confirmed: true, account: 'my.shop', profileId, signal: 'explicit-success' }
    for (const status of ['submitting', 'published']) {
      publisher.desktopProgress(first.id, { desktopToken, platform: 'tiktok', status, receipt })
    }
    publisher.desktopProgress(first.id, {
      desktopToken,
      platform: 'instagram',
      status: 'blocked',
      error: 'Weg',
    })
    // No review token is passed: what is planned is the rest of a post that is already partly out.
    const { job } = await planned({ id: first.id }, 20)

    library.put('draft', aDraft({ slides: aDraft().slides.toReversed() }))
    const { tiktok } = accounts
    const images = [await aSlidePicture(3), await aSlidePicture(4)]
    const next = await publisher.prepare(
      await aReviewedRequest({ images, channels: ['tiktok'], accountTargets: { tiktok } }),
    )
    library.put('publication', { ...library.get('publication', next.id), id: next.id, youtubeEnabled: true })
    // Tiktok is the only channel of the new post, and the first has nothing left to send there. So
    // nothing is replaced, and its owner is not asked about the Short.
    expect(await planned(next, 30)).not.toHaveProperty('unplanned')
    expect(library.get('schedule-job', job.id)).toMatchObject({ state: 'scheduled' })
    expect(library.get('publication', first.id)).toMatchObject({ youtubeEnabled: true })
  } finally {
    await room.close()
  }
})
