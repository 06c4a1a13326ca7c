import { expect, test, vi } from 'vitest'
import { createAnsweredOnce } from './answered-once.ts'

test('whoever asks again after a night gets the answer that was made and paid for', async () => {
  vi.useFakeTimers()
  const answerOf = createAnsweredOnce<string>()
  const draw = vi.fn(async () => 'a.png')
  await answerOf('one', draw)
  await vi.advanceTimersByTimeAsync(9 * 60 * 60_000)
  expect(await answerOf('one', draw)).toBe('a.png')
  expect(draw).toHaveBeenCalledOnce()
})
