import { expect, test } from 'vitest'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { recoverInterrupted, tokenHash } from './publication-recovery.ts'

const now = '2026-12-01T10:00:00.000Z'
type Statuses = Record<string, string>

function stopped(status: string, channels: Statuses, more: object = {}) {
  const states = Object.entries(channels).map(([channel, state]) => [channel, { status: state }])
  const record = { id: 'p', status, channels: Object.fromEntries(states), ...more }
  return record as unknown as StoredPublication
}

const statuses = (publication: StoredPublication | null) =>
  publication && [publication.status, ...Object.values(publication.channels).map((channel) => channel.status)]

const cases: { before: [string, Statuses, object?]; after: string[] | null }[] = [
  {
    before: ['publishing', { instagram: 'submitting', tiktok: 'ready' }],
    after: ['uncertain', 'uncertain', 'ready'],
  },
  {
    before: ['publishing', { instagram: 'preparing', tiktok: 'ready' }],
    after: ['blocked', 'blocked', 'blocked'],
  },
  { before: ['publishing', { tiktok: 'ready' }], after: ['blocked', 'blocked'] },
  {
    before: ['publishing', { instagram: 'published', tiktok: 'preparing' }],
    after: ['uncertain', 'published', 'blocked'],
  },
  { before: ['uncertain', { instagram: 'ready', tiktok: 'pending-review' }], after: null },
  {
    before: ['uncertain', { instagram: 'ready', tiktok: 'blocked' }, { recoveryReason: 'service-restart' }],
    after: ['blocked', 'blocked', 'blocked'],
  },
  { before: ['published', { tiktok: 'submitting' }], after: null },
  { before: ['ready', { tiktok: 'ready' }], after: null },
]
for (const { before, after } of cases) {
  const [status, channels] = before
  test(`after a restart, ${status} with ${JSON.stringify(channels)} is ${after ?? 'left alone'}`, () => {
    const repaired = recoverInterrupted(stopped(...before), now)
    expect(statuses(repaired)).toEqual(after)
    expect(repaired && recoverInterrupted(repaired, now)).toBeNull()
  })
}

test('a channel whose record is lost has to be looked at, and holds up no other post', () => {
  const damaged = stopped('scheduled', { tiktok: 'ready' })
  Object.assign(damaged.channels, { instagram: null })
  const repaired = recoverInterrupted(damaged, now)
  expect(statuses(repaired)).toEqual(['uncertain', 'ready', 'uncertain'])
  expect(repaired && recoverInterrupted(repaired, now)).toBeNull()
})

test('the token of the interrupted run is worthless, but its late results are known by it', () => {
  const run = stopped('publishing', { tiktok: 'submitting' }, { desktopToken: 'secret' })
  expect(recoverInterrupted(run, now)).toMatchObject({
    desktopToken: null,
    recoveryDesktopTokenHash: tokenHash('secret'),
  })
})
