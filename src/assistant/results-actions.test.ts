import { afterEach, expect, test, vi } from 'vitest'
import { resultsAssistantSummary } from '../features/results/results-analysis.ts'
import type { AppSurface } from '../models/assistant/assistant-surfaces.ts'
import { type JsonRecord, recordsOf } from '../models/core/json.ts'
import type { ResultPost } from '../models/results/result-types.ts'
import type { ResultsState } from '../models/results/results-state.ts'
import type { ActionUi } from './action-ui.ts'
import { runResultsAction } from './results-actions.ts'

const DAY = 86_400_000
const today = new Date().toISOString().slice(0, 10)

/** Nine posts at noon and nine at six in the evening, which do three times as well. */
const posts = Array.from({ length: 18 }, (_, index): ResultPost => {
  const isEvening = index % 2 === 0
  const day = Date.parse(`${today}T${isEvening ? '18' : '12'}:00:00Z`) - (3 + index) * DAY
  return {
    stableKey: `post-${index}`,
    channel: 'tiktok',
    origin: 'radarez',
    title: `Post ${index}`,
    look: 'ugc',
    publishedAt: new Date(day).toISOString(),
    metrics: { views: isEvening ? 3000 + index : 1000 + index, likes: 10 },
  }
})

const noon = { times: ['12:00'], weekdays: [1], timezone: 'UTC' }
const following = (times: string[]) => ({
  schedule: { ...noon, source: 'rhythm', times },
  slots: { ...noon, source: 'rhythm' },
  topics: { mode: 'list', list: [], theme: '' },
})
const sent: { path: string; body: JsonRecord }[] = []
function serve(automation: JsonRecord, sync: JsonRecord = {}, ownPosts = posts, lunch: string[] = []): void {
  const answers: Record<string, object> = {
    '/api/results': { posts: ownPosts, attempted: [], breakouts: [], platforms: {} },
    '/api/results/sync': sync,
    '/api/automations': {
      automations: [
        { id: 'a1', name: 'Daily tips', channels: ['tiktok', 'youtube'], ...automation },
        { id: 'a2', name: 'Recipes', channels: ['tiktok', 'instagram'], ...following([]) },
        { id: 'a3', name: 'Lunch', channels: ['tiktok'], ...following(lunch) },
      ],
    },
    '/api/schedule': {
      jobs: [],
      rhythms: [
        { channel: 'tiktok', times: ['12:00'], weekdays: [1], cap: 3, enabled: true },
        { channel: 'instagram', times: ['09:00'], weekdays: [2], cap: 3, enabled: true },
      ],
    },
  }
  vi.stubGlobal('fetch', async (address: URL, { body }: RequestInit) => {
    const { pathname: path } = new URL(address)
    if (body) sent.push({ path, body: JSON.parse(String(body)) })
    return Response.json(answers[path] ?? {})
  })
}
afterEach(() => {
  sent.length = 0
  vi.unstubAllGlobals()
})

const run = (
  type: 'results.explain' | 'results.sync' | 'results.makeMore' | 'automation.applyBestTime',
  args: JsonRecord,
  yes = true,
) => {
  const consent = vi.fn(async () => yes)
  const ui: ActionUi = {
    t: (text, values = {}) => text.replace(/\{(\w+)\}/g, (_, name) => String(values[name])),
    step() {},
    isStopped: () => false,
    consent,
  }
  const makeMore = vi.fn()
  const app = () => ({ makeMore, navigate() {} }) as unknown as AppSurface
  return { done: runResultsAction({ type, args, ui, app }), consent, makeMore }
}

test('the assistant tells the numbers of the results page, and makes more of the strongest post', async () => {
  serve({})
  const { done } = run('results.explain', {})
  expect((await done)?.text).toMatch(/^Letzte 28 Tage: 36,153 Aufrufe aus 18 Beiträgen\./)
  const before = (at: string) => new Date(Date.parse(at) - 40 * DAY).toISOString()
  const ofWeeksAgo = posts.map((post) => ({ ...post, publishedAt: before(post.publishedAt!) }))
  serve({}, {}, ofWeeksAgo)
  expect((await run('results.explain', {}).done)?.text).toMatch(/^Alle Zeiträume: /)
  serve({})
  const more = run('results.makeMore', { rank: 1 })
  expect((await more.done)?.text).toContain('Slide-Anzahl sind vorbelegt')
  expect(more.makeMore).toHaveBeenCalledWith(expect.objectContaining({ title: 'Post 16' }))
  await expect(run('results.makeMore', { rank: 19 }).done).rejects.toThrow('finde ich unter Ergebnisse nicht')
})

