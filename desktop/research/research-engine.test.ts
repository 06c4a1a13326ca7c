import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { bundleExtension } from '../../scripts/research-extension.ts'
import { openStandin } from '../../tests/support/open-standin.ts'
import { aLibraryPost } from '../../tests/support/platforms/tiktok-library.ts'
import { type ResearchWorld, startResearchWorld } from '../../tests/support/research-world.ts'
import { createStorage } from '../files/storage.ts'
import type { ResearchEngine } from '../parts.ts'
import { program } from '../standin/program.ts'
import { forgiveOvertaken, loadUntilDomReady } from '../window/page-tools.ts'
import { createResearchView } from '../window/research-view.ts'
import { makeLocalFetch } from './local-fetch.ts'
import { type EngineStatus, makeExtensionEngine } from './research-engine.ts'

openStandin()

const posts = [
  ...Array.from({ length: 14 }, (_, index) => aLibraryPost(index + 1)),
  aLibraryPost(30, { handle: 'kitchen', caption: 'Cooking tips #kitchen' }),
]
// What its creator says is no security check.
posts[2]!.caption = 'Fasting, or: drag the slider of the captcha #fasting'
posts[3]!.caption = 'Fasting idea #नमस्ते'

let world: ResearchWorld
let folder: string
let engine: ResearchEngine
let mayRun = true
const statuses: EngineStatus[] = []
const opened = vi.fn<(address: string) => void>()

beforeAll(async () => {
  world = await startResearchWorld(posts)
  program.switches.push(...world.pages.switches)
  folder = await mkdtemp(join(tmpdir(), 'radarez-engine-'))
  const research = createResearchView({
    partition: 'persist:research',
    setBounds: (view) => view.setBounds({ x: 0, y: 0, width: 1200, height: 800 }),
    bringToFront() {},
    setError() {},
    returnFocus() {},
  })
  const { url } = world.service
  engine = makeExtensionEngine({
    workerFile: join(await bundleExtension(join(folder, 'extension')), 'worker.js'),
    localOrigin: url,
    view: research.view,
    load: (address) => loadUntilDomReady(research.view, address, research.load).catch(forgiveOvertaken),
    storage: createStorage(join(folder, 'storage.json')),
    localFetch: makeLocalFetch(url),
    onStatus: (status) => statuses.push(status),
    onNavigate: opened,
    prepareSession: async () => undefined,
    canRun: () => mayRun,
    timing: { pace: 0.05 },
  })
})
afterAll(async () => {
  await world?.stop()
  await rm(folder, { recursive: true, force: true })
})

test("the program's own worker takes the numbers from what the platform answers, and visits nobody for them", async () => {
  expect(await engine.heartbeat()).toBe(false)
  await engine.connect()
  expect(statuses).toEqual([{ connected: true }])
  expect(await engine.runUserInitiated()).toBe(false)

  const id = await world.search({ keyword: 'fasting', minViews: 120_000 })
  mayRun = false
  expect(await engine.runUserInitiated()).toBe(false)
  mayRun = true
  const run = engine.runUserInitiated()
  expect(engine.isBusy()).toBe(true)
  expect(await engine.runUserInitiated()).toBe(false)
  expect(await run).toBe('Recherche fertig. Die stärksten neuen Treffer stehen in Radarez.')
  expect(engine.isBusy()).toBe(false)

  const found = await world.found(id)
  expect(found).toHaveLength(14)
  for (const post of found) {
    const { slides, ...numbers } = posts.find((known) => known.id === post.id)!
    expect(post).toMatchObject({ ...numbers, slideCount: slides })
  }
  expect(found.find(({ id: known }) => known === posts[3]!.id)?.hashtags).toEqual(['नमस्ते'])
  const visited = opened.mock.calls.map(([address]) => new URL(address).pathname)
  expect(new Set(visited)).toEqual(new Set(['/search/photo']))
  expect((await world.job(id)).events.at(-1)?.text).toContain('3 mit Vorschau, 3 Top-Kandidaten')
})

