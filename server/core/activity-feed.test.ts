/*
 * Pins down which records become tickets of the activity feed, in what order, with which wording,
 * and which of them count as news. A helper feeds plain in-memory records, keyed by kind, through
 * the real feed function with a fixed clock and neutral readers, so a test varies only the records
 * and, where needed, the reason a draft is held up. Expectations compare ids, statuses, details
 * and signatures of the returned items. The last test checks the separate lookup of channels on
 * which a slideshow is live.
 */
import { expect, test } from 'vitest'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { type ActivityReaders, activityFeed, liveElsewhere } from './activity-feed.ts'

/**
 * The feed takes its clock as an option, so a constant keeps ages, the one-day window and the sort
 * order the same on every run.
 */
const now = Date.parse('2026-03-01T12:00:00Z')
/**
 * Negative minutes give a time ahead of the clock, which the tests use for slots and retries still
 * to come: `minutesAgo(-30)` is 12:30.
 */
const minutesAgo = (minutes: number) => new Date(now - minutes * 60_000).toISOString()

function feed(documents: Record<string, JsonRecord[]>, heldUp: ActivityReaders['heldUp'] = () => null) {
  return activityFeed({
    workspaceId: 'main',
    // A kind that a test leaves out reads as an empty list. That matters for drafts: a finished
    // record naming a draft that isn't listed counts as deleted for good.
    list: (kind) => documents[kind] ?? [],
    readers: {
      ideas: (job) => job,
      // Nobody is writing texts here, so a copy job with the status `running` is turned into a
      // failed one when the feed reads it.
      isWritingCopy: () => false,
      creation: (job) => job,
      lacksTimes: () => false,
      heldUp,
    },
    now,
  })
}

// Two limits apply in turn: 8 records per kind, then 24 tickets in all. Both let through what is
// beyond the limit if it goes on or waits for its owner.
test('a post that is held up stays in the list of a brand whose automations make dozens of drafts a day', () => {
  const many = (kind: string) =>
    Array.from({ length: 12 }, (_, index) => ({
      ...{ id: `${kind} ${index}`, automationId: 'a', updatedAt: minutesAgo(index) },
      ...{ state: 'ready', status: 'completed' },
    }))
  const work = ['adaptation-job', 'copy-job', 'sticker-job'].map((kind) => [kind, many(kind)])
  // Ten hours old, so it sorts behind the twelve other runs and behind all other work, past both
  // limits, yet still within the day.
  const held = { id: 'held', automationId: 'a', state: 'ready', updatedAt: minutesAgo(600) }
  const runs = { 'automation-run': [...many('run'), held] }
  // The full stop at the end matters: a detail is shown in place of the key only if it ends with
  // one.
  const detail = 'Auf Slide 2 fehlt ein Sticker.'
  const items = feed({ ...Object.fromEntries(work), ...runs }, ({ id }) =>
    id === 'held' ? { key: 'Autopilot pausiert', values: { channel: '' }, detail } : null,
  )
  // The 24 newest tickets plus the held one. Without its exemption it would be dropped at the
  // first limit already, as the 13th of 13 runs.
  expect(items).toHaveLength(25)
  expect(items.at(-1)).toMatchObject({ objectId: 'held', unified: { state: 'needs-you', detail } })
})

test('a post whose second slide could not be drawn says more than “Slide 2”', () => {
  const runs = {
    'automation-run': [{ id: 'r', automationId: 'a', state: 'ready', updatedAt: minutesAgo(1) }],
  }
  const key = 'Autopilot pausiert: Slides konnten nicht vorbereitet werden'
  // This detail has no full stop at its end, so the key is shown instead.
  const [item] = feed(runs, () => ({ key, values: { channel: '' }, detail: 'Slide 2' }))
  expect(item).toMatchObject({ unified: { detail: key } })
})

