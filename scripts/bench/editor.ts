/*
 * Builds the app, saves a show of 35 slides through the service and times the editor in a real
 * browser. One page serves the whole run: the opening rounds leave the editor closed, the first
 * frame measurement opens it again, and typing, undo and heap readings go on in that same editor.
 * The order of the steps therefore matters, and edits pile up from one to the next. Times are
 * taken inside the page, around animation frames, which keeps the round trips between this process
 * and the browser out of them.
 */
import { rmSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { type CDPSession, chromium, type Page } from 'playwright'
import { type RunningService, startService } from '../../tests/support/start-service.ts'
import { findBrowser } from '../find-browser.ts'
import { root } from '../import-graph.ts'
import { atMost, type Benchmark, median } from './compare.ts'
import { buildTo } from './interface.ts'

const folder = join(root, 'dist/bench-editor')
const SLIDES = 35

const shared = { visible: true, opacity: 1, rotation: 0 }

/** Twelve texts, four icons and four lines. */
const layers = Array.from({ length: 20 }, (_, index) => {
  // Four columns and five rows: index 6 is in column 2, row 1, at x 0.53 and y 0.47. The
  // measurements find elements by these ids, and `layer-5` and `layer-6` are both texts; a change
  // of the pattern has to keep them usable.
  const place = { id: `layer-${index}`, x: 0.05 + 0.24 * (index % 4), y: 0.36 + 0.11 * Math.floor(index / 4) }
  if (index % 5 === 3)
    return { ...place, ...shared, type: 'icon', name: 'heart', width: 0.08, height: 0.064, color: '#ffffff' }
  if (index % 5 === 4)
    return { ...place, ...shared, type: 'line', width: 0.2, height: 0.02, color: '#cbb8f4', strokeWidth: 8 }
  const text = { text: `Preis ${index} €`, font: 'inter', weight: 700, size: 36, color: '#ffffff' }
  return { ...place, ...shared, ...text, type: 'text', width: 0.2, height: 0.05, align: 'center' }
})

/** The editor as it is built, with a slideshow as large as one can be. */
export async function editorBenchmarks(): Promise<Benchmark[]> {
  buildTo(folder)
  const service = await startService({ env: { RADAREZ_APP_FOLDER: folder } })
  const browser = await chromium.launch({ executablePath: findBrowser() })
  try {
    await saveLargeShow(service)
    const page = await browser.newPage({ viewport: { width: 1440, height: 900 } })
    // Runs before the page's own scripts, so the settings are there at the first start. English is
    // needed because `measureOpening` finds the button by its name, Back.
    await page.addInitScript(() => {
      localStorage.setItem('radarez:locale', 'en')
      localStorage.setItem('radarez:setup:v1', 'skipped')
      localStorage.setItem('radarez:whats-new:3.0', '1')
    })
    await page.goto(`${service.url}/#library`)
    const openings = []
    for (let round = 0; round < 6; round++) openings.push(await measureOpening(page))
    // Gives the bare value for the frames below, and also opens the editor for everything after
    // it.
    const idle = await measureFrames(page, null)
    const moving = await measureFrames(page, '[data-sel-id="layer-5"]')
    const resizing = await measureFrames(page, '.stage-handle[data-handle="e"]')
    const turning = await measureFrames(page, '.stage-chrome-button')
    const frames = [...moving, ...resizing, ...turning].toSorted((a, b) => a - b)
    // Three runs of 180 give 540 frames; index 534 of the sorted list leaves the five slowest
    // above it.
    const slowest = frames[Math.floor(0.99 * frames.length)]!
    const keys = await measureTyping(page)
    const undos = await measureUndo(page)
    const session = await page.context().newCDPSession(page)
    const early = await heapAfter(page, session, 500)
    // These come on top of the first 500, which makes 2,000 edits.
    const late = await heapAfter(page, session, 1500)
    return [
      // The first one loads the editor.
      atMost('a slideshow of 35 slides until it can be edited', 'ms', median(openings.slice(1)), 300),
      {
        name: 'frame while dragging, resizing and turning',
        unit: 'ms',
        ours: median(frames),
        bare: median(idle),
        // A browser's frames come at 16.67 ms, give or take its clock.
        goal: 'median at most 16.7 ms',
        met: Math.round(10 * median(frames)) <= 167,
      },
      atMost('99 of 100 such frames', 'ms', slowest, 33),
      atMost('a keystroke on the slide until it shows', 'ms', median(keys), 17),
      atMost('undo until it shows', 'ms', median(undos), 50),
      {
        name: 'heap after 2,000 edits',
        unit: 'MB',
        ours: late,
        bare: early,
        goal: 'at most 5 % more than after 500',
        met: late <= 1.05 * early,
      },
    ]
  } finally {
    await browser.close()
    await service.stop()
    rmSync(folder, { recursive: true, force: true })
  }
}

/**
 * The photo is uploaded first because the slides need the address that comes back. All 35 slides
 * share that one picture and the same 20 layers, which makes 700 layers in the draft.
 */
export async function saveLargeShow(service: RunningService): Promise<void> {
  const photo = await readFile(join(root, 'public/ui/starter/home-1.jpg'), 'base64')
  const { body } = await service.request('/api/vault', {
    body: { data: `data:image/jpeg;base64,${photo}`, name: 'Sofa' },
  })
  const slides = Array.from({ length: SLIDES }, (_, index) => ({
    title: `Gewohnheit ${index + 1}`,
    body: 'Ein Glas Wasser, bevor der Tag anfängt.',
    image: body.url,
    design: { titleTextLook: 'tiktok-classic', titleColor: '#ffffff', titleFontSize: 80 },
    layers,
  }))
  await service.request('/api/drafts', { body: { title: 'Ruhiger Morgen', slides } })
}

/** From the click on the card to the frame in which the slide's texts can be taken. */
async function measureOpening(page: Page): Promise<number> {
  await page.locator('main .deck-card-open').first().waitFor()
  // Lets work that the list still has to do pass, so that it isn't counted as part of the opening.
  await page.waitForTimeout(1500)
  const ms = await page.evaluate(async () => {
    const startedAt = performance.now()
    document.querySelector<HTMLElement>('main .deck-card-open')?.click()
    while (!document.querySelector('.slide-stage [data-sel-id]')) await new Promise(requestAnimationFrame)
    // The texts were found in a frame's callback, before that frame was painted. The next callback
    // comes after the painting.
    await new Promise(requestAnimationFrame)
    return performance.now() - startedAt
  })
  await page.waitForTimeout(2500)
  await page.getByRole('button', { name: 'Back', exact: true }).click()
  await page.locator('main .deck-card-open').first().waitFor()
  return ms
}

/** The time between frames while an element or handle follows the pointer, or while nothing happens. */
async function measureFrames(page: Page, grabbed: string | null): Promise<number[]> {
  // Only the first call has to open the editor; later ones find the stage and go straight to the
  // grip.
  if ((await page.locator('.slide-stage').count()) === 0) {
    await page.locator('main .deck-card-open').first().click()
    await page.locator('.slide-stage [data-sel-id]').first().waitFor()
    await page.waitForTimeout(4000)
  }
  // With nothing grabbed the pointer rests near the window's corner; the zero size makes the
  // centre below the same point.
  const box = grabbed
    ? await page.locator(grabbed).first().boundingBox()
    : { x: 4, y: 4, width: 0, height: 0 }
  if (!box) throw new Error(`Nothing to grab at ${grabbed}.`)
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2]
  await page.mouse.move(x, y)
  if (grabbed) await page.mouse.down()
  const times = await page.evaluate(
    async ([startX, startY, moves]) => {
      // Resolves with the frame's own timestamp, so the differences are distances between frames
      // and not between the moments at which callbacks got to run.
      const frame = () => new Promise<number>(requestAnimationFrame)
      const deltas: number[] = []
      let last = await frame()
      for (let step = 1; step <= 180; step++) {
        // Swings around the grip point without drifting away: step 20 is about 50 px right and 40
        // px down of it. The press was a real one by the browser's mouse, while these moves are
        // sent from inside the page, one before each frame.
        const [dx, dy] = [60 * Math.sin(step / 20), 40 * Math.sin(step / 13)]
        const at = { clientX: Number(startX) + dx, clientY: Number(startY) + dy, pointerId: 1 }
        // The idle run does the same sums and waits but sends nothing, so the two differ by what
        // the editor does with a move.
        if (moves) window.dispatchEvent(new PointerEvent('pointermove', at))
        const now = await frame()
        deltas.push(now - last)
        last = now
      }
      return deltas
    },
    [x, y, grabbed !== null] as const,
  )
  if (grabbed) await page.mouse.up()
  await page.waitForTimeout(1500)
  return times
}

