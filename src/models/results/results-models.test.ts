import { expect, test } from 'vitest'
import { withAccountScores } from './account-scores.ts'
import { automationProposal, bestPostingTimes } from './best-times.ts'
import { buildHero } from './hero.ts'
import { analyzeDimension, buildInsights, dimensionsFor } from './insights.ts'
import type { PlatformInfos, PostMetrics, ResultPost } from './result-types.ts'
import { buildKpis, filterPosts, previousPeriodCoverage, sortPosts } from './results-model.ts'
import { channelIssues, channelStatus, hasNotice } from './sync-status.ts'

const NOW = Date.parse('2026-10-27T12:00:00Z')
const DAY = 86_400_000
const daysAgo = (days: number) => new Date(NOW - days * DAY).toISOString()
const metrics = (views: number | null, more: Partial<PostMetrics> = {}): PostMetrics => ({
  views,
  likes: null,
  comments: null,
  shares: null,
  saves: null,
  ...more,
})

let count = 0
function aPost({ views = 100, ...post }: Partial<ResultPost> & { views?: number | null } = {}): ResultPost {
  return {
    stableKey: `post-${++count}`,
    channel: 'tiktok',
    origin: 'radarez',
    publishedAt: daysAgo(5),
    metrics: metrics(views),
    ...post,
  }
}

test('a post belongs to the period whose edge it touches, and an undated one only to all', () => {
  const keys = [0, 7, 7.01, -0.5, -2].map((days) =>
    aPost({ stableKey: `${days}`, publishedAt: daysAgo(days) }),
  )
  const posts = [...keys, aPost({ stableKey: 'undated', publishedAt: null })]
  expect(filterPosts(posts, { period: '7' }, NOW).map((post) => post.stableKey)).toEqual(['0', '7', '-0.5'])
  expect(filterPosts(posts, { period: 'all' }, NOW)).toHaveLength(6)
})

test('totals leave out what a platform does not give, and one unknown number forbids a comparison', () => {
  const earlier = aPost({ publishedAt: daysAgo(40), periodBaseline: { 28: metrics(100) } })
  const tiktok = aPost({ views: 150 })
  const instagram = aPost({ channel: 'instagram', metrics: metrics(50, { saves: 5 }) })
  const kpis = (posts: ResultPost[]) =>
    buildKpis({ posts, allPosts: [...posts, earlier], filters: { period: 28 }, nowMs: NOW }).metrics
  const { views, saves } = kpis([tiktok, instagram])
  expect(views).toMatchObject({ total: 200, combined: true, change: { previous: 100, ratio: 1 } })
  expect(saves).toMatchObject({ total: 5, eligible: 1, providing: ['instagram'], missing: ['tiktok'] })
  expect(kpis([tiktok, aPost({ views: null })]).views).toMatchObject({ total: 150, counted: 1, change: null })
})

test('a channel that had posts only in the period before counts in the comparison with it', () => {
  const earlier = (['tiktok', 'youtube'] as const).map((channel) =>
    aPost({ channel, publishedAt: daysAgo(10), periodBaseline: { 7: metrics(200) } }),
  )
  const posts = [aPost({ views: 300 })]
  const { views } = buildKpis({
    posts,
    allPosts: [...posts, ...earlier],
    filters: { period: 7 },
    nowMs: NOW,
  }).metrics
  expect(views.change).toEqual({ previous: 400, ratio: -0.25 })
})

test('numbers of a channel that nobody has read for days are not compared with the period before', () => {
  const earlier = aPost({ publishedAt: daysAgo(40), periodBaseline: { 28: metrics(200) } })
  const changeOf = (readDaysAgo: number) => {
    const posts = [aPost({ publishedAt: daysAgo(20), observedAt: daysAgo(readDaysAgo) })]
    const allPosts = [...posts, { ...earlier, observedAt: daysAgo(readDaysAgo + 10) }]
    return buildKpis({ posts, allPosts, filters: { period: 28 }, nowMs: NOW }).metrics.views.change
  }
  expect(changeOf(1)).toMatchObject({ ratio: -0.5 })
  expect(changeOf(9)).toBeNull()
})

