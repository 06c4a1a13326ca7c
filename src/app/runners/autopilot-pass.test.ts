import { expect, test, vi } from 'vitest'
import type { AutopilotApi, AutopilotEvent, AutopilotItem } from '../../clients/autopilot-client.ts'
import { autopilotPublishCopy, prepareAutopilotPublication } from '../../clients/autopilot-preparation.ts'
import type { PageBridge } from '../../clients/desktop-bridge.ts'
import { AppError } from '../../models/core/app-error.ts'
import { AutopilotPause } from '../../models/planning/autopilot-state.ts'
import {
  type AutopilotPassOptions,
  classifyAutopilotError,
  decideAutopilotItem,
  runAutopilotPass,
} from './autopilot-pass.ts'
import { autopilotToast } from './autopilot-toast.ts'

const now = Date.parse('2026-12-20T08:00:00Z')
const inMinutes = (minutes: number) => new Date(now + minutes * 60_000).toISOString()
const anItem = (fields: Partial<AutopilotItem> = {}): AutopilotItem => ({
  runId: 'a1:1',
  workspaceId: 'main',
  slotAt: inMinutes(60),
  channels: ['tiktok'],
  consent: { channels: ['tiktok', 'youtube'] },
  draft: { id: 'd1', title: 'Coffee', publishCopy: {} },
  ...fields,
})

const elsewhere = { status: 'preparing', runnerId: 'other' }
const decisions: { what: string; item: Partial<AutopilotItem>; decision: string }[] = [
  { what: 'agreed and in time', item: {}, decision: 'prepare' },
  { what: 'a channel nobody agreed to', item: { channels: ['instagram'] }, decision: 'consent' },
  { what: 'YouTube alone', item: { channels: ['youtube'] }, decision: 'youtube-only' },
  { what: 'two minutes to go', item: { slotAt: inMinutes(2) }, decision: 'overdue' },
  { what: 'without its texts yet', item: { draft: { id: 'd1' } }, decision: 'skip' },
  {
    what: 'without texts until the end',
    item: { draft: { id: 'd1' }, slotAt: inMinutes(2) },
    decision: 'copy-missing',
  },
  {
    what: 'made after its time, without its texts yet',
    item: { draft: { id: 'd1' }, slotAt: inMinutes(-1) },
    decision: 'overdue',
  },
  { what: 'in other hands', item: { autopilotRun: { ...elsewhere, at: inMinutes(-4) } }, decision: 'skip' },
  {
    what: 'left behind by others',
    item: { autopilotRun: { ...elsewhere, at: inMinutes(-6) } },
    decision: 'prepare',
  },
  { what: 'with a publication', item: { handled: true }, decision: 'recover' },
  // It may have gone out long ago, and nobody heard that it was planned.
  { what: 'with one, past its time', item: { handled: true, slotAt: inMinutes(-60) }, decision: 'recover' },
]
for (const { what, item, decision } of decisions) {
  test(`a draft that is ${what}: ${decision}`, () => {
    const decided = decideAutopilotItem(anItem(item), { now, runnerId: 'own' })
    expect('code' in decided ? decided.code : decided.action).toBe(decision)
  })
}

test('the hashtags of an automatic post leave room for those in its text, which its owner wrote', () => {
  const text = 'Our #coffee is roasted on Mondays, and by Friday the whole street smells of it.'
  const hashtags = ['#Coffee', '#one', '#two', '#three', '#four', '#five']
  const draft = {
    title: 'Coffee for the whole street',
    publishCopy: { instagram: text, tiktok: text, hashtags },
  }
  const wanted = { channels: ['tiktok', 'instagram'], youtube: false, currentHash: '' }
  const { captions } = autopilotPublishCopy(draft as never, wanted)
  expect(captions.instagram).toBe(`${text}\n\n#one #two #three #four`)
  expect(captions.tiktok).toBe(`${text}\n\n#one #two #three #four #five`)
})

