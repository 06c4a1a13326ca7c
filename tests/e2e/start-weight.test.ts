import { fileURLToPath } from 'node:url'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { closeBrowser, newProfile, openPage } from '../support/open-page.ts'
import { type RunningService, startService } from '../support/start-service.ts'

const MOST_KB = 180

let service: RunningService

beforeAll(async () => {
  // What people get, and not what `npm test` makes of it.
  const folder = fileURLToPath(new URL('../../dist/app', import.meta.url))
  service = await startService({ env: { RADAREZ_APP_FOLDER: folder } })
})
afterAll(async () => {
  await closeBrowser()
  await service.stop()
})

test('a browser asks for at most 180 KB of compressed scripts before the first page shows', async () => {
  const profile = await newProfile()
  await profile.addInitScript(() => {
    new MutationObserver((_, observer) => {
      if (!document.querySelector('.rail-pages')) return
      observer.disconnect()
      Object.assign(window, { shownAt: performance.now() })
    }).observe(document, { childList: true, subtree: true })
  })
  const { page } = await openPage(service.url, { profile })
  await page.waitForFunction(() => 'shownAt' in window)
  const scripts = await page.evaluate(() => {
    const { shownAt } = window as unknown as { shownAt: number }
    return (
      (performance.getEntriesByType('resource') as PerformanceResourceTiming[])
        // The texts of data wait for an idle moment, which also comes while the service is slow to answer.
        .filter(({ name, startTime }) => /\.js$/.test(name) && startTime <= shownAt)
        .filter(({ name }) => !name.includes('/english-of-data-'))
        .map(({ name, encodedBodySize }) => ({ file: name.replace(/.*\//, ''), kb: encodedBodySize / 1000 }))
    )
  })
  expect(scripts.map(({ file }) => file.split('-')[0])).toContain('start')
  const total = scripts.reduce((sum, { kb }) => sum + kb, 0)
  const list = scripts.map(({ file, kb }) => `${file}: ${kb.toFixed(1)} KB`).join('\n')
  expect(total, `Load later what the first page can do without:\n${list}`).toBeLessThan(MOST_KB)
})

test('what follows the first page by itself brings no other page with it', async () => {
  const { page } = await openPage(service.url, { profile: await newProfile() })
  await page.locator('.starter-cover img').first().waitFor()
  await page.locator('.assistant-dock').waitFor({ state: 'attached' })
  await page.waitForLoadState('networkidle')
  const files = await page.evaluate(() =>
    performance.getEntriesByType('resource').map(({ name }) => name.replace(/.*\/|-.{8}\.js$/g, '')),
  )
  expect(files).toContain('after-start')
  // Whatever asks for these at each start belongs to AFTER_START in scripts/start-chunk.ts.
  expect(files.filter((name) => ['shared', 'dialogs'].includes(name))).toEqual([])
})

test('a page that opens asks the service for each thing once', async () => {
  const { page } = await openPage(`${service.url}/#plan`)
  // However long the rest takes, the service greets the page before that reads anything.
  const isGreeted = page.waitForResponse('**/api/events?*')
  await page.route('**/api/state?parts=', async (route) => {
    await isGreeted
    await route.continue()
  })
  const asked: string[] = []
  page.on('request', (request) => {
    const { pathname, search } = new URL(request.url())
    if (pathname.startsWith('/api/')) asked.push(pathname + search)
  })
  await page.reload()
  await page.getByRole('heading', { name: 'This week' }).waitFor()
  await page.waitForLoadState('networkidle')
  expect(asked).toContain('/api/publications')
  expect(asked).toEqual([...new Set(asked)])
})
