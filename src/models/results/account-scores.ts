import { median } from '../discover/outlier-score.ts'
import { metricOf, type ResultPost, type ScoreReason, timeOf } from './result-types.ts'
import { isForeignAccount } from './results-model.ts'

// A post's views over what the account's other posts usually get. This puts platforms and accounts of any size on
// one scale.

export const MIN_BASELINE_POSTS = 6
/** Younger posts still grow. */
export const MIN_AGE_MS = 172_800_000
export const STRONG_SCORE = 2

export type ScoredPost<Post extends ResultPost = ResultPost> = Post & {
  score: number | null
  scoreReason: ScoreReason
  medianViews: number | null
  baselineN: number
}

export function withAccountScores<Post extends ResultPost>(
  posts: readonly Post[] = [],
  nowMs = Date.now(),
): ScoredPost<Post>[] {
  // Another brand's account never sets the bar for this one.
  const pools = new Map<string, number[]>()
  const rows = posts.map((post) => {
    const views = metricOf(post, 'views')
    const time = timeOf(post)
    const isAged = time !== undefined && nowMs - time >= MIN_AGE_MS
    const poolKey = `${post.channel}:${isForeignAccount(post)}`
    const pool = pools.get(poolKey) ?? []
    pools.set(poolKey, pool)
    const isInPool = views !== undefined && isAged
    if (isInPool) pool.push(views)
    return { post, views, time, isAged, isInPool, pool }
  })
  for (const pool of pools.values()) pool.sort((a, b) => a - b)

  return rows.map(({ post, views, time, isAged, isInPool, pool }) => {
    const baselineN = isInPool ? pool.length - 1 : pool.length
    const unscored = (scoreReason: ScoreReason) => ({
      ...post,
      score: null,
      scoreReason,
      medianViews: null,
      baselineN,
    })
    if (views === undefined) return unscored('no-data')
    if (time === undefined) return unscored('no-date')
    if (!isAged) return unscored('young')
    if (baselineN < MIN_BASELINE_POSTS) return unscored('few-posts')
    const baseline = medianWithout(pool, views)
    if (!(baseline > 0)) return unscored('zero-baseline')
    return { ...post, score: views / baseline, scoreReason: '', medianViews: baseline, baselineN }
  })
}

/** The median of a sorted list without one of its values, without copying the list. */
export function medianWithout(sorted: readonly number[], value: number): number {
  const gap = firstIndexOf(sorted, value)
  const at = (index: number) => sorted[index < gap ? index : index + 1]!
  const count = sorted.length - 1
  const middle = count >> 1
  return count % 2 === 1 ? at(middle) : (at(middle - 1) + at(middle)) / 2
}

function firstIndexOf(sorted: readonly number[], value: number): number {
  let low = 0
  let high = sorted.length
  while (low < high) {
    const middle = (low + high) >> 1
    if (sorted[middle]! < value) low = middle + 1
    else high = middle
  }
  return low
}

/** The median score of a group that is known to have scores. */
export function medianScoreOf(posts: readonly ResultPost[]): number {
  return median(posts.map((post) => post.score)) ?? 0
}
