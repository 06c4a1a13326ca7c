import { afterEach, expect, test, vi } from 'vitest'
import { readResults, syncResults } from './results-client.ts'

afterEach(() => vi.unstubAllGlobals())

for (const { ends, status } of [
  { ends: ['login-required'], status: 'reauth' },
  { ends: ['login-required', 'ok'], status: 'ok' },
  { ends: ['busy'], status: 'ok' },
  { ends: ['error'], status: 'error' },
]) {
  test(`TikTok accounts that end ${ends.join(' and ')} make its sync ${status}`, async () => {
    vi.stubGlobal('vazuvedDesktop', {
      syncTikTokStudio: async () => ({ results: ends.map((end) => ({ profileId: 'p', status: end })) }),
    })
    vi.stubGlobal('window', globalThis)
    // The service only has the numbers of before.
    const known = { channel: 'tiktok', status: 'ok', code: 'tiktok-studio' }
    vi.stubGlobal('fetch', async () => Response.json({ results: [known] }))
    expect((await syncResults(['tiktok'])).results[0]?.status).toBe(status)
  })
}

test('numbers without their posts are none: a page that draws them would break', async () => {
  vi.stubGlobal('fetch', async () => Response.json({ results: null, state: {} }))
  await expect(readResults()).rejects.toThrow('Anfrage fehlgeschlagen.')
  expect(await syncResults(['instagram'])).toEqual({ results: [], state: undefined })
})