test('one piece of work is one ticket, and only what a person waits for is shown', () => {
  // Each record that must not appear fails a different test: captures carry an `adaptationId`,
  // `openAccount` publishes nothing, the pending search lacks `userInitiated`, `old` is 25 hours
  // old, and a published channel post is finished. Drafts and publications only lend their titles.
  // The search `again` has an `updatedAt` from 1970, before its creation, so its last event dates
  // it to 3 minutes ago.
  const items = feed({
    'adaptation-job': [{ id: 'c1', status: 'running', phase: 'images', updatedAt: minutesAgo(1) }],
    job: [
      ...Array.from({ length: 9 }, (_, index) => ({
        id: `capture ${index}`,
        adaptationId: 'c1',
        status: 'done',
        updatedAt: minutesAgo(1),
      })),
      { id: 'search', keyword: 'Tee', status: 'done', measured: 3, updatedAt: minutesAgo(5) },
      {
        id: 'again',
        status: 'running',
        createdAt: minutesAgo(60),
        updatedAt: new Date(0).toISOString(),
        events: [{ at: minutesAgo(3), text: 'Neu gestartet.' }],
      },
      { id: 'of a campaign', keyword: 'Tee', status: 'pending', createdAt: minutesAgo(1) },
      { id: 'old', status: 'done', updatedAt: minutesAgo(25 * 60) },
    ],
    'mobile-command': [
      { id: 'm1', method: 'openAccount', status: 'running', createdAt: now },
      {
        id: 'm2',
        method: 'publishPublication',
        payload: { publicationId: 'p1' },
        status: 'queued',
        createdAt: now - 120_000,
      },
      {
        id: 'short',
        method: 'prepareAndPublishPublication',
        payload: { draftId: 'd1', channels: ['youtube'] },
        acceptedResult: { id: 'p1' },
        status: 'completed',
        createdAt: now - 150_000,
      },
    ],
    publication: [{ id: 'p1', title: 'Tee', tiktokTitle: 'Tee am Morgen' }],
    draft: [{ id: 'd1', title: 'Tee', updatedAt: minutesAgo(0) }],
    'channel-post': ['sending', 'uncertain', 'published'].map((status, index) => ({
      id: status,
      status,
      channel: 'linkedin',
      draftId: 'd1',
      createdAt: minutesAgo(10 + index),
    })),
  })
  // Newest first, at 1, 2, 2.5, 3, 5, 10 and 11 minutes of age. The phone's commands carry times
  // in milliseconds, which are converted to ISO before sorting, so they mix correctly with the
  // rest.
  expect(items.map(({ id, status }) => [id, status])).toEqual([
    ['adaptation-job:c1', 'running'],
    ['mobile-command:m2', 'running'],
    ['mobile-command:short', 'completed'],
    ['job:again', 'running'],
    ['job:search', 'completed'],
    ['channel-post:sending', 'running'],
    ['channel-post:uncertain', 'failed'],
  ])
  // The TikTok title of the post wins over its plain title.
  expect(items[1]).toMatchObject({ label: 'Vom Handy', title: 'Tee am Morgen' })
  // This command's payload names no publication, so the post is found through the id in
  // `acceptedResult`.
  expect(items[2]).toMatchObject({ title: 'Tee am Morgen', postId: 'p1' })
  // Its other channels have rows of the same title.
  const unclear = {
    state: 'uncertain',
    detail: expect.stringContaining('{platform}'),
    values: { platform: 'LinkedIn' },
  }
  expect(items.at(-1)).toMatchObject({ title: 'Tee', unified: unclear })
})

