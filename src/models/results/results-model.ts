/*
 * Selects the posts for a set of filters and works out their totals, changes and per-platform
 * summaries. Filter values may arrive unchecked, since the functions that take them run them
 * through normalizeFilters first. buildKpis expects posts that are already filtered plus the full
 * list, in which it looks for the period before; previousPeriodCoverage and the age of the last
 * reading decide whether changeFor gets anything to compare. Totals and changes keep unknown
 * numbers apart from 0. Functions that depend on the time take nowMs, and calls that belong
 * together need the same value, or their periods shift against each other.
 */
import { isFiniteNumber } from '../core/numbers.ts'
import { median } from '../discover/outlier-score.ts'
import {
  isResultPlatform,
  METRIC_KEYS,
  type MetricKey,
  metricOf,
  PERIODS,
  type PeriodDays,
  PLATFORM_IDS,
  type PlatformInfo,
  type PlatformInfos,
  type ResultPlatform,
  type ResultPost,
  timeOf,
} from './result-types.ts'

// The numbers of the results screen: which posts are meant, what they add up to, and how that compares with before.

export const PERIOD_OPTIONS = [...PERIODS, 'all'] as const
/**
 * Used for two different counts in platformSummary: the posts with known views in the given list,
 * and the platform's own measured posts.
 */
export const MIN_SCORED_POSTS = 6
export const SORT_KEYS = ['date', ...METRIC_KEYS, 'score'] as const

const DAY_MS = 86_400_000
/** Accounts are read about once a day. */
export const MAX_READ_AGE_MS = 2 * DAY_MS
const DEFAULT_METRICS: Record<ResultPlatform, MetricKey[]> = {
  tiktok: ['views', 'likes', 'comments', 'shares'],
  instagram: ['views', 'likes', 'comments', 'shares', 'saves'],
  youtube: ['views', 'likes', 'comments'],
}

export type ResultsPeriod = PeriodDays | 'all'
export type SortKey = (typeof SORT_KEYS)[number]

export interface ResultsFilters {
  period: ResultsPeriod
  platform: ResultPlatform | 'all'
  source: 'all' | 'radarez' | 'imported'
  /** "all" shows imported posts of another brand's account, too. */
  accounts: 'brand' | 'all'
}

/**
 * Any value is accepted for each filter, since normalizeFilters replaces what it doesn't recognize
 * with a default.
 */
export type FilterInput = { [Key in keyof ResultsFilters]?: unknown }

/**
 * Either mark is enough. A post with neither counts as our own.
 */
export function isImported(post: ResultPost): boolean {
  return post.external === true || post.origin === 'imported'
}

/**
 * Only an explicit false counts. Null or a missing value means unknown, and such posts stay
 * visible under "brand".
 */
export function isForeignAccount(post: ResultPost): boolean {
  return post.brandAccount === false
}

/**
 * A list from the platform wins even when it is empty; the defaults apply only when there is none.
 */
export function providesOf(platforms: PlatformInfos, channel: ResultPlatform): readonly MetricKey[] {
  return platforms[channel]?.provides ?? DEFAULT_METRICS[channel] ?? []
}

export function normalizeFilters(value: FilterInput = {}): ResultsFilters {
  const { period, platform, source, accounts } = value
  // Number() lets text through as well: "7" gives 7. A value outside the list, such as 14, finds
  // nothing and falls back to 28 below.
  const days = PERIODS.find((option) => option === Number(period))
  return {
    period: period === 'all' ? 'all' : (days ?? 28),
    platform: isResultPlatform(platform) ? platform : 'all',
    source: source === 'radarez' || source === 'imported' ? source : 'all',
    accounts: accounts === 'all' ? 'all' : 'brand',
  }
}

export function matchesScope(
  post: ResultPost,
  { platform, source, accounts }: Omit<ResultsFilters, 'period'>,
): boolean {
  if (platform !== 'all' && post.channel !== platform) return false
  // Both sides are booleans: with "imported" a post must be imported to stay, with "radarez" it
  // must not be.
  if (source !== 'all' && isImported(post) !== (source === 'imported')) return false
  return accounts === 'all' || !isForeignAccount(post)
}

/**
 * Posts without a readable date are kept for "all" but drop out of every period counted in days.
 */
export function filterPosts<Post extends ResultPost>(
  posts: readonly Post[] = [],
  filters: FilterInput = {},
  nowMs = Date.now(),
): Post[] {
  const scope = normalizeFilters(filters)
  const { period } = scope
  const inScope = posts.filter((post) => matchesScope(post, scope))
  if (period === 'all') return inScope
  return inScope.filter((post) => {
    const time = timeOf(post)
    // A platform's clock may run ahead of ours.
    return time !== undefined && time >= nowMs - period * DAY_MS && time <= nowMs + DAY_MS
  })
}

