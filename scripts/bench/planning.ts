/*
 * Measures how smoothly the calendar moves with 500 planned posts in it. A data directory gets 100
 * pictures and the posts that share them, and a service starts on it with a fresh build. Three
 * rounds then each open a new browser, turn weeks, scroll and drag, and report their longest
 * frame; the median has to stay within 32 ms. The library must be filled before the service
 * starts.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { openDocumentStore } from '../../server/core/document-store.ts'
import type { ScheduleJob } from '../../src/models/planning/schedule-job.ts'
import { weekStart } from '../../src/screens/plan/week-model.ts'
import { closeBrowser, openPage } from '../../tests/support/open-page.ts'
import { type RunningService, startService } from '../../tests/support/start-service.ts'
import { root } from '../import-graph.ts'
import { atMost, type Benchmark, median } from './compare.ts'
import { buildTo } from './interface.ts'
import { fillLibrary } from './library.ts'
import { inFolder } from './service.ts'

const folder = join(root, 'dist/bench-plan')
const WEEKS = 5
const POSTS = 500

/** Planned posts with pictures, spread over the weeks that the calendar shows. */
function fillPlan(data: string, pictures: readonly string[]): void {
  const store = openDocumentStore({ file: join(data, 'library.sqlite') })
  // Counting from the start of the current week puts some posts in the past and the others ahead,
  // on whatever day this runs.
  const monday = weekStart().getTime()
  const at = new Date().toISOString()
  store.transaction(() => {
    for (let index = 0; index < POSTS; index++) {
      const id = `planned-${index}`
      // Spreads the posts evenly over 35 days, one every 100.8 minutes: post 250 lies 17.5 days
      // after the start, and post 499 still falls within the fifth week.
      const slotAt = new Date(monday + (index / POSTS) * WEEKS * 7 * 86_400_000).toISOString()
      // Both are ISO strings in UTC of the same length, so comparing them as text compares the
      // times.
      const isOver = slotAt < at
      store.put('publication', {
        id,
        workspaceId: 'main',
        draftId: id,
        title: `Ruhiger Morgen ${index}`,
        status: isOver ? 'published' : 'scheduled',
        scheduledAt: slotAt,
        scheduleMode: 'auto-at-slot',
        transport: 'desktop',
        channels: { tiktok: { status: isOver ? 'published' : 'ready' } },
        images: [`/media/${pictures[index % pictures.length]}`],
        createdAt: at,
        updatedAt: at,
      })
      // The job shares its id with the publication and takes its state from the same isOver, so
      // the two agree: published goes with sent, scheduled with scheduled.
      store.put('schedule-job', {
        id,
        workspaceId: 'main',
        publicationId: id,
        draftId: id,
        draftHash: '',
        title: `Ruhiger Morgen ${index}`,
        channels: ['tiktok', 'instagram'],
        accountKeys: {},
        slotAt,
        timezone: 'UTC',
        idempotencyKey: id,
        state: isOver ? 'sent' : 'scheduled',
        attempts: 0,
        history: [],
        createdAt: at,
        updatedAt: at,
      } satisfies ScheduleJob)
    }
  })
  store.close()
}

/** Turns the weeks, scrolls and drags a post, and returns the longest frame. */
async function measurePlan(service: RunningService): Promise<number> {
  try {
    const { page } = await openPage(`${service.url}/#plan`)
    await page.locator('.plan-card').first().waitFor()
    const next = page.locator('.plan-week-turn button').last()
    // What is measured is a calendar in use, not its first pictures.
    for (let week = 1; week < WEEKS; week++) await next.click()
    // Four turns forward and four back: every week has been shown once, and the measured part
    // starts from the first again.
    for (let week = 1; week < WEEKS; week++) await page.locator('.plan-week-turn button').first().click()
    // Brings along what Playwright measures with, which would otherwise load in the middle.
    await page.locator('.plan-card').first().boundingBox()
    await page.waitForTimeout(1500)
    // Only now does the counting begin, so loading and the first visit to each week stay out of
    // it. The loop keeps asking for frames until the page closes, and its result waits on window.
    await page.evaluate(() => {
      const frames = { longest: 0, last: performance.now() }
      Object.assign(window, { frames })
      requestAnimationFrame(function next(now) {
        frames.longest = Math.max(frames.longest, now - frames.last)
        frames.last = now
        requestAnimationFrame(next)
      })
    })
    for (let week = 1; week < WEEKS; week++) {
      await next.click()
      await page.mouse.move(800, 500)
      // Ten steps down and ten back up, so that each week is left at the top.
      for (let step = 0; step < 20; step++) {
        await page.mouse.wheel(0, step < 10 ? 300 : -300)
        await page.waitForTimeout(16)
      }
    }
    // The calendar stands at the fifth week here, so the dragged card is one of the last posts.
    const box = await page.locator('.plan-card').first().boundingBox()
    if (!box) throw new Error('No post in the last week.')
    await page.mouse.move(box.x + 30, box.y + 60)
    await page.mouse.down()
    // Sixty small moves, up to 590 pixels to the right and 177 down, give the page work over many
    // frames instead of one jump.
    for (let step = 0; step < 60; step++) await page.mouse.move(box.x + 30 + step * 10, box.y + 80 + step * 3)
    // Escape comes before the button is let go. All rounds share one library, and a post dropped
    // elsewhere could change what the next round measures.
    await page.keyboard.press('Escape')
    await page.mouse.up()
    return await page.evaluate(() => (window as unknown as { frames: { longest: number } }).frames.longest)
  } finally {
    await closeBrowser()
  }
}

export async function planBenchmark(): Promise<Benchmark[]> {
  buildTo(folder)
  return inFolder(async (data) => {
    const pictures = await fillLibrary(data, { posts: 0, drafts: 0, images: 100 })
    fillPlan(data, pictures)
    const service = await startService({ data, env: { RADAREZ_APP_FOLDER: folder } })
    try {
      const frames = []
      for (let round = 0; round < 3; round++) frames.push(await measurePlan(service))
      return [atMost('longest frame in a calendar of 500 posts', 'ms', median(frames), 32)]
    } finally {
      await service.stop()
      rmSync(folder, { recursive: true, force: true })
    }
  })
}