test('a topic that is searched again later is read to the end of its list, not to where it was known', async () => {
  const bread = Array.from({ length: 40 }, (_, index) =>
    aLibraryPost(100 + index, { handle: 'baker', caption: 'Sourdough #bread' }),
  )
  /** Leaves nothing to search for but this. */
  const searchFor = async (topic: string) => {
    const id = await world.search({ keyword: `pov before quote day myth meme ${topic}`, minViews: 1 })
    await engine.runUserInitiated()
    return world.found(id)
  }
  world.tiktok.posts.push(...bread.slice(0, 24))
  expect(await searchFor('bread')).toHaveLength(24)
  world.tiktok.posts.push(...bread.slice(24))
  await searchFor('kitchen')
  expect(await searchFor('bread')).toHaveLength(40)
})

test('a slideshow that names its topic in its title alone is found for it', async () => {
  world.tiktok.posts.push(aLibraryPost(60, { handle: 'garden', title: 'Balcony tomatoes', caption: '#fyp' }))
  const id = await world.search({ keyword: 'pov before quote day myth meme tomatoes', minViews: 1 })
  await engine.runUserInitiated()
  expect(await world.found(id)).toMatchObject([{ handle: 'garden', caption: 'Balcony tomatoes\n#fyp' }])
})

test('a topic of which the platform has nothing is over, and asks nobody for help', async () => {
  const kept = world.tiktok.posts.splice(0)
  const id = await world.search({ keyword: 'pov before quote day myth meme glockenspiel' })
  await engine.runUserInitiated()
  world.tiktok.posts.push(...kept)
  expect(await world.job(id)).toMatchObject({ status: 'done', measured: 0 })
})

test('posts that speak of something else are no results, and nobody counts them as such', async () => {
  world.tiktok.posts.push(aLibraryPost(70, { handle: 'griddle', caption: 'Pancakes #pancakes' }))
  const id = await world.search({ keyword: 'pov before quote day myth meme cake', minViews: 1 })
  await engine.runUserInitiated()
  expect(await world.found(id)).toEqual([])
  expect(await world.job(id)).toMatchObject({ status: 'done', measured: 0, candidates: 0 })
})

test('a pasted link brings one post and its creator; a creation gets every slide', async () => {
  const [pasted, template] = [posts[2]!, posts[3]!]
  const linkTo = ({ handle, id }: typeof pasted) => `https://tiktok.com/@${handle}/photo/${id}?is_copy_url=1`
  const ask = (path: string, body?: object) => world.service.request(path, { body, locale: 'de' })
  const files = async ({ id }: typeof pasted) => (await ask(`/api/posts/${id}`)).body.files.length

  const link = await ask('/api/research/link', { url: linkTo(pasted) })
  opened.mockClear()
  expect(await engine.runUserInitiated()).toContain('Recherche fertig')
  expect(await world.job(link.body.job.id)).toMatchObject({ status: 'done', jobKind: 'link', pages: 2 })
  expect(opened.mock.calls.map(([address]) => new URL(address).pathname)).toEqual([
    '/search/photo',
    `/@${pasted.handle}`,
    `/@${pasted.handle}/photo/${pasted.id}`,
  ])

  await ask('/api/jobs', { keyword: 'fasting', postUrls: [linkTo(template)], target: 1 })
  expect(await engine.runUserInitiated()).toContain('Recherche fertig')
  expect(await files(template)).toBe(template.slides)
})

test('a search that the platform sends to its start page waits for its person, who can look there', async () => {
  world.tiktok.treatments.set('/search', 'start-page')
  const id = await world.search({ keyword: 'pov before quote day myth meme gardening' })
  await engine.runUserInitiated().catch(() => {})
  world.tiktok.treatments.clear()
  expect(await world.job(id)).toMatchObject({ status: 'paused', pauseReason: 'check' })
  await world.steer(id, 'resume')
  await engine.runUserInitiated()
  expect(await world.job(id)).toMatchObject({ status: 'done' })
})

test('a sign-in page brings the research view to its person', async () => {
  world.tiktok.treatments.set('/search', 'sign-in-page')
  await world.search({ keyword: 'cooking' })
  statuses.length = 0
  expect(await engine.runUserInitiated()).toContain('TikTok-Login nötig')
  expect(statuses).toMatchObject([{ researchBlocked: true, requiresVisibleBrowser: true }])
})
