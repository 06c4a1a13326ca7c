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

test('a post that a phone sends asks nobody at the computer whether it was posted by hand', async () => {
  vi.useFakeTimers()
  vi.stubGlobal('EventSource', function connect() {
    return Object.assign(new EventTarget(), { close() {} })
  })
  const payload = { publicationId: 'p1', isAtDesk: true }
  const commands = [{ id: 'c1', method: 'publishPublication', payload, leaseToken: 't' }]
  vi.stubGlobal('fetch', async (address: URL | string) =>
    Response.json({ enabled: true, command: String(address).endsWith('/claim') ? commands.shift() : null }),
  )
  const publishPublication = vi.fn(async () => ({ status: 'publishing', publicationId: 'p1' }))
  vi.resetModules()
  const program = await import('./command-dispatcher.ts')
  program.startDispatcher({ publishPublication } as never)
  await vi.advanceTimersByTimeAsync(100)
  expect(publishPublication.mock.calls).toEqual([[{ publicationId: 'p1', isAtDesk: false }]])
})
