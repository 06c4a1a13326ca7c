import { afterEach, beforeEach, expect, test } from 'vitest'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { serveRoutes } from '../../tests/support/serve-routes.ts'
import { type CoreStore, openDocumentStore } from '../core/document-store.ts'
import { type CampaignAutopilot, createCampaignAutopilot } from './campaign-autopilot.ts'
import { createCampaignRoutes } from './campaign-routes.ts'

let store: CoreStore
let campaign: CampaignAutopilot
let clock: string

beforeEach(() => {
  store = openDocumentStore({ file: ':memory:' })
  campaign = createCampaignAutopilot({ store, now: () => Date.parse(clock) })
  clock = '2026-10-26T08:10:00Z'
})
afterEach(() => store.close())

const setUp = (fields: JsonRecord = {}) =>
  store.put('autopilot', {
    id: 'main',
    enabled: true,
    keyword: 'morning routine',
    brand: 'Loma',
    targets: { instagram: 'loma', tiktok: 'loma' },
    automationId: 'schedule',
    existingScheduleDecision: 'keep',
    ...fields,
  })

test('each hour of the campaign is handed out once, in its first half and after the one before has ended', () => {
  expect(campaign.claim()).toEqual({ run: null, reason: 'paused' })
  setUp()
  const { run } = campaign.claim()
  expect(run).toMatchObject({ id: '2026-10-26-9', status: 'claimed' })
  expect(campaign.claim().reason).toBe('already-claimed')
  clock = '2026-10-26T15:05:00Z'
  expect(campaign.claim().reason).toBe('previous-run-unresolved')
  expect(() => campaign.update(run!.id, { token: 'guessed', status: 'skipped' })).toThrow(
    'Auftrag nicht autorisiert.',
  )
  campaign.update(run!.id, { token: run!.token, status: 'skipped' })
  clock = '2026-10-26T15:31:00Z'
  expect(campaign.claim().reason).toBe('outside-slot')
  clock = '2026-10-26T15:30:00Z'
  expect(campaign.claim().run?.id).toBe('2026-10-26-16')
  // Whoever may read the campaign can't speak for its worker.
  expect(JSON.stringify(campaign.state())).not.toContain(run!.token)
})

test('a run counts as published only when both platforms have confirmed its post', () => {
  setUp()
  const { id, token } = campaign.claim().run!
  const channels = { instagram: { status: 'published' }, tiktok: { status: 'pending-review' } }
  store.put('publication', { id: 'p', status: 'published', channels })
  const done = { token, status: 'published', publicationId: 'p' }
  expect(() => campaign.update(id, done)).toThrow('Beide Plattformbestätigungen fehlen.')
  store.put('publication', {
    id: 'p',
    status: 'published',
    channels: { ...channels, tiktok: channels.instagram },
  })
  expect(campaign.update(id, done).status).toBe('published')
  expect(campaign.update(id, { token, status: 'blocked' }).status).toBe('published')
})

test('the source of a post is the strongest one that was found on its day', () => {
  setUp()
  const { id, token } = campaign.claim().run!
  store.put('job', { id: 'job', keyword: 'morning routine', status: 'done', completedAt: clock })
  store.put('job', {
    id: 'of another brand',
    workspaceId: 'other',
    keyword: 'morning routine',
    status: 'done',
    completedAt: clock,
  })
  const files = (count: number) =>
    Array.from({ length: count }, (_, index) => ({ url: `/media/${index}.jpg` }))
  const post = (name: string, fields: JsonRecord) =>
    store.put('post', {
      id: name,
      url: 'https://www.tiktok.com/@a/photo/1',
      files: files(3),
      observedAt: clock,
      raw: { researchJobId: 'job' },
      ...fields,
    })
  post('liked', { views: 9000, likes: 5000 })
  post('seen', { views: 10_000 })
  post('long', { views: 90_000, files: files(11) })
  post('theirs', { workspaceId: 'other', views: 90_000, raw: { researchJobId: 'of another brand' } })
  post('video', { views: 90_000, url: 'https://www.tiktok.com/@a/video/1' })
  post('yesterday', { views: 90_000, observedAt: '2026-10-25T08:00:00Z' })
  expect(campaign.chooseSource(id, { token, jobId: 'other' }).reason).toBe('no-qualified-source')
  expect(campaign.chooseSource(id, { token, jobId: 'job' })).toMatchObject({
    source: { id: 'seen' },
    reason: 'assigned',
  })
  expect(campaign.chooseSource(id, { token, jobId: 'job' }).reason).toBe('already-assigned')
})

test('other hours or another zone switch the campaign off until its worker is set up anew', () => {
  setUp({ language: 'de' })
  const plan = {
    hours: [16, 9],
    timezone: 'Europe/Berlin',
    language: 'de' as const,
    channels: ['tiktok', 'instagram'],
  }
  expect(campaign.savePlan(plan)).toMatchObject({ enabled: true, executionAvailable: true })
  expect(campaign.savePlan({ ...plan, timezone: 'Asia/Tokyo' })).toMatchObject({
    enabled: false,
    scheduleReviewRequired: true,
  })
})

test('a campaign that is paused while an AI writes its brief stays paused', async () => {
  setUp({ enabled: false })
  let meanwhile = async () => {}
  const { ask, stop } = await serveRoutes(
    createCampaignRoutes({
      store,
      campaign,
      workspaceFor: () => ({ id: 'main' }) as never,
      creationBusy: () => null,
      contentLanguageFor: () => 'de',
      excludedPostIds: () => [],
      fetchPublic: () => Promise.reject(new Error('No website is named.')),
      async generate() {
        await meanwhile()
        return { campaign: { brand: 'Loma', keyword: 'slow mornings' } } as never
      },
    }),
  )
  const configure = () => ask('/api/autopilot/configure', { product: 'Loma', autoPublishConsent: true })
  expect((await configure()).body.config.enabled).toBe(true)
  meanwhile = async () => {
    clock = '2026-10-26T08:11:00Z'
    await ask('/api/autopilot', { keyword: 'morning routine', dailyCount: 2, enabled: false })
  }
  expect((await configure()).body.config).toMatchObject({ keyword: 'slow mornings', enabled: false })
  expect(campaign.claim().reason).toBe('paused')
  await stop()
})