/** Until somebody names a period. Who hasn't posted lately sees older posts rather than none. */
export function usualFilters(
  posts: readonly ResultPost[],
  nowMs: number,
  scope: Omit<FilterInput, 'period'> = {},
): ResultsFilters {
  // The scope carries no period, so normalizeFilters sets 28 days here.
  const usual = normalizeFilters(scope)
  // An empty list keeps the 28 days, because a longer period would show nothing more.
  const isTooShort = posts.length > 0 && filterPosts(posts, usual, nowMs).length === 0
  return isTooShort ? { ...usual, period: 'all' } : usual
}

export function previousPeriodPosts<Post extends ResultPost>(
  posts: readonly Post[] = [],
  filters: FilterInput = {},
  nowMs = Date.now(),
): Post[] {
  const scope = normalizeFilters(filters)
  const { period } = scope
  if (period === 'all') return []
  return posts.filter((post) => {
    const time = timeOf(post)
    if (time === undefined || !matchesScope(post, scope)) return false
    // The end is exclusive because filterPosts includes that moment, so no post falls into both
    // periods. For 7 days this takes posts from 14 days ago up to, but not including, 7 days ago.
    return time >= nowMs - 2 * period * DAY_MS && time < nowMs - period * DAY_MS
  })
}

export interface PeriodCoverage {
  covered: boolean
  /** Platforms whose import may not reach back far enough. */
  missing: ResultPlatform[]
  /** The most posts that one import reads. */
  limit: number | null
  period: ResultsPeriod
}

interface CoverageInput {
  allPosts?: readonly ResultPost[]
  platforms?: PlatformInfos
  filters?: FilterInput
  nowMs?: number
}

/** Whether every post of the period before is known. Without that, a comparison would mislead. */
export function previousPeriodCoverage({
  allPosts = [],
  platforms = {},
  filters = {},
  nowMs = Date.now(),
}: CoverageInput): PeriodCoverage {
  const { period, platform, source, accounts } = normalizeFilters(filters)
  // There is nothing before "all", so it is never covered, and no platform is to blame for it.
  if (period === 'all') return { covered: false, missing: [], limit: null, period }
  // Our own publications are complete in every period.
  if (source === 'radarez') return { covered: true, missing: [], limit: null, period }
  // The source is widened to "all" here; imported posts are picked out per platform further down.
  const posts = allPosts.filter((post) => matchesScope(post, { platform, source: 'all', accounts }))
  const considered = platformsIn(posts, platform)
  // A platform is fine if its import is complete, if it has no imported posts in scope, or if one
  // imported post is older than the earlier period, which shows that the import reaches back past
  // its start.
  const missing = considered.filter((id) => {
    if (platforms[id]?.sync?.complete === true) return false
    const imported = posts.filter((post) => post.channel === id && isImported(post))
    if (imported.length === 0) return false
    const startMs = nowMs - 2 * period * DAY_MS
    // For 28 days, an imported post from more than 56 days ago is needed. A post without a date
    // counts as infinitely late, so it proves nothing.
    return !imported.some((post) => (timeOf(post) ?? Number.POSITIVE_INFINITY) < startMs)
  })
  // Taken from all considered platforms, not just the missing ones; the largest limit is reported.
  const limits = considered.map((id) => platforms[id]?.sync?.limit).filter(isFiniteNumber)
  return {
    covered: missing.length === 0,
    missing,
    limit: limits.length > 0 ? Math.max(...limits) : null,
    period,
  }
}

/**
 * A chosen platform is returned even when it has no posts. Otherwise only platforms with posts
 * are, in the order of PLATFORM_IDS.
 */
function platformsIn(posts: readonly ResultPost[], platform: ResultsFilters['platform']): ResultPlatform[] {
  if (platform !== 'all') return [platform]
  const present = new Set(posts.map((post) => post.channel))
  return PLATFORM_IDS.filter((id) => present.has(id))
}

export interface Change {
  previous: number
  /** 0.2 for a fifth more. */
  ratio: number
}

export interface Kpi {
  key: MetricKey
  /**
   * Null when no post has the number, which is different from a known total of 0.
   */
  total: number | null
  /** Posts that have the number, of those whose platform gives it. */
  counted: number
  eligible: number
  providing: ResultPlatform[]
  /**
   * Platforms in scope that don't give this metric at all; a single post without a value doesn't
   * put its platform here.
   */
  missing: ResultPlatform[]
  /** Whether the total adds up several platforms. */
  combined: boolean
  change: Change | null
}

