/*
 * Checks when reading a local file is repeated and when it is given up, with a fake reader and
 * fake pauses instead of a slow disk.
 */
import { expect, test } from 'vitest'
import { readLocalMedia } from './local-media.ts'

function failingRead(code: string) {
  const calls = { count: 0 }
  const read = async () => {
    calls.count++
    throw Object.assign(new Error(code), { code })
  }
  return { calls, read }
}

test('a busy file is tried three times, a missing one once', async () => {
  const pauses: number[] = []
  const sleep = async (ms: number) => pauses.push(ms)
  const busy = failingRead('EBUSY')
  await expect(readLocalMedia('/x', { read: busy.read, sleep })).rejects.toMatchObject({
    code: 'LOCAL_MEDIA_UNAVAILABLE',
    cause: { code: 'EBUSY' },
  })
  // The pause grows by 250 ms per attempt, and none follows the third, which is the last.
  expect([busy.calls.count, pauses]).toEqual([3, [250, 500]])

  const missing = failingRead('ENOENT')
  await expect(readLocalMedia('/x', { read: missing.read, sleep })).rejects.toThrow('nicht lesbar')
  expect(missing.calls.count).toBe(1)
})

test('a file that never answers is given up at the deadline', async () => {
  const startedAt = performance.now()
  // This reader ignores its abort signal, so the deadline must win without the reader's help.
  const hanging = () => new Promise<Buffer>(() => {})
  await expect(readLocalMedia('/x', { read: hanging, totalMs: 60 })).rejects.toMatchObject({
    cause: { code: 'ETIMEDOUT' },
  })
  expect(performance.now() - startedAt).toBeLessThan(1000)
})
