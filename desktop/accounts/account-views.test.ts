import { BaseWindow, WebContentsView } from 'electron'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { AccountProfile } from '../../src/models/bridge/account-types.ts'
import { openStandin } from '../../tests/support/open-standin.ts'
import { type PlatformPages, startPlatformPages } from '../../tests/support/platform-pages.ts'
import type { NativePublisher, Parts } from '../parts.ts'
import { createTrustedInput } from '../publisher/driver/trusted-input.ts'
import { desk } from '../standin/desk.ts'
import { program } from '../standin/program.ts'
import { createViewStack, type ViewStack } from '../window/view-stack.ts'
import { createProfileViews, loadAccountPage, type ProfileViews } from './account-views.ts'

openStandin()

const HOME = 'https://www.tiktok.com/'
const profile: AccountProfile = {
  id: 'loma',
  workspaceId: 'main',
  platform: 'tiktok',
  expectedHandle: '',
  partition: 'persist:loma',
  legacy: false,
  createdAt: '2026-01-01T00:00:00.000Z',
}

const pages: Record<string, string> = {
  '/upload': `<a href="/home">Home</a><script>onbeforeunload = (event) => event.preventDefault()</script>`,
}

let platforms: PlatformPages
let window: BaseWindow
let parts: Parts
let stack: ViewStack
let views: ProfileViews

beforeAll(async () => {
  platforms = await startPlatformPages(['www.tiktok.com', 'www.instagram.com'], (_host, path) =>
    path === '/away' ? { location: 'https://www.instagram.com/' } : (pages[path] ?? 'A page'),
  )
  program.switches.push(...platforms.switches)
})
afterAll(() => platforms.close())

beforeEach(() => {
  window = new BaseWindow({ width: 1200, height: 800, show: false })
  const appView = new WebContentsView()
  parts = {}
  stack = createViewStack({
    window,
    appView,
    researchPartition: 'persist:research',
    parts,
    announce: () => {},
    onAccountParked: (view) => views.scheduleAccountViewRetirement(view),
  })
  views = createProfileViews({ window, appView, stack, parts })
})
afterEach(() => {
  vi.useRealTimers()
  stack.closePages()
})

test('a page of an account never leaves its platform, nor its view', async () => {
  const view = views.viewOf(profile)
  const page = view.webContents
  await page.loadURL(HOME)
  /** The page may move on before it can answer. */
  const act = (code: string) => page.executeJavaScript(`${code}; 0`, true).catch(() => {})
  await act(`open('https://www.instagram.com/'); location.href = 'https://www.instagram.com/'`)
  await act(`location.href = '/away'`)
  await expect.poll(() => platforms.requests).toContain('www.tiktok.com/away')
  expect(page.getURL()).toBe(HOME)
  await act(`open('${HOME}@loma')`)
  await expect.poll(() => stack.browserState()).toMatchObject({ surface: 'loma', url: `${HOME}@loma` })
  expect(platforms.requests.filter((request) => request.startsWith('www.instagram.com'))).toEqual([])
})

test('the program leaves an unfinished upload, a click of its user does not', async () => {
  const view = views.viewOf(profile)
  const page = view.webContents
  await loadAccountPage(view, `${HOME}upload`)
  const refused = vi.fn()
  page.on('will-prevent-unload', refused)
  await page.executeJavaScript(`document.querySelector('a').click(); 0`, true)
  await expect.poll(() => refused.mock.calls.length).toBe(1)
  expect(page.getURL()).toBe(`${HOME}upload`)
  await loadAccountPage(view, `${HOME}messages`)
  expect(page.getURL()).toBe(`${HOME}messages`)
})

test('only the page that its user looks at may ask something', async () => {
  const view = views.viewOf(profile)
  const page = view.webContents
  await loadAccountPage(view, HOME)
  const ask = () => page.executeJavaScript(`[confirm('Leave?'), prompt('Why?')]`)
  expect(await ask()).toEqual([false, null])
  // Typing behind the app, the program has the page believe that somebody is there.
  const input = createTrustedInput(page)
  await input.emulateFocus(true)
  await expect.poll(() => page.executeJavaScript('document.hasFocus()')).toBe(true)
  expect(await ask()).toEqual([false, null])
  await input.emulateFocus(false)
  await input.release()
  window.show()
  stack.setShownView(view)
  const answer = page.executeJavaScript(`confirm('Leave?')`)
  await expect.poll(() => desk.pageDialogs.map(({ message }) => message)).toEqual(['Leave?'])
  desk.pageDialogs.pop()?.answer(true)
  expect(await answer).toBe(true)
})

test('a page that is loaded for a check covers nothing that its user sees', () => {
  const view = views.viewOf(profile)
  stack.setShownView(view)
  const check = views.createPreflightView(profile)
  expect(window.contentView.children.at(-1)).toBe(view)
  views.disposePreflightView(check)
})

test('a view that has been parked for three minutes is closed, unless it is used or may be needed', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const threeMinutes = () => vi.advanceTimersByTime(180_000)
  const isThere = () => stack.accountViews.has('loma')
  const publisher = { isActive: () => true } as NativePublisher
  const view = views.viewOf(profile)
  views.scheduleAccountViewRetirement(view)
  parts.publisher = publisher
  threeMinutes()
  expect(isThere()).toBe(true)
  parts.publisher = undefined
  expect(views.viewOf(profile)).toBe(view)
  threeMinutes()
  expect(isThere()).toBe(true)
  views.scheduleAccountViewRetirement(view)
  vi.advanceTimersByTime(100_000)
  views.scheduleAccountViewRetirement(view)
  vi.advanceTimersByTime(80_000)
  expect(isThere()).toBe(false)
  expect(views.viewOf(profile)).not.toBe(view)
})

test('removing an account that is in front brings the app back', () => {
  const view = views.viewOf(profile)
  stack.setShownView(view)
  views.closeViewOf(profile)
  expect(stack.browserState()).toMatchObject({ browserVisible: false, surface: 'app' })
  expect(stack.accountViews.size).toBe(0)
})
