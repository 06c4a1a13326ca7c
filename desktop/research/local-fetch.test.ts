import { expect, test, vi } from 'vitest'
import { makeLocalFetch } from './local-fetch.ts'

const origin = 'http://127.0.0.1:4328'

test('the research worker reaches its own routes and nothing else', async () => {
  const fetchImpl = vi.fn(async () => new Response())
  const localFetch = makeLocalFetch(origin, fetchImpl)
  const refused = ['/api/bridges', '/api/state', '/api/bridge/../state'].map((path) => origin + path)
  for (const address of [
    ...refused,
    'http://127.0.0.1:4329/api/bridge',
    'https://example.com/',
    '/api/bridge',
  ]) {
    await expect(localFetch(address)).rejects.toThrow('Desktop research bridge only permits the local API.')
  }
  expect(fetchImpl).not.toHaveBeenCalled()
  await localFetch(`${origin}/api/bridge/heartbeat`, { signal: AbortSignal.abort('enough') })
  expect(fetchImpl).toHaveBeenCalledWith(expect.anything(), {
    signal: expect.objectContaining({ reason: 'enough' }),
  })
})
