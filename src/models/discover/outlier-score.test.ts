import { describe, expect, test } from 'vitest'
import {
  compactCount,
  creatorBaseline,
  creatorBaselineMap,
  eligibleBaselineRows,
  formatOutlier,
  outlierBand,
  outlierFor,
  tiktokPostTime,
} from './outlier-score.ts'

const now = Date.parse('2026-10-25T12:00:00Z')
const hoursAgo = (hours: number) => new Date(now - hours * 3_600_000).toISOString()
const rows = (count: number, views = 100) =>
  Array.from({ length: count }, (_, n) => ({ id: `row${n}`, views }))

test('a post id tells when the post was made', () => {
  const id = String((BigInt(now / 1000) << 32n) + 5n)
  expect(tiktokPostTime(id, now)).toBe(now)
  expect(tiktokPostTime(id, now - 2 * 86_400_000)).toBeNull()
  expect(tiktokPostTime('12345')).toBeNull()
})

test('young, pinned, repeated and unread posts stay out of a baseline', () => {
  const sample = [
    { id: 'a', views: 10, postedAt: hoursAgo(48) },
    { id: 'b', views: 10, postedAt: hoursAgo(47) },
    { id: 'c', views: 10, pinned: true },
    { id: 'd', views: null, pinned: true },
    { id: 'd', views: 10 },
    { id: 'a b', views: 10 },
  ]
  expect(eligibleBaselineRows(sample, { now })).toEqual({
    rows: [{ id: 'a', views: 10 }],
    excluded: { pinned: 1, young: 1, unknown: 1 },
  })
  expect(eligibleBaselineRows(rows(70)).rows).toHaveLength(60)
})

describe('the score of one post', () => {
  const baseline = (count: number, views?: number) =>
    creatorBaseline({ handle: '@Maker', sample: rows(count, views), capturedAt: hoursAgo(1) })
  const cases = [
    { post: { id: 'x', views: 740 }, from: baseline(10), gives: { score: 7.4, reason: '', median: 100 } },
    {
      post: { id: 'row1', views: 740 },
      from: baseline(10),
      gives: { score: null, reason: 'few-posts', n: 9 },
    },
    { post: { id: 'x' }, from: baseline(10), gives: { reason: 'no-views' } },
    { post: { id: 'x', views: 1 }, from: baseline(10, 0), gives: { reason: 'zero-median' } },
    { post: { id: 'x', views: 1 }, from: null, gives: { reason: 'no-baseline', n: 0 } },
  ]
  for (const { post, from, gives } of cases) {
    test(JSON.stringify(gives), () => expect(outlierFor(post, from)).toMatchObject(gives))
  }
})

test('scores and counts read well in both languages', () => {
  expect([7.44, 9.96, 12.4, null].map((score) => formatOutlier(score))).toEqual(['7.4×', '10×', '12×', '—'])
  expect(formatOutlier(7.44, 'de-DE')).toBe('7,4×')
  expect([null, 1.9, 2, 5, 10].map(outlierBand)).toEqual(['none', 'low', 'mid', 'high', 'top'])
  expect([999.6, 2400, 38_200, 999_950, 1.5e9].map((count) => compactCount(count))).toEqual([
    '1,000',
    '2.4K',
    '38K',
    '1,000K',
    '1.5B',
  ])
  expect(compactCount(2_400_000, 'de')).toBe('2,4 Mio.')
})

test('the newest capture of a creator counts', () => {
  const account = (hours: number, views: number) => ({
    handle: 'Maker',
    raw: { baselineSample: rows(3, views), baselineCapturedAt: hoursAgo(hours) },
  })
  const baselines = creatorBaselineMap([account(5, 1), account(1, 2), account(3, 3), { handle: 'none' }])
  expect([...baselines].map(([handle, { median }]) => [handle, median])).toEqual([['maker', 2]])
})
