import type { JsonRecord } from '../core/json.ts'
import { isFiniteNumber } from '../core/numbers.ts'
import { textForm } from '../core/text.ts'
import type { Concept } from './concept-types.ts'
import { conceptOf } from './concepts.ts'
import type { Outlier } from './outlier-score.ts'
import { type CreatorBaseline, outlierFor, postTimeOf } from './outlier-score.ts'
import { postIdOf } from './post-id.ts'
import {
  type DecisionSource,
  type FacetValues,
  formatTypeOf,
  hookTypeOf,
  promotesOf,
  slideBucketOf,
  slideCountOf,
} from './radar-taxonomy.ts'

// Why a post is worth a look: far above its creator's usual, young and fast, or a small creator's big hit.

export const RADAR_TABS = ['breakouts', 'rising', 'gems', 'all'] as const
export type RadarTab = (typeof RADAR_TABS)[number]

export const RADAR_TAB_LABELS: Readonly<Record<RadarTab, string>> = {
  breakouts: 'Durchbrüche',
  rising: 'Steigend',
  gems: 'Versteckte Perlen',
  all: 'Alle',
}

export const BREAKOUT_MIN_SCORE = 5
export const GEM_MIN_SCORE = 10
export const RISING_MAX_AGE_DAYS = 7
export const RISING_MIN_VIEWS_PER_DAY = 5000
export const SMALL_CREATOR_MAX_FOLLOWERS = 50_000
export const SMALL_CREATOR_MAX_MEDIAN = 10_000

const dayMs = 86_400_000
/** The first minutes of a post would promise too much. */
const youngestAgeDays = 1 / 24

export interface Velocity {
  ageDays: number | null
  viewsPerDay: number | null
}

export interface RadarClasses extends Velocity {
  smallCreator: boolean
  breakout: boolean
  rising: boolean
  gem: boolean
}

/** What a post is like, whatever it reached. It only changes with the post. */
export interface PostTraits extends FacetValues {
  hookSource: DecisionSource
  formatSource: DecisionSource
  slideCount: number | null
  concept: Concept
}

export interface Radar extends RadarClasses, PostTraits {
  score: number | null
  reason: Outlier['reason']
  /** The creator's other posts behind the score, and what they usually reach. */
  n: number
  median: number | null
  baselineAt: string | null
}

const known = (value: unknown): value is number => isFiniteNumber(value) && value >= 0

/** How old a post was when its views were read, and how fast they had come. Times are in milliseconds. */
export function velocity({
  views,
  postedAt,
  observedAt,
}: {
  views?: unknown
  postedAt?: unknown
  observedAt?: unknown
}): Velocity {
  if (!known(postedAt) || !known(observedAt) || observedAt < postedAt) {
    return { ageDays: null, viewsPerDay: null }
  }
  const ageDays = (observedAt - postedAt) / dayMs
  return { ageDays, viewsPerDay: known(views) ? views / Math.max(ageDays, youngestAgeDays) : null }
}

export function isSmallCreator({
  followers,
  creatorMedian,
}: {
  followers?: unknown
  creatorMedian?: unknown
}): boolean {
  if (known(followers)) return followers < SMALL_CREATOR_MAX_FOLLOWERS
  return known(creatorMedian) && creatorMedian < SMALL_CREATOR_MAX_MEDIAN
}

export interface RadarEvidence {
  score?: unknown
  views?: unknown
  postedAt?: unknown
  observedAt?: unknown
  followers?: unknown
  creatorMedian?: unknown
}

export function classifyRadar(evidence: RadarEvidence): RadarClasses {
  const { ageDays, viewsPerDay } = velocity(evidence)
  const smallCreator = isSmallCreator(evidence)
  const score = known(evidence.score) ? evidence.score : -1
  return {
    ageDays,
    viewsPerDay,
    smallCreator,
    breakout: score >= BREAKOUT_MIN_SCORE,
    rising:
      ageDays !== null && ageDays < RISING_MAX_AGE_DAYS && (viewsPerDay ?? 0) >= RISING_MIN_VIEWS_PER_DAY,
    gem: smallCreator && score >= GEM_MIN_SCORE,
  }
}

export function traitsOf(post: JsonRecord): PostTraits {
  const hook = hookTypeOf(post)
  const format = formatTypeOf(post, hook.value)
  const slideCount = slideCountOf(post)
  return {
    hook: hook.value,
    hookSource: hook.source,
    format: format.value,
    formatSource: format.source,
    slideCount,
    slides: slideBucketOf(slideCount),
    promotes: promotesOf(post).value,
    concept: conceptOf(post, { hook, format }).value,
  }
}

export interface RadarOptions {
  /** Only a verified count. */
  views: number | null
  viewsObservedAt?: string | null | undefined
  baseline?: CreatorBaseline | null | undefined
  now?: number
  /** Reading a post's words takes longest; whoever asks again and again keeps them. */
  traits?: PostTraits
}

export function radarFor(
  post: JsonRecord,
  { views, viewsObservedAt, baseline, now = Date.now(), traits = traitsOf(post) }: RadarOptions,
): Radar {
  const { score, reason, n, median, capturedAt } = outlierFor({ id: postIdOf(post), views }, baseline)
  const classes = classifyRadar({
    score,
    views,
    postedAt: postTimeOf(post, now),
    observedAt: Date.parse(textForm(viewsObservedAt)),
    followers: baseline?.followers,
    creatorMedian: baseline?.rows.length ? median : null,
  })
  return { ...traits, ...classes, score, reason, n, median, baselineAt: capturedAt }
}

type Classes = Partial<Pick<RadarClasses, 'breakout' | 'rising' | 'gem'>>

export function inRadarTab(radar: Classes | null | undefined, tab: string): boolean {
  if (tab === 'breakouts') return radar?.breakout === true
  if (tab === 'rising') return radar?.rising === true
  if (tab === 'gems') return radar?.gem === true
  return true
}

export function radarTabCounts<Row>(
  rows: readonly Row[],
  pick: (row: Row) => Classes | null | undefined = (row) => row as Classes,
): Record<RadarTab, number> {
  const counts = { breakouts: 0, rising: 0, gems: 0, all: 0 }
  for (const row of rows) {
    const radar = pick(row)
    for (const tab of RADAR_TABS) if (inRadarTab(radar, tab)) counts[tab]++
  }
  return counts
}

interface Ranked {
  radar?: { score?: number | null; viewsPerDay?: number | null } | null
}
type ViewsOf<Post> = (post: Post) => number | null | undefined

const rank = (value: unknown) => (known(value) ? value : -1)

/** Furthest above their creator's usual first; what can't be compared goes by its views. */
export function compareByOutlier<Post extends Ranked>(
  a: Post,
  b: Post,
  viewsOf: ViewsOf<Post> = () => null,
): number {
  return rank(b.radar?.score) - rank(a.radar?.score) || rank(viewsOf(b)) - rank(viewsOf(a))
}

export function compareByVelocity<Post extends Ranked>(
  a: Post,
  b: Post,
  viewsOf: ViewsOf<Post> = () => null,
): number {
  return rank(b.radar?.viewsPerDay) - rank(a.radar?.viewsPerDay) || compareByOutlier(a, b, viewsOf)
}
