import { afterEach, expect, test, vi } from 'vitest'
import type { AccountCheck, AccountPreflight } from '../models/bridge/account-types.ts'
import { postSteps, renewal } from '../models/publishing/post-steps.ts'
import { readPostAccounts } from './post-accounts.ts'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/** What the desktop program says of accounts. */
let tell = async (_news: AccountPreflight) => {}
const onAccountPreflight = (hear: typeof tell) => {
  tell = hear
}
const newsOf = ({ id: profileId, ...own }: { id: string; workspaceId: string }, check: object) => ({
  workspaceId: own.workspaceId,
  revision: 1,
  profiles: [{ ...own, profileId, checkedAt: '2027-01-01T10:00:00.000Z', ...check } as AccountCheck],
  pendingProfileIds: [],
})

test('an account that was connected twice is only missing once its last login is removed', async () => {
  const login = (id: string) => ({
    id,
    platform: 'tiktok',
    workspaceId: 'kiln',
    expectedHandle: 'kiln.shop',
  })
  const profiles = [login('tt-1'), login('tt-2')]
  const vazuvedDesktop = { listAccountProfiles: async () => ({ profiles }), onAccountPreflight }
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
    const gone = profiles.pop() as (typeof profiles)[number]
    await tell(newsOf(gone, { status: 'disconnected', handle: null }))
    return withAccounts([post])[0]?.signedOut ?? []
  }
  expect(await removeOne()).toEqual([])
  expect(await removeOne()).toEqual(['tiktok'])
})

test('of an account that was connected twice, a post is told of the login that it is sent with', async () => {
  const account = { platform: 'tiktok', workspaceId: 'mill', expectedHandle: 'mill.shop' }
  const own = { ...account, id: 'tt-3' }
  const twin = { ...account, id: 'tt-4' }
  const vazuvedDesktop = { listAccountProfiles: async () => ({ profiles: [own, twin] }), onAccountPreflight }
  vi.stubGlobal('window', { vazuvedDesktop })
  const withAccounts = await readPostAccounts('mill', () => {})
  const post = {
    id: 'post',
    workspaceId: 'mill',
    draftId: 'deck',
    status: 'scheduled',
    planned: { id: 'job', state: 'scheduled' as const, slotAt: '2027-01-02T10:00:00.000Z' },
    channels: { tiktok: { status: 'ready' } },
    accountTargets: { tiktok: { profileId: own.id, expectedHandle: 'mill.shop' } },
  }
  const signedIn = { status: 'connected', handle: 'mill.shop' }
  const signedOut = { status: 'login-required', handle: null }
  const outWith = async (ownCheck: object, twinCheck: object) => {
    const news = newsOf(own, ownCheck)
    await tell({ ...news, profiles: [...news.profiles, ...newsOf(twin, twinCheck).profiles] })
    return withAccounts([post])[0]?.signedOut ?? []
  }
  expect(await outWith(signedIn, signedOut)).toEqual([])
  expect(await outWith(signedOut, signedIn)).toEqual(['tiktok'])
})

test('a planned post whose account was renamed goes back to its owner, who can choose the account of today', async () => {
  const profile = { id: 'tt-1', platform: 'tiktok', workspaceId: 'main', expectedHandle: 'my.shop' }
  const vazuvedDesktop = { listAccountProfiles: async () => ({ profiles: [profile] }), onAccountPreflight }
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
  profile.expectedHandle = 'new.shop'
  await tell(newsOf(profile, { status: 'connected', handle: 'new.shop' }))
  const [earlier, current] = withAccounts([planned('my.shop'), planned('new.shop')])
  expect(earlier && [postSteps(earlier)[0], renewal(earlier).channels]).toEqual(['renew', ['tiktok']])
  expect(current && postSteps(current)[0]).toBe('plan')
})

