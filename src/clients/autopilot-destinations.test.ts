import { expect, test } from 'vitest'
import type { AccountProfile } from '../models/bridge/account-types.ts'
import { autopilotConsentRows } from './autopilot-destinations.ts'

test('consent names the account of each channel and binds only those that are certain', () => {
  const profile = (id: string, platform: string, expectedHandle: string) =>
    ({ id, platform, expectedHandle }) as AccountProfile
  const { rows, accounts } = autopilotConsentRows({
    channels: ['youtube', 'instagram', 'tiktok'],
    profiles: [
      profile('t1', 'tiktok', 'one'),
      profile('t2', 'tiktok', 'two'),
      profile('i1', 'instagram', '@Brand_Studio '),
    ],
    youtube: { channelId: 'UC1', title: 'Brand', ready: false },
  })
  expect(rows.map(({ channel, account, ready }) => [channel, account, ready])).toEqual([
    ['tiktok', null, false],
    ['instagram', '@brand_studio', true],
    ['youtube', 'Brand', false],
  ])
  expect(accounts).toEqual({ instagram: { profileId: 'i1', expectedHandle: 'brand_studio' } })
})
