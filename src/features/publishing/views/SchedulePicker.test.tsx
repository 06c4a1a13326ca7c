import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { slotTime } from '../../../models/planning/slot-time.ts'
import { SchedulePicker } from './SchedulePicker.tsx'

afterEach(() => vi.restoreAllMocks())

const inDays = (days: number) => new Date(Date.now() + days * 86_400_000)

const post = {
  channels: ['tiktok'],
  busy: false,
  held: false,
  lacks: '',
  initialSlotAt: null,
  onPick: vi.fn(),
}

test('a date is typed without a pause between year and hour, while the minute changes; one beyond 30 days is refused before the post is prepared', async () => {
  const onConfirm = vi.fn()
  const planned = { ...post, initialSlotAt: inDays(1).toISOString() }
  await render(<SchedulePicker {...planned} onConfirm={onConfirm} onCancel={vi.fn()} onWithout={undefined} />)
  const field = page.getByLabelText('Datum und Uhrzeit')
  const confirm = page.getByRole('button', { name: 'Schedule' })
  const type = async (days: number) => {
    const day = inDays(days)
    const two = (value: number) => String(value).padStart(2, '0')
    field.element().focus()
    await userEvent.keyboard(`${two(day.getMonth() + 1)}${two(day.getDate())}20`)
    vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000)
    await userEvent.keyboard(`${day.getFullYear() - 2000}0815A`)
    field.element().blur()
    return new Date(day.setHours(8, 15, 0, 0)).toISOString()
  }
  await type(45)
  await expect
    .element(page.getByText('Termin muss 1 Minute bis 30 Tage in der Zukunft liegen.'))
    .toBeVisible()
  await expect.element(confirm).toBeDisabled()
  const slotAt = await type(3)
  await confirm.click()
  expect(onConfirm).toHaveBeenCalledExactlyOnceWith(slotAt)
})

test('a device that slept past the time on offer shows the next one when it wakes', async () => {
  const [evening, tomorrow] = [inDays(0.2).toISOString(), inDays(1).toISOString()]
  vi.spyOn(window, 'fetch').mockImplementation(async () =>
    Response.json({ slotAt: Date.now() < Date.parse(evening) ? evening : tomorrow }),
  )
  const onConfirm = vi.fn()
  await render(<SchedulePicker {...post} onConfirm={onConfirm} onCancel={vi.fn()} onWithout={undefined} />)
  const confirm = page.getByRole('button', { name: 'Schedule' })
  await expect.element(confirm).toBeEnabled()

  const morning = inDays(0.5).getTime()
  vi.spyOn(Date, 'now').mockReturnValue(morning)
  document.dispatchEvent(new Event('visibilitychange'))
  await expect.element(page.getByText(slotTime(tomorrow, 'long'))).toBeVisible()
  await confirm.click()
  expect(onConfirm).toHaveBeenCalledExactlyOnceWith(tomorrow)
})

test('where no times are set, a chosen time that has passed over night can no longer be confirmed', async () => {
  vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({ slotAt: null }))
  await render(<SchedulePicker {...post} onConfirm={vi.fn()} onCancel={vi.fn()} onWithout={undefined} />)
  const confirm = page.getByRole('button', { name: 'Schedule' })
  await expect.element(confirm).toBeEnabled()

  vi.spyOn(Date, 'now').mockReturnValue(inDays(0.5).getTime())
  document.dispatchEvent(new Event('visibilitychange'))
  await expect.element(confirm).toBeDisabled()
  await expect
    .element(page.getByText('Termin muss 1 Minute bis 30 Tage in der Zukunft liegen.'))
    .toBeVisible()
})