test('an import that may have missed earlier posts is no base for a comparison', () => {
  const imported = aPost({ external: true, publishedAt: daysAgo(10) })
  const coverage = (complete: boolean) =>
    previousPeriodCoverage({
      allPosts: [imported],
      platforms: { tiktok: { sync: { complete, limit: 200 } } },
      filters: { period: 7 },
      nowMs: NOW,
    })
  expect(coverage(false)).toMatchObject({ covered: false, missing: ['tiktok'], limit: 200 })
  expect(coverage(true).covered).toBe(true)
})

test('unknown views come last in either direction, newest first among them', () => {
  const posts = [
    aPost({ stableKey: 'old unknown', views: null, publishedAt: daysAgo(9) }),
    aPost({ stableKey: 'many', views: 9 }),
    aPost({ stableKey: 'new unknown', views: null }),
    aPost({ stableKey: 'few', views: 1 }),
  ]
  const order = (dir: 'asc' | 'desc') => sortPosts(posts, { key: 'views', dir }).map((post) => post.stableKey)
  expect(order('asc')).toEqual(['few', 'many', 'new unknown', 'old unknown'])
  expect(order('desc')).toEqual(['many', 'few', 'new unknown', 'old unknown'])
})

test('the status names the cause behind a failure', () => {
  const status = (info: object) => channelStatus({ channel: 'tiktok', platforms: { tiktok: info } })
  expect(status({ status: 'error', sandbox: true })).toMatchObject({ status: 'sandbox', raw: 'error' })
  expect(status({ status: 'rate-limited', scopeMissing: ['video.list'] }).status).toBe('rate-limited')
  expect(status({ status: 'ok', scopeMissing: ['video.list'] }).status).toBe('scope-missing')
})

test('TikTok’s statistics page that gives nothing for days is told of, beside channels that are read', () => {
  const platforms = (days: number): PlatformInfos => ({
    tiktok: { connected: true, source: 'tiktok-studio', status: 'ok', lastOkAt: daysAgo(days) },
    youtube: { connected: true, status: 'ok', lastOkAt: daysAgo(0) },
  })
  const issues = (days: number) =>
    channelIssues(platforms(days), {}, NOW).map(({ channel, status }) => [channel, status])
  expect(issues(1)).toEqual([['instagram', 'never-synced']])
  expect(issues(9)).toEqual([
    ['tiktok', 'not-refreshed'],
    ['instagram', 'never-synced'],
  ])
})

test('a sync is spoken of only when there is something to say', () => {
  const codes = [null, 'not-connected', 'tiktok-studio', 'insights-partial', 'reauth']
  expect(codes.filter((code) => hasNotice({ code }))).toEqual(['insights-partial', 'reauth'])
})

test('a score compares a post with the six others, never with itself or with another brand', () => {
  const own = [10, 20, 30, 40, 50, 60, 400].map((views) => aPost({ views }))
  const foreign = aPost({ views: 9999, brandAccount: false })
  const young = aPost({ views: 70, publishedAt: daysAgo(1) })
  const scored = withAccountScores([...own, foreign, young], NOW)
  expect(scored[6]).toMatchObject({ score: 400 / 35, medianViews: 35, baselineN: 6, scoreReason: '' })
  expect(scored[0]).toMatchObject({ score: 10 / 45 })
  expect(scored[7]).toMatchObject({ score: null, scoreReason: 'few-posts', baselineN: 0 })
  expect(scored[8]).toMatchObject({ score: null, scoreReason: 'young', baselineN: 7 })
  expect(withAccountScores(own.slice(1), NOW)[0]).toMatchObject({ scoreReason: 'few-posts', baselineN: 5 })
})

const groups: { name: string; scores: Record<string, number[]>; gives: object }[] = [
  { name: 'too few posts', scores: { a: [3, 3, 3], b: [1, 1] }, gives: { status: 'need-posts' } },
  { name: 'one big group', scores: { a: [3, 3, 3, 3], b: [1], c: [1] }, gives: { status: 'need-variety' } },
  {
    name: 'a small lead',
    scores: { a: [1.3, 1.3, 1.3], b: [1.1, 1.1, 1.1] },
    gives: { status: 'ok', signal: false },
  },
  {
    name: 'a lead of few posts',
    scores: { a: [1.5, 1.5, 1.5, 1.5], b: [1, 1, 1] },
    gives: { signal: true, strength: 'early', lift: 1.5 },
  },
  {
    name: 'a clear lead',
    scores: { a: [1.5, 1.5, 1.5, 1.5, 1.5], b: [1, 1, 1] },
    gives: { signal: true, strength: 'clear' },
  },
]
for (const { name, scores, gives } of groups) {
  test(`${name} gives ${JSON.stringify(gives)}`, () => {
    const posts = Object.entries(scores).flatMap(([format, values]) =>
      values.map((score) => aPost({ format, score })),
    )
    const format = dimensionsFor(posts).find(({ id }) => id === 'format')!
    expect(analyzeDimension(posts, format)).toMatchObject(gives)
  })
}

