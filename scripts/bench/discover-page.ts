import { rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { openDocumentStore } from '../../server/core/document-store.ts'
import { saveCapturedPosts } from '../../tests/support/captured-posts.ts'
import { startService } from '../../tests/support/start-service.ts'
import { root } from '../import-graph.ts'
import { type Benchmark, median } from './compare.ts'
import { buildTo, inFreshBrowser, measureScrolling } from './interface.ts'
import { inFolder } from './service.ts'

const folder = join(root, 'dist/bench-discover')
const CARD = 'main .discover-card'
const MOST_CARDS = 240
const ROUNDS = 5

/** The Discover page down to its last card while its next ones arrive, beside the same cards without any script. */
export async function discoverPageBenchmark(): Promise<Benchmark[]> {
  buildTo(folder)
  return inFolder(async (data) => {
    const store = openDocumentStore({ file: join(data, 'library.sqlite') })
    await saveCapturedPosts({ store, data }, 5000)
    store.close()
    const service = await startService({ data, env: { RADAREZ_APP_FOLDER: folder } })
    try {
      const bareHtml = await inFreshBrowser(service, withoutScripts)
      const frames: number[] = []
      const bareFrames: number[] = []
      // In turns, so that both see the same machine.
      for (let round = 0; round < ROUNDS; round++) {
        bareFrames.push(
          await inFreshBrowser(service, async (page, address) => {
            await page.route('**/bare', (route) =>
              route.fulfill({ contentType: 'text/html', body: bareHtml }),
            )
            return measureScrolling('bare', CARD)(page, address)
          }),
        )
        frames.push(
          await inFreshBrowser(service, async (page, address) => {
            await showAllTopics(page)
            return measureScrolling('#discover', CARD)(page, address)
          }),
        )
      }
      const [ours, bare] = [median(frames), median(bareFrames)]
      return [
        {
          name: 'longest frame while scrolling Discover over 5,000 posts',
          unit: 'ms',
          ours,
          bare,
          goal: 'at most 32 ms, or what the same cards take without scripts',
          // Frames are as long as the screen's, give or take a part of a millisecond.
          met: ours <= Math.max(32, bare + 1),
        },
      ]
    } finally {
      await service.stop()
      rmSync(folder, { recursive: true, force: true })
    }
  })
}

async function showAllTopics(page: Page): Promise<void> {
  await page.addInitScript(() => {
    // A topic has a hundred posts at most; all topics together fill the page.
    localStorage.setItem('radarez:vorlagen-view:v1', '{"scope":"all"}')
  })
}

/** The page with all its cards, as a document that only shows them. */
async function withoutScripts(page: Page, address: string): Promise<string> {
  await showAllTopics(page)
  await page.goto(`${address}/#discover`)
  await page.locator(CARD).first().waitFor()
  await page.mouse.move(800, 500)
  while ((await page.locator(CARD).count()) < MOST_CARDS) {
    await page.mouse.wheel(0, 400)
    await page.waitForTimeout(50)
  }
  return page.evaluate(() => {
    for (const part of document.querySelectorAll('script, link:not([rel="stylesheet"])')) part.remove()
    return `<!doctype html>${document.documentElement.outerHTML}`
  })
}
