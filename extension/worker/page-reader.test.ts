import { expect, test } from 'vitest'
import type { WorkerTab } from '../../src/models/research/worker-host.ts'
import type { ReadPost } from './page-programs.ts'
import { baselineSampleFrom, createPageReader, PageCapReached, samePage } from './page-reader.ts'
import { createWorkerSession, humanPause } from './worker-session.ts'

const site = 'https://www.tiktok.com'

test('pages are opened at the pace of a person, and never more than the search may visit', async () => {
  const waits: number[] = []
  const opened: string[] = []
  const tab: WorkerTab = { id: 1, url: '', status: 'complete' }
  const session = { ...createWorkerSession(), pageVisits: 3, pageCap: 6 }
  const reader = createPageReader({
    browser: {
      tabs: {
        get: async () => tab,
        update: async (_id: number, { url }: { url: string }) => {
          opened.push(url)
          return Object.assign(tab, { url })
        },
      },
      scripting: { executeScript: async () => [{ result: { posts: [] } }] },
    } as never,
    bridge: {} as never,
    session,
    timing: { sleep: async (ms) => void waits.push(ms), looks: (count) => count },
  })
  await reader.navigate(1, `${site}/@a`)
  // The page is there already, and is a visit all the same.
  await reader.navigate(1, `${site}/@a/`)
  await reader.navigate(1, `${site}/@a/photo/1`, 1500)
  await expect(reader.navigate(1, `${site}/@b`)).rejects.toThrow(PageCapReached)
  expect(opened).toEqual([`${site}/@a`, `${site}/@a/photo/1`])
  expect(waits).toHaveLength(3)
  for (const [index, wanted] of [900, 900, 1500].entries()) {
    expect(waits[index]).toBeGreaterThanOrEqual(wanted * 0.9)
    expect(waits[index]).toBeLessThanOrEqual(wanted * 1.5)
  }
})

const noNumbers = { views: null, likes: null, comments: null, shares: null, saves: null }
test.each([
  { shown: 'no posts', posts: [], loads: 1 },
  { shown: 'an empty post', posts: [{ caption: '', slides: [], ...noNumbers }], loads: 1 },
  // Loaded again, it might ask for one more check.
  { shown: 'posts', posts: [{ caption: 'High tide', slides: [], ...noNumbers }], loads: 0 },
  // It may never come to its end, and nothing can be read there before that.
  { shown: 'no end of its loading', status: 'loading', loads: 1 },
])(
  'whoever goes on with a search has a page that shows $shown loaded anew $loads times',
  async ({ posts, status = 'complete', loads }) => {
    const opened: string[] = []
    const tab = { id: 1, url: `${site}/@a`, status }
    const reader = createPageReader({
      browser: {
        tabs: {
          get: async () => tab,
          update: async (_id: number, { url }: { url: string }) => {
            opened.push(url)
            tab.status = 'complete'
          },
        },
        scripting: { executeScript: async () => (posts ? [{ result: { posts } }] : new Promise(() => {})) },
      } as never,
      bridge: {} as never,
      session: createWorkerSession(),
      timing: { sleep: async () => {}, looks: (count) => count },
    })
    await reader.navigate(1, tab.url)
    expect(opened).toHaveLength(loads)
  },
)

test.each([
  { crashes: 1, ends: 'is loaded once more' },
  { crashes: 9, ends: 'is given up when that crashes, too' },
])('a page that crashes while it loads $ends', async ({ crashes }) => {
  const addresses: string[] = []
  const reader = createPageReader({
    browser: {
      tabs: {
        get: async () => ({ id: 1, url: '', status: addresses.length > crashes ? 'complete' : 'unloaded' }),
        update: async (_id: number, { url }: { url: string }) => void addresses.push(url),
      },
    } as never,
    bridge: {} as never,
    session: { ...createWorkerSession(), pageCap: 6 },
    timing: { sleep: async () => {}, looks: (count) => count },
  })
  const visit = reader.navigate(1, `${site}/@a`)
  if (crashes > 1) await expect(visit).rejects.toThrow('TikTok-Seite lädt zu lange.')
  else await visit
  expect(addresses).toEqual([`${site}/@a`, `${site}/@a`])
})

test('a search survives a page that the network lost, as when a Mac wakes', async () => {
  const tab = { id: 1, url: '', status: 'complete' }
  let tries = 0
  const reader = createPageReader({
    browser: {
      tabs: {
        get: async () => tab,
        update: async () => {
          if (++tries === 1) throw new Error('ERR_NETWORK_CHANGED')
        },
      },
    } as never,
    bridge: {} as never,
    session: { ...createWorkerSession(), pageCap: 6 },
    timing: { sleep: async () => {}, looks: (count) => count },
  })
  await reader.navigate(1, `${site}/@a`)
  expect(tries).toBe(2)
})

test.each([
  [0, 720, 1200],
  [800, 720, 1200],
  [1500, 1350, 2250],
])('a pause of %i ms lasts %i to %i ms', (wanted, shortest, longest) => {
  expect([humanPause(wanted, () => 0), humanPause(wanted, () => 1)]).toEqual([shortest, longest])
})

test.each([
  [`${site}/search/photo?q=a&lang=de`, `${site}/search/photo/?q=a`, true],
  [`${site}/search/photo?q=a`, `${site}/search/photo?q=b`, false],
  [`${site}/@a`, `${site}/@A`, false],
  ['', `${site}/@a`, false],
])('%s and %s are the same page: %s', (a, b, isSame) => {
  expect(samePage(a, b)).toBe(isSame)
})

test('the sample of a profile keeps its order and says what is pinned and what is unknown', () => {
  const post = (id: number, views: string | null, raw = {}): ReadPost => ({
    url: `${site}/@a/photo/${id}`,
    caption: '',
    type: 'photo',
    views,
    slides: [],
    raw,
  })
  const posts = [post(3, '1.2K', { pinned: true }), post(9, null), post(3, '7'), post(1, '12,5 Tsd.')]
  expect(baselineSampleFrom(posts)).toEqual([
    { id: '3', views: 1200, pinned: true },
    { id: '9', views: null },
    { id: '1', views: 12_500 },
  ])
})
