/*
 * Measures the video studio in a browser: the frame rate while it plays, the delay when scrubbing,
 * and the longest frame while a shot is dragged. The built interface is served by a real service,
 * a draft of 35 slides is posted to it, and `openStudio` clicks through to the video with
 * captions. The three measurements then take turns on that one page for three rounds, and the
 * median of each is judged.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright'
import { startService } from '../../tests/support/start-service.ts'
import { findBrowser } from '../find-browser.ts'
import { root } from '../import-graph.ts'
import { atMost, type Benchmark, median } from './compare.ts'
import { buildTo } from './interface.ts'

const folder = join(root, 'dist/bench-video')

const slides = Array.from({ length: 35 }, (_, index) => ({
  title: `Gewohnheit ${index + 1}`,
  body: 'Ein Glas Wasser, bevor der Tag anfängt.',
  design: { background: index % 2 ? '#28422f' : '#5a3d2b', ink: '#ffffff', layout: 'centered' },
}))

/** The video studio as it is built, with a slideshow of 35 slides whose captions are spoken word by word. */
export async function videoBenchmarks(): Promise<Benchmark[]> {
  buildTo(folder)
  const service = await startService({ env: { RADAREZ_APP_FOLDER: folder } })
  const browser = await chromium.launch({ executablePath: findBrowser() })
  try {
    // Posted before the page opens, because the studio is reached through this draft in the
    // library.
    await service.request('/api/drafts', { body: { title: 'Ruhiger Morgen', brand: 'Seaside', slides } })
    const page = await browser.newPage({ viewport: { width: 1440, height: 900 } })
    await openStudio(page, service.url)
    const rounds = []
    // The measurements in a round run in the order written, each awaited, so playing has been
    // paused before the slider and the timeline are touched.
    for (let round = 0; round < 3; round++) {
      rounds.push({
        frames: await measurePlaying(page),
        scrubMs: await measureScrubbing(page),
        dragMs: await measureDragging(page),
      })
    }
    const framesPerSecond = median(rounds.map(({ frames }) => frames))
    return [
      {
        name: 'video preview while it plays',
        unit: 'frames/s',
        ours: framesPerSecond,
        bare: 0,
        goal: 'at least 30 frames/s',
        met: framesPerSecond >= 30,
      },
      atMost('scrubbing until the frame shows', 'ms', median(rounds.map(({ scrubMs }) => scrubMs)), 50),
      atMost(
        'longest frame while dragging one of 35 shots',
        'ms',
        median(rounds.map(({ dragMs }) => dragMs)),
        32,
      ),
    ]
  } finally {
    await browser.close()
    await service.stop()
    rmSync(folder, { recursive: true, force: true })
  }
}

/**
 * Leaves the page with the captions chosen and the preview finished rendering. The steps build on
 * each other: the video is opened from the export menu, and the caption controls are reached
 * through their tab.
 */
async function openStudio(page: Page, address: string): Promise<void> {
  // Runs before the page's own scripts, so they find these settings at their first look.
  await page.addInitScript(() => {
    localStorage.setItem('radarez:locale', 'en')
    localStorage.setItem('radarez:setup:v1', 'skipped')
    localStorage.setItem('radarez:whats-new:3.0', '1')
  })
  await page.goto(`${address}/#library`)
  await page.locator('main .deck-card-open').first().click()
  await page.getByRole('button', { name: 'Export' }).click()
  await page.getByRole('menuitem', { name: /video/i }).click()
  await page.getByRole('tab', { name: 'Captions' }).click()
  await page.getByRole('button', { name: /slide text/ }).click()
  await page.getByRole('button', { name: 'Karaoke' }).first().click()
  await page.mouse.move(700, 20)
  await page.locator('.video-preview canvas').waitFor()
  // Rendering may still be going on when the canvas appears; measuring then would count its work
  // too. It gets up to two minutes.
  await page.waitForFunction(() => !document.querySelector('.video-rendering'), undefined, {
    timeout: 120_000,
  })
}

/** Frames that reach the screen in a second, transitions among them. */
async function measurePlaying(page: Page): Promise<number> {
  await page.getByRole('button', { name: 'Play', exact: true }).click()
  const rate = await page.evaluate(async () => {
    const startedAt = performance.now()
    let frames = 0
    // Counts animation frames for five seconds and divides by the time that really passed: 300
    // frames in 5,000 ms are 60 a second.
    while (performance.now() - startedAt < 5000) {
      await new Promise(requestAnimationFrame)
      frames++
    }
    return (1000 * frames) / (performance.now() - startedAt)
  })
  await page.getByRole('button', { name: 'Pause', exact: true }).click()
  return rate
}

/** From the slider's move to the frame after it, anywhere in the video; the slowest of them. */
function measureScrubbing(page: Page): Promise<number> {
  return page.evaluate(async () => {
    const slider = document.querySelector<HTMLInputElement>('.video-transport input')
    // The setter comes from the prototype, because a framework may put a `value` property of its
    // own on the element to notice changes. Going past it makes the event below look like a move
    // by the user.
    const setValue = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set
    const times: number[] = []
    for (let step = 0; step < 40; step++) {
      // Begins right after a frame, so the steps start at a similar point between two frames.
      await new Promise(requestAnimationFrame)
      const startedAt = performance.now()
      // 37 and 40 share no divisor, so the 40 steps reach 40 different places in leaps: 0, then 37
      // × 2,600 = 96,200, then 34 × 2,600 = 88,400.
      setValue?.call(slider, String(((step * 37) % 40) * 2600))
      slider?.dispatchEvent(new Event('input', { bubbles: true }))
      await new Promise(requestAnimationFrame)
      times.push(performance.now() - startedAt)
    }
    // Sorted from fast to slow, index 37 of 40 is the third slowest, so two outliers do not decide
    // the result.
    return times.sort((a, b) => a - b)[37] ?? 0
  })
}

/**
 * Drags the fifth clip of the timeline with the real mouse while a loop in the page notes the
 * longest gap between frames.
 */
async function measureDragging(page: Page): Promise<number> {
  const clip = await page.locator('.timeline-clip').nth(4).boundingBox()
  if (!clip) throw new Error('The timeline has no clips.')
  const y = clip.y + 20
  await page.mouse.move(clip.x + 8, y)
  await page.mouse.down()
  await page.evaluate(() => {
    // A new object for each call, so the longest frame of an earlier round is not carried over.
    const frames = { longest: 0, last: performance.now() }
    Object.assign(window, { frames })
    requestAnimationFrame(function next(now) {
      frames.longest = Math.max(frames.longest, now - frames.last)
      frames.last = now
      requestAnimationFrame(next)
    })
  })
  // Ninety moves of 10 pixels each, ending 890 pixels right of where the clip was taken.
  for (let step = 0; step < 90; step++) await page.mouse.move(clip.x + 8 + step * 10, y)
  // Read while the button is still down, so the work of dropping the clip is not counted.
  const longest = await page.evaluate(
    () => (window as unknown as { frames: { longest: number } }).frames.longest,
  )
  await page.mouse.up()
  return longest
}