test('what a phone could not send is named by its slideshow, and forgotten once that was sent anew', () => {
  // The time that counts is `completedAt`, 4 minutes ago: only a post created after that can
  // replace the refused command.
  const refused = {
    method: 'prepareAndPublishPublication',
    status: 'failed',
    error: 'Doppelte Slides erkannt.',
    createdAt: now - 300_000,
    completedAt: now - 240_000,
  }
  // Builds two refused commands for the same draft: `first` names it directly, `again` reaches it
  // through the publication `p1`. With `sentAt`, a second post of that draft exists, and `sentTo`
  // says which channels it went to; YouTube counts through its own flag, not through `channels`.
  const shown = (sentAt?: string, sentTo: object = { channels: { tiktok: {} }, youtubeEnabled: true }) =>
    feed({
      'mobile-command': [
        { id: 'first', ...refused, payload: { draftId: 'd1', channels: ['tiktok', 'youtube'] } },
        { id: 'again', ...refused, payload: { sourceId: 'p1' } },
      ],
      draft: [{ id: 'd1', title: 'Rosen' }],
      publication: [
        { id: 'p1', draftId: 'd1', createdAt: minutesAgo(90) },
        ...(sentAt ? [{ id: 'p2', draftId: 'd1', createdAt: sentAt, ...sentTo }] : []),
      ],
    }).map(({ title, draftId }) => [title, draftId])
  const named = [
    ['Rosen', 'd1'],
    ['Rosen', 'd1'],
  ]
  expect(shown()).toEqual(named)
  // An hour ago is before the refusal, so that post settles nothing and both tickets stay.
  expect(shown(minutesAgo(60))).toEqual(named)
  // The later post covers TikTok and YouTube, which settles `first`. The command `again` lists no
  // channels, so any later post of the draft is enough for it.
  expect(shown(minutesAgo(1))).toEqual([])
  // The Short is still missing.
  expect(shown(minutesAgo(1), { channels: { tiktok: {} } })).toEqual([['Rosen', 'd1']])
})

test('a search that waits for the browser says what for, and is not late once it is free', () => {
  const search = { id: 'search', status: 'pending', userInitiated: true, createdAt: minutesAgo(9) }
  // Returns what the search waits for and since when it has had its turn. Further jobs are put
  // next to the search itself, since they share the kind `job`.
  const shown = (documents: Record<string, JsonRecord[]>) => {
    const { job = [], ...others } = documents
    const item = feed({ job: [search, ...job], ...others }).find(({ id }) => id === 'job:search')
    return [item?.unified.reason, item?.turnSince]
  }
  // Belongs to another brand on purpose: it gets no ticket in this feed, but it still occupies the
  // browser that all brands share.
  const other = { id: 'other', workspaceId: 'seaside', createdAt: minutesAgo(20), updatedAt: minutesAgo(1) }
  expect(shown({})).toEqual(['', undefined])
  expect(shown({ job: [{ ...other, status: 'running' }] })).toEqual(['search', undefined])
  expect(shown({ 'adaptation-job': [{ ...other, status: 'running' }] })).toEqual(['creation', undefined])
  // Once the other search is done, the turn starts at its last change, 1 minute ago, rather than
  // at this search's creation 9 minutes ago.
  expect(shown({ job: [{ ...other, status: 'done' }] })).toEqual(['', minutesAgo(1)])
  // Without `startedAt` a publication would be ignored here, both as something to wait for and as
  // the last user of the browser.
  const post = { ...other, transport: 'desktop', startedAt: minutesAgo(8) }
  expect(shown({ publication: [{ ...post, status: 'publishing' }] })).toEqual(['post', undefined])
  expect(shown({ publication: [{ ...post, status: 'published' }] })).toEqual(['', minutesAgo(1)])
})

/**
 * A run counts as told by its creation if `pendingJobId` names that creation or, without one, if
 * the creation points to the run and last changed no earlier than the run started. The creation
 * below changed 5 minutes ago: a start 9 minutes ago hides the run, a start 1 minute ago does not.
 */
