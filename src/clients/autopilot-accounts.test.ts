import { beforeEach, expect, test, vi } from 'vitest'
import type { AccountProfile } from '../models/bridge/account-types.ts'
import type { ListedAutomation } from '../models/planning/automation-views.ts'
import { findLostAccount, resolveAutopilotAccounts } from './autopilot-accounts.ts'
import type { PageBridge } from './desktop-bridge.ts'

beforeEach(() => void vi.stubGlobal('fetch', async () => Response.json({})))

const profile = (id: string, expectedHandle: string) =>
  ({ id, expectedHandle, platform: 'tiktok', workspaceId: 'main' }) as AccountProfile

const cases: { now: string; profiles: AccountProfile[]; chosen?: string; gives: string; isAhead?: true }[] = [
  { now: 'is still there', profiles: [profile('t1', 'loma')], gives: 't1' },
  { now: 'was connected anew', profiles: [profile('t2', 'kiln'), profile('t3', 'loma')], gives: 't3' },
  { now: 'made way for another', profiles: [profile('t2', 'kiln')], gives: 'account-changed' },
  { now: 'is being connected anew', profiles: [profile('t2', '')], gives: 'account-missing' },
  {
    now: 'is not the chosen one',
    profiles: [profile('t1', 'loma'), profile('t2', 'kiln')],
    chosen: 't2',
    gives: 'account-changed',
  },
  { now: 'took the place of a removed one', profiles: [profile('t1', 'loma')], chosen: 't0', gives: 't1' },
]
const seen = cases.flatMap((known) => [known, { ...known, isAhead: true }])
test.for(seen)(
  'an account that was agreed to and $now: $gives',
  async ({ isAhead, profiles, chosen, gives }) => {
    const desktop = {
      listAccountProfiles: async () => ({ profiles }),
      inspectAccountProfile: async ({ profileId }: { profileId: string }) => ({
        // Long before a post, nobody has to be signed in.
        status: isAhead ? 'login-required' : 'connected',
        handle: profiles.find(({ id }) => id === profileId)?.expectedHandle,
      }),
    } as unknown as PageBridge
    const answer = await resolveAutopilotAccounts({
      channels: ['tiktok'],
      workspaceId: 'main',
      desktop,
      brandAccounts: { tiktok: chosen },
      consentAccounts: { tiktok: { profileId: 't1', expectedHandle: 'loma' } },
      isAhead,
    }).then(
      (targets) => targets?.tiktok?.profileId,
      ({ code }) => code,
    )
    expect(answer).toBe(gives)
  },
)

test('an account is asked anew, not read from the page that an unclear post has left open', async () => {
  const desktop = {
    listAccountProfiles: async () => ({ profiles: [profile('t1', 'loma')] }),
    inspectAccountProfile: async ({ fresh }: { fresh?: boolean }) =>
      fresh ? { status: 'connected', handle: 'loma' } : { status: 'verification-required', isUnclear: true },
  } as unknown as PageBridge
  const targets = await resolveAutopilotAccounts({ channels: ['tiktok'], workspaceId: 'main', desktop })
  expect(targets).toEqual({ tiktok: { profileId: 't1', expectedHandle: 'loma' } })
})

test('a brand forgets the account that is gone: the service takes it for one that its owner has chosen since', async () => {
  let channels: object = { tiktok: 't0', instagram: 'i1' }
  vi.stubGlobal('fetch', async (_address: unknown, { body }: RequestInit = {}) => {
    if (body) channels = { ...channels, ...JSON.parse(String(body)).channels }
    return Response.json({ workspaces: [{ id: 'main', channels }] })
  })
  const desktop = {
    listAccountProfiles: async () => ({ profiles: [profile('t1', 'loma')] }),
    inspectAccountProfile: async () => ({ status: 'connected', handle: 'loma' }),
  } as unknown as PageBridge
  const tiktok = { profileId: 't1', expectedHandle: 'loma' }
  const asked = { channels: ['tiktok'], workspaceId: 'main', desktop, consentAccounts: { tiktok } }
  expect(await resolveAutopilotAccounts({ ...asked, brandAccounts: { tiktok: 't0' } })).toEqual({ tiktok })
  expect(channels).toEqual({ tiktok: null, instagram: 'i1' })
})

test.each([
  { now: 'is still chosen', selectedChannelId: 'UCkaffee1234' },
  // Long before a post, nobody has to be signed in.
  { now: 'is signed out', selectedChannelId: 'UCkaffee1234', connectionState: 'reconnect-required' },
  { now: 'made way for another', selectedChannelId: 'UCtee1234567', code: 'account-changed' },
])('an automation learns at once that its YouTube channel $now', async ({ now, code, ...known }) => {
  const { selectedChannelId, connectionState = 'connected' } = known
  const accounts = ['UCkaffee1234', 'UCtee1234567'].map((channelId) => ({ channelId, connectionState }))
  vi.stubGlobal('fetch', async () => Response.json({ accounts, selectedChannelId }))
  const lost = await findLostAccount({
    channels: ['youtube'],
    workspaceId: now,
    autopilot: { accounts: { youtube: { channelId: 'UCkaffee1234' } } },
  } as unknown as ListedAutomation)
  expect(lost?.code).toBe(code)
})
