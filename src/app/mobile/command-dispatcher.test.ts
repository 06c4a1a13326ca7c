import { afterEach, expect, test, vi } from 'vitest'
import { startDispatcher } from './command-dispatcher.ts'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('the computer asks for what phones want only while they are let in, and at once when that begins', async () => {
  vi.useFakeTimers()
  const changes = Object.assign(new EventTarget(), { close() {} })
  const tell = (frame: string, news: object) =>
    changes.dispatchEvent(new MessageEvent(frame, { data: JSON.stringify(news) }))
  vi.stubGlobal('EventSource', function connect() {
    return changes
  })
  let enabled = false
  let asked = 0
  vi.stubGlobal('fetch', async (address: URL | string) => {
    if (String(address).endsWith('/heartbeat')) asked++
    return Response.json({ enabled, command: null })
  })
  const askedWithin = async (ms: number) => {
    const before = asked
    await vi.advanceTimersByTimeAsync(ms)
    return asked - before
  }

  startDispatcher({})
  tell('hello', {})
  await askedWithin(0)
  expect(await askedWithin(24_000)).toBe(0)

  enabled = true
  tell('change', { kinds: ['mobile-access'] })
  expect(await askedWithin(9000)).toBeGreaterThanOrEqual(3)
  expect(await askedWithin(9000)).toBe(3)

  enabled = false
  await askedWithin(3000)
  expect(await askedWithin(9000)).toBe(0)
  // Nobody would tell.
  changes.dispatchEvent(new Event('error'))
  expect(await askedWithin(9000)).toBe(3)
})
