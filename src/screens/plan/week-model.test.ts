import { expect, test, vi } from 'vitest'
import { type PostingRhythm, rhythmSlots } from '../../models/planning/posting-rhythm.ts'
import type { ScheduleJob } from '../../models/planning/schedule-job.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import {
  lastWeek,
  nextJob,
  proposedTime,
  readyToPlan,
  relativeParts,
  weekColumns,
  weekStart,
} from './week-model.ts'

vi.stubEnv('TZ', 'Europe/Berlin')

const at = (time: string) => new Date(time)
const job = (fields: Partial<ScheduleJob>) => ({ state: 'scheduled', ...fields }) as ScheduleJob
const rhythm = (fields: Partial<PostingRhythm>) =>
  ({ channel: 'tiktok', times: ['09:00'], weekdays: [0, 1, 2, 3, 4, 5, 6], ...fields }) as PostingRhythm

for (const [date, offset, monday] of [
  ['2026-12-27T12:00', 0, '2026-12-21T00:00'],
  ['2026-12-21T23:59', 0, '2026-12-21T00:00'],
  ['2026-12-21T00:00', -1, '2026-12-14T00:00'],
  // Clocks change in between.
  ['2026-10-20T12:00', 1, '2026-10-26T00:00'],
] as const) {
  test(`the week ${offset} weeks from ${date} begins on ${monday}`, () => {
    expect(weekStart(at(date), offset)).toEqual(at(monday))
  })
}

for (const [today, weeks] of [
  ['2026-12-21T00:00', 4],
  ['2026-12-25T23:00', 4],
  ['2026-12-26T00:00', 5],
  ['2026-12-27T23:00', 5],
] as const) {
  test(`on ${today}, the calendar reaches as far as posts can be planned`, () => {
    expect(lastWeek(at(today))).toBe(weeks)
  })
}

test('a day offers the posting times at which nothing waits, once for all their channels', () => {
  const [monday, tuesday] = weekColumns({
    start: at('2026-12-21T00:00'),
    now: at('2026-12-21T08:59:30'),
    jobs: [
      job({ id: 'missed', state: 'missed', slotAt: '2026-12-22T08:00:00.000Z' }),
      job({ id: 'late', state: 'failed', slotAt: '2026-12-21T23:30:00.000Z' }),
      job({ id: 'gone', state: 'cancelled', slotAt: '2026-12-22T17:00:00.000Z' }),
    ],
    automatic: ['2026-12-21T14:00:00.000Z'],
    rhythms: [
      rhythm({ times: ['09:00', '18:00'] }),
      rhythm({ channel: 'instagram', times: ['18:00'] }),
      rhythm({ channel: 'instagram', times: ['15:00'], weekdays: [1] }),
      rhythm({ channel: 'youtube', times: ['12:00'], enabled: false }),
    ],
  })
  const evening = { channels: ['tiktok', 'instagram'] }
  expect(monday).toMatchObject({ today: true, jobs: [] })
  expect(monday?.free).toEqual([{ ...evening, at: '2026-12-21T17:00:00.000Z' }])
  expect(tuesday?.jobs.map(({ id }) => id)).toEqual(['late', 'missed'])
  expect(tuesday?.free).toEqual([{ ...evening, at: '2026-12-22T17:00:00.000Z' }])
})

for (const [night, slotAt] of [
  ['2027-03-28', '2027-03-28T01:30:00.000Z'],
  ['2026-10-25', '2026-10-25T01:30:00.000Z'],
] as const) {
  test(`in the night of ${night}, when clocks change, a posting time is the one that automations keep`, () => {
    const nightly = rhythm({ times: ['02:30'], timezone: 'Europe/Berlin' })
    const now = at(`${night}T00:00`)
    expect(new Date(rhythmSlots(nightly, now.getTime())[0] ?? 0).toISOString()).toBe(slotAt)
    const freeWith = (jobs: ScheduleJob[]) =>
      weekColumns({ start: now, now, rhythms: [nightly], jobs })[0]?.free.map((free) => free.at)
    expect(freeWith([])).toEqual([slotAt])
    expect(freeWith([job({ slotAt })])).toEqual([])
  })
}

test('a missed post stands where it was missed, until its owner sends it', () => {
  const missed = job({ state: 'missed', slotAt: '2026-12-21T08:00:00.000Z' })
  const sent = job({ ...missed, state: 'sent', confirmedAt: '2026-12-23T09:00:00.000Z' })
  const daysOf = (one: ScheduleJob) =>
    weekColumns({ start: at('2026-12-21T00:00'), jobs: [one] }).map(({ jobs }) => jobs.length)
  expect(daysOf(missed)).toEqual([1, 0, 0, 0, 0, 0, 0])
  expect(daysOf(sent)).toEqual([0, 0, 1, 0, 0, 0, 0])
})

test('whoever travels is offered the posting times where they are, and none that a post has', () => {
  const home = rhythm({ times: ['09:00', '21:00'], weekdays: [1], timezone: 'America/New_York' })
  const jobs = [job({ slotAt: '2026-12-21T14:00:00.000Z' })]
  const start = at('2026-12-21T00:00')
  const days = weekColumns({ start, now: start, rhythms: [home], jobs })
  expect(days.map(({ free }) => free.map((time) => time.at))).toEqual([
    [],
    ['2026-12-22T02:00:00.000Z'],
    ...Array.from({ length: 5 }, () => []),
  ])
})

test('no time is offered for which the service would refuse a post', () => {
  const start = at('2027-01-18T00:00')
  const days = weekColumns({
    start,
    now: at('2026-12-21T12:00'),
    rhythms: [rhythm({ times: ['09:00', '18:00'] })],
  })
  expect(days.map(({ free }) => free.length)).toEqual([2, 2, 1, 0, 0, 0, 0])
})