export interface Engagement {
  rate: number | null
  counted?: number
  eligible?: number
}

export interface Kpis {
  metrics: Record<MetricKey, Kpi>
  engagement: Engagement
  posts: number
  scope: ResultPlatform[]
  period: ResultsPeriod
  coverage: PeriodCoverage
}

interface KpiInput extends CoverageInput {
  posts?: readonly ResultPost[]
}

/**
 * The posts are not filtered again here, so they have to match the filters passed along. If
 * allPosts is left out, the earlier period is searched in the filtered posts, where it will
 * usually be empty.
 */
export function buildKpis({
  posts = [],
  allPosts = posts,
  platforms = {},
  filters = {},
  nowMs = Date.now(),
}: KpiInput): Kpis {
  const { period, platform } = normalizeFilters(filters)
  const scope = platformsIn(posts, platform)
  const coverage = previousPeriodCoverage({ allPosts, platforms, filters, nowMs })
  const before = coverage.covered ? previousPeriodPosts(allPosts, filters, nowMs) : []
  // One outdated channel among the compared posts empties the list, and with it the change of
  // every metric, because changeFor returns null without earlier posts.
  const previous = areReadLately([...posts, ...before], allPosts, nowMs) ? before : []

  function kpi(key: MetricKey): Kpi {
    // Asks only for a channel, so the same check serves posts and the wrapped platform ids of the
    // scope.
    const isProvided = ({ channel }: { channel: ResultPlatform }) =>
      providesOf(platforms, channel).includes(key)
    const providing = scope.filter((channel) => isProvided({ channel }))
    const eligible = posts.filter(isProvided)
    const counted = eligible.filter((post) => metricOf(post, key) !== undefined)
    // Without this check an empty list would add up to 0 and look like a measured result.
    const total = counted.length > 0 ? counted.reduce((sum, post) => sum + metricOf(post, key)!, 0) : null
    return {
      key,
      total,
      counted: counted.length,
      eligible: eligible.length,
      providing,
      missing: scope.filter((id) => !providing.includes(id)),
      combined: new Set(counted.map((post) => post.channel)).size > 1,
      change:
        total === null
          ? null
          : changeFor({ key, current: eligible, previous: previous.filter(isProvided), period, total }),
    }
  }

  return {
    metrics: Object.fromEntries(METRIC_KEYS.map((key) => [key, kpi(key)])) as Record<MetricKey, Kpi>,
    engagement: engagementOf(posts),
    posts: posts.length,
    scope,
    period,
    coverage,
  }
}

/** What a channel has posted and reached since it was last read is unknown: that would look like a fall. */
function areReadLately(
  compared: readonly ResultPost[],
  allPosts: readonly ResultPost[],
  nowMs: number,
): boolean {
  const readAt = new Map<ResultPlatform, string>()
  for (const { channel, observedAt } of allPosts) {
    // Keeps the latest reading per channel from all posts, not just the compared ones. The dates
    // are compared as text, which needs one sortable format throughout.
    if (observedAt && observedAt > (readAt.get(channel) ?? '')) readAt.set(channel, observedAt)
  }
  // A channel that has no reading time gives NaN; the comparison is then false, so it doesn't
  // block. A last reading 49 hours ago does, one exactly 48 hours ago doesn't.
  return compared.every(({ channel }) => !(nowMs - Date.parse(readAt.get(channel) ?? '') > MAX_READ_AGE_MS))
}

function engagementOf(posts: readonly ResultPost[]): Engagement {
  let views = 0
  let interactions = 0
  let counted = 0
  for (const post of posts) {
    const seen = metricOf(post, 'views') ?? 0
    // Interactions of a post without views are left out too, as they would raise the rate with
    // nothing to divide by.
    if (seen <= 0) continue
    counted++
    views += seen
    for (const key of METRIC_KEYS) if (key !== 'views') interactions += metricOf(post, key) ?? 0
  }
  // The rate is weighted by views: 10 interactions on 100 views and 10 on 900 give 20 / 1000 =
  // 0.02, not the mean of the two rates. Unknown interactions have been added as 0.
  return { rate: views > 0 ? interactions / views : null, counted, eligible: posts.length }
}

interface ChangeInput {
  key: MetricKey
  current?: readonly ResultPost[]
  previous?: readonly ResultPost[]
  period: ResultsPeriod
  total: number
}