test('a post whose account was removed asks for it only until another one is connected in its place', async () => {
  const account = { platform: 'tiktok', workspaceId: 'oast' }
  const login = (id: string, expectedHandle: string | null) => ({ ...account, id, expectedHandle })
  let profiles = [login('tt-1', 'old.shop')]
  const vazuvedDesktop = { listAccountProfiles: async () => ({ profiles }), onAccountPreflight }
  vi.stubGlobal('window', { vazuvedDesktop })
  const withAccounts = await readPostAccounts('oast', () => {})
  const accountTargets = { tiktok: { profileId: 'tt-1', expectedHandle: 'old.shop' } }
  const post = { workspaceId: 'oast', draftId: 'deck', accountTargets }
  const planned = {
    ...post,
    id: 'planned',
    status: 'scheduled',
    planned: { id: 'job', state: 'scheduled' as const, slotAt: '2027-01-02T10:00:00.000Z' },
    channels: { tiktok: { status: 'ready' } },
  }
  const ready = { ...post, id: 'ready', status: 'ready', channels: { tiktok: { status: 'ready' } } }
  const unplanned = { ...ready, createdAt: '2020-01-01T10:00:00.000Z' }
  const issue = { code: 'account-missing', kind: 'reconnect' as const }
  const stopped = {
    ...post,
    id: 'stopped',
    status: 'blocked',
    channels: { tiktok: { status: 'blocked', updatedAt: '2026-12-31T10:00:00.000Z', issue } },
  }
  const refused = { ...stopped, channels: { tiktok: { ...stopped.channels.tiktok, issue: undefined } } }
  const firstSteps = () =>
    withAccounts([planned, unplanned, stopped, refused]).map((own) => postSteps(own)[0])

  const [gone] = profiles as [(typeof profiles)[number]]
  // Nobody has signed in to the new one yet: it may become the same again.
  profiles = [login('tt-2', null)]
  await tell(newsOf(gone, { status: 'disconnected', handle: null }))
  expect(firstSteps()).toEqual(['reconnect', 'send', 'reconnect', 'continue'])
  profiles = [login('tt-2', 'new.shop')]
  await tell(newsOf(profiles[0]!, { status: 'connected', handle: 'new.shop' }))
  expect(firstSteps()).toEqual(['renew', 'renew', 'look', 'look'])
  profiles = [login('tt-2', 'old.shop')]
  await tell(newsOf(profiles[0]!, { status: 'connected', handle: 'old.shop' }))
  expect(firstSteps()).toEqual(['plan', 'send', 'continue', 'continue'])
})

test('a phone learns that the account of a stopped post is connected again', async () => {
  vi.useFakeTimers({ now: Date.parse('2027-01-02T10:00:00.000Z') })
  const account = { platform: 'tiktok', workspaceId: 'quay' }
  const login = (id: string, expectedHandle: string) => ({ ...account, id, expectedHandle })
  let profiles = [login('tt-1', 'quay.shop')]
  const vazuvedDesktop = { __mobileAccessShim: true, listAccountProfiles: async () => ({ profiles }) }
  vi.stubGlobal('window', { vazuvedDesktop })
  const onNews = vi.fn()
  const withAccounts = await readPostAccounts('quay', onNews)
  const updatedAt = '2027-01-01T10:00:00.000Z'
  const issue = { code: 'account-missing', kind: 'reconnect' as const }
  const post = {
    workspaceId: 'quay',
    draftId: 'deck',
    status: 'blocked',
    accountTargets: { tiktok: { profileId: 'tt-2', expectedHandle: 'second.shop' } },
  }
  const lacking = { ...post, id: 'lacking', channels: { tiktok: { status: 'blocked', updatedAt, issue } } }
  const paused = { ...post, id: 'paused', channels: { tiktok: { status: 'blocked', updatedAt } } }
  const firstStep = async (own: typeof lacking | typeof paused) => {
    await vi.advanceTimersByTimeAsync(60_000)
    withAccounts([own])
    await vi.advanceTimersByTimeAsync(0)
    const [listed] = withAccounts([own])
    return listed && postSteps(listed)[0]
  }
  expect(await firstStep(lacking)).toBe('look')
  profiles = [...profiles, login('tt-2', 'second.shop')]
  expect(await firstStep(paused)).toBe('continue')
  expect(onNews).toHaveBeenCalledTimes(2)
})

test('a post that stopped for want of a sign-in can go on as soon as that is made, also where nobody knew that it had ended', async () => {
  vi.resetModules()
  const { readPostAccounts: readAnew } = await import('./post-accounts.ts')
  const account = { id: 'tt-1', platform: 'tiktok', workspaceId: 'mill', expectedHandle: 'mill.shop' }
  const check = { handle: 'mill.shop', status: 'connected' }
  const getAccountPreflight = async () => newsOf(account, check)
  const listAccountProfiles = async () => ({ profiles: [account] })
  const vazuvedDesktop = { getAccountPreflight, listAccountProfiles, onAccountPreflight }
  vi.stubGlobal('window', { vazuvedDesktop })
  const onNews = vi.fn()
  const withAccounts = await readAnew('mill', onNews)
  const issue = { code: 'login-required', kind: 'reconnect' as const }
  const post = {
    id: 'post',
    workspaceId: 'mill',
    draftId: 'deck',
    status: 'blocked',
    channels: { tiktok: { status: 'blocked', updatedAt: '2027-01-01T10:01:00.000Z', issue } },
    accountTargets: { tiktok: { profileId: 'tt-1', expectedHandle: 'mill.shop' } },
  }
  const firstStep = () => postSteps(withAccounts([post])[0]!)[0]
  expect(firstStep()).toBe('reconnect')
  await tell(newsOf(account, check))
  expect(onNews).not.toHaveBeenCalled()
  await tell(newsOf(account, { ...check, checkedAt: '2027-01-01T10:02:00.000Z' }))
  expect(onNews).toHaveBeenCalledOnce()
  expect(firstStep()).toBe('continue')
})
