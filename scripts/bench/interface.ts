import { execFileSync } from 'node:child_process'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { type Browser, chromium, type Page } from 'playwright'
import { type RunningService, startService } from '../../tests/support/start-service.ts'
import { findBrowser } from '../find-browser.ts'
import { root } from '../import-graph.ts'
import { atMost, type Benchmark, median } from './compare.ts'
import { fillLibrary } from './library.ts'
import { inFolder } from './service.ts'

/** How much slower than this machine a user's cores may be. */
const SLOWDOWN = 4

const folder = join(root, 'dist/bench-app')
const bareFolder = join(root, 'dist/bench-bare')

/**
 * A build as users get it, beside the one that `npm start` serves. It has a process of its own: other benchmarks
 * run a development server, which makes every later build of its process one for development.
 */
export function buildTo(outDir: string, source = '.'): void {
  const args = ['vite', 'build', source, '--outDir', outDir, '--emptyOutDir', '--logLevel', 'error']
  const env = { ...process.env, NODE_ENV: 'production' }
  execFileSync('npx', args, { cwd: root, env, stdio: 'inherit' })
}

/** The interface as it is built, with a brand of 500 slideshows. */
export async function interfaceBenchmarks(): Promise<Benchmark[]> {
  buildTo(folder)
  buildTo(bareFolder, 'scripts/bench/bare-react')
  return inFolder(async (data) => {
    await fillLibrary(data, { posts: 0, drafts: 500, images: 0 })
    const service = await startService({ data, env: { RADAREZ_APP_FOLDER: folder } })
    const bareService = await startService({ env: { RADAREZ_APP_FOLDER: bareFolder } })
    try {
      const starts: Start[] = []
      const bareStarts: Start[] = []
      // In turns, so that both see the same machine.
      for (let round = 0; round < 7; round++) {
        bareStarts.push(await inFreshBrowser(bareService, measureStart('main button')))
        starts.push(await inFreshBrowser(service, measureStart('main .deck-card-open')))
      }
      const bareMs = median(bareStarts.map(({ ms }) => ms))
      const startMs = median(starts.map(({ ms }) => ms))
      const changes = await inFreshBrowser(service, measurePageChanges)
      await service.request('/api/workspaces', { body: { name: 'Seaside' } })
      const [morning, evening] = await inFreshBrowser(service, measureLongDay)
      const frames = []
      const scrollPosts = measureScrolling('#library', 'main .deck-card-open')
      for (let round = 0; round < 3; round++) frames.push(await inFreshBrowser(service, scrollPosts))
      return [
        {
          name: 'first load until the page is usable, slowed down',
          unit: 'ms',
          ours: startMs,
          bare: bareMs,
          goal: `${(startMs / bareMs).toFixed(1)} times React alone; at most 700 ms or three times that`,
          met: startMs <= Math.max(700, 3 * bareMs),
        },
        atMost(
          'scripts before the first page shows, compressed',
          'KB',
          median(starts.map(({ scriptKb }) => scriptKb)),
          180,
        ),
        atMost('change of page until it shows', 'ms', Math.max(...changes), 60),
        atMost('longest frame while scrolling 500 slideshows', 'ms', median(frames), 32),
        noMore(
          'heap after 500 changes of page, dialogs and brands',
          'MB',
          evening.heapMb,
          morning.heapMb * 1.15,
        ),
        noMore('event listeners after them', '', evening.listeners, morning.listeners),
      ]
    } finally {
      await service.stop()
      await bareService.stop()
      for (const built of [folder, bareFolder]) rmSync(built, { recursive: true, force: true })
    }
  })
}

function noMore(name: string, unit: string, ours: number, before: number): Benchmark {
  return { name, unit, ours, bare: before, goal: 'no more than after the first 100', met: ours <= before }
}

export async function inFreshBrowser<Result>(
  service: RunningService,
  measure: (page: Page, address: string) => Promise<Result>,
): Promise<Result> {
  const browser: Browser = await chromium.launch({ executablePath: findBrowser() })
  try {
    const page = await browser.newPage({ viewport: { width: 1440, height: 900 } })
    // Someone who has used it before: the setup and the news would lie over the page.
    await page.addInitScript(() => {
      localStorage.setItem('radarez:setup:v1', 'skipped')
      localStorage.setItem('radarez:whats-new:3.0', '1')
    })
    return await measure(page, service.url)
  } finally {
    await browser.close()
  }
}

interface Start {
  ms: number
  scriptKb: number
}

