/*
 * Times how long the results page of a large library takes to show and to change. The interface is
 * built once into a folder under `dist`, a temporary library is filled before the service starts
 * on it, and the two measuring functions then run in browsers against that service. Both do their
 * timing inside the page, so the round trip between this process and the browser stays out of the
 * numbers.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { openDocumentStore } from '../../server/core/document-store.ts'
import { fillWithResults } from '../../tests/support/posted-results.ts'
import { startService } from '../../tests/support/start-service.ts'
import { root } from '../import-graph.ts'
import { atMost, type Benchmark, median } from './compare.ts'
import { buildTo, inFreshBrowser } from './interface.ts'
import { inFolder } from './service.ts'

const folder = join(root, 'dist/bench-results')

/** The results of years: 2,000 posts, 300 of them measured on each of the last 90 days. */
export async function resultsBenchmarks(): Promise<Benchmark[]> {
  buildTo(folder)
  return inFolder(async (data) => {
    const store = openDocumentStore({ file: join(data, 'library.sqlite') })
    fillWithResults(store, { posts: 2000, histories: 300, everyHours: 4 })
    // Closed before the service starts on the same data folder.
    store.close()
    const service = await startService({ data, env: { RADAREZ_APP_FOLDER: folder } })
    try {
      // Asks once before anything is timed, so the very first request for the results does not
      // fall into a measured round.
      await fetch(`${service.url}/api/results`)
      const shows = []
      for (let round = 0; round < 5; round++) shows.push(await inFreshBrowser(service, measureOpening))
      const changes = await inFreshBrowser(service, measureChanges)
      return [
        atMost('results of 2,000 posts until they show', 'ms', median(shows), 200),
        atMost('change of their period or channel', 'ms', median(changes), 50),
      ]
    } finally {
      // The service goes first, because it has been given this folder as its app folder.
      await service.stop()
      rmSync(folder, { recursive: true, force: true })
    }
  })
}

/** The first time in a window, from the click to the frame that shows every post of the period. */
async function measureOpening(page: Page, address: string): Promise<number> {
  await page.goto(`${address}/#help`)
  await page.getByRole('heading', { level: 1 }).waitFor()
  // Three seconds of rest keep work that follows the page's opening out of the time measured next.
  await page.waitForTimeout(3000)
  return page.evaluate(async () => {
    const frame = () => new Promise(requestAnimationFrame)
    const pages = [...document.querySelectorAll<HTMLElement>('.rail-pages .rail-button')]
    const startedAt = performance.now()
    // The text has to be exactly `Results`; without such a button nothing is clicked and the wait
    // for a dot below does not end.
    pages.find(({ textContent }) => textContent === 'Results')?.click()
    while (!document.querySelector('.views-dot')) await frame()
    // The dots are in the document by now; one more frame lets them be drawn before the clock
    // stops.
    await frame()
    return performance.now() - startedAt
  })
}

async function measureChanges(page: Page, address: string): Promise<number[]> {
  await page.goto(`${address}/#results`)
  await page.locator('.views-dot').first().waitFor()
  await page.waitForTimeout(3000)
  return page.evaluate(async () => {
    const frame = () => new Promise(requestAnimationFrame)
    const times: number[] = []
    const title = () => document.querySelector('#results-posts')?.textContent
    // Times one change by watching the title of the posts: the clock stops one frame after its
    // text differs from before. A change that leaves the title as it was would keep this waiting
    // forever.
    async function measure(change: () => void): Promise<void> {
      const before = title()
      const startedAt = performance.now()
      change()
      // A change that is ready at once is drawn by the frame after it, too.
      do await frame()
      while (title() === before)
      await frame()
      times.push(performance.now() - startedAt)
      await new Promise((resolve) => setTimeout(resolve, 600))
    }
    const periods = [...document.querySelectorAll<HTMLInputElement>('.results-tools input')]
    const channel = document.querySelector<HTMLSelectElement>('.results-tools select')
    const choose = (value: string) => {
      if (!channel) return
      channel.value = value
      // Setting `value` from a script fires no event, so the page is told by hand.
      channel.dispatchEvent(new Event('change', { bubbles: true }))
    }
    // Neighbours in this list differ, since choosing the same period twice would leave the title
    // unchanged. For the same reason the first must not be the period already chosen when the page
    // opens. With the three channels below this makes eight times.
    for (const index of [0, 3, 1, 2, 3]) await measure(() => periods[index]?.click())
    for (const value of ['tiktok', 'instagram', 'all']) await measure(() => choose(value))
    return times
  })
}
