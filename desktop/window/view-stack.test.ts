/*
 * Checks how the view stack lays out the browser beside the guide, when it gives up account pages,
 * and who gets the keyboard. Most tests build a stack with aStack and hand in just the parts whose
 * answers matter, such as a busy search or a pending account check. They then act as the interface
 * would, through calls like setBrowserVisible and setAccountGuide, and read the outcome from
 * bounds, addresses and browserState. Parking takes a moment, so it is polled for.
 */
import { BaseWindow, WebContentsView } from 'electron'
import { expect, test, vi } from 'vitest'
import { openStandin } from '../../tests/support/open-standin.ts'
import type { AccountController, Parts, PublicationPreview, ResearchEngine } from '../parts.ts'
import { desk } from '../standin/desk.ts'
import { createViewStack } from './view-stack.ts'

openStandin()

/**
 * Parts left out stay undefined, so a test shows what the stack does without them. The app view
 * can be passed in by tests that load or zoom it.
 */
function aStack(width: number, parts: Parts = {}, appView = new WebContentsView()) {
  const window = new BaseWindow({ width, height: 700, show: false })
  const options = { window, appView, researchPartition: 'persist:research', parts }
  return createViewStack({ ...options, announce: vi.fn(), onAccountParked: vi.fn() })
}

// With 1000 pixels the guide's 360 leave 640. With 700 they would leave 340, but the browser is
// still given 480.
for (const [width, besideGuide] of [
  [700, 480],
  [1000, 640],
]) {
  test(`the guide leaves a browser in a window of ${width} pixels ${besideGuide} of them, while it is there`, async () => {
    const appView = new WebContentsView()
    const stack = aStack(width!, {}, appView)
    const view = stack.lifecycle.researchView()
    // The toolbar takes the top 54 pixels, which leaves 646 of the height of 700.
    expect(view.getBounds()).toEqual({ x: 0, y: 54, width, height: 646 })
    expect(stack.setAccountGuide(true)).toEqual({ open: true, width: 360 })
    expect(view.getBounds().width).toBe(besideGuide)
    stack.setAccountGuide(false)
    expect(view.getBounds().width).toBe(width)
    stack.setAccountGuide(true)
    // A newly loaded interface has no guide open, so the browser gets its full width back without
    // being told.
    await appView.webContents.loadURL('data:text/html,loaded again')
    expect(view.getBounds().width).toBe(width)
  })
}

// Toolbar and guide grow with the zoom: at 1.5 they take 54 × 1.5 = 81 and 360 × 1.5 = 540 pixels,
// leaving 1280 − 540 = 740. At 2 they take 108 and 720, leaving 560.
test.each([
  { zoom: 1.5, width: 1280, shown: { y: 81, width: 740 } },
  { zoom: 1.5, width: 900, shown: { y: 81, width: 360 } },
  { zoom: 2, width: 1280, shown: { y: 108, width: 560 } },
])(
  'at $zoom times its size, the interface keeps its toolbar and guide free in a window of $width pixels',
  ({ zoom, width, shown }) => {
    const appView = new WebContentsView()
    const stack = aStack(width, {}, appView)
    stack.setAccountGuide(true)
    appView.webContents.setZoomFactor(zoom)
    // The interface says so again once it has another size.
    stack.setAccountGuide(true)
    expect(stack.lifecycle.researchView().getBounds()).toMatchObject(shown)
  },
)

test.each([false, true])('a link takes no page away from a search (one works: %s)', (isBusy) => {
  const stack = aStack(1000, { research: { isBusy: () => isBusy } as ResearchEngine })
  // The result tells whether the link was opened; while a search works, the browser doesn't even
  // come to the front.
  expect(stack.openLink('https://www.tiktok.com/@maker')).toBe(!isBusy)
  expect(stack.browserState().browserVisible).toBe(!isBusy)
})

