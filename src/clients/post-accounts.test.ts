import { afterEach, expect, test, vi } from 'vitest'
import { postSteps, renewal } from '../models/publishing/post-steps.ts'
import { readPostAccounts } from './post-accounts.ts'

afterEach(() => vi.unstubAllGlobals())

test('a planned post whose account was renamed goes back to its owner, who can choose the account of today', async () => {
  const profile = { id: 'tt-1', platform: 'tiktok', workspaceId: 'main', expectedHandle: 'new.shop' }
  const vazuvedDesktop = { listAccountProfiles: async () => ({ profiles: [profile] }) }
  vi.stubGlobal('window', { vazuvedDesktop })
  const slotAt = '2027-01-02T10:00:00.000Z'
  const planned = (expectedHandle: string) => ({
    id: expectedHandle,
    draftId: 'deck',
    status: 'scheduled',
    scheduledAt: slotAt,
    scheduleMode: 'auto-at-slot',
    planned: { id: 'job', state: 'scheduled' as const, slotAt },
    channels: { tiktok: { status: 'ready' } },
    accountTargets: { tiktok: { profileId: 'tt-1', expectedHandle } },
  })
  const withAccounts = await readPostAccounts('main', () => {})
  const [earlier, current] = withAccounts([planned('my.shop'), planned('new.shop')])
  expect(earlier && [postSteps(earlier)[0], renewal(earlier).channels]).toEqual(['renew', ['tiktok']])
  expect(current && postSteps(current)[0]).toBe('plan')
})