/** Compares with what the earlier posts had reached when their own period ended, not with what they have today. */
export function changeFor({ key, current = [], previous = [], period, total }: ChangeInput): Change | null {
  if (period === 'all' || current.length === 0 || previous.length === 0) return null
  // A gap in the present numbers would make the total too low and look like a fall, so one missing
  // value cancels the comparison.
  if (current.some((post) => metricOf(post, key) === undefined)) return null
  const baselines = previous.map((post) => post.periodBaseline?.[period]?.[key])
  // The same holds for the earlier posts: each needs a stored value for this very period and
  // metric.
  if (!baselines.every(isFiniteNumber)) return null
  const base = baselines.reduce((sum, value) => sum + value, 0)
  // A total of 1200 against 1000 gives a ratio of 0.2. A base of 0 allows no ratio, so the result
  // is null.
  return base > 0 ? { previous: base, ratio: (total - base) / base } : null
}

export function topPost<Post extends ResultPost>(
  posts: readonly Post[] = [],
): { post: Post; by: 'score' | 'views' } | null {
  const best = (read: (post: Post) => number | null | undefined) =>
    posts.reduce<Post | undefined>((top, post) => {
      const value = read(post)
      if (!isFiniteNumber(value)) return top
      // A post becomes top only after its value was checked, so reading it again yields a number.
      // Equal values keep the earlier post.
      return top && read(top)! >= value ? top : post
    }, undefined)
  // Views matter only if no post has a score; a single scored post wins over any number of views.
  const scored = best((post) => post.score)
  if (scored) return { post: scored, by: 'score' }
  const seen = best((post) => metricOf(post, 'views'))
  return seen ? { post: seen, by: 'views' } : null
}

/** Unknown values come last in either direction. */
export function sortPosts<Post extends ResultPost>(
  posts: readonly Post[] = [],
  { key = 'date', dir = 'desc' }: { key?: SortKey; dir?: 'asc' | 'desc' } = {},
): Post[] {
  const rows = posts.map((post) => {
    const time = timeOf(post)
    const value = key === 'date' ? time : key === 'score' ? post.score : metricOf(post, key)
    // A null score becomes undefined here, so that all unknown values are equal in the comparison
    // below.
    return { post, time: time ?? 0, value: isFiniteNumber(value) ? value : undefined }
  })
  rows.sort((a, b) => {
    // Equal values, including two unknown ones, are ordered newest first whatever the direction.
    // The checks for undefined come before dir is used, which keeps unknown values at the end.
    if (a.value === b.value) return b.time - a.time
    if (a.value === undefined) return 1
    if (b.value === undefined) return -1
    return dir === 'asc' ? a.value - b.value : b.value - a.value
  })
  return rows.map(({ post }) => post)
}

export interface PlatformSummary {
  channel: ResultPlatform
  posts: number
  measured: number
  medianViews: number | null
  enoughForStats: boolean
  /**
   * Depends on the measuredOwn count in the platform info, not on the posts passed in, so it can
   * differ from enoughForStats.
   */
  scoreReady: boolean
  lastSyncAt: string | null
  status: NonNullable<PlatformInfo['status']>
  configured: boolean
  handle: string | null
}

export function platformSummary({
  posts = [],
  channel,
  platforms = {},
}: {
  posts?: readonly ResultPost[]
  channel: ResultPlatform
  platforms?: PlatformInfos
}): PlatformSummary {
  const info = platforms[channel] ?? {}
  // Takes in every post of the channel, imported ones included.
  const own = posts.filter((post) => post.channel === channel)
  const views = own.map((post) => metricOf(post, 'views')).filter(isFiniteNumber)
  const enoughForStats = views.length >= MIN_SCORED_POSTS
  // The median stays null below six known values. The sync time is the first non-empty one of
  // three sources, and a platform counts as configured unless the info says false.
  return {
    channel,
    posts: own.length,
    measured: views.length,
    medianViews: enoughForStats ? median(views) : null,
    enoughForStats,
    scoreReady: (info.measuredOwn ?? 0) >= MIN_SCORED_POSTS,
    lastSyncAt: info.lastOkAt || info.sync?.okAt || info.lastRefresh?.at || null,
    status: storedStatus(info),
    configured: info.configured !== false,
    handle: info.handle || info.displayName || null,
  }
}

/**
 * A stored status wins over the connected flag, which only decides between the two fallbacks.
 */
export function storedStatus(info: PlatformInfo): NonNullable<PlatformInfo['status']> {
  return info.status || (info.connected ? 'never-synced' : 'not-connected')
}

/**
 * Platforms without posts are listed with a count of 0, so the result has the same rows for any
 * input.
 */
export function coverage(posts: readonly ResultPost[] = []): { channel: ResultPlatform; count: number }[] {
  return PLATFORM_IDS.map((channel) => ({
    channel,
    count: posts.filter((post) => post.channel === channel).length,
  }))
}
