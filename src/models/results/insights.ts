/*
 * Finds out which ways of making a post go with high scores and turns the winners into a few
 * recommendations. buildInsights drives this: dimensionsFor picks the ways to group,
 * analyzeDimension groups and ranks the scored posts for each, and timeDimension brings ready-made
 * posting times into the same result shape. Results with a signal are then sorted by lift,
 * stripped of repeats and cut to a short list. The remaining exports work on their own from the
 * posts handed to them. No state is kept between calls, and the input arrays are left as they are.
 */
import { isFiniteNumber } from '../core/numbers.ts'
import { median } from '../discover/outlier-score.ts'
import { MIN_BASELINE_POSTS, medianScoreOf } from './account-scores.ts'
import { type BestTimes, isClaim, liftOf, localHour } from './best-times.ts'
import {
  metricOf,
  PLATFORM_IDS,
  type PlatformInfos,
  type ResultPlatform,
  type ResultPost,
  timeOf,
} from './result-types.ts'
import { isImported } from './results-model.ts'

// What worked: posts are grouped by how they were made, and a group is only named when it clearly beats the rest.

export const MIN_GROUP_POSTS = 3
export const MIN_DIMENSION_POSTS = 6
export const TOP_POSTS = 6
export const DAYPARTS = ['morning', 'midday', 'evening', 'night'] as const

const DAY_MS = 86_400_000
const MAX_GROUPS = 4
const MAX_RECOMMENDATIONS = 3
const CLEAR_GROUP_POSTS = 5
const CLEAR_LIFT = 1.5

export type DimensionId = 'template' | 'format' | 'hook' | 'look' | 'made' | 'mediaType' | 'time'
export type MediaType = 'carousel' | 'reel' | 'image' | 'short' | 'video'

export interface Dimension {
  /**
   * Time is excluded because its result is built by timeDimension from finished slots and not
   * through keyOf.
   */
  id: Exclude<DimensionId, 'time'>
  /** Imported posts have no draft, so they say nothing here. */
  own: boolean
  channel?: ResultPlatform
  /**
   * An empty, null or undefined key leaves the post out of this dimension altogether, so it counts
   * neither in the total nor in the rest.
   */
  keyOf: (post: ResultPost) => string | null | undefined
}

export interface InsightGroup {
  key: string
  n: number
  medianScore: number
  /** The post with the highest score, and the one among those that can be made again. */
  top: ResultPost | null
  maker: ResultPost | null
  /**
   * The posts' stable keys joined into one string, which buildInsights compares to see whether two
   * groups hold the same posts.
   */
  members: string
  /** Only for hours. */
  hour?: number
  channel?: ResultPlatform
  medianViews?: number | null
}

interface DimensionBase {
  id: DimensionId
  channel: ResultPlatform | null
  own: boolean
  /**
   * Counts posts in groups that are too small to be listed, too. For time it is the measured
   * count.
   */
  total: number
  /**
   * Counted before small groups are dropped and the list is cut, so it can exceed the length of
   * groups.
   */
  variants: number
  /** Best first. */
  groups: InsightGroup[]
}

/**
 * The best group and its figures exist only with status "ok", so callers have to check the status
 * before reading them.
 */
export type DimensionResult = DimensionBase &
  (
    | { status: 'need-posts' | 'need-variety'; signal: false }
    | {
        status: 'ok'
        /** Whether the best group may be called better. */
        signal: boolean
        best: InsightGroup
        restMedian: number | null
        lift: number | null
        strength: 'clear' | 'early'
      }
  )

export type Finding = Extract<DimensionResult, { status: 'ok' }>

export interface Insights {
  dimensions: DimensionResult[]
  recommendations: Finding[]
  scored: number
  scoredOwn: number
  measuredOwn: number
  thresholds: { group: number; dimension: number; baseline: number }
}

const OWN_DIMENSIONS: Dimension[] = [
  {
    id: 'template',
    own: true,
    // The kind is part of the key so that equal ids of different kinds stay apart. Without a kind,
    // id "a1" becomes "template:a1"; without an id the value is falsy and the post is skipped.
    keyOf: ({ template }) => template?.id && `${template.kind || 'template'}:${template.id}`,
  },
  { id: 'format', own: true, keyOf: ({ format }) => format?.trim() },
  { id: 'hook', own: true, keyOf: ({ hookKind }) => hookKind },
  { id: 'look', own: true, keyOf: ({ look }) => look },
  { id: 'made', own: true, keyOf: ({ made }) => made },
]

