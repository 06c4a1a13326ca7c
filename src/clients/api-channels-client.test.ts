import { afterEach, expect, test, vi } from 'vitest'
import { sendChannelPost } from './api-channels-client.ts'

afterEach(() => void vi.unstubAllGlobals())

test('a post that takes longer than one answer may is waited for, and stays the same one', async () => {
  const asked: unknown[] = []
  vi.stubGlobal('fetch', async (_address: URL, { body }: RequestInit) => {
    asked.push(body)
    if (asked.length < 3) throw new DOMException('', 'TimeoutError')
    return Response.json({ status: 'published' })
  })
  const sent = await sendChannelPost({ channel: 'linkedin', requestId: 'one' }, 'main')
  expect(sent).toEqual({ status: 'published' })
  expect(asked).toHaveLength(3)
  expect(new Set(asked).size).toBe(1)
})
