import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { PostingRhythm } from '../../models/planning/posting-rhythm.ts'
import { PostingTimesEditor } from './PostingTimes.tsx'

test('whoever opens the posting times of another place reads where those that they save will hold', async () => {
  const rhythm = { channel: 'tiktok', times: ['09:00'], weekdays: [1], cap: 3, enabled: true }
  const rhythms = [{ ...rhythm, timezone: 'Pacific/Kiritimati' }] as PostingRhythm[]
  await render(
    <PostingTimesEditor rhythms={rhythms} best={{}} busy={false} onSave={() => {}} onClose={() => {}} />,
  )
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions()
  await expect.element(page.getByRole('heading', { name: `Uhrzeiten · Zeitzone: ${timeZone}` })).toBeVisible()
})
