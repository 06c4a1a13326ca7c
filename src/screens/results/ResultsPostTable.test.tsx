import '../../kit/tokens.css'
import { expect, onTestFinished, test, vi } from 'vitest'
import { cdp } from 'vitest/browser'
import { render } from 'vitest-browser-react'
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
  onTestFinished(() => moveTo(''))
  const publishedAt = '2027-01-05T00:30:00Z'
  const post: ResultPost = { stableKey: 'tea', channel: 'tiktok', title: 'Tea', publishedAt }
  const now = Date.parse('2027-01-20')
  await moveTo('Europe/Berlin')
  const { container, rerender } = await render(tableOf(post, now))
  const facts = () => container.querySelector('.result-post-facts')?.textContent
  expect(facts()).toContain('Jan 5')
  await moveTo('America/New_York')
  await rerender(tableOf(post, now + 1))
  expect(facts()).toContain('Jan 4')
})
