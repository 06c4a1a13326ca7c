import { expect, test } from 'vitest'
import type { AccountCheck } from '../models/bridge/account-types.ts'
import { projectChannelReadiness } from './channel-readiness.ts'

const check = (profileId: string, status: AccountCheck['status'], handle = 'loma'): AccountCheck => ({
  profileId,
  workspaceId: 'main',
  platform: 'tiktok',
  status,
  handle,
  expectedHandle: '@Loma ',
  checkedAt: '2026-12-01T08:00:00Z',
})
const youtube = (connectionState: 'connected' | 'pending-oauth' | 'reconnect-required') => ({
  channelId: 'UC1',
  credentialConfigured: true,
  connectionState,
})

const cases = [
  {
    name: 'another account in the chosen profile proves nothing, though the brand has one that works',
    channels: { tiktok: 'a' },
    evidence: { socialProfiles: [check('a', 'wrong-account', 'kiln'), check('b', 'connected')] },
    gives: { states: { tiktok: 'notchecked' }, channelDone: true, connectedCount: 0 },
  },
  {
    name: 'without a choice, the account that works counts',
    channels: {},
    evidence: { socialProfiles: [check('a', 'login-required'), check('b', 'connected')] },
    gives: { states: { tiktok: 'verified-connected' }, loginRequired: true, selectedCount: 0 },
  },
  {
    name: 'a sign-in that ran out is the only one called signed out',
    channels: { tiktok: 'a', youtube: 'UC1' },
    evidence: { socialProfiles: [check('a', 'login-required')], youtubeAccounts: [youtube('pending-oauth')] },
    gives: { states: { tiktok: 'truly-loggedout', youtube: 'notchecked' }, channelDone: false },
  },
]
for (const { name, channels, evidence, gives } of cases) {
  test(name, () => expect(projectChannelReadiness(channels, evidence)).toMatchObject(gives))
}