test('the same posts under two names are one recommendation', () => {
  const posts = [
    ...[3, 3, 3].map((score) => aPost({ score, format: 'list', hookKind: 'number' })),
    ...[1, 1, 1].map((score) => aPost({ score, format: 'story', hookKind: 'personal' })),
  ]
  expect(buildInsights(posts).recommendations.map(({ id }) => id)).toEqual(['format'])
})

const verdicts = [
  { views: 105, gives: 'up' },
  { views: 104, gives: 'flat' },
  { views: 95, gives: 'down' },
]
for (const { views, gives } of verdicts) {
  test(`${views} views after 100 are ${gives}`, () => {
    const posts = [aPost({ views })]
    const allPosts = [...posts, aPost({ publishedAt: daysAgo(40), periodBaseline: { 28: metrics(100) } })]
    const kpis = buildKpis({ posts, allPosts, nowMs: NOW })
    expect(buildHero({ kpis, posts, allPosts, nowMs: NOW })?.verdict.key).toBe(gives)
  })
}

test('the usual hour is not the best one while posts at other times do better', () => {
  const at = (time: string, score: number) => aPost({ publishedAt: `2026-01-10T${time}:00Z`, score })
  const rare = ['08:00', '09:00', '10:00'].map((time) => at(time, 2))
  const usual = (score: number) => Array.from({ length: 6 }, () => at('18:00', score))
  expect(bestPostingTimes([...rare, ...usual(0.5)]).slots).toEqual([])
  expect(bestPostingTimes([...rare, ...usual(2)]).slots).toMatchObject([{ hour: 18 }])
})

test('no time of an automation gives way to an hour that did worse than usual', () => {
  const at = (hour: string, score: number) =>
    Array.from({ length: 4 }, () => aPost({ publishedAt: `2026-01-10T${hour}:00:00Z`, score }))
  const posts = [...at('07', 0.4), ...at('18', 2), ...at('12', 1.9)]
  const times = (...current: string[]) =>
    automationProposal({ schedule: { times: current } }, posts).proposal?.times
  expect(times('18:00', '20:00', '21:00')).toEqual(['12:00', '18:00', '20:00'])
  expect(times('07:00', '12:00', '18:00')).toEqual(['07:00', '12:00', '18:00'])
  const evenings = [...at('18', 1.4), ...at('21', 0.7)]
  const { proposal } = automationProposal({ schedule: { times: ['18:30', '21:30'] } }, evenings)
  expect(proposal?.times).toEqual(['18:00', '21:30'])
})

test('the best hour is a local one and beats the other hours', () => {
  const at = (time: string, score: number) => aPost({ publishedAt: `2026-01-10T${time}:00Z`, score })
  const posts = [
    ...[3, 2.5, 2].map((score) => at('23:30', score)),
    ...['08:00', '09:00', '10:00', '11:00', '12:00', '13:00'].map((time) => at(time, 1)),
  ]
  const best = bestPostingTimes(posts, { timeZone: 'Europe/Berlin' })
  expect(best.slots).toMatchObject([{ hour: 0, n: 3, medianScore: 2.5, lift: 2.5, signal: true }])
  expect(bestPostingTimes(posts, { timeZone: 'Nowhere/Else' }).slots[0]?.hour).toBe(23)
  expect(bestPostingTimes(posts.slice(2))).toMatchObject({ slots: [], measured: 7, needed: 8 })
  const schedule = { timezone: 'Europe/Berlin', times: ['18:00'] }
  expect(automationProposal({ channels: ['tiktok'], schedule }, posts).proposal).toEqual({
    times: ['00:00'],
    same: false,
  })
  expect(automationProposal({ channels: ['youtube'], schedule }, posts).proposal).toBeNull()
})
