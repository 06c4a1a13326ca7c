/*
 * Runs the back catcher against the browser's real history, with a popstate listener in place of
 * the app's own routing. Each test begins on `#workspace` as the start entry. The layer tests open
 * a layer, which puts a catching entry on top, and close it again, which starts the catcher's wait
 * before it steps off. Into that wait or step falls a new page or a scroll, and neither may be
 * undone. The last test checks the step gate and the modal stack instead.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { markStartEntry, recordPage, stepHistory, syncHistoryEntry } from '../../clients/page-history.ts'
import { pushLayer } from '../../kit/floating/layer-stack.ts'
import { enterModalStack } from '../../kit/modal-stack.ts'
import { createBackCatcher } from './back-catcher.ts'
import { createStepGate } from './step-gate.ts'

let page: string
let catcher: ReturnType<typeof createBackCatcher>
/**
 * The address is read only when the step was not the catcher's own, so that one leaves `page`
 * alone. The pattern drops the leading `#` and all from the question mark on:
 * `#settings?section=about` gives `settings`.
 */
function follow(): void {
  syncHistoryEntry()
  if (!catcher.arrived()) page = location.hash.replace(/^#|\?.*/g, '')
}

beforeEach(() => {
  page = 'workspace'
  history.replaceState(null, '', '#workspace')
  markStartEntry(page)
  catcher = createBackCatcher(
    () => page,
    () => false,
  )
  addEventListener('popstate', follow)
})
afterEach(() => {
  removeEventListener('popstate', follow)
  catcher.end()
})

test('a page that opens from a closing dialog on the first page keeps that page behind it', async () => {
  const close = pushLayer({ leave() {} })
  expect(history.state).toMatchObject({ catchesBack: true })
  close()
  // This falls within the 300 ms that the catcher waits. When its timer fires, the catching entry
  // is no longer the current one, so no step back follows.
  recordPage('studio', { from: page })
  page = 'studio'
  // Longer than the catcher waits before it goes.
  await new Promise((resolve) => setTimeout(resolve, 500))
  expect(history.state).toMatchObject({ page: 'studio', index: 1 })
})

test('whoever scrolls right after closing a dialog on the first page stays where they are', async () => {
  const page = document.createElement('div')
  page.style.height = '5000px'
  document.body.append(page)
  window.scrollTo({ top: 900, behavior: 'instant' })
  const close = pushLayer({ leave() {} })
  close()
  window.scrollTo({ top: 100, behavior: 'instant' })
  // Timer and scroll events both feed the set, so even a brief jump back to 900 would show up
  // beside 100.
  const places = new Set<number>()
  const look = () => places.add(window.scrollY)
  const timer = setInterval(look)
  addEventListener('scroll', look)
  await expect.poll(() => history.state.catchesBack).toBeUndefined()
  await new Promise((resolve) => setTimeout(resolve, 300))
  clearInterval(timer)
  removeEventListener('scroll', look)
  page.remove()
  expect([...places]).toEqual([100])
})

for (const [way, open] of [
  ['by its address', () => location.assign('#settings?section=about')],
  [
    'with a button',
    () => {
      recordPage('settings', { from: page, hash: '#settings?section=about' })
      page = 'settings'
    },
  ],
] as const) {
  test(`a page opened ${way} just as a closed dialog leaves the history stays open`, async () => {
    const { go } = history
    const gone = Promise.withResolvers<void>()
    // Only the first call is intercepted. The browser carries out the step later, so the microtask
    // opens the page after the step was asked for but before its popstate arrives.
    history.go = (steps) => {
      history.go = go
      history.go(steps)
      queueMicrotask(open)
      addEventListener('popstate', ({ state }) => state?.index === 0 && gone.resolve())
    }
    pushLayer({ leave() {} })()
    await gone.promise
    await expect.poll(() => location.hash).toBe('#settings?section=about')
    expect(page).toBe('settings')
    // The start page must still lie behind the one that was opened, not be replaced by it.
    history.back()
    await expect.poll(() => page).toBe('workspace')
  })
}

test('a dialog that a button opens while it leads back stays open', async () => {
  recordPage('video', { from: page })
  const [lead, leave] = [vi.fn(), vi.fn(async () => true)]
  const gate = createStepGate(lead, () => {})
  addEventListener('popstate', () => gate.take(-1), { once: true })
  stepHistory('back')
  const close = enterModalStack(document.createElement('div'), leave)
  // Once the gate has led back, the dialog opened in the meantime must not have been asked to
  // leave.
  await expect.poll(() => lead.mock.calls.length).toBe(1)
  close()
  expect(leave).not.toHaveBeenCalled()
})
