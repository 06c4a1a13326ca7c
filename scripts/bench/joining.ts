/*
 * Measures how long an open editor stands still when the draft in it is saved from elsewhere, and
 * how quickly undo answers afterwards. One page opens the show and edits a layer 110 times; the
 * saves then go straight to the service over HTTP, as a second window would send them. The order
 * matters: edits first, then five saves, then nine undos on the state that those leave behind.
 * Browser, service and build folder are cleared away at the end, also after a failure.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright'
import { type RunningService, startService } from '../../tests/support/start-service.ts'
import { findBrowser } from '../find-browser.ts'
import { root } from '../import-graph.ts'
import { atMost, type Benchmark, median } from './compare.ts'
import { saveLargeShow } from './editor.ts'
import { buildTo } from './interface.ts'

const folder = join(root, 'dist/bench-joining')

/** Another window saves the slide that has been edited here as often as undo reaches back. */
export async function joiningBenchmark(): Promise<Benchmark[]> {
  buildTo(folder)
  const service = await startService({ env: { RADAREZ_APP_FOLDER: folder } })
  const browser = await chromium.launch({ executablePath: findBrowser() })
  try {
    await saveLargeShow(service)
    const page = await browser.newPage({ viewport: { width: 1440, height: 900 } })
    // Init scripts run before the page's own, so the app finds these settings when it first
    // starts.
    await page.addInitScript(() => {
      localStorage.setItem('radarez:locale', 'en')
      localStorage.setItem('radarez:setup:v1', 'skipped')
      localStorage.setItem('radarez:whats-new:3.0', '1')
    })
    await page.goto(`${service.url}/#library`)
    await page.locator('main .deck-card-open').first().click()
    await page.locator('[data-sel-id="layer-6"]').click()
    for (let step = 0; step < 110; step++) await page.keyboard.press('Alt+Shift+L')
    await page.waitForTimeout(3000)
    const pauses = []
    // One at a time, since each save builds on the state that the one before it left. The number
    // makes every text a new one.
    for (let save = 0; save < 5; save++) pauses.push(await pauseAfterSave(page, service, `Besuch ${save}`))
    const undos = await page.evaluate(async () => {
      const times: number[] = []
      // The wait keeps the work of one undo out of the time of the next. Starting right after a
      // frame gives each click the same distance to the frame that ends its measurement.
      for (let step = 0; step < 9; step++) {
        await new Promise((resolve) => setTimeout(resolve, 300))
        await new Promise(requestAnimationFrame)
        const startedAt = performance.now()
        document.querySelector<HTMLElement>('.editor-head [aria-keyshortcuts^="Control+Z"]')?.click()
        await new Promise(requestAnimationFrame)
        times.push(performance.now() - startedAt)
      }
      return times
    })
    return [
      // The design check, which follows every edit, is the most of it.
      atMost("longest frame after another window's save", 'ms', median(pauses), 300),
      atMost('undo after it until it shows', 'ms', median(undos), 50),
    ]
  } finally {
    await browser.close()
    await service.stop()
    rmSync(folder, { recursive: true, force: true })
  }
}

/** The longest time without a frame while a save of another window comes in. */
async function pauseAfterSave(page: Page, service: RunningService, body: string): Promise<number> {
  const { body: state } = await service.request('/api/state')
  const [draft] = state.drafts
  const [first, ...others] = draft.slides
  // Not awaited yet: the page has to be counting frames before the save goes out. It watches for
  // four seconds; frames at 0, 16 and 316 ms would give 300.
  const longest = page.evaluate(async () => {
    const frame = () => new Promise<number>(requestAnimationFrame)
    const startedAt = await frame()
    let [last, longestMs] = [startedAt, 0]
    while (last < startedAt + 4000) {
      const now = await frame()
      longestMs = Math.max(longestMs, now - last)
      last = now
    }
    return longestMs
  })
  const { status } = await service.request('/api/drafts', {
    body: { ...draft, basedOn: draft.updatedAt, slides: [{ ...first, body }, ...others] },
  })
  // Without a save the page would have nothing to take in, and the pause would look better than it
  // is.
  if (status >= 300) throw new Error('The other window could not save.')
  return longest
}