const titles = [
  { title: 'Was 12000 Schritte mit dir machen', channels: ['tiktok'], posts: true },
  { title: 'Tee', channels: ['tiktok', 'instagram'], posts: false },
  // Nobody sees it there, nor is asked for another one.
  { title: 'Tee', channels: ['instagram'], posts: true },
]
for (const { title, channels, posts } of titles) {
  test(`an automatic post for ${channels} ${posts ? 'goes out' : 'waits for its owner'} with the title "${title}"`, () => {
    const text = 'Geh los, jeden Tag ein wenig weiter, und dann sieh, was geschieht.'
    const draft = { title, publishCopy: { tiktok: text, instagram: text } }
    const write = () => autopilotPublishCopy(draft as never, { channels, youtube: false, currentHash: '' })
    if (posts) expect(write()).toMatchObject({ title })
    else expect(write).toThrow('copy-missing')
  })
}

const errors: { error: Error; code: string; final: boolean }[] = [
  { error: new AppError('x', { status: 0, code: 'network' }), code: 'network', final: false },
  { error: new AppError('x', { status: 409 }), code: 'busy', final: false },
  { error: new AppError('Running.', { status: 400, code: 'publisher-busy' }), code: 'busy', final: false },
  { error: new AppError('x', { status: 400, code: 'draft-changed' }), code: 'copy-stale', final: false },
  { error: new AppError('x', { status: 422 }), code: 'rejected', final: true },
  {
    error: new AppError('x', { status: 400, code: 'music-download-failed' }),
    code: 'music-missing',
    final: false,
  },
  { error: new AppError('x', { status: 409, code: 'daily-cap' }), code: 'daily-cap', final: true },
  // Its owner makes room: no number of tries ends it, unlike an error of ours.
  { error: new AppError('x', { status: 507 }), code: 'disk-full', final: false },
  { error: new Error('boom'), code: 'error', final: false },
]
for (const { error, code, final } of errors) {
  test(`${JSON.stringify(error)} pauses as ${code}`, () => {
    expect(classifyAutopilotError(error)).toMatchObject({ code, final })
  })
}

function pass(
  api: Partial<Record<keyof AutopilotApi, unknown>>,
  item = anItem(),
  more: Partial<AutopilotPassOptions> = {},
) {
  const report = vi.fn(async (_item: AutopilotItem, body: object) => body)
  const prepare = vi.fn(async () => ({}))
  const result = runAutopilotPass({
    api: {
      readQueue: async () => [item],
      report,
      readPublications: async () => [],
      createPublication: async () => ({ id: 'p1', status: 'ready', transport: 'desktop', reviewToken: 'r' }),
      scheduleJob: async () => ({ job: { id: 'j1', state: 'scheduled' } }),
      ...api,
    } as unknown as AutopilotApi,
    desktop: { publishPublication: async () => ({}) } as unknown as PageBridge,
    runnerId: 'own',
    now: () => now,
    prepare,
    ...more,
  })
  const reported = () => report.mock.calls.map(([, body]) => (body as { status: string }).status)
  return { result, reported, prepare }
}

test('a draft is prepared, reviewed and planned, each step reported before the next', async () => {
  const { result, reported } = pass({})
  expect(await result).toMatchObject({ outcome: 'scheduled', jobId: 'j1', publicationId: 'p1' })
  expect(reported()).toEqual(['preparing', 'prepared', 'scheduled'])
})

test('a post that was planned for another brand than the open one is told with the name of that brand', async () => {
  const said = vi.fn()
  await pass({}, anItem({ workspaceId: 'quay', brand: 'Quay' }), { onEvent: said }).result
  const [[event]] = said.mock.calls as [[AutopilotEvent]]
  expect(autopilotToast(event, 'main').name).toBe('Quay')
  expect(autopilotToast(event, 'quay').name).toBeUndefined()
})

test('a plan that was called off is not reported as planned when the wish is repeated', async () => {
  const { result, reported } = pass({
    scheduleJob: async () => ({ job: { id: 'j1', state: 'cancelled' }, repeated: true }),
  })
  expect(await result).toMatchObject({ outcome: 'handled' })
  expect(reported()).toEqual(['preparing', 'prepared', 'handled'])
})