test('an account is looked at once more before its page is given up', async () => {
  // Held open by the test, so it decides when the check of the account ends.
  const check = Promise.withResolvers<null>()
  const recheckOpened = vi.fn((): Promise<null> | null => check.promise)
  const stack = aStack(1000, {
    accounts: { recheckOpened } as Partial<AccountController> as AccountController,
  })
  const view = new WebContentsView()
  // A view must be in accountViews before it can be shown, even when a key is passed along.
  expect(() => stack.setShownView(view, 'profile')).toThrow('The account window isn’t linked to a profile.')
  stack.accountViews.set('profile', view)
  await view.webContents.loadURL('data:text/html,signed in')
  // No key this time: the surface profile is found from the entry in accountViews.
  stack.setShownView(view)
  expect(stack.browserState()).toMatchObject({ surface: 'profile', browserVisible: true })

  stack.setBrowserVisible(false)
  // The second call finds no check to start, yet it must not park the page while the first check
  // is still running.
  recheckOpened.mockReturnValue(null)
  // The interface says so again with every change of its page.
  stack.setBrowserVisible(false)
  expect(stack.browserState()).toMatchObject({ surface: 'app', url: '' })
  // Nothing is supposed to happen, which can't be polled for, so a page given up too early gets 50
  // ms to show it.
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(view.webContents.getURL()).toContain('signed')
  check.resolve(null)
  await vi.waitFor(() => expect(view.webContents.getURL()).toBe('about:blank'))
})

test('the filled composer of a stopped run stays, whatever its person does in the app', async () => {
  const [composer, other] = [new WebContentsView(), new WebContentsView()]
  // Filled but not active: the run has stopped and its composer still holds what was entered.
  const preview: PublicationPreview = {
    isFilled: (view) => view === composer,
    isActive: () => false,
    preparePublication: vi.fn(),
  }
  const stack = aStack(1000, { preview })
  for (const view of [composer, other]) {
    stack.accountViews.set(`profile-${view.webContents.id}`, view)
    await view.webContents.loadURL('data:text/html,composer')
  }
  stack.setBrowserVisible(false)
  // Waiting for the other page to go proves that parking has taken place, so the composer was
  // spared and not merely early.
  await vi.waitFor(() => expect(other.webContents.getURL()).toBe('about:blank'))
  expect(composer.webContents.getURL()).toContain('composer')
  // As when they go on in another brand.
  stack.closeAccountViews()
  expect([...stack.accountViews.values()]).toEqual([composer])
  expect(composer.webContents?.getURL()).toContain('composer')
})

test('a page that closes itself leaves a browser that opens again', async () => {
  const stack = aStack(1000)
  stack.setBrowserVisible(true)
  const page = stack.lifecycle.researchView().webContents
  await page.loadURL('data:text/html,signed in')
  // Pages may do so only where the user can't step back.
  page.navigationHistory.clear()
  // The page goes away while its own script runs, so the call may reject.
  page.executeJavaScript('close()').catch(() => {})
  await vi.waitFor(() => expect(stack.browserState()).toMatchObject({ error: 'Browser unavailable' }))
  stack.setBrowserVisible(false)
  stack.setBrowserVisible(true)
  // The empty address shows that the browser starts over with a new page instead of the one that
  // closed itself.
  expect(stack.browserState()).toMatchObject({ browserVisible: true, surface: 'research', url: '' })
  expect(stack.browserState().error).toBeUndefined()
})

test('pages behind the app leave the keyboard where it is, also in other programs', async () => {
  // Not hidden like the windows of aStack, since keyboard focus is what counts here.
  const window = new BaseWindow({ width: 1000, height: 700 })
  const appView = new WebContentsView()
  const options = { window, appView, researchPartition: 'persist:research', parts: {} }
  const stack = createViewStack({ ...options, announce: vi.fn(), onAccountParked: vi.fn() })
  const research = stack.lifecycle.researchView().webContents
  await appView.webContents.loadURL('data:text/html,app')
  await stack.loadResearch('data:text/html,platform')
  expect(appView.webContents.isFocused()).toBe(true)
  // Even a page that asks for the focus itself doesn't keep it while the app is in front.
  research.focus()
  expect(appView.webContents.isFocused()).toBe(true)

  desk.leave()
  await stack.loadResearch('data:text/html,next')
  stack.lifecycle.hide()
  // Neither loading a page nor returning to the app may pull the window forward while its user is
  // elsewhere.
  expect(window.isFocused()).toBe(false)
  // When the user comes back, the keyboard belongs to the app until the browser is shown, and then
  // to the research page.
  window.focus()
  expect(appView.webContents.isFocused()).toBe(true)
  stack.setBrowserVisible(true)
  expect(research.isFocused()).toBe(true)
})
