import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { AppErrorBoundary } from './AppErrorBoundary.tsx'
import { installAutoBusy } from './auto-busy.ts'

const reports: string[] = []
const slow = Promise.withResolvers<Response>()

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  vi.restoreAllMocks()
})

// Installed once per page, above the service that the tests stand in for.
const realFetch = window.fetch
window.fetch = async (input, init) => {
  const address = String(input)
  if (address.includes('/api/client-errors')) reports.push(String(init?.body))
  else if (address.includes('/api/slow')) return slow.promise
  else if (address.includes('/api/picture')) return new Promise<never>(() => {})
  else if (!address.includes('/api/')) return realFetch(input, init)
  return Response.json({})
}
installAutoBusy()

let isBroken = false
function Shaky() {
  if (isBroken) throw new Error('broken view')
  return <p>All is well</p>
}

test('a view that fails once comes back by itself; one that fails again asks the user', async () => {
  isBroken = true
  await render(
    <AppErrorBoundary>
      <Shaky />
    </AppErrorBoundary>,
  )
  await expect.element(page.getByRole('alert')).toBeVisible()
  isBroken = false
  await expect.element(page.getByText('All is well')).toBeVisible()
  expect(reports[0]).toContain('broken view')

  isBroken = true
  await render(
    <AppErrorBoundary>
      <Shaky />
    </AppErrorBoundary>,
  )
  await new Promise((done) => setTimeout(done, 200))
  await expect.element(page.getByRole('alert')).toBeVisible()
  isBroken = false
  await page.getByRole('button', { name: 'Erneut versuchen' }).click()
  await expect.element(page.getByText('All is well').last()).toBeVisible()
})

test('a button shows that its request takes a while, and only then', async () => {
  await render(
    <>
      <button type="button" onClick={() => void fetch('/api/quick')}>
        Quick
      </button>
      <button type="button" onClick={() => void fetch('/api/slow')}>
        Slow
      </button>
      <nav>
        <button type="button" onClick={() => void fetch('/api/slow')}>
          Page
        </button>
      </nav>
    </>,
  )
  const busy = () => [...document.querySelectorAll('[aria-busy=true]')].map(({ textContent }) => textContent)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  // Pressed without the pointer, which would move the clock.
  for (const button of document.querySelectorAll('button')) button.click()
  await vi.advanceTimersByTimeAsync(200)
  expect(busy()).toEqual([])
  await vi.advanceTimersByTimeAsync(100)
  expect(busy()).toEqual(['Slow'])
  slow.resolve(Response.json({}))
  await expect.poll(busy).toEqual([])
  expect(document.querySelectorAll('.auto-busy-spinner')).toHaveLength(0)
})

test('what is asked for again while another button is clicked leaves that one alone', async () => {
  const ask = () => void fetch('/api/picture', { headers: { 'X-Radarez-Request': 'picture-1' } })
  await render(
    <button type="button" onClick={ask}>
      Tab
    </button>,
  )
  ask()
  await page.getByRole('button', { name: 'Tab' }).click()
  await new Promise((done) => setTimeout(done, 400))
  expect(document.querySelectorAll('.auto-busy-spinner')).toHaveLength(0)
})
