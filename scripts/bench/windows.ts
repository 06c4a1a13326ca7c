import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { type Browser, chromium, type Page } from 'playwright'
import { type RunningService, startService } from '../../tests/support/start-service.ts'
import { findBrowser } from '../find-browser.ts'
import { root } from '../import-graph.ts'
import { atMost, type Benchmark } from './compare.ts'
import { buildTo } from './interface.ts'
import { benchDraft, fillLibrary } from './library.ts'
import { inFolder } from './service.ts'

const folder = join(root, 'dist/bench-windows')
const drafts = 3000
const saves = 10
/** Longer than the service gathers changes and a page needs to read them. */
const settledMs = 1500

/** What travels to a window from a brand with 3,000 slideshows: at its start, and when another window saves. */
export async function windowBenchmarks(): Promise<Benchmark[]> {
  buildTo(folder)
  return inFolder(async (data) => {
    await fillLibrary(data, { posts: 5000, drafts, images: 0 })
    const service = await startService({ data, env: { RADAREZ_APP_FOLDER: folder } })
    const browser = await chromium.launch({ executablePath: findBrowser() })
    try {
      const start = await openWindow(browser, service, '')
      const library = await openWindow(browser, service, '#library')
      const editor = await openWindow(browser, service, '#studio')
      const windows = { 'start page': start, 'all posts': library, editor }
      const results = [atMost('data before the first page shows', 'KB', start.kilobytes(), 100)]
      for (const window of Object.values(windows)) window.kilobytes()
      const most = new Map<string, number>()
      for (let save = 0; save < saves; save++) {
        // Somewhere in the middle: nobody looks at it.
        await saveDraft(service, `draft-${1000 + save}`)
        await wait(settledMs)
        for (const [name, window] of Object.entries(windows)) {
          most.set(name, Math.max(most.get(name) ?? 0, window.kilobytes()))
        }
      }
      for (const [name, kilobytes] of most) {
        results.push(atMost(`a save of another window, ${name}`, 'KB', kilobytes, 50))
      }
      return results
    } finally {
      await browser.close()
      await service.stop()
      rmSync(folder, { recursive: true, force: true })
    }
  })
}

async function saveDraft(service: RunningService, id: string): Promise<void> {
  const { slides, ...draft } = benchDraft(id)
  const texts = slides.map(({ title, body, imagePrompt }) => ({ title, body, imagePrompt }))
  const reply = await service.request('/api/drafts', { body: { ...draft, title: 'Abend', slides: texts } })
  if (reply.status !== 200) throw new Error(reply.body.error)
}

/** Counts what the service sends since it was last asked for. */
async function openWindow(browser: Browser, service: RunningService, hash: string) {
  const page: Page = await (await browser.newContext()).newPage()
  let bytes = 0
  const session = await page.context().newCDPSession(page)
  await session.send('Network.enable')
  const ofData = new Set<string>()
  session.on('Network.requestWillBeSent', ({ requestId, request }) => {
    if (request.url.includes('/api/')) ofData.add(requestId)
  })
  session.on('Network.dataReceived', ({ requestId, dataLength }) => {
    if (ofData.has(requestId)) bytes += dataLength
  })
  await page.goto(`${service.url}/${hash}`)
  await page.locator('main').first().waitFor()
  await wait(settledMs)
  return {
    kilobytes() {
      const since = bytes / 1000
      bytes = 0
      return since
    },
  }
}
