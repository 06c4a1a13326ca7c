import type { JsonRecord } from '../../models/core/json.ts'
import { isFiniteNumber, roundTo } from '../../models/core/numbers.ts'
import { oneLine } from '../../models/core/text.ts'
import { type ScoredPost, withAccountScores } from '../../models/results/account-scores.ts'
import type { BestTimes } from '../../models/results/best-times.ts'
import { buildHero, type Hero } from '../../models/results/hero.ts'
import { buildInsights, type Insights, topPosts } from '../../models/results/insights.ts'
import { metricOf, PLATFORM_IDS } from '../../models/results/result-types.ts'
import {
  buildKpis,
  type FilterInput,
  filterPosts,
  type Kpis,
  normalizeFilters,
  type ResultsFilters,
} from '../../models/results/results-model.ts'
import type { ResultsState } from '../../models/results/results-state.ts'
import { channelStatus } from '../../models/results/sync-status.ts'

export interface ResultsAnalysis {
  /** Every post with its account score. */
  all: ScoredPost[]
  /** Those that the filters let through. */
  posts: ScoredPost[]
  kpis: Kpis
  hero: Hero | null
  insights: Insights
  bestTime: BestTimes | null
  filters: ResultsFilters
}

type KnownResults = Partial<ResultsState>

interface AnalysisOptions {
  nowMs: number
  filters?: FilterInput
}

/** Everything that the results say for one choice of period and platform. */
export function analyzeScored(
  all: ScoredPost[],
  state: KnownResults,
  { nowMs, filters: given = {} }: AnalysisOptions,
): ResultsAnalysis {
  const filters = normalizeFilters(given)
  const posts = filterPosts(all, filters, nowMs)
  const { platforms = {}, bestTimes, bestTimesByChannel } = state
  const kpis = buildKpis({ posts, allPosts: all, platforms, filters, nowMs })
  const hero = buildHero({ kpis, posts, allPosts: all, filters, nowMs })
  const bestTime = (filters.platform === 'all' ? bestTimes : bestTimesByChannel?.[filters.platform]) ?? null
  return { all, posts, kpis, hero, insights: buildInsights(posts, { bestTime }), bestTime, filters }
}

export function analyzeResults(state: KnownResults, options: AnalysisOptions): ResultsAnalysis {
  return analyzeScored(withAccountScores(state.posts, options.nowMs), state, options)
}

const SUMMARY_MAX_BYTES = 2048
const TITLE_LENGTHS = [40, 24, 0]

const round2 = (value: unknown): number | null => (isFiniteNumber(value) ? roundTo(value, 2) : null)
const clipped = (value: unknown, length: number): string => oneLine(value).slice(0, length)

/** What an AI calls a post: imported ones carry their account in their own key, and whose it is concerns no AI. */
export const postKeyForAi = ({ external, channel, stableKey }: ScoredPost): string =>
  external ? `${channel}:${stableKey.slice(stableKey.lastIndexOf(':') + 1)}` : stableKey

function topPostOf(post: ScoredPost, index: number) {
  return {
    rank: index + 1,
    postKey: postKeyForAi(post),
    channel: post.channel,
    title: clipped(post.title || post.hook, 60),
    views: metricOf(post, 'views') ?? null,
    x: round2(post.score),
    publishedAt: post.publishedAt?.slice(0, 10) ?? null,
    draft: Boolean(post.draftId),
  }
}

/** What the assistant knows of the results, in few bytes: it goes along with every turn. */
export function resultsAssistantSummary(
  state: KnownResults | null,
  options: AnalysisOptions,
): JsonRecord | null {
  if (!state) return null
  const { posts, hero, insights, bestTime, filters } = analyzeResults(state, options)
  const slot = bestTime?.slots[0]
  const coverage = hero?.previousCoverage
  const summary = {
    period: filters.period,
    platform: filters.platform,
    hero: hero && {
      views: hero.views,
      posts: hero.posts,
      rated: hero.rated,
      strong: hero.strong,
      typical: hero.typical,
      verdict: hero.verdict.key,
      change: round2(hero.change?.ratio),
      previousPosts: hero.previousPosts,
      previousImported: coverage ? coverage.covered : null,
    },
    bestTime: slot
      ? { channel: slot.channel, hour: slot.hour, x: round2(slot.medianScore), n: slot.n, clear: slot.signal }
      : null,
    recommendations: insights.recommendations.slice(0, 3).map(({ id, best, lift }) => ({
      kind: id,
      key: clipped(best.key, 40),
      x: round2(best.medianScore),
      lift: round2(lift),
      n: best.n,
    })),
    topPosts: topPosts(posts, 'score', 5).map(topPostOf),
    syncIssues: PLATFORM_IDS.map((channel) => ({
      channel,
      status: channelStatus({ channel, platforms: state.platforms, nowMs: options.nowMs }).status,
    })).filter(({ status }) => !['ok', 'running', 'not-connected'].includes(status)),
  }
  const isTooLong = () => new TextEncoder().encode(JSON.stringify(summary)).length > SUMMARY_MAX_BYTES
  for (const length of TITLE_LENGTHS) {
    if (!isTooLong()) return summary
    for (const post of summary.topPosts) post.title = clipped(post.title, length)
  }
  while (summary.topPosts.length > 0 && isTooLong()) summary.topPosts.pop()
  return summary
}
