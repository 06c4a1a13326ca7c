/*
 * Renders lazily loaded screens in a real browser and checks three outcomes: loaded ahead, loaded
 * after a failure, and not loadable at all. The components share the `waits` list, which records
 * each drawing of the fallback. The first test expects it to be empty, so it has to run before the
 * second, which shows the fallback on purpose.
 */
import { Suspense, useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ToastHost } from '../../kit/toasts.tsx'
import { tellOfUpdates } from '../updated-notice.ts'
import { lazyScreen } from './lazy-screen.ts'

function Greeting({ name }: { name: string }) {
  return <p>Hello {name}</p>
}

/**
 * The first import fails and uses up the count; the next one delivers the component.
 */
let failures = 1
const shaky = lazyScreen(async () => {
  if (failures-- > 0) throw new TypeError('Failed to fetch dynamically imported module')
  return { default: Greeting }
})
const ready = lazyScreen(async () => ({ default: Greeting }))

const waits: string[] = []
function Waiting() {
  waits.push('waited')
  return <p>Loading</p>
}

function Pages() {
  const [open, setOpen] = useState(false)
  return (
    <>
      <button type="button" onClick={() => setOpen(true)}>
        Open
      </button>
      <Suspense fallback={<Waiting />}>{open && <ready.Screen name="at once" />}</Suspense>
    </>
  )
}

test('a screen that is loaded already shows without any wait', async () => {
  // Loading finishes before the first render, so opening the screen must not draw the fallback
  // even once.
  await ready.load()
  await render(<Pages />)
  await page.getByRole('button', { name: 'Open' }).click()
  await expect.element(page.getByText('Hello at once')).toBeVisible()
  expect(waits).toEqual([])
})

test('a screen that could not be loaded comes as soon as it can be', async () => {
  await render(
    <Suspense fallback={<Waiting />}>
      <shaky.Screen name="again" />
    </Suspense>,
  )
  await expect.element(page.getByText('Loading')).toBeVisible()
  await expect.element(page.getByText('Hello again')).toBeVisible()
})

test('whoever presses what an update has taken away is asked to load the app anew', async () => {
  tellOfUpdates()
  await render(<ToastHost />)
  // Only `setTimeout` is faked, so the 20 seconds pass at once while promises run as usual.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  vi.stubGlobal('fetch', async () => new Response())
  const gone = lazyScreen<object>(() => Promise.reject(new TypeError('Failed to fetch')))
  // The expectation is attached before the clock moves, so the rejection finds a handler when it
  // comes.
  const load = expect(gone.load()).rejects.toThrow()
  await vi.advanceTimersByTimeAsync(20_000)
  // Real timers return before the wait for the button, which needs time to pass.
  vi.useRealTimers()
  vi.unstubAllGlobals()
  await load
  await expect.element(page.getByRole('button', { name: 'App neu laden' })).toBeVisible()
})
