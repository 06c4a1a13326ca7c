import { afterEach, expect, test, vi } from 'vitest'
import { NO_NUMBERS } from '../models/results/sync-status.ts'
import { WORKSPACE_HEADER } from '../models/workspace/workspaces.ts'
import { readResults, syncResults } from './results-client.ts'
import { activeWorkspaceId, setActiveWorkspace } from './workspace-scope.ts'

afterEach(() => {
  vi.unstubAllGlobals()
  setActiveWorkspace(null)
})

// The service only has the numbers of before, or none yet.
const known = { channel: 'tiktok', status: 'ok', code: 'tiktok-studio' }
const unknown = { channel: 'tiktok', status: 'not-connected', code: 'not-connected' }
for (const { ends, stored, status, code } of [
  { ends: ['login-required'], stored: known, status: 'reauth' },
  { ends: ['login-required', 'ok'], stored: known, status: 'ok' },
  { ends: ['busy'], stored: known, status: 'not-refreshed' },
  { ends: ['error'], stored: known, status: 'error' },
  // Its posts were deleted, or its page has changed.
  { ends: ['empty'], stored: known, status: 'not-refreshed', code: 'none-found' },
  { ends: ['removed'], stored: known, status: 'ok' },
  { ends: ['other-account'], stored: known, status: 'account-mismatch', code: 'account-mismatch' },
  { ends: ['login-required'], stored: unknown, status: 'reauth' },
  { ends: ['empty'], stored: unknown, status: 'never-synced', code: NO_NUMBERS },
  { ends: ['busy'], stored: unknown, status: 'not-refreshed' },
  { ends: [], stored: unknown, status: 'not-connected' },
]) {
  test(`TikTok accounts that end “${ends.join(' and ')}” turn ${stored.status} into ${status}`, async () => {
    vi.stubGlobal('vazuvedDesktop', {
      syncTikTokStudio: async () => ({ results: ends.map((end) => ({ profileId: 'p', status: end })) }),
    })
    vi.stubGlobal('window', globalThis)
    vi.stubGlobal('fetch', async () => Response.json({ results: [stored] }))
    const [result] = (await syncResults(['tiktok'])).results
    expect(result?.status).toBe(status)
    if (code !== undefined) expect(result?.code).toBe(code)
  })
}

test('a brand hears of its own TikTok account, though the program was reading another one’s when it asked', async () => {
  // The program answers whoever asks meanwhile with what it is reading already.
  const passes = [[{ profileId: 'theirs', status: 'login-required' }], [{ profileId: 'own', status: 'ok' }]]
  vi.stubGlobal('vazuvedDesktop', {
    listAccountProfiles: async () => ({ profiles: [{ id: 'own', platform: 'tiktok' }] }),
    syncTikTokStudio: async () => ({ results: passes.shift() }),
  })
  vi.stubGlobal('window', globalThis)
  vi.stubGlobal('fetch', async () => Response.json({ results: [known] }))
  expect((await syncResults(['tiktok'])).results).toEqual([known])
  expect(passes).toEqual([])
})

test('numbers are fetched for the brand that asked, though another one was opened while TikTok was read', async () => {
  const asked: (string | null)[] = []
  const syncTikTokStudio = async () => {
    setActiveWorkspace({ id: 'other', name: 'Other' })
    return { results: [] }
  }
  vi.stubGlobal('window', Object.assign(new EventTarget(), { vazuvedDesktop: { syncTikTokStudio } }))
  vi.stubGlobal('fetch', async (_address: string, { headers }: RequestInit) => {
    asked.push(new Headers(headers).get(WORKSPACE_HEADER))
    return Response.json({ results: [known] })
  })
  const own = activeWorkspaceId()
  await syncResults()
  expect(activeWorkspaceId()).toBe('other')
  expect(asked).toEqual([own])
})

test.each([{ stored: known }, { stored: unknown }])(
  'whoever refreshes on a phone hears where new numbers of TikTok come from, $stored.status so far',
  async ({ stored }) => {
    const profiles = [{ id: 'own', platform: 'tiktok' }]
    vi.stubGlobal('vazuvedDesktop', { listAccountProfiles: async () => ({ profiles }) })
    vi.stubGlobal('window', globalThis)
    vi.stubGlobal('fetch', async () => Response.json({ results: [stored] }))
    expect((await syncResults(['tiktok'])).results).toMatchObject([{ status: 'ok', code: 'on-computer' }])
  },
)

test('numbers without their posts are none: a page that draws them would break', async () => {
  vi.stubGlobal('fetch', async () => Response.json({ results: null, state: {} }))
  await expect(readResults()).rejects.toThrow('Anfrage fehlgeschlagen.')
  expect(await syncResults(['instagram'])).toEqual({ results: [], state: undefined })
})