test('ready to plan is what was reviewed for this program and has no time yet', () => {
  const ready = {
    status: 'ready',
    transport: 'desktop',
    reviewToken: 'token',
    channels: { tiktok: { status: 'ready' } },
  }
  const publications = [
    { ...ready, id: 'free' },
    { ...ready, id: 'lifted' },
    { ...ready, id: 'unreviewed', reviewToken: null },
    { ...ready, id: 'elsewhere', transport: 'browser' },
    { ...ready, id: 'nowhere', channels: {} },
    { ...ready, id: 'older', draftId: 'd1', slideshow: 'edited', createdAt: '2026-12-21T08:00:00.000Z' },
    {
      ...ready,
      id: 'newer',
      draftId: 'd1',
      createdAt: '2026-12-21T09:00:00.000Z',
      status: 'publishing',
      channels: { tiktok: { status: 'publishing' } },
    },
    { ...ready, id: 'first text', draftId: 'd2', createdAt: '2026-12-21T08:00:00.000Z' },
    { ...ready, id: 'corrected text', draftId: 'd2', createdAt: '2026-12-21T09:00:00.000Z' },
    // The corrected version waits for its owner among what needs them.
    ...['d4', 'd5'].map((draftId) => ({
      ...ready,
      id: `first text of ${draftId}`,
      draftId,
      createdAt: '2026-12-21T08:00:00.000Z',
    })),
    {
      ...ready,
      id: 'missed',
      draftId: 'd4',
      createdAt: '2026-12-21T09:00:00.000Z',
      planned: { state: 'missed' },
    },
    {
      ...ready,
      id: 'held up',
      draftId: 'd5',
      createdAt: '2026-12-21T09:00:00.000Z',
      status: 'blocked',
      channels: { tiktok: { status: 'blocked' } },
    },
    ...['first', 'second'].map((expectedHandle, index) => ({
      ...ready,
      id: `${expectedHandle} account`,
      draftId: 'd3',
      createdAt: `2026-12-21T0${index}:00:00.000Z`,
      accountTargets: { tiktok: { profileId: expectedHandle, expectedHandle } },
    })),
    {
      ...ready,
      id: 'planned for a third account',
      draftId: 'd3',
      status: 'scheduled',
      reviewToken: null,
      createdAt: '2026-12-21T02:00:00.000Z',
      accountTargets: { tiktok: { profileId: 'third', expectedHandle: 'third' } },
    },
  ] as unknown as ListedPublication[]
  const jobs = [
    job({ publicationId: 'missed', state: 'missed' }),
    job({ publicationId: 'lifted', state: 'cancelled' }),
  ]
  expect(readyToPlan(publications, jobs).map(({ id }) => id)).toEqual([
    'free',
    'lifted',
    'corrected text',
    'first account',
    'second account',
  ])
})

test('the next post may be a little late, but not lost', () => {
  const now = at('2026-12-21T12:00')
  const lost = job({ id: 'lost', slotAt: at('2026-12-21T11:44').toISOString() })
  const late = job({ id: 'late', slotAt: at('2026-12-21T11:46').toISOString() })
  const evening = job({ id: 'evening', slotAt: at('2026-12-21T18:00').toISOString() })
  expect(nextJob([evening, lost, late], now)?.id).toBe('late')
  expect(nextJob([lost], now)).toBeNull()
  const wanted = { ...lost, confirmedAt: now.toISOString() }
  expect(nextJob([evening, wanted], now)).toBe(wanted)
})

for (const [now, time] of [
  ['2026-12-20T20:00', '18:00'],
  ['2026-12-21T17:58', '18:00'],
  ['2026-12-21T17:59:30', '19:00'],
  ['2026-12-21T18:59:30', '20:00'],
  ['2026-12-21T23:10', '23:59'],
] as const) {
  test(`a post that is dropped on 21 December is offered ${time} at ${now}`, () => {
    expect(proposedTime(at('2026-12-21T00:00'), [], at(now))).toBe(time)
  })
}

test('a second post that is dropped on the same day is offered the next hour', () => {
  const jobs = [job({ slotAt: at('2026-12-21T18:00').toISOString() })]
  expect(proposedTime(at('2026-12-21T00:00'), jobs, at('2026-12-20T20:00'))).toBe('19:00')
})

test('a computer that cannot tell its time zone plans by the time that it shows', () => {
  vi.stubEnv('TZ', 'Etc/Unknown')
  const time = proposedTime(at('2026-12-21T00:00'), [], at('2026-12-21T18:30Z'))
  vi.stubEnv('TZ', 'Europe/Berlin')
  expect(time).toBe('19:00')
})

for (const [minutes, text, clock = '12:00'] of [
  [-5, 'jetzt'],
  [0.4, 'jetzt'],
  [59, 'in 59 Min.'],
  [90, 'in 2 Std.'],
  [35 * 60, 'in 35 Std.'],
  [36 * 60, 'in 2 Tagen'],
  [60 * 60, 'in 3 Tagen'],
  // 18:00 of the next day, and 1:00 of the day after it, seen at 6:00.
  [36 * 60, 'morgen', '06:00'],
  [43 * 60, 'in 2 Tagen', '06:00'],
] as const) {
  test(`${minutes} minutes after ${clock} reads "${text}"`, () => {
    const now = at(`2026-12-21T${clock}`)
    const { key, values } = relativeParts(new Date(now.getTime() + minutes * 60_000), now)
    expect(key.replace('{n}', String(values.n))).toBe(text)
  })
}
