import { expect, test } from 'vitest'
import type { Breakout } from '../../models/results/results-state.ts'
import { breakoutNotices, recentBreakouts } from './breakout-notices.ts'

const HOUR = 3_600_000
const now = Date.parse('2026-10-27T12:00:00Z')
const found = (title: string, hoursAgo: number, score = 2, accountId: string | null = 'a'): Breakout => ({
  stableKey: title,
  channel: 'tiktok',
  accountId,
  title,
  score,
  views: 1000,
  at: new Date(now - hoursAgo * HOUR).toISOString(),
})

test('each account speaks up once a day, with its strongest post first and nothing lost in between', () => {
  const first = breakoutNotices([found('good', 2), found('better', 1, 5), found('other', 1, 3, 'b')], {}, now)
  expect(first.notify.map(({ items }) => items.map(({ title }) => title))).toEqual([
    ['better', 'good'],
    ['other'],
  ])
  const later = found('later', -5)
  const at = (hours: number) =>
    breakoutNotices([found('good', 2), later], first.last, now + hours * HOUR).notify
  expect(at(6)).toEqual([])
  expect(at(24)).toEqual([{ account: 'tiktok:a', items: [later] }])
})

test('the results name the strongest of the posts that one sync has found', () => {
  const all = [found('better', 1, 5), found('good', 1), found('older', 30, 9), found('gone', 49, 9)]
  expect(recentBreakouts(all, now).map(({ title }) => title)).toEqual(['better', 'good', 'older'])
})
