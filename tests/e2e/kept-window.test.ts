import { afterAll, beforeAll, expect, test } from 'vitest'
import { closeBrowser, closeProfilesBut, openPage } from '../support/open-page.ts'
import { type RunningService, startService } from '../support/start-service.ts'

let service: RunningService

beforeAll(async () => {
  service = await startService()
})
afterAll(async () => {
  await closeBrowser()
  await service.stop()
})

/** All that a page can find of an earlier one. */
const findings = () =>
  Promise.all([
    indexedDB.databases(),
    caches.keys(),
    navigator.permissions.query({ name: 'geolocation' }),
  ]).then(([databases, stores, { state }]) => ({
    cookie: document.cookie,
    local: Object.keys(localStorage).filter((key) => key.startsWith('left')),
    session: Object.keys(sessionStorage).filter((key) => key.startsWith('left')),
    databases: databases.map(({ name }) => name).filter((name) => name?.startsWith('left')),
    stores: stores.filter((name) => name.startsWith('left')),
    state,
    name: window.name,
    steps: history.length,
    isOnline: navigator.onLine,
    isStill: matchMedia('(prefers-reduced-motion: reduce)').matches,
    width: innerWidth,
    year: new Date().getFullYear(),
    added: Object.keys(window).filter((key) => key.startsWith('left')),
  }))

/** Only what came over the line has a size. */
const hasFetchedStart = () =>
  (performance.getEntriesByType('resource') as PerformanceResourceTiming[]).some(
    ({ name, transferSize }) => name.includes('/assets/start-') && transferSize > 0,
  )

test('a window that an earlier test was done with has the code still, and knows nothing of it', async () => {
  const { page } = await openPage(`${service.url}/#plan`)
  const fresh = await page.evaluate(findings)
  expect(await page.evaluate(hasFetchedStart)).toBe(true)
  const profile = page.context()

  await profile.addCookies([{ name: 'left', value: 'behind', url: service.url }])
  await profile.grantPermissions(['geolocation'])
  for (const target of [page, profile]) {
    await target.route('**/api/**', (route) => route.abort())
    await target.exposeFunction(target === page ? 'leftByPage' : 'leftByProfile', () => {})
    await target.addInitScript((name) => Object.assign(window, { [name]: true }), `left${target === page}`)
  }
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await page.clock.setFixedTime(new Date(2001, 1, 1))
  await page.setViewportSize({ width: 500, height: 500 })
  await page.goto(`${service.url}/#library`)
  await page.reload()
  await page.evaluate(async () => {
    window.name = 'left'
    localStorage.setItem('left', '1')
    sessionStorage.setItem('left', '1')
    // One more word at the last moment.
    addEventListener('pagehide', () => {
      sessionStorage.setItem('left late', '1')
      localStorage.setItem('left late', '1')
    })
    await caches.open('left')
    await new Promise((resolve) => {
      indexedDB.open('left').onsuccess = resolve
    })
  })
  await profile.setOffline(true)
  expect(await page.evaluate(findings)).not.toEqual(fresh)

  await closeProfilesBut([])
  const { page: next, complaints } = await openPage(`${service.url}/#plan`)
  expect(await next.evaluate(hasFetchedStart)).toBe(false)
  expect(await next.evaluate(findings)).toEqual(fresh)
  expect(await next.evaluate(async () => (await fetch('/api/workspaces')).status)).toBe(200)
  expect(complaints).toEqual([])
  expect(next.context().pages()).toEqual([next])
})
