import { isFiniteNumber } from '../core/numbers.ts'
import { STRONG_SCORE } from './account-scores.ts'
import { typicalViews } from './insights.ts'
import { metricOf, type ResultPost, type ScoreReason, timeOf } from './result-types.ts'
import {
  type Change,
  type Engagement,
  type FilterInput,
  type Kpis,
  normalizeFilters,
  type PeriodCoverage,
  previousPeriodPosts,
  type ResultsPeriod,
  sortPosts,
} from './results-model.ts'

export const CHART_MAX_POSTS = 120
/** A smaller change is none. */
const CHANGE_RATIO = 0.05

export type Verdict =
  | { key: 'none' | 'few'; tone: 'idle' }
  | { key: 'up' | 'down' | 'flat'; tone: 'up' | 'down' | 'flat'; ratio: number; days: ResultsPeriod }
  | { key: 'strong' | 'steady'; tone: 'up' | 'flat'; strong: number; scored: number }

/** The answer at the top of the results: how it went. */
export interface Hero {
  views: number | null
  viewsCounted: number
  viewsEligible: number
  change: Change | null
  period: ResultsPeriod
  posts: number
  previousPosts: number | null
  previousCoverage: PeriodCoverage | null
  rated: number
  unrated: number
  unratedReasons: Partial<Record<ScoreReason, number>>
  strong: number
  typical: number | null
  measured: number
  engagement: Engagement
  verdict: Verdict
  /** Oldest first. */
  chart: ResultPost[]
  chartTruncated: boolean
}

interface HeroInput {
  kpis: Kpis | null | undefined
  posts?: readonly ResultPost[]
  allPosts?: readonly ResultPost[]
  filters?: FilterInput
  nowMs?: number
}

export function buildHero({
  kpis,
  posts = [],
  allPosts = posts,
  filters = {},
  nowMs = Date.now(),
}: HeroInput): Hero | null {
  if (!kpis) return null
  const { period } = normalizeFilters(filters)
  const { total, counted, eligible, change } = kpis.metrics.views
  const rated = posts.filter((post) => isFiniteNumber(post.score))
  const strong = rated.filter((post) => post.score! >= STRONG_SCORE).length
  const unratedReasons: Hero['unratedReasons'] = {}
  for (const post of posts) {
    if (isFiniteNumber(post.score)) continue
    const reason = post.scoreReason || 'no-data'
    unratedReasons[reason] = (unratedReasons[reason] ?? 0) + 1
  }
  const measured = posts.filter((post) => metricOf(post, 'views') !== undefined)
  const dated = measured.filter((post) => timeOf(post) !== undefined)
  const chart = sortPosts(dated, { key: 'date', dir: 'asc' })
  const isComparable = period !== 'all' && kpis.coverage.covered

  return {
    views: total,
    viewsCounted: counted,
    viewsEligible: eligible,
    change,
    period,
    posts: posts.length,
    previousPosts: isComparable ? previousPeriodPosts(allPosts, filters, nowMs).length : null,
    previousCoverage: kpis.coverage,
    rated: rated.length,
    unrated: posts.length - rated.length,
    unratedReasons,
    strong,
    typical: typicalViews(measured.map((post) => metricOf(post, 'views')!)),
    measured: measured.length,
    engagement: kpis.engagement,
    verdict: verdictOf({ measured: measured.length, change, period, strong, scored: rated.length }),
    chart: chart.slice(-CHART_MAX_POSTS),
    chartTruncated: chart.length > CHART_MAX_POSTS,
  }
}

interface VerdictInput {
  measured: number
  change: Change | null
  period: ResultsPeriod
  strong: number
  scored: number
}

function verdictOf({ measured, change, period, strong, scored }: VerdictInput): Verdict {
  if (measured === 0) return { key: 'none', tone: 'idle' }
  if (change) {
    const { ratio } = change
    const way = ratio >= CHANGE_RATIO ? 'up' : ratio <= -CHANGE_RATIO ? 'down' : 'flat'
    return { key: way, tone: way, ratio, days: period }
  }
  if (scored === 0) return { key: 'few', tone: 'idle' }
  return strong > 0
    ? { key: 'strong', tone: 'up', strong, scored }
    : { key: 'steady', tone: 'flat', strong, scored }
}
