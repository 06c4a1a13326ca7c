import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openStreams } from '../../tests/support/live-streams.ts'
import { AppError } from '../models/core/app-error.ts'
import { endOfWork, followWork } from './follow-work.ts'

const page = Object.assign(new EventTarget(), { hidden: false })
let streams: EventTarget[]

beforeEach(() => {
  vi.useFakeTimers()
  page.hidden = false
  streams = openStreams()
  vi.stubGlobal('document', page)
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('work whose answer was lost is asked for again as soon as the service is back', async () => {
  const read = vi.fn(async () => 'done')
  read.mockRejectedValueOnce(new TypeError('Failed to fetch'))
  const lost = vi.fn()
  followWork({ read, take: () => 'over', lost, everyMs: 1000 })
  await vi.advanceTimersByTimeAsync(2000)
  expect([read.mock.calls.length, lost.mock.calls.length]).toEqual([1, 1])
  streams[0]?.dispatchEvent(new MessageEvent('hello', { data: '{}' }))
  await vi.advanceTimersByTimeAsync(60_000)
  expect(read).toHaveBeenCalledTimes(2)
})

test('a sign-in is waited for through lost answers, though its page is hidden, until nobody waits', async () => {
  let answer: () => string = () => 'waiting'
  let isWaiting = true
  const wait = () =>
    endOfWork({
      read: async () => answer(),
      take: (status) => status === 'connected',
      isWaiting: () => isWaiting,
      everyMs: 1000,
    })
  page.hidden = true
  const signedIn = wait()
  await vi.advanceTimersByTimeAsync(1000)
  answer = () => {
    throw new TypeError('Failed to fetch')
  }
  await vi.advanceTimersByTimeAsync(1000)
  answer = () => 'connected'
  await vi.advanceTimersByTimeAsync(30_000)
  expect(await signedIn).toBe('connected')

  answer = () => 'waiting'
  const left = wait()
  isWaiting = false
  await vi.advanceTimersByTimeAsync(1000)
  expect(await left).toBeNull()

  isWaiting = true
  // A phone's pairing may have ended, too.
  for (const status of [401, 404]) {
    answer = () => {
      throw new AppError('Gone.', { status })
    }
    await expect(wait()).rejects.toThrow('Gone.')
  }
})
