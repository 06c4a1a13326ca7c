import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { openDocumentStore } from '../../server/core/document-store.ts'
import { saveCapturedPosts } from '../../tests/support/captured-posts.ts'
import { startService } from '../../tests/support/start-service.ts'
import { root } from '../import-graph.ts'
import { atMost, type Benchmark, median } from './compare.ts'
import { buildTo, inFreshBrowser, measureScrolling } from './interface.ts'
import { inFolder } from './service.ts'

const folder = join(root, 'dist/bench-discover')
const scrollCards = measureScrolling('#discover', 'main .discover-card')

/** The Discover page down to its last card, while its next ones arrive. */
export async function discoverPageBenchmark(): Promise<Benchmark[]> {
  buildTo(folder)
  return inFolder(async (data) => {
    const store = openDocumentStore({ file: join(data, 'library.sqlite') })
    await saveCapturedPosts({ store, data }, 5000)
    store.close()
    const service = await startService({ data, env: { RADAREZ_APP_FOLDER: folder } })
    try {
      const frames: number[] = []
      for (let round = 0; round < 3; round++) {
        const longest = await inFreshBrowser(service, async (page, address) => {
          await page.addInitScript(() => {
            // A topic has a hundred posts at most; all topics together fill the page.
            localStorage.setItem('radarez:vorlagen-view:v1', '{"scope":"all"}')
            // Nobody new, whom the setup would greet.
            localStorage.setItem('radarez:setup:v1', 'skipped')
            localStorage.setItem('radarez:whats-new:3.0', '1')
          })
          return scrollCards(page, address)
        })
        frames.push(longest)
      }
      return [atMost('longest frame while scrolling Discover over 5,000 posts', 'ms', median(frames), 32)]
    } finally {
      await service.stop()
      rmSync(folder, { recursive: true, force: true })
    }
  })
}