const stopped = { state: 'failed', error: { code: 'cancelled' }, startedAt: minutesAgo(9) }
test.each([
  { run: { state: 'generating', startedAt: minutesAgo(9) }, shows: [['adaptation-job:c1', 'cancelled']] },
  { run: stopped, shows: [['adaptation-job:c1', 'cancelled']] },
  // Gone on with, it waits for its turn.
  {
    run: { state: 'generating', startedAt: minutesAgo(1), pendingJobId: 'c1' },
    shows: [['adaptation-job:c1', 'cancelled']],
  },
  // Its creation is not the one that was stopped last time.
  {
    run: { state: 'generating', startedAt: minutesAgo(1) },
    shows: [
      ['automation-run:r1', 'running'],
      ['adaptation-job:c1', 'cancelled'],
    ],
  },
  {
    run: stopped,
    runId: 'gone',
    shows: [
      ['automation-run:r1', 'cancelled'],
      ['adaptation-job:c1', 'cancelled'],
    ],
  },
])(
  "an automation's slideshow has one ticket, and its owner's stop is no failure: $shows",
  ({ run, runId, shows }) => {
    // A `runId` of `gone` cuts the link between the two records, so the stopped run gets its own
    // ticket. It is the newest record and therefore comes first.
    const items = feed({
      'adaptation-job': [
        { id: 'c1', status: 'cancelled', automation: { runId: runId ?? 'r1' }, updatedAt: minutesAgo(5) },
      ],
      'automation-run': [{ id: 'r1', ...run, updatedAt: minutesAgo(0) }],
    })
    expect(items.map(({ id, status }) => [id, status])).toEqual(shows)
  },
)

test.each(['unlock', 'retry'])(
  'what holds up a slideshow (%s) is news once, however often its automation tries again',
  (recovery) => {
    // A `startedAt` of null marks a ticket as already told. The run itself has no ticket, as its
    // `pendingJobId` names the creation, so the first item is the creation's.
    const isNews = (attempts: number, error: object | null) => {
      const job = { id: 'c1', status: 'blocked', recovery, automation: { runId: 'r1' } }
      const [item] = feed({
        'adaptation-job': [{ ...job, createdAt: minutesAgo(5) }],
        'automation-run': [{ id: 'r1', state: 'generating', pendingJobId: 'c1', attempts, error }],
      })
      return item?.startedAt !== null
    }
    expect(isNews(1, null)).toBe(true)
    // Silent only because both hold: more than one attempt, and the run's last error asks for the
    // same recovery as the creation does now.
    expect(isNews(2, { recovery })).toBe(false)
  },
)

test('that an automation has failed is news once, however often it tries again by itself, and once more when it gives up', () => {
  const run = { id: 'r1', automationId: 'a', state: 'failed', error: { code: 'rate-limited' } }
  // The slot is 90 minutes ahead and the next try 30 minutes ahead, so there is still time to try
  // again.
  const times = { createdAt: minutesAgo(90), slotAt: minutesAgo(-90), retryAt: minutesAgo(-30) }
  const told = (change: JsonRecord) => {
    const [item] = feed({
      automation: [{ id: 'a', status: 'active' }],
      'automation-run': [{ ...run, ...times, ...change }],
    })
    const goesOn = item?.unified.reason === 'Radarez versucht es weiter.'
    return { isNews: item?.startedAt !== null, goesOn, signature: item?.signature }
  }
  const first = told({})
  expect(first).toMatchObject({ isNews: true, goesOn: true })
  // The signature has to stay the same too, since the interface notices a changed ticket by it.
  expect(told({ isWanted: false })).toEqual({ ...first, isNews: false })
  // Two ways of giving up: the next try would come after the slot, or the slot has already passed.
  for (const end of [{ retryAt: minutesAgo(-120) }, { slotAt: minutesAgo(5), retryAt: minutesAgo(20) }]) {
    const last = told({ isWanted: false, ...end })
    expect(last).toMatchObject({ isNews: true, goesOn: false })
    // While it goes on, the signature ends with the notice that it keeps trying; afterwards it
    // ends with the error code.
    expect(last.signature).not.toBe(first.signature)
  }
})

test('nobody is told of a draft, or of its post texts, which they have deleted for good', () => {
  const run = { id: 'r1', state: 'ready', draftId: 'd1', updatedAt: minutesAgo(5) }
  // A copy job has the id of its draft, which is how its ticket is tied to the draft's existence.
  const copy = { id: 'd1', status: 'failed', updatedAt: minutesAgo(6) }
  const shown = (draft: JsonRecord[]) =>
    feed({ 'automation-run': [run], 'copy-job': [copy], draft }).map(({ id }) => id)
  expect(shown([{ id: 'd1' }])).toEqual(['automation-run:r1', 'copy-job:d1'])
  expect(shown([])).toEqual([])
})