test('an AI names imported posts without hearing whose account they are on', async () => {
  const imported = posts.map((post, index) => ({
    ...post,
    external: true,
    look: undefined,
    stableKey: `external:tiktok:studio:my.shop:${index}`,
    metrics: { views: index === 4 ? 9e6 : 1000 },
  }))
  const state = { posts: imported, platforms: {} } as unknown as ResultsState
  const summary = resultsAssistantSummary(state, { nowMs: Date.now() })
  expect(JSON.stringify(summary)).not.toContain('my.shop')
  serve({}, {}, state.posts)
  const { postKey } = recordsOf(summary?.topPosts)[0]!
  const more = run('results.makeMore', { postKey })
  // Nothing but its words is known of it.
  expect((await more.done)?.text).toBe('Creator mit „Post 4“ geöffnet.')
  expect(more.makeMore).toHaveBeenCalledWith(expect.objectContaining({ title: 'Post 4' }))
})

test('the assistant says of each account whether there are newer numbers', async () => {
  const sync = (ends: Record<string, string>) => {
    vi.stubGlobal('window', new EventTarget())
    serve({}, { results: Object.entries(ends).map(([channel, status]) => ({ channel, status })) })
    return run('results.sync', {}).done
  }
  const text = 'Instagram · aktuell, YouTube · neu verbinden'
  expect(await sync({ tiktok: 'not-connected', instagram: 'ok', youtube: 'reauth' })).toEqual({ text })
  await expect(sync({ youtube: 'error' })).rejects.toThrow('YouTube · Fehler')
  await expect(sync({ tiktok: 'not-connected' })).rejects.toThrow('Verbinde zuerst')
})

/** Where the best hour is looked for; the computer itself says UTC. */
const timezone = 'Africa/Abidjan'
const own = { times: ['12:00'], weekdays: [1], timezone }
const shared = { source: 'rhythm', times: [], weekdays: [], timezone: 'UTC' }
const others = ['Recipes (09:00, 18:00)', 'Lunch']
interface Move {
  name: string
  schedule: JsonRecord
  channel?: string
  /** The brand's times that were chosen for another automation. */
  lunch?: string[]
  yes: boolean
  saves: string[]
}
const moves: Move[] = [
  { name: 'of its own', schedule: own, yes: true, saves: ['/api/automations/a1/update'] },
  {
    ...{ name: 'of the brand', schedule: shared, yes: true },
    saves: ['/api/schedule/rhythm', '/api/schedule/rhythm'],
  },
  {
    // It would stand still, or post at other times than its owner had chosen.
    ...{ name: 'of the brand, chosen for another one,', schedule: shared, lunch: ['12:00'], yes: true },
    saves: ['/api/automations/a1/update'],
  },
  {
    // It would post at YouTube's times besides.
    ...{ name: "of the brand, for one channel's hour,", schedule: shared, channel: 'tiktok', yes: true },
    saves: ['/api/automations/a1/update'],
  },
  { name: 'of its own, refused', schedule: own, yes: false, saves: [] },
]
for (const { name, schedule, channel, lunch, yes, saves } of moves) {
  test(`times ${name} move to the best hour only after a yes`, async () => {
    const slots = { times: ['12:00'], weekdays: [1], timezone }
    const topics = { mode: 'list', list: [], theme: '' }
    serve({ schedule, status: 'paused', slots, topics }, {}, posts, lunch)
    const { done, consent } = run('automation.applyBestTime', { id: 'a1', channel }, yes)
    const { text = '', before } = (await done) ?? {}
    expect([text.includes('Pausiert'), before]).toEqual([yes, yes ? '12:00' : undefined])
    // It posts at the times of all its channels.
    const question = { current: ['12:00'], times: ['18:00'], others: saves.length > 1 ? others : [] }
    expect(consent).toHaveBeenCalledWith(expect.objectContaining(question))
    expect(sent.map(({ path }) => path)).toEqual(saves)
    expect(sent.map(({ body }) => body.schedule ?? body)).toMatchObject(
      saves.map(() => ({ times: ['18:00'], weekdays: [1], timezone })),
    )
  })
}

for (const { name, channel, chosen, slots } of [
  {
    ...{ name: 'at another time on each of its days', channel: 'tiktok', chosen: [] },
    slots: { times: ['09:00', '12:00'], weekdays: [1, 2], timezone },
  },
  // Instagram's day would come on top.
  { name: 'at times of one channel alone', chosen: ['12:00'], slots: { ...own } },
]) {
  test(`one that posts ${name} posts no more often at the best hour`, async () => {
    const schedule = { ...shared, times: chosen }
    serve({ ...following([]), channels: ['tiktok', 'instagram'], schedule, slots })
    await run('automation.applyBestTime', { id: 'a1', channel }).done
    const { weekdays } = slots
    expect(sent.map(({ body }) => body.schedule)).toEqual([
      { source: 'own', times: ['18:00'], weekdays, timezone },
    ])
  })
}