/**
 * Two of the platform's names lead to "reel", so those posts form one group instead of two small
 * ones.
 */
const INSTAGRAM_TYPES: Record<string, MediaType> = {
  CAROUSEL_ALBUM: 'carousel',
  VIDEO: 'reel',
  REELS: 'reel',
  IMAGE: 'image',
}

export function mediaTypeOf(post: ResultPost): MediaType | null {
  if (post.channel === 'instagram') return INSTAGRAM_TYPES[(post.mediaType ?? '').toUpperCase()] ?? null
  // An unknown isShort must not pass for a long video, hence the check for a real boolean.
  if (post.channel === 'youtube' && typeof post.isShort === 'boolean') return post.isShort ? 'short' : 'video'
  return null
}

/**
 * Media types get one dimension per platform, so reels are never ranked against shorts. A platform
 * joins only when at least one of its posts has a known type, which mediaTypeOf never reports for
 * TikTok.
 */
export function dimensionsFor(posts: readonly ResultPost[]): Dimension[] {
  const typed = PLATFORM_IDS.filter((id) => posts.some((post) => post.channel === id && mediaTypeOf(post)))
  return [
    ...OWN_DIMENSIONS,
    ...typed.map(
      (channel): Dimension => ({
        id: 'mediaType',
        own: false,
        channel,
        keyOf: (post) => (post.channel === channel ? mediaTypeOf(post) : null),
      }),
    ),
  ]
}

const isScored = (post: ResultPost) => isFiniteNumber(post.score)

/**
 * Both limits must be met, and an unknown lift counts as 0. Five posts with a lift of 1.5 are
 * "clear"; four posts with a lift of 3 are still "early".
 */
function strengthOf(n: number, lift: number | null): 'clear' | 'early' {
  return n >= CLEAR_GROUP_POSTS && (lift ?? 0) >= CLEAR_LIFT ? 'clear' : 'early'
}

/**
 * Expects scored posts only, as the assertions on score rely on the caller's filter. On a tie the
 * earlier post stays, and an empty list gives null.
 */
function bestOf(posts: readonly ResultPost[]): ResultPost | null {
  return posts.reduce<ResultPost | null>(
    (best, post) => (best && best.score! >= post.score! ? best : post),
    null,
  )
}

export function analyzeDimension(posts: readonly ResultPost[] = [], dimension: Dimension): DimensionResult {
  const byKey = new Map<string, ResultPost[]>()
  for (const post of posts) {
    if (!isScored(post) || (dimension.own && isImported(post))) continue
    const key = dimension.keyOf(post)
    if (!key) continue
    const group = byKey.get(key)
    if (group) group.push(post)
    else byKey.set(key, [post])
  }
  // Small groups stay in this list because they still belong to the rest that the best group is
  // compared with. On equal medians the larger group goes first.
  const ranked = [...byKey]
    .map(([key, members]) => ({ key, members, medianScore: medianScoreOf(members) }))
    .sort((a, b) => b.medianScore - a.medianScore || b.members.length - a.members.length)
  const qualified = ranked.filter(({ members }) => members.length >= MIN_GROUP_POSTS)
  const total = ranked.reduce((sum, { members }) => sum + members.length, 0)
  const base: DimensionBase = {
    id: dimension.id,
    channel: dimension.channel ?? null,
    own: dimension.own,
    total,
    variants: ranked.length,
    groups: qualified.slice(0, MAX_GROUPS).map(({ key, members, medianScore }) => ({
      key,
      n: members.length,
      medianScore,
      top: bestOf(members),
      maker: bestOf(members.filter(({ draftId }) => draftId)),
      // Asked for in few groups only, and sorting thousands of keys takes as long as all the rest.
      get members() {
        // This is the array of posts from the enclosing map call, not the getter itself. Copying
        // base with a spread keeps the group objects, so the getter stays lazy; spreading a group
        // would run it.
        return members
          .map(({ stableKey }) => stableKey)
          .sort()
          .join('|')
      },
    })),
  }
  // Filtering and slicing keep the ranking, so this is the highest group with enough posts, or
  // undefined when none has enough.
  const best = base.groups[0]
  // Checked before variety, so too few posts are reported as such even if they all share one key.
  if (total < MIN_DIMENSION_POSTS) return { ...base, status: 'need-posts', signal: false }
  // Groups of five and two posts pass the total with 7, but only one of them reaches three posts,
  // so there is nothing solid to compare it with.
  if (!best || qualified.length < 2) return { ...base, status: 'need-variety', signal: false }
  // Pools the posts of all other groups, including those too small or cut from the list. With
  // groups of 4, 3 and 2 posts, the best one is compared with five posts when it is the group of
  // four.
  const restMedian = medianScoreOf(ranked.filter(({ key }) => key !== best.key).flatMap((g) => g.members))
  const lift = liftOf(best.medianScore, restMedian)
  return {
    ...base,
    status: 'ok',
    signal: isClaim(best.medianScore, lift),
    best,
    restMedian,
    lift,
    strength: strengthOf(best.n, lift),
  }
}