/** From the address to a page on which something can be clicked. */
const measureStart =
  (usable: string) =>
  async (page: Page, address: string): Promise<Start> => {
    const session = await page.context().newCDPSession(page)
    await session.send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN })
    await page.addInitScript((selector) => {
      new MutationObserver((_, observer) => {
        if (!document.querySelector(selector)) return
        observer.disconnect()
        Object.assign(window, { usableAt: performance.now() })
        console.debug('usable')
      }).observe(document, { childList: true, subtree: true })
    }, usable)
    // Asking the page for it would run the tool's own scripts in the time that is measured.
    const isUsable = page.waitForEvent('console', (message) => message.text() === 'usable')
    await page.goto(address)
    await isUsable
    return page.evaluate(() => {
      const { usableAt } = window as unknown as { usableAt: number }
      const resources = performance.getEntriesByType('resource') as PerformanceResourceTiming[]
      // What is still on its way was not needed for the page.
      const scripts = resources.filter(
        ({ name, responseEnd }) => /\.js$/.test(name) && responseEnd <= usableAt,
      )
      const bytes = scripts.reduce((sum, { encodedBodySize }) => sum + encodedBodySize, 0)
      return { ms: usableAt, scriptKb: bytes / 1000 }
    })
  }

/** From the click to the frame that shows the other page, once each page was loaded beside the first. */
async function measurePageChanges(page: Page, address: string): Promise<number[]> {
  await page.goto(address)
  await page.locator('main .deck-card-open').first().waitFor()
  await page.waitForTimeout(3000)
  return page.evaluate(async () => {
    const times: number[] = []
    const frame = () => new Promise(requestAnimationFrame)
    const entries = [...document.querySelectorAll<HTMLElement>('.rail-pages .rail-button')]
    for (const entry of [...entries.slice(1, 6), ...entries.slice(0, 6)]) {
      const before = document.querySelector('main h1')
      const startedAt = performance.now()
      entry.click()
      while (document.querySelector('main h1') === before || !document.querySelector('main h1')) await frame()
      // What was drawn is on the screen with the next frame.
      await frame()
      times.push(performance.now() - startedAt)
      await new Promise((resolve) => setTimeout(resolve, 300))
    }
    return times
  })
}

/** The longest frame on the way down a long list. */
export const measureScrolling =
  (route: string, card: string) =>
  async (page: Page, address: string): Promise<number> => {
    await page.goto(`${address}/${route}`)
    await page.locator(card).first().waitFor()
    await page.waitForTimeout(1500)
    await page.mouse.move(800, 500)
    await page.evaluate(() => {
      const frames = { longest: 0, last: performance.now() }
      Object.assign(window, { frames })
      requestAnimationFrame(function next(now) {
        frames.longest = Math.max(frames.longest, now - frames.last)
        frames.last = now
        requestAnimationFrame(next)
      })
    })
    for (let step = 0; step < 120; step++) {
      await page.mouse.wheel(0, 240)
      await page.waitForTimeout(16)
    }
    return page.evaluate(() => (window as unknown as { frames: { longest: number } }).frames.longest)
  }

interface PageWeight {
  heapMb: number
  listeners: number
}

/** What the page weighs after 100 changes of page, and after 500. */
async function measureLongDay(page: Page, address: string): Promise<[PageWeight, PageWeight]> {
  await page.addInitScript(() => Object.assign(window, { vazuvedDesktop: {} }))
  await page.goto(address)
  await page.locator('main .deck-card-open').first().waitFor()
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable')

  async function weightAfter(changes: number): Promise<PageWeight> {
    await page.evaluate(workThrough, changes)
    await page.waitForTimeout(1000)
    await session.send('HeapProfiler.collectGarbage')
    const { metrics } = await session.send('Performance.getMetrics')
    const metric = (wanted: string) => metrics.find(({ name }) => name === wanted)?.value ?? 0
    return { heapMb: metric('JSHeapUsedSize') / 1e6, listeners: metric('JSEventListeners') }
  }
  return [await weightAfter(100), await weightAfter(400)]
}

/** Runs in the page: another page each time, the search every fifth and the other brand every tenth time. */
async function workThrough(changes: number): Promise<void> {
  const appears = async (selector: string) => {
    for (;;) {
      const element = document.querySelector<HTMLElement>(selector)
      if (element) return element
      await new Promise(requestAnimationFrame)
    }
  }
  const press = (key: string, ctrlKey = false) =>
    (document.activeElement ?? document.body).dispatchEvent(
      new KeyboardEvent('keydown', { key, ctrlKey, bubbles: true, cancelable: true }),
    )
  for (let change = 1; change <= changes; change++) {
    press(String((change % 6) + 1), true)
    await appears('main h1')
    if (change % 5 === 0) {
      press('k', true)
      await appears('[role="combobox"]')
      press('Escape')
      while (document.querySelector('[role="combobox"]')) await new Promise(requestAnimationFrame)
    }
    if (change % 10 === 0) {
      const brand = await appears('button.brand-card')
      brand.click()
      const other = await appears('[role="menuitemradio"][aria-checked="false"]')
      other.click()
      while (brand.isConnected) await new Promise(requestAnimationFrame)
      await appears('button.brand-card')
    }
  }
}