test('what an AI refuses an automation is named, as on its card', () => {
  const message = 'Das API-Guthaben ist ausgeschöpft.'
  const error = { code: 'AI_PROVIDER_HTTP', message, recovery: 'settings' }
  const run = { id: 'r1', automationId: 'a', state: 'failed', error, updatedAt: minutesAgo(5) }
  // Also while it is tried again by itself.
  const goesOn = { ...run, id: 'r2', slotAt: minutesAgo(-90), retryAt: minutesAgo(-30) }
  const named = { unified: { reason: message } }
  const records = { automation: [{ id: 'a', status: 'active' }], 'automation-run': [run, goesOn] }
  expect(feed(records)).toMatchObject([named, named])
})

test('an automation whose topics are used up says so once, and nothing of it is left when it is deleted', () => {
  const run = { state: 'failed', automationId: 'tips', error: { code: 'topics-exhausted' } }
  // Three failures, 3, 2 and 1 hours old. Each is over once a later run of the same automation
  // exists, which leaves `r1`.
  const runs = [3, 2, 1].map((hours) => ({ id: `r${hours}`, ...run, updatedAt: minutesAgo(60 * hours) }))
  const items = (automation: JsonRecord, more: JsonRecord[] = []) =>
    feed({
      automation: [{ id: 'tips', name: 'Tipps', ...automation }],
      'automation-run': [...runs, ...more],
    })
  const shown = (...records: Parameters<typeof items>) => items(...records).map(({ id }) => id)
  expect(items({})).toMatchObject([
    { id: 'automation-run:r1', unified: { state: 'needs-you', detail: 'Alle Themen verwendet' } },
  ])
  // Whoever pauses it needs none, unless they ask for a draft all the same.
  expect(shown({ status: 'paused' })).toEqual([])
  const asked = { ...run, id: 'r0', trigger: 'manual', updatedAt: minutesAgo(5) }
  expect(shown({ status: 'paused' }, [asked])).toEqual(['automation-run:r0'])
  // Somebody has written new ones.
  expect(shown({}, [{ ...run, id: 'r0', state: 'ready', updatedAt: minutesAgo(5) }])).toEqual([
    'automation-run:r0',
  ])
  // The last one that had a topic got its time meanwhile.
  const planned = { ...run, id: 'r4', state: 'ready', updatedAt: minutesAgo(5) }
  expect(shown({}, [{ ...planned, events: [{ to: 'ready', at: minutesAgo(240) }] }])).toEqual([
    'automation-run:r4',
    'automation-run:r1',
  ])
  expect(shown({ deletedAt: minutesAgo(1) })).toEqual([])
})

test('a test run that failed needs nobody once another one has gone well', () => {
  const run = { automationId: 'tips', trigger: 'manual', topic: 'Tea' }
  const failed = { ...run, id: 'r1', state: 'failed', error: { code: 'ai-key' }, updatedAt: minutesAgo(5) }
  const shown = (...runs: JsonRecord[]) =>
    feed({ automation: [{ id: 'tips', status: 'paused' }], 'automation-run': runs }).map(({ id }) => id)
  expect(shown(failed)).toEqual(['automation-run:r1'])
  // Only another manual run settles a failed manual one, and only if it ended later: here 2
  // against 5 minutes ago.
  const ready = { ...run, id: 'r2', state: 'ready', updatedAt: minutesAgo(2) }
  expect(shown(failed, ready)).toEqual(['automation-run:r2'])
})

