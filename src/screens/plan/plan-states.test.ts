/*
 * Holds several views of the same post to one answer. A table pairs a job's state with its
 * publication, then asks the plan, the history, the activity list and the draft's card whether the
 * owner is needed, and compares the calendar chip separately. A second test covers a failed Short
 * that a later publication of the same draft makes up for.
 */
import { expect, test } from 'vitest'
import { buildActivitySections, draftActivityRow } from '../../kit/status/activity-rows.ts'
import type { ScheduleJob, ScheduleState } from '../../models/planning/schedule-job.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { publicationHistoryState } from '../../models/publishing/publication-history.ts'
import { jobPlanState, needsYouItems } from './plan-states.ts'

/**
 * Passed to the views that depend on time, so the results don't change with the real date; `soon`
 * is six hours later and `before` two hours earlier.
 */
const now = Date.parse('2026-12-02T12:00:00Z')
const soon = '2026-12-02T18:00:00Z'
const before = '2026-12-02T10:00:00Z'
const tiktok = { status: 'ready' }
const live = {
  status: 'published',
  url: 'https://www.tiktok.com/@me/photo/74',
  confirmation: 'verified-post',
}
const reconnect = { code: 'login', kind: 'reconnect' as const, message: 'Melde dich an.' }
const stopped = { status: 'blocked', startedAt: before }

/**
 * The publication's own status is "scheduled" just for a scheduled job; for a missed one it falls
 * back to "ready", and the nested plan carries the real state.
 */
const planned = (state: ScheduleState) => ({
  status: state === 'scheduled' ? 'scheduled' : 'ready',
  planned: { id: 'job', state, slotAt: soon },
})

// `needsYou` is the answer expected of all four views, while `chip` is finer: an uncertain post
// needs its owner, yet its chip can say "check".
test.each<
  [what: string, job: ScheduleState, post: Partial<ListedPublication>, needsYou: boolean, chip: string]
>([
  ['planned', 'scheduled', planned('scheduled'), false, 'planned'],
  ['signed out', 'scheduled', { ...planned('scheduled'), signedOut: ['tiktok'] }, true, 'needs-you'],
  ['signed out at its time', 'failed', { ...planned('scheduled'), signedOut: ['tiktok'] }, true, 'needs-you'],
  ['missed', 'missed', planned('missed'), true, 'needs-you'],
  [
    'stopped for want of its account',
    'failed',
    { ...stopped, channels: { tiktok: { status: 'blocked', issue: reconnect } } },
    true,
    'needs-you',
  ],
  [
    'unclear',
    'uncertain',
    { status: 'uncertain', channels: { tiktok: { status: 'uncertain' } } },
    true,
    'check',
  ],
  [
    'looked for on one channel, and never left for the other',
    'uncertain',
    {
      status: 'uncertain',
      channels: { instagram: { status: 'uncertain', autoConfirm: { status: 'checking' } }, tiktok },
    },
    true,
    'needs-you',
  ],
  ['sent by hand since', 'failed', { status: 'published', channels: { tiktok: live } }, false, 'live'],
  ['out', 'sent', { status: 'published', channels: { tiktok: live } }, false, 'live'],
  [
    'out without its Short',
    'sent',
    {
      status: 'published',
      channels: { tiktok: live },
      youtubeEnabled: true,
      youtube: { status: 'failed', failurePhase: 'before-upload' },
    },
    true,
    'needs-you',
  ],
])(
  'a post that is %s stands alike in plan, history, activity list and on its card',
  (_, state, post, needsYou, chip) => {
    // `needsYouItems` drops failed, uncertain and sent jobs whose last update is a week old or
    // more. Two hours keeps these rows inside that limit.
    const job = { id: 'job', publicationId: 'p', state, slotAt: soon, updatedAt: before } as ScheduleJob
    // The row's fields are spread last, so its `channels` replace the default ready TikTok channel
    // as a whole instead of merging with it.
    const own = { id: 'p', draftId: 'd', updatedAt: before, channels: { tiktok }, ...post }
    const publications = [own]
    const { attention, all } = buildActivitySections({ items: [], publications, dismissed: [], now })
    // Looks up the card by the draft id set on `own`. Should no row be found, the empty state
    // below counts as not needing the owner.
    const card = draftActivityRow('d', { rows: all, attention, publications })
    expect({
      plan: needsYouItems({ approvals: [], jobs: [job], publications, now }).length === 1,
      history: publicationHistoryState(own).group === 'review',
      activity: attention.length === 1,
      card: ['needs-you', 'uncertain'].includes(card?.status.state ?? ''),
      chip: jobPlanState(job, own, publications),
    }).toEqual({ plan: needsYou, history: needsYou, activity: needsYou, card: needsYou, chip })
  },
)

test('a post whose Short went out later, with a newer one, is live on its card', () => {
  const job = {
    id: 'job',
    publicationId: 'p',
    state: 'sent',
    slotAt: before,
    updatedAt: before,
  } as ScheduleJob
  const post = { draftId: 'd', status: 'published', youtubeEnabled: true }
  const stuck = {
    ...post,
    id: 'p',
    createdAt: before,
    channels: { tiktok: live },
    youtube: { status: 'failed' },
  }
  const url = 'https://www.youtube.com/shorts/abcdefghijk'
  const out = { ...post, id: 'q', createdAt: soon, channels: {}, youtube: { status: 'published', url } }
  // The job's "sent" alone would give "live", so this answer comes from the post's own status.
  expect(jobPlanState(job, stuck, [stuck])).toBe('needs-you')
  // That status is unchanged here; the newer publication in the list is what makes
  // `isSettledSince` decide for "live" before the status is looked at.
  expect(jobPlanState(job, stuck, [out, stuck])).toBe('live')
})
