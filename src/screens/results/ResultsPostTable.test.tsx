import '../../kit/tokens.css'
import { expect, onTestFinished, test, vi } from 'vitest'
import { cdp, page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { LocaleProvider } from '../../clients/LocaleProvider.tsx'
import type { ResultPost } from '../../models/results/result-types.ts'
import { ResultsPostTable } from './ResultsPostTable.tsx'

declare module 'vitest/browser' {
  interface CDPSession {
    send(method: 'Emulation.setTimezoneOverride', params: { timezoneId: string }): Promise<void>
  }
}

const tableOf = (post: ResultPost, nowMs = 0) => (
  <div style={{ width: 900 }}>
    <ResultsPostTable
      posts={[post]}
      platforms={{}}
      sort={{ key: 'date', dir: 'desc' }}
      onSort={vi.fn()}
      onOpen={vi.fn()}
      onMakeMore={vi.fn()}
      nowMs={nowMs}
      selectedKey={null}
    />
  </div>
)

test('hashtags written without a space leave the numbers beside them in view', async () => {
  const title = '#kräutertee#gesundheit#wellness#selfcare#morgenroutine'.repeat(3)
  const post: ResultPost = { stableKey: 'tea', channel: 'tiktok', title, metrics: { views: 4200 } }
  const { container } = await render(tableOf(post))
  expect(container.querySelector('table')?.offsetWidth).toBe(900)
})

test('whoever has travelled since the page was opened reads the dates of where they are', async () => {
  const moveTo = (timezoneId: string) => cdp().send('Emulation.setTimezoneOverride', { timezoneId })
  onTestFinished(async () => {
    vi.useRealTimers()
    localStorage.removeItem('radarez:locale')
    await moveTo('')
  })
  vi.useFakeTimers({ toFake: ['setInterval'] })
  // Its texts are there at once, so nothing else draws the page anew.
  localStorage.setItem('radarez:locale', 'de')
  await moveTo('Europe/Berlin')
  const publishedAt = '2027-01-05T00:30:00Z'
  const post: ResultPost = { stableKey: 'tea', channel: 'tiktok', title: 'Tea', publishedAt }
  await render(<LocaleProvider>{tableOf(post, Date.parse('2027-01-20'))}</LocaleProvider>)
  await expect.element(page.getByText(/5\. Jan/)).toBeVisible()
  await moveTo('America/New_York')
  vi.advanceTimersByTime(30_000)
  await expect.element(page.getByText(/4\. Jan/)).toBeVisible()
})
