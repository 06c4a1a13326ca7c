/*
 * Checks the splash window from outside, with mouse events and DOM queries sent over the debugger
 * protocol. The first test takes one window through start, failure, retry, a second failure and
 * closing, so its later steps build on what the earlier ones left. The second closes a window and
 * then lets its page report that it has loaded.
 */
import { fileURLToPath } from 'node:url'
import { expect, test, vi } from 'vitest'
import { openStandin } from '../../tests/support/open-standin.ts'
import { createSplash, type Splash } from './splash.ts'

openStandin()

const root = fileURLToPath(new URL('../..', import.meta.url))

async function click({ window }: Splash, x: number, y: number): Promise<void> {
  const page = window.webContents
  // Attaching twice throws, and several helpers share the page, so whichever comes first attaches.
  if (!page.debugger.isAttached()) page.debugger.attach('1.3')
  for (const type of ['mousePressed', 'mouseReleased']) {
    await page.debugger.sendCommand('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount: 1 })
  }
}

/** The page runs no scripts, so its text is read from outside. */
async function textOf({ window }: Splash): Promise<string> {
  const page = window.webContents
  if (!page.debugger.isAttached()) page.debugger.attach('1.3')
  const { root } = await page.debugger.sendCommand('DOM.getDocument', { depth: -1 })
  const { outerHTML } = await page.debugger.sendCommand('DOM.getOuterHTML', { nodeId: root.nodeId })
  // The style block goes first, since removing tags alone would leave its rules in the text.
  // Entities stay as they are, which is why the test below looks for &lt;is&gt;.
  return outerHTML.replace(/<style>.*<\/style>/s, '').replace(/<[^>]*>/g, ' ')
}

/**
 * Doesn't attach the debugger itself: textOf or click must have run on this window before.
 */
async function endOfButtons({ window }: Splash): Promise<number> {
  const { debugger: page } = window.webContents
  const { root } = await page.sendCommand('DOM.getDocument')
  const { nodeId } = await page.sendCommand('DOM.querySelector', { nodeId: root.nodeId, selector: 'nav' })
  const { model } = await page.sendCommand('DOM.getBoxModel', { nodeId })
  // The border is four corners as x, y pairs, clockwise from the top left, so the last number is
  // the bottom edge.
  return model.border.at(-1)
}

test('a failed start offers another try, and closing the window means to quit', async () => {
  const onClosedByUser = vi.fn()
  const splash = createSplash({ locale: 'de', root, onClosedByUser })
  await vi.waitFor(async () => expect(await textOf(splash)).toContain('Wird gestartet …'))

  const choice = splash.showFailure()
  await vi.waitFor(async () =>
    expect(await textOf(splash)).toMatch(/Start fehlgeschlagen.*Erneut versuchen.*Beenden/s),
  )
  // Somewhere in the row of the two buttons; the left one is the main one. A second click answers no later question.
  await vi.waitFor(async () => {
    // Clicks may come before the failure page has loaded, so they are repeated until one counts.
    await Promise.all([click(splash, 180, 232), click(splash, 180, 232)])
    expect(await Promise.race([choice, 'waiting'])).toBe('retry')
  })
  // 18 characters times 30 make 540, well over the 120 from which the page uses its compact
  // layout.
  const second = splash.showFailure('A disk <is> full. '.repeat(30))
  await vi.waitFor(async () => expect(await textOf(splash)).toContain('A disk &lt;is&gt; full.'))
  expect(await endOfButtons(splash)).toBeLessThan(splash.window.getBounds().height)
  // Closes the window itself rather than calling splash.close(), so it counts as the user's doing.
  splash.window.close()
  expect(await second).toBe('quit')
  expect(onClosedByUser).toHaveBeenCalledOnce()
})

test('a page that arrives as its window closes doesn’t end the program', () => {
  const splash = createSplash({ locale: 'de', root, onClosedByUser: () => {} })
  const page = splash.window.webContents
  splash.close()
  page.emit('did-finish-load')
})
