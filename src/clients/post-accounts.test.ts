import { afterEach, expect, test, vi } from 'vitest'
import type { AccountPreflight } from '../models/bridge/account-types.ts'
import { postSteps, renewal } from '../models/publishing/post-steps.ts'
import { readPostAccounts } from './post-accounts.ts'

afterEach(() => vi.unstubAllGlobals())

test('an account that was connected twice is only missing once its last login is removed', async () => {
  const login = (id: string) => ({
    id,
    platform: 'tiktok',
    workspaceId: 'kiln',
    expectedHandle: 'kiln.shop',
  })
  const profiles = [login('tt-1'), login('tt-2')]
  let tell = async (_news: AccountPreflight) => {}
  const vazuvedDesktop = {
    listAccountProfiles: async () => ({ profiles }),
    onAccountPreflight: (hear: typeof tell) => {
      tell = hear
    },
  }
  vi.stubGlobal('window', { vazuvedDesktop })
  const withAccounts = await readPostAccounts('kiln', () => {})
  const slotAt = '2027-01-02T10:00:00.000Z'
  const post = {
    id: 'post',
    workspaceId: 'kiln',
    draftId: 'deck',
    status: 'scheduled',
    planned: { id: 'job', state: 'scheduled' as const, slotAt },
    channels: { tiktok: { status: 'ready' } },
    accountTargets: { tiktok: { profileId: 'tt-1', expectedHandle: 'kiln.shop' } },
  }
  const removeOne = async () => {
    const { id: profileId, ...own } = profiles.pop() as (typeof profiles)[number]
    const gone = { ...own, profileId, status: 'disconnected', handle: null, checkedAt: slotAt }
    await tell({ workspaceId: 'kiln', revision: 1, profiles: [gone], pendingProfileIds: [] } as never)
    return withAccounts([post])[0]?.signedOut ?? []
  }
  expect(await removeOne()).toEqual([])
  expect(await removeOne()).toEqual(['tiktok'])
})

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
