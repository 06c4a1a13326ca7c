import { afterEach, expect, test, vi } from 'vitest'
import { readResults, syncResults } from './results-client.ts'

afterEach(() => vi.unstubAllGlobals())

// The service only has the numbers of before, or none yet.
const known = { channel: 'tiktok', status: 'ok', code: 'tiktok-studio' }
const unknown = { channel: 'tiktok', status: 'not-connected', code: 'not-connected' }
for (const { ends, stored, status } of [
  { ends: ['login-required'], stored: known, status: 'reauth' },
  { ends: ['login-required', 'ok'], stored: known, status: 'ok' },
  { ends: ['busy'], stored: known, status: 'ok' },
  { ends: ['error'], stored: known, status: 'error' },
  { ends: ['login-required'], stored: unknown, status: 'reauth' },
  { ends: ['empty'], stored: unknown, status: 'never-synced' },
  { ends: [], stored: unknown, status: 'not-connected' },
]) {
  test(`TikTok accounts that end “${ends.join(' and ')}” turn ${stored.status} into ${status}`, async () => {
    vi.stubGlobal('vazuvedDesktop', {
      syncTikTokStudio: async () => ({ results: ends.map((end) => ({ profileId: 'p', status: end })) }),
    })
    vi.stubGlobal('window', globalThis)
    vi.stubGlobal('fetch', async () => Response.json({ results: [stored] }))
    expect((await syncResults(['tiktok'])).results[0]?.status).toBe(status)
  })
}

test('numbers without their posts are none: a page that draws them would break', async () => {
  vi.stubGlobal('fetch', async () => Response.json({ results: null, state: {} }))
  await expect(readResults()).rejects.toThrow('Anfrage fehlgeschlagen.')
  expect(await syncResults(['instagram'])).toEqual({ results: [], state: undefined })
})
