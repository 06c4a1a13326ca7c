import { expect, test, vi } from 'vitest'
import { until } from './steps.ts'

test('a wait goes on for its time when the clock of the computer is set meanwhile', async () => {
  let hour = 0
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => ++hour * 3_600_000)
  let looks = 0
  expect(
    await until(
      () => ++looks,
      (count) => count === 3,
      'Not seen in time.',
    ),
  ).toBe(3)
  clock.mockRestore()
})