/** From the frame in which a key comes to the next: one frame, unless drawing what it wrote took longer. */
async function measureTyping(page: Page): Promise<number[]> {
  await page.locator('[data-sel-id="title"]').dblclick()
  await page.locator('.stage-field').waitFor()
  const times = await page.evaluate(async () => {
    const frame = () => new Promise<number>(requestAnimationFrame)
    const deltas: number[] = []
    for (const letter of 'morgens und abends ein glas wasser') {
      // Both ends are frame timestamps, so a result is a whole number of frames. At 60 Hz that is
      // about 16.7 ms, just within the limit of 17, or about 33 ms when one frame is missed.
      const pressedAt = await frame()
      // As a key does.
      document.execCommand('insertText', false, letter)
      deltas.push((await frame()) - pressedAt)
      // Keeps the letters apart, so that one letter's later work doesn't fall into the next one's
      // time.
      await new Promise((resolve) => setTimeout(resolve, 60))
    }
    return deltas
  })
  await page.keyboard.press('Escape')
  return times
}

/**
 * Toggles the lock of one element twelve times by keyboard, then clicks undo as many times, so
 * that each timed click has a step to take back.
 */
async function measureUndo(page: Page): Promise<number[]> {
  await page.waitForTimeout(1000)
  await page.locator('[data-sel-id="layer-5"]').click()
  for (let edit = 0; edit < 12; edit++) await page.keyboard.press('Alt+Shift+L')
  return page.evaluate(async () => {
    const frame = () => new Promise(requestAnimationFrame)
    const button = document.querySelector<HTMLElement>('.editor-head [aria-keyshortcuts^="Control+Z"]')
    const times: number[] = []
    for (let step = 0; step < 12; step++) {
      await new Promise((resolve) => setTimeout(resolve, 200))
      // Starting in a frame's callback gives each click the same position within a frame. The time
      // then runs to the next callback, about one frame if the undo fits into it.
      await frame()
      const startedAt = performance.now()
      button?.click()
      await frame()
      times.push(performance.now() - startedAt)
    }
    return times
  })
}

