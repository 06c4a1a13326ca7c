import { expect, test } from 'vitest'
import type { AccountCheck, AccountProfile } from '../models/bridge/account-types.ts'
import { mergePreflightStatuses, selectedPreflightProfiles } from './account-preflight-client.ts'

const aProfile = (id: string, fields: Partial<AccountProfile> = {}) =>
  ({ id, workspaceId: 'main', platform: 'tiktok', expectedHandle: 'loma', ...fields }) as AccountProfile
const aCheck = (profileId: string, fields: Partial<AccountCheck> = {}) =>
  ({ profileId, expectedHandle: 'loma', checkedAt: '2026-12-20T10:00:00Z', ...fields }) as AccountCheck

test('a platform with several accounts and no choice is left alone', () => {
  const profiles = [aProfile('t1'), aProfile('t2'), aProfile('i1', { platform: 'instagram' })]
  expect(selectedPreflightProfiles(profiles, 'main')).toEqual(['i1'])
  expect(selectedPreflightProfiles(profiles, 'main', { tiktok: 't2', instagram: 'gone' })).toEqual([
    't2',
    'i1',
  ])
  expect(selectedPreflightProfiles(profiles, 'other')).toEqual([])
})

const held = { t1: aCheck('t1') }
const news: { what: string; check: AccountCheck; taken: boolean }[] = [
  { what: 'a newer result', check: aCheck('t1', { checkedAt: '2026-12-20T10:01:00Z' }), taken: true },
  { what: 'an older result', check: aCheck('t1', { checkedAt: '2026-12-20T09:59:00Z' }), taken: false },
  { what: 'a result without a time', check: aCheck('t1', { checkedAt: '' }), taken: false },
  { what: 'a result about a former account', check: aCheck('t1', { expectedHandle: 'old' }), taken: false },
  { what: 'a result of another brand', check: aCheck('t1', { workspaceId: 'b2' }), taken: false },
  { what: 'a result of an unknown profile', check: aCheck('t9'), taken: false },
]
for (const { what, check, taken } of news) {
  test(`${what} is ${taken ? 'taken over' : 'ignored'}`, () => {
    const merged = mergePreflightStatuses(held, { profiles: [check] }, [aProfile('t1')], 'main')
    if (taken) expect(merged).toEqual({ t1: check })
    else expect(merged).toBe(held)
  })
}
