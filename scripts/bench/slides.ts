/*
 * Runs the drawing measurements of `slides-page.ts` in a real browser and turns them into three
 * results. A Vite server delivers the page's modules, and `inBrowser` hands the measuring code a
 * function that calls one measurement by name. Server and browser last for the whole set and are
 * closed even when a measurement fails.
 */
import { chromium } from 'playwright'
import { createServer } from 'vite'
import { findBrowser } from '../find-browser.ts'
import { type Benchmark, median } from './compare.ts'

const page = '<!doctype html><script type="module" src="/scripts/bench/slides-page.ts"></script>'

/** Runs `measure` with a function that calls one of the measurements on the page. */
async function inBrowser<Result>(measure: (run: (name: string) => Promise<number>) => Promise<Result>) {
  const server = await createServer({
    server: { port: 0, strictPort: false, hmr: false, watch: null },
    logLevel: 'error',
  })
  // The port is chosen while the server starts to listen, so the address can be read only after
  // this.
  await server.listen()
  const browser = await chromium.launch({ executablePath: findBrowser() })
  try {
    const tab = await browser.newPage()
    const address = `${server.resolvedUrls!.local[0]}bench`
    // Playwright answers this one address itself. The script in the page still comes from Vite, as
    // it is on the same origin.
    await tab.route(address, (route) => route.fulfill({ contentType: 'text/html', body: page }))
    await tab.goto(address)
    await tab.waitForFunction('window.bench')
    return await measure((name) => tab.evaluate<number>(`bench.${name}()`))
  } finally {
    await browser.close()
    await server.close()
  }
}

async function rounds(count: number, measure: () => Promise<number>): Promise<number[]> {
  // A first run whose value is dropped, so loading and warming up do not count.
  await measure()
  const values: number[] = []
  for (let round = 0; round < count; round++) values.push(await measure())
  return values
}

export function slideBenchmarks(): Promise<Benchmark[]> {
  return inBrowser(async (run) => {
    // The two are measured right after each other and divided, so a slow moment of the machine
    // tends to touch both: 9 ms over 6 ms gives 1.5. The median of 15 such ratios decides; the
    // times shown in the result are taken once more on their own and may divide to something
    // slightly different.
    const pairs = await rounds(15, async () => (await run('wholeSlide')) / (await run('photoAlone')))
    const times = median(pairs)
    const typing = median(await rounds(5, () => run('typing')))
    const bareFrame = median(await rounds(3, () => run('bareThumbnails')))
    const frame = median(await rounds(3, () => run('thumbnails')))
    return [
      {
        name: 'a slide with five layers',
        unit: 'ms',
        ours: await run('wholeSlide'),
        bare: await run('photoAlone'),
        goal: `${times.toFixed(1)} times its photo alone, at most 2`,
        met: times <= 2,
      },
      {
        name: 'measuring a text at each keystroke',
        unit: 'ms',
        ours: typing,
        bare: 0,
        goal: 'at most 4 ms',
        met: typing <= 4,
      },
      {
        name: 'longest frame while 100 thumbnails appear',
        unit: 'ms',
        ours: frame,
        bare: bareFrame,
        goal: 'at most 32 ms, or as long as with bare photos',
        met: frame <= Math.max(32, bareFrame),
      },
    ]
  })
}