/**
 * Relies on the slots arriving best first: the first one supplies the channel, signal, rest median
 * and lift, and only the strength is worked out here.
 */
export function timeDimension(bestTime: BestTimes): DimensionResult {
  const { slots, measured, needed } = bestTime
  const first = slots[0]
  const base = { id: 'time' as const, own: false, total: measured || 0, variants: slots.length }
  if (!first) {
    // Enough measured posts but no slot means that they don't form usable groups, so more variety
    // is asked for instead of more posts.
    const status = measured < needed ? 'need-posts' : 'need-variety'
    return { ...base, channel: null, groups: [], status, signal: false }
  }
  // Slots of other platforms are dropped because the result names a single channel. The first slot
  // passes its own filter, so groups[0] exists and is that slot.
  const groups = slots
    .filter(({ channel }) => channel === first.channel)
    .map(({ channel, hour, n, medianScore, medianViews, members }) => ({
      key: `${channel}:${hour}`,
      hour,
      channel,
      n,
      medianScore,
      medianViews,
      members: members.join('|'),
      top: null,
      maker: null,
    }))
  return {
    ...base,
    channel: first.channel,
    groups,
    status: 'ok',
    signal: first.signal,
    best: groups[0]!,
    restMedian: first.restMedian,
    lift: first.lift,
    strength: strengthOf(first.n, first.lift),
  }
}

export function buildInsights(
  posts: readonly ResultPost[] = [],
  { bestTime = null }: { bestTime?: BestTimes | null } = {},
): Insights {
  const dimensions = dimensionsFor(posts).map((dimension) => analyzeDimension(posts, dimension))
  if (bestTime) dimensions.push(timeDimension(bestTime))

  // An unknown lift sorts as 0. The order matters for the loop below, which keeps the first of
  // several findings about the same posts.
  const findings = dimensions
    .filter((dimension): dimension is Finding => dimension.status === 'ok' && dimension.signal)
    .sort((a, b) => (b.lift ?? 0) - (a.lift ?? 0))
  const recommendations: Finding[] = []
  for (const finding of findings) {
    // The same posts under another name are no second finding.
    const isKnown = recommendations.some(({ best }) => best.members === finding.best.members)
    // If a hook and a look cover the same posts with lifts of 2.1 and 1.8, only the hook is kept,
    // and the free place goes to the next finding.
    if (!isKnown && recommendations.length < MAX_RECOMMENDATIONS) recommendations.push(finding)
  }

  const own = posts.filter((post) => !isImported(post))
  return {
    dimensions,
    recommendations,
    scored: posts.filter(isScored).length,
    scoredOwn: own.filter(isScored).length,
    measuredOwn: own.filter((post) => metricOf(post, 'views') !== undefined).length,
    thresholds: { group: MIN_GROUP_POSTS, dimension: MIN_DIMENSION_POSTS, baseline: MIN_BASELINE_POSTS },
  }
}

export interface AutomationRow {
  id: string
  name: string
  n: number
  ready: boolean
  medianScore: number | null
  channels: ResultPlatform[]
}

/**
 * Groups scored posts by automation id; imported posts don't count. The name comes from the
 * group's first post in input order.
 */