/** Moves an element, and locks and unlocks it, each a step of its own. */
async function heapAfter(page: Page, session: CDPSession, edits: number): Promise<number> {
  await page.locator('[data-sel-id="layer-6"]').click()
  await page.evaluate(async (count) => {
    for (let edit = 0; edit < count; edit++) {
      // A cycle of four: lock, unlock, left, right. After it the element is unlocked and back in
      // its place, so with counts divisible by four, as 500 and 1500 are, both readings see the
      // same slide and differ by what the edits left behind.
      const press =
        edit % 4 < 2
          ? { key: 'L', altKey: true, shiftKey: true }
          : { key: edit % 4 === 2 ? 'ArrowLeft' : 'ArrowRight' }
      // Looked up anew for each edit, as drawing may have replaced the element. The event bubbles,
      // so handlers further up receive it too.
      document
        .querySelector('[data-sel-id="layer-6"]')
        ?.dispatchEvent(new KeyboardEvent('keydown', { ...press, bubbles: true, cancelable: true }))
      // One frame for each edit, so that edits are drawn one by one and not merged.
      await new Promise(requestAnimationFrame)
    }
  }, edits)
  await page.waitForTimeout(3000)
  await session.send('Performance.enable')
  // Collecting first makes the reading count what is still held, not what merely awaits
  // collection.
  for (let round = 0; round < 2; round++) await session.send('HeapProfiler.collectGarbage')
  const { metrics } = await session.send('Performance.getMetrics')
  // The metric is in bytes: 52,000,000 becomes 52 MB.
  return (metrics.find(({ name }) => name === 'JSHeapUsedSize')?.value ?? 0) / 1e6
}
