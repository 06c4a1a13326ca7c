import { isFiniteNumber } from '../../models/core/numbers.ts'
import { MIN_AGE_MS, STRONG_SCORE } from '../../models/results/account-scores.ts'
import { metricOf, type ResultPost, timeOf } from '../../models/results/result-types.ts'
import type { ResultsPeriod } from '../../models/results/results-model.ts'

const DAY_MS = 86_400_000
/** At the left, “100 Tsd.” has room. */
const MARGIN = { left: 50, right: 10, top: 10, bottom: 8 }

/** Something that may have changed how posts do. */
export interface ChartMarker {
  at: string
  kind: 'schedule' | 'reconnect'
  label: string
}

export interface ChartPoint {
  post: ResultPost
  views: number
  x: number
  y: number
  /** Still growing. */
  young: boolean
  strong: boolean
}

export interface ChartLayout {
  points: ChartPoint[]
  ticks: { value: number; y: number }[]
  markers: (ChartMarker & { x: number })[]
  /** The days at both ends. */
  start: number
  end: number
  yOf: (views: number) => number
  plot: { left: number; right: number; top: number; bottom: number }
}

interface ChartOptions {
  nowMs: number
  period: ResultsPeriod
  width: number
  height: number
  markers?: readonly ChartMarker[]
}

/** Views by the day of posting. Some posts get a thousand times others, so each step up is a tenfold one. */
export function chartLayout(
  posts: readonly ResultPost[],
  { nowMs, period, width, height, markers = [] }: ChartOptions,
): ChartLayout | null {
  const known = posts
    .map((post) => ({ post, at: timeOf(post), views: metricOf(post, 'views') }))
    .filter((row): row is { post: ResultPost; at: number; views: number } => {
      return row.at !== undefined && row.views !== undefined
    })
    .sort((a, b) => a.at - b.at)
  const [first] = known
  const last = known.at(-1)
  if (!first || !last) return null

  let [start, end] = period === 'all' ? [first.at, last.at] : [nowMs - period * DAY_MS, nowMs]
  if (end - start < DAY_MS) {
    start -= DAY_MS / 2
    end += DAY_MS / 2
  }
  const views = known.map((row) => row.views)
  const lowest = Math.max(1, Math.min(...views))
  const highest = Math.max(10 * lowest, ...views)
  const plot = {
    left: MARGIN.left,
    right: Math.max(MARGIN.left + 1, width - MARGIN.right),
    top: MARGIN.top,
    bottom: Math.max(MARGIN.top + 1, height - MARGIN.bottom),
  }
  const xOf = (at: number) => plot.left + ((at - start) / (end - start)) * (plot.right - plot.left)
  const yOf = (value: number) => {
    const share = Math.log10(Math.max(1, value) / lowest) / Math.log10(highest / lowest)
    return plot.bottom - share * (plot.bottom - plot.top)
  }
  const powers = Array.from({ length: 16 }, (_, power) => 10 ** power)
  return {
    points: known.map(({ post, at, views: seen }) => ({
      post,
      views: seen,
      // A platform's clock may run ahead of ours.
      x: Math.min(plot.right, xOf(at)),
      y: yOf(seen),
      young: post.scoreReason === 'young' || nowMs - at < MIN_AGE_MS,
      strong: isFiniteNumber(post.score) && post.score >= STRONG_SCORE,
    })),
    ticks: powers
      .filter((value) => value >= lowest && value <= highest)
      .map((value) => ({ value, y: yOf(value) })),
    markers: markers.flatMap((marker) => {
      const at = Date.parse(marker.at)
      return at >= start && at <= end ? { ...marker, x: xOf(at) } : []
    }),
    start,
    end,
    yOf,
    plot,
  }
}