test('an automation that was changed meanwhile is left to the next look', async () => {
  const scheduleJob = vi.fn(async () => {
    throw new AppError('x', { status: 409, code: 'automation-changed' })
  })
  const { result, reported } = pass({ scheduleJob })
  expect(await result).toMatchObject({ outcome: 'stopped' })
  expect(scheduleJob).toHaveBeenCalledWith('main', expect.objectContaining({ automationRunId: 'a1:1' }))
  expect(reported()).toEqual(['preparing', 'prepared'])
})

test('what the user has published by hand is left alone', async () => {
  const { result, prepare } = pass({
    readPublications: async () => [{ id: 'p9', draftId: 'd1', status: 'published' }],
  })
  expect(await result).toMatchObject({ outcome: 'handled', publicationId: 'p9' })
  expect(prepare).not.toHaveBeenCalled()
})

test('a post that its owner has prepared since an earlier try broke off is never planned in their place', async () => {
  const byHand = { id: 'p9', draftId: 'd1', status: 'ready', transport: 'desktop', reviewToken: 'r' }
  const scheduleJob = vi.fn()
  const item = anItem({ handled: true, autopilotRun: { status: 'preparing', runnerId: 'own' } })
  const { result } = pass({ readPublications: async () => [byHand], scheduleJob }, item)
  expect(await result).toMatchObject({ outcome: 'handled', publicationId: 'p9' })
  expect(scheduleJob).not.toHaveBeenCalled()
})

test('a pause names what only its owner can put right', async () => {
  const account = { id: 'a1', workspaceId: 'main', platform: 'tiktok', expectedHandle: 'my.shop' }
  const desktop = {
    publishPublication: async () => ({}),
    listAccountProfiles: async () => ({ profiles: [account] }),
    inspectAccountProfile: async () => ({ status: 'connected', handle: 'my.shop' }),
  } as unknown as PageBridge
  const gone = 'Auf Slide 2 fehlt ein Sticker. Ersetze oder entferne ihn.'
  const draw = async () => {
    throw new AppError(gone)
  }
  const renderer = { draw, canvas: () => ({}) } as never
  const tiktok = 'Our coffee is roasted on Mondays, and by Friday the whole street smells of it.'
  const publishCopy = { tiktok, title: 'Coffee for the whole street' }
  const item = anItem({ brand: 'Kiln', draft: { id: 'd1', slides: [{}, {}], publishCopy } as never })
  const report = vi.fn()
  await pass({ report }, item, {
    desktop,
    prepare: (request) => prepareAutopilotPublication({ ...request, renderer }),
  }).result
  expect(report).toHaveBeenLastCalledWith(
    item,
    expect.objectContaining({ reason: expect.stringContaining(gone) }),
  )
})

test('a pause is told once, not at every look', async () => {
  const said = vi.fn()
  const prepare = async () => {
    throw new AutopilotPause('account-signin', { channel: 'tiktok' })
  }
  const last = { status: 'paused', code: 'account-signin', channel: 'tiktok' }
  await pass({}, anItem(), { prepare, onEvent: said }).result
  await pass({}, anItem({ autopilotRun: last }), { prepare, onEvent: said }).result
  expect(said).toHaveBeenCalledOnce()
})

test('a window that opens another brand meanwhile reports no failure', async () => {
  let isLeft = false
  const prepare = async () => {
    isLeft = true
    throw new DOMException('The request was ended.', 'AbortError')
  }
  const { result, reported } = pass({}, anItem(), { prepare, isCancelled: () => isLeft })
  expect(await result).toMatchObject({ outcome: 'stopped' })
  expect(reported()).toEqual(['preparing'])
})

test('an account whose page sends another post by now is checked at the next look, and nobody hears of a pause', async () => {
  let isSending = false
  const prepare = async () => {
    isSending = true
    throw new AutopilotPause('account-check', { channel: 'tiktok' })
  }
  const desktop = { publishPublication: async () => ({}), isPublicationActive: async () => isSending }
  const said = vi.fn()
  const more = { prepare, onEvent: said, desktop: desktop as unknown as PageBridge }
  const { result, reported } = pass({}, anItem(), more)
  expect(await result).toMatchObject({ outcome: 'stopped' })
  expect(reported()).toEqual(['preparing'])
  expect(said).not.toHaveBeenCalled()
})