test('a sticker that failed needs nobody once it was asked for again', () => {
  const tries = [
    { id: 's1', prompt: 'a kettle', status: 'failed', createdAt: minutesAgo(9), updatedAt: minutesAgo(8) },
    { id: 's2', prompt: 'a kettle', status: 'completed', createdAt: minutesAgo(7), updatedAt: minutesAgo(6) },
    { id: 's3', prompt: 'a spoon', status: 'failed', createdAt: minutesAgo(5), updatedAt: minutesAgo(4) },
  ]
  // `s1` is dropped because `s2` has the same prompt and a later `createdAt`. `s3` stays, as
  // nobody has asked for its prompt again.
  expect(feed({ 'sticker-job': tries }).map(({ objectId }) => objectId)).toEqual(['s3', 's2'])
})

test('post texts that nobody is writing any more are shown as interrupted', () => {
  // No draft is listed, yet the job is shown: whether its draft was deleted is judged by the
  // stored status, before the job is turned into a failed one.
  const [item] = feed({ 'copy-job': [{ id: 'd1', status: 'running', updatedAt: minutesAgo(2) }] })
  expect(item).toMatchObject({
    draftId: 'd1',
    status: 'failed',
    signature: expect.stringMatching(/unterbrochen/),
  })
})

test('a slideshow that was cut off or stopped before it had a draft waits for its owner, however late they come back', () => {
  const weekAgo = minutesAgo(7 * 24 * 60)
  const aWeekAgo = { status: 'blocked', createdAt: weekAgo, updatedAt: weekAgo }
  // A creation outlasts the day only without a draft, a partial draft and an automation, so three
  // of the five are gone.
  const items = feed({
    'adaptation-job': [
      { ...aWeekAgo, id: 'c1', idea: 'Tee' },
      { ...aWeekAgo, id: 'in its draft', draftId: 'd1' },
      { ...aWeekAgo, id: 'in its progress so far', partialDraftId: 'd2' },
      { ...aWeekAgo, id: 'tried again', automation: { runId: 'r1' } },
      { ...aWeekAgo, id: 'c2', status: 'cancelled' },
    ],
    draft: [{ id: 'd1' }, { id: 'd2' }],
  })
  // That it ended is no news.
  expect(items).toMatchObject([
    { objectId: 'c1', startedAt: null },
    { objectId: 'c2', startedAt: null },
  ])
})

test('a full day shows the newest tickets', () => {
  // A higher index is newer: of 10 jobs, id 9 changed 1 minute ago and id 0 changed 10 minutes
  // ago.
  const jobs = (count: number) =>
    Array.from({ length: count }, (_, index) => ({
      id: index,
      status: 'completed',
      updatedAt: minutesAgo(count - index),
    }))
  // The drafts share the ids of the copy jobs, which would otherwise count as deleted for good.
  const items = feed({
    'creator-ideas': jobs(10),
    'sticker-job': jobs(10),
    'adaptation-job': jobs(10),
    'copy-job': jobs(10),
    draft: jobs(10),
  })
  // Four kinds keep 8 each, 32 in all, and the 24 newest remain. The kinds have equal times, so
  // that is 6 of each, with the ids 9 to 4.
  expect(items).toHaveLength(24)
  expect(items.filter(({ kind }) => kind === 'sticker-job').map(({ objectId }) => objectId)).toEqual([
    9, 8, 7, 6, 5, 4,
  ])
})

test('a slideshow counts as live wherever its posts on further channels still stand', () => {
  const posts = [
    { draftId: 'd1', channel: 'bluesky', status: 'published' },
    { draftId: 'd1', channel: 'linkedin', status: 'published' },
    { draftId: 'd1', channel: 'linkedin', status: 'published' },
    { draftId: 'd2', channel: 'pinterest', status: 'published', deletionReport: {} },
    { draftId: 'd3', channel: 'pinterest', status: 'uncertain' },
    { draftId: 'd4', channel: 'pinterest', status: 'published', workspaceId: 'acme' },
  ]
  const list = (kind: string) => (kind === 'channel-post' ? posts : [])
  // The second LinkedIn post adds nothing, as each channel is listed once per draft. The others
  // drop out through a deletion report, an uncertain status and another brand.
  expect(liveElsewhere({ workspaceId: 'main', list })).toEqual({ d1: ['bluesky', 'linkedin'] })
})
