/*
 * Sends requests to the performance routes in a room opened anew for each test, then checks the
 * replies, the stored records and what changes as the clock moves. The setup publishes one post on
 * both platforms, which the measurements refer to.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openResultsRoom } from '../../tests/support/results-room.ts'

let room: Awaited<ReturnType<typeof openResultsRoom>>
const completedAt = '2026-10-27T10:37:00.000Z'

beforeEach(async () => {
  room = await openResultsRoom()
  const published = { status: 'published', completedAt }
  room.store.put('publication', {
    id: 'pub-1',
    workspaceId: 'main',
    title: 'Quiet mornings',
    channels: { tiktok: published, instagram: { ...published } },
  })
})
afterEach(() => room.close())

const measurement = {
  publicationId: 'pub-1',
  channel: 'tiktok',
  observedAt: '2026-10-27T12:00:30.000Z',
  sourceUrl: 'https://www.tiktok.com/@loma/photo/7300000000000000001',
  evidence: 'The post page shows 1,200 likes below the first slide.',
  metrics: { likes: 1200 },
}

test('a number read by hand is stored once, with what shows it', async () => {
  const first = await room.ask('/api/performance', measurement)
  // From 10:37:00 to 12:00:30 are 83.5 minutes, or 1.39 hours, rounded to 1.4. Views weren't
  // given, so they are null and not 0.
  expect(first).toMatchObject({ status: 201, body: { ageHours: 1.4, metrics: { likes: 1200, views: null } } })
  // Equality covers the generated id as well, so a second record would fail here.
  expect(await room.ask('/api/performance', measurement)).toEqual(first)
  expect((await room.ask('/api/performance')).body.observations).toHaveLength(1)
})

// Each case changes one field of a measurement that is otherwise accepted, so the refusal can be
// traced to that field.
for (const { name, change } of [
  { name: 'another platform’s page', change: { sourceUrl: 'https://www.instagram.com/p/abc/' } },
  { name: 'a page that needs a name', change: { sourceUrl: 'https://me@www.tiktok.com/@loma' } },
  { name: 'the future', change: { observedAt: '2026-10-27T12:02:00.000Z' } },
  { name: 'a time before the post', change: { observedAt: '2026-10-27T10:00:00.000Z' } },
  { name: 'half a like', change: { metrics: { likes: 1.5 } } },
  { name: 'nothing', change: { metrics: {} } },
  { name: 'a brand that has no such post', change: { workspaceId: 'other' } },
]) {
  test(`a number from ${name} is refused`, async () => {
    // The workspace is taken out of the body because ask receives it as an argument of its own.
    const { workspaceId, ...input } = { workspaceId: 'main', ...measurement, ...change }
    expect((await room.ask('/api/performance', input, workspaceId)).status).toBe(400)
    expect(room.store.list('performance')).toEqual([])
  })
}

test('the next test comes from measurements of one platform and ends after a week', async () => {
  const { body: tiktok } = await room.ask('/api/performance', measurement)
  const sourceUrl = 'https://www.instagram.com/p/abc/'
  const { body: instagram } = await room.ask('/api/performance', {
    ...measurement,
    channel: 'instagram',
    sourceUrl,
  })
  // The same id appears twice on purpose: the stored plan must name it once.
  const plan = {
    dimension: 'hook',
    observationIds: [tiktok.id, tiktok.id],
    instruction: 'Open with a question about the morning.',
    reason: 'Questions had the most likes of all five posts.',
  }
  const both = { ...plan, observationIds: [tiktok.id, instagram.id] }
  // Both measurements exist and belong to this brand; mixing the platforms is what gets this
  // refused.
  expect((await room.ask('/api/performance/plan', both)).status).toBe(400)
  expect((await room.ask('/api/performance/plan', plan)).body.observationIds).toEqual([tiktok.id])
  expect(room.results.nextTest('main')).toMatchObject({ dimension: 'hook' })
  // Eight days, one more than a plan lasts.
  room.clock.now += 8 * 86_400_000
  expect(room.results.nextTest('main')).toBeNull()
})

test('one review at a time, every three days from the hour it began', async () => {
  const claim = async () => (await room.ask('/api/performance/review/claim', {})).body
  // Without a config record the reviews count as paused.
  expect(await claim()).toEqual({ review: null, reason: 'paused' })
  room.store.put('performance-config', { id: 'main', enabled: true })
  // Starts the review off the full hour, so the expected next time of 10:00 three days later shows
  // the rounding down.
  room.clock.now = Date.parse('2026-10-27T10:37:00.000Z')
  const { review } = await claim()
  expect(await claim()).toMatchObject({ reason: 'already-running' })
  const finish = (token: string) =>
    room.ask('/api/performance/review/finish', { token, status: 'completed', summary: 'Done' })
  // The wrong token must leave the review running, or the finish after it would fail.
  expect((await finish('wrong')).status).toBe(400)
  expect((await finish(review.token)).body).not.toHaveProperty('token')
  expect(room.store.get('performance-config', 'main')?.nextReviewAt).toBe('2026-10-30T10:00:00.000Z')
  expect(await claim()).toMatchObject({ reason: 'not-due' })
})
