/*
 * Checks the order of the attached views, which pages are given up and what may play, using real
 * view objects in a hidden window. Each test gets a new window with an app view, a research view
 * and two account views, all but the app loaded from a small local server. A page that still has
 * the server's address was kept; one at about:blank was parked. The flags in busy stand for work
 * in progress and decide which pages survive when the app returns.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { BaseWindow, WebContentsView } from 'electron'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { openStandin } from '../../tests/support/open-standin.ts'
import { addressOf } from './page-tools.ts'
import { createViewLifecycle, type ViewLifecycle } from './view-lifecycle.ts'

const server = createServer((_request, response) =>
  response.setHeader('content-type', 'text/html').end('<p>Hi</p>'),
)
let address = ''
openStandin()

beforeAll(async () => {
  // Port 0 lets the system pick a free one, so the address can be put together only once the
  // server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
})
afterAll(() => void server.close())

let window: BaseWindow
let names: Map<unknown, string>
let lifecycle: ViewLifecycle
let accounts: Map<string, WebContentsView>
let research: WebContentsView
let busy: { publishing: boolean; researching: boolean; guided: boolean }
const onAccountParked = vi.fn()

beforeEach(async () => {
  onAccountParked.mockClear()
  window = new BaseWindow({ width: 1000, height: 700, show: false })
  // The first view is the app, the second the research view, the last two the accounts.
  const [appView, ...views] = [1, 2, 3, 4].map(() => new WebContentsView())
  research = views[0]!
  accounts = new Map([
    ['one', views[1]!],
    ['two', views[2]!],
  ])
  names = new Map([
    [appView, 'app'],
    [research, 'research'],
    ...[...accounts].map(([key, view]) => [view, key] as const),
  ])
  // The options below read this variable at each call, so a test may change a flag or replace the
  // whole object later on.
  busy = { publishing: false, researching: false, guided: false }
  await Promise.all(views.map((view) => view.webContents.loadURL(address)))
  lifecycle = createViewLifecycle({
    content: window.contentView,
    appView: appView!,
    researchView: research,
    accountViews: accounts,
    setBounds: (view) => view.setBounds({ x: 0, y: 54, width: 1000, height: 646 }),
    focusApp: () => {},
    keepAccountsAlive: () => busy.publishing,
    keepResearchAlive: () => busy.researching,
    keepLoaded: () => busy.guided,
    onAccountParked,
  })
  // Every test starts from the stack research app, with the app on top.
  lifecycle.attachResearch()
})

/** The attached views from the bottom up. */
const stack = () => window.contentView.children.map((view) => names.get(view)).join(' ')
/**
 * Polls, because the blank page takes a moment to load after a view is parked.
 */
const isParked = (view: WebContentsView) =>
  vi.waitFor(() => expect(view.webContents.getURL()).toBe('about:blank'))
const one = () => accounts.get('one')!

test('the user sees one view; the others go, and idle pages are given up when the app returns', async () => {
  lifecycle.show(research)
  expect(stack()).toBe('app research')
  lifecycle.show(one(), 'one')
  expect(stack()).toBe('research app one')
  expect(lifecycle.state()).toMatchObject({ foreground: 'one', browserVisible: true })
  lifecycle.hide()
  expect(stack()).toBe('research app')
  // Whoever comes back at once needs a new page.
  expect(addressOf(one())).toBe('')
  await Promise.all([isParked(one()), isParked(research)])
  // Once for each account, including two, which was never shown. The research page is parked
  // without a report.
  expect(onAccountParked).toHaveBeenCalledTimes(2)
})

test('what works goes on behind the app', async () => {
  busy = { publishing: true, researching: true, guided: false }
  // Showing an account muted also marks it as the one that stays attached when the app returns.
  lifecycle.show(one(), 'one', { muted: true })
  lifecycle.keepInBackground(accounts.get('two'))
  expect(stack()).toBe('two research app one')
  lifecycle.hide()
  // Both accounts are moved to the very bottom in turn, one first and then two, so two ends up
  // lowest.
  expect(stack()).toBe('two one research app')
  // From here on neither account counts as working, so hide detaches them although publishing is
  // still true. With parkAccounts off they keep their pages.
  lifecycle.finishBackground()
  lifecycle.hide({ parkAccounts: false })
  expect(stack()).toBe('research app')
  expect(onAccountParked).not.toHaveBeenCalled()
  expect([one(), research].map((view) => view.webContents.getURL())).toEqual([address, address])
})

test('pages stay loaded while their set-up is guided', async () => {
  busy.guided = true
  lifecycle.show(one(), 'one')
  lifecycle.hide()
  expect(one().webContents.getURL()).toBe(address)
  expect(onAccountParked).not.toHaveBeenCalled()
})

test('another research view takes the place of the old one, in front or behind', () => {
  lifecycle.show(research)
  const next = new WebContentsView()
  names.set(next, 'next')
  // The old view is handed back, detached but with its page intact, which is why it can be put in
  // again below.
  expect(lifecycle.replaceResearch(next)).toBe(research)
  expect(stack()).toBe('app next')
  expect(lifecycle.state().view).toBe(next)
  // A search may begin while its person looks at an account.
  lifecycle.show(one(), 'one')
  // An account is in front now, so the new research view slips in at the bottom and the foreground
  // stays.
  lifecycle.replaceResearch(research)
  expect(stack()).toBe('research app one')
})

test('nothing plays that the user does not look at, and nothing resumes by itself', async () => {
  const page = one().webContents
  // The second argument counts as a user gesture, so the browser's autoplay rules don't refuse
  // play(). A pause seen here thus comes from the lifecycle.
  const run = (code: string) => page.executeJavaScript(code, true)
  // A canvas stream gives a video without any media file. The final 0 is the result sent back,
  // since an element can't be.
  await run(`video = document.createElement('video'); document.body.append(video)
    canvas = document.createElement('canvas'); canvas.getContext('2d').fillRect(0, 0, 9, 9)
    video.srcObject = canvas.captureStream(10); 0`)
  const isPaused = (expected: boolean) => expect.poll(() => run('video.paused')).toBe(expected)
  const play = () => run('video.play().catch(() => {}); 0')

  await play()
  await isPaused(true)
  lifecycle.show(one(), 'one')
  await isPaused(true)
  // Unblocking reaches the page with a delay, and until then play() is paused again, so it is
  // tried until it lasts.
  await vi.waitFor(async () => {
    await play()
    expect(await run('video.paused')).toBe(false)
  })
  // Minimizing pauses even the view in front.
  lifecycle.suspend(true)
  await isPaused(true)
})