export function automationInsights(posts: readonly ResultPost[] = []): AutomationRow[] {
  const byAutomation = new Map<string, ResultPost[]>()
  for (const post of posts) {
    const id = post.automation?.id
    if (!id || !isScored(post) || isImported(post)) continue
    byAutomation.set(id, [...(byAutomation.get(id) ?? []), post])
  }
  // Rows with enough posts come first, by median. The others have a null median that sorts as 0,
  // so among them the number of posts decides.
  return [...byAutomation]
    .map(([id, members]) => {
      const ready = members.length >= MIN_GROUP_POSTS
      return {
        id,
        name: members[0]?.automation?.name ?? '',
        n: members.length,
        ready,
        medianScore: ready ? medianScoreOf(members) : null,
        channels: PLATFORM_IDS.filter((channel) => members.some((post) => post.channel === channel)),
      }
    })
    .sort(
      (a, b) => Number(b.ready) - Number(a.ready) || (b.medianScore ?? 0) - (a.medianScore ?? 0) || b.n - a.n,
    )
}

export function topPosts<Post extends ResultPost>(
  posts: readonly Post[] = [],
  by: 'score' | 'views' | 'date' = 'score',
  limit = TOP_POSTS,
): Post[] {
  // This branch keeps posts without known views, unlike the one below. An unknown date counts as 0
  // and so sinks below recent posts.
  if (by === 'date') {
    return [...posts].sort((a, b) => (timeOf(b) ?? 0) - (timeOf(a) ?? 0)).slice(0, limit)
  }
  // When sorting by views every post gets -1, so the comparison falls through to the views. When
  // sorting by score, -1 puts unscored posts after those with a score of 0 or more.
  const scoreOf = (post: Post) => (by === 'score' && isFiniteNumber(post.score) ? post.score : -1)
  return posts
    .filter((post) => metricOf(post, 'views') !== undefined)
    .sort((a, b) => scoreOf(b) - scoreOf(a) || metricOf(b, 'views')! - metricOf(a, 'views')!)
    .slice(0, limit)
}

/** Views about one and seven days after publishing, where somebody looked near that time. */
export function earlyGrowth(post: ResultPost): { day1: number | null; day7: number | null } {
  const published = timeOf(post)
  function viewsNear(days: number, toleranceMs: number): number | null {
    if (published === undefined) return null
    let nearest: { distance: number; views: number } | undefined
    for (const { at, views } of post.series ?? []) {
      const distance = Math.abs(Date.parse(at) - published - days * DAY_MS)
      // The negated comparison also rejects NaN from an unreadable date, which "distance >
      // toleranceMs" would let through.
      if (!(distance <= toleranceMs) || !isFiniteNumber(views)) continue
      if (!nearest || distance < nearest.distance) nearest = { distance, views }
    }
    return nearest?.views ?? null
  }
  // Day 1 accepts measurements from 12 to 36 hours after publishing, day 7 those from 5.5 to 8.5
  // days. The nearest one wins, and on a tie the earlier entry of the series.
  return { day1: viewsNear(1, DAY_MS / 2), day7: viewsNear(7, 1.5 * DAY_MS) }
}

export interface MakeMoreInput {
  draftId: string | null
  title: string
  look: string | null
  hookKind: string | null
  format: string | null
}

/** What a new creation starts with when it should be more of the same. */
export function makeMoreInput(post: ResultPost): MakeMoreInput {
  // Empty strings become null like missing values, except for the title, which falls back to the
  // hook and then to an empty string.
  return {
    draftId: post.draftId || null,
    title: post.title || post.hook || '',
    look: post.look || null,
    hookKind: post.hookKind || null,
    format: post.format || null,
  }
}

export function accountLabel(platforms: PlatformInfos = {}, channel: ResultPlatform): string | null {
  const { handle, displayName } = platforms[channel] ?? {}
  const name = handle?.trim().replace(/^@/, '')
  return name ? `@${name}` : displayName?.trim() || null
}

export function dayPart(value: unknown, timeZone = 'UTC'): (typeof DAYPARTS)[number] | null {
  const hour = localHour(value, timeZone)
  if (hour === null) return null
  // Each part includes its first hour and excludes its last: 5 is morning, 11 is midday, 16 is
  // evening. Night is what remains, 22 to 4, across midnight.
  if (hour >= 5 && hour < 11) return 'morning'
  if (hour >= 11 && hour < 16) return 'midday'
  return hour >= 16 && hour < 22 ? 'evening' : 'night'
}

/** The typical views of a list; nothing when too few are known. */
export function typicalViews(views: readonly number[]): number | null {
  return views.length >= MIN_BASELINE_POSTS ? median(views) : null
}
