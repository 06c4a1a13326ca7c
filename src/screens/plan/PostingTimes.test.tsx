/*
 * Renders the posting times editor in a real browser and checks what it shows and when it can
 * save. Each test passes its own rhythms and callbacks that do nothing, so only the editor's own
 * state is at work.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { keepScrolledNumbers } from '../../kit/scrolled-numbers.ts'
import type { PostingRhythm } from '../../models/planning/posting-rhythm.ts'
import { PostingTimesEditor } from './PostingTimes.tsx'

test('whoever opens the posting times of another place reads where those that they save will hold', async () => {
  const rhythm = { channel: 'tiktok', times: ['09:00'], weekdays: [1], cap: 3, enabled: true }
  // The zone has to differ from the browser's, as the heading names a zone only for times stored
  // elsewhere.
  const rhythms = [{ ...rhythm, timezone: 'Pacific/Kiritimati' }] as PostingRhythm[]
  await render(
    <PostingTimesEditor rhythms={rhythms} best={{}} busy={false} onSave={() => {}} onClose={() => {}} />,
  )
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions()
  await expect.element(page.getByRole('heading', { name: `Uhrzeiten · Zeitzone: ${timeZone}` })).toBeVisible()
})

test('the most posts a day are as typed, also after the last digit was deleted, and stay when somebody scrolls past', async () => {
  keepScrolledNumbers()
  await render(
    <PostingTimesEditor rhythms={[]} best={{}} busy={false} onSave={() => {}} onClose={() => {}} />,
  )
  const field = page.getByRole('spinbutton', { name: 'Höchstens pro Tag' })
  await field.click()
  // Two deletions empty the field before the 3 is typed. If the emptied field fell back to its
  // least value of 1, the result would be 13.
  await userEvent.keyboard('{End}{Backspace}{Backspace}3')
  await expect.element(field).toHaveValue(3)
  await userEvent.wheel(field, { delta: { y: -40 } })
  await userEvent.wheel(field, { delta: { y: -40 } })
  await expect.element(field).toHaveValue(3)
  // Whoever goes on typing still means the number.
  await userEvent.keyboard('{Backspace}7')
  await expect.element(field).toHaveValue(7)
})

test('a day that is taken out and back in leaves nothing to save', async () => {
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions()
  const rhythm = { channel: 'tiktok', times: ['09:00'], weekdays: [1, 2], cap: 3, enabled: true }
  // Uses the browser's own zone: times from another one can be saved without a change, and the
  // button would never be disabled.
  const rhythms = [{ ...rhythm, timezone: timeZone }] as PostingRhythm[]
  await render(
    <PostingTimesEditor rhythms={rhythms} best={{}} busy={false} onSave={() => {}} onClose={() => {}} />,
  )
  // The last test's dialog may still be fading away.
  const monday = page.getByRole('group', { name: 'Wochentage' }).getByText(/^Mon?$/)
  const save = page.getByRole('button', { name: /speichern/ })
  await monday.click()
  await expect.element(save).toBeEnabled()
  // Day 1 may now stand behind day 2; the order must not count as a change.
  await monday.click()
  await expect.element(save).toBeDisabled()
})
