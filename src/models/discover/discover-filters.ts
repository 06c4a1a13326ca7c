import { type JsonRecord, listOf, recordOf } from '../core/json.ts'
import { foldText } from '../core/text.ts'
import { type PostMetric, postMetricEvidence, verifiedView } from '../references/metric-evidence.ts'
import {
  categoryIntent,
  createTopicJudge,
  type Evidence,
  readEvidence,
  says,
  tokenise,
} from '../research/relevance.ts'
import { discoveryKey } from './post-title.ts'
import { STOP_WORDS, TOPIC_FAMILIES } from './topic-words.ts'

// Which captured posts fit a search, and why. The research rules know some categories of topics; for all others
// this file has words and rules of its own.

type Post = JsonRecord | null | undefined

/** Least counts as the user typed them; the empty text asks for nothing. */
export interface ReachBounds {
  minViews?: string
  minLikes?: string
}

export interface TopicOptions {
  includeRelated?: boolean
}

/** Null for an unknown count, and for views that the platform itself didn't state. */
export function discoveryMetric(post: Post, metric: PostMetric): number | null {
  const record = recordOf(post)
  if (metric === 'views') return verifiedView(record)
  return postMetricEvidence(record, metric).known ? Number(record[metric]) : null
}

export function matchesDiscoveryBounds(post: Post, { minViews = '', minLikes = '' }: ReachBounds): boolean {
  const reaches = (metric: PostMetric, bound: string) => {
    if (bound === '') return true
    const least = Number(bound)
    const count = discoveryMetric(post, metric)
    return Number.isFinite(least) && least >= 0 && count !== null && count >= least
  }
  return reaches('views', minViews) && reaches('likes', minLikes)
}

const shortestStem = 4
const longestEnding = 12
const longestCategoryEnding = 8

const familyOf = (term: string) => [
  ...new Set([term, ...TOPIC_FAMILIES.filter((family) => family.includes(term)).flat()]),
]

function queryTerms(query: string): string[] {
  return [...new Set(tokenise(query).filter((word) => !STOP_WORDS.has(word)))]
}

const endingOf = (term: string) => (term.length >= shortestStem ? longestEnding : 0)

/** Whether the research rules judge this search, and not the word families. */
export function usesCategoryIntent(query: string, { includeRelated = false }: TopicOptions = {}): boolean {
  const intent = categoryIntent(query)
  return intent !== null && (intent !== 'bible-app' || includeRelated)
}

/** Judges many posts on one search; read each post once with `readEvidence`. */
export function createTopicFilter(
  query: string,
  { includeRelated = false }: TopicOptions = {},
): (evidence: Evidence) => boolean {
  const groups = queryTerms(query).map(familyOf)
  if (groups.length === 0) return () => true
  if (usesCategoryIntent(query, { includeRelated })) {
    const judge = createTopicJudge(query)
    return (evidence) => {
      const { status, matchedTerms } = judge(evidence)
      return includeRelated ? status !== 'mismatch' && matchedTerms.length > 0 : status === 'match'
    }
  }
  return ({ words }) => {
    const holds = (group: string[]) => group.some((term) => says(words, term, endingOf(term)))
    return includeRelated ? groups.some(holds) : groups.every(holds)
  }
}

export function discoveryMatchesTopic(post: Post, query: string, options: TopicOptions = {}): boolean {
  return createTopicFilter(query, options)(readEvidence(post))
}

export interface MatchEvidence {
  query: string
  matched: boolean
  kind: 'all' | 'topic-family' | 'all-concepts' | 'related' | 'none'
  /** Words of the post that speak of the topic. */
  terms: string[]
  /** Where they stand; the label is German. */
  sources: { label: string; excerpt: string }[]
}

/** Why a post was found, for people. */
export function discoveryMatchEvidence(
  given: Post,
  searchText: string,
  { includeRelated = false }: TopicOptions = {},
): MatchEvidence {
  const query = searchText.trim()
  const terms = queryTerms(query)
  if (terms.length === 0) return { query, matched: true, kind: 'all', terms: [], sources: [] }

  const post = recordOf(given)
  const hashtags = listOf(post.hashtags).filter((tag) => typeof tag === 'string')
  const fields = [
    { label: 'Titel', text: post.title },
    { label: 'Beschreibung', text: post.caption },
    { label: 'Beschreibung', text: post.description },
    { label: 'Erfasster Text', text: post.text },
    { label: 'Hashtags', text: hashtags.join(' ') },
  ].flatMap(({ label, text }) =>
    typeof text === 'string' && text.trim() ? [{ label, text, words: tokenise(text) }] : [],
  )

  const byCategory = usesCategoryIntent(query, { includeRelated })
  const relevant = byCategory
    ? createTopicJudge(query)(readEvidence(post)).matchedTerms
    : terms.flatMap(familyOf)
  const speaksOfTopic = (word: string) =>
    relevant.some((term) => says(` ${word} `, term, byCategory ? longestCategoryEnding : endingOf(term)))
  const found = [...new Set(fields.flatMap(({ words }) => words))].filter(speaksOfTopic)

  const excerpts = new Map<string, string>()
  for (const { label, text, words } of fields) {
    if (!words.some((word) => found.includes(word))) continue
    const excerpt = excerptAround(text, found)
    if (!excerpts.has(excerpt)) excerpts.set(excerpt, label)
  }

  const strict = discoveryMatchesTopic(post, query)
  const matched = includeRelated ? discoveryMatchesTopic(post, query, { includeRelated }) : strict
  const strictKind = byCategory ? 'topic-family' : 'all-concepts'
  return {
    query,
    matched,
    kind: !matched ? 'none' : strict ? strictKind : 'related',
    terms: found.slice(0, 8),
    sources: [...excerpts].slice(0, 3).map(([excerpt, label]) => ({ label, excerpt })),
  }
}

const excerptLead = 45
const excerptLength = 180

function excerptAround(text: string, words: readonly string[]): string {
  const folded = foldText(text)
  const places = words.map((word) => folded.indexOf(word)).filter((place) => place >= 0)
  const start = Math.max(0, Math.min(...places, text.length) - excerptLead)
  const end = start + excerptLength
  return `${start > 0 ? '…' : ''}${text.slice(start, end).trim()}${end < text.length ? '…' : ''}`
}

export interface FilterSummary {
  hiddenByMetrics: number
  /** Posts whose views nobody has measured, while a least count is asked for. */
  unknownViews: number
  hiddenWithoutPreview: number
}

/** What the filters leave out of these posts. */
export function discoveryFilterSummary<Found extends JsonRecord>(
  posts: readonly Found[],
  {
    onlyPreview = false,
    hasPreview = () => true,
    ...bounds
  }: ReachBounds & { onlyPreview?: boolean; hasPreview?: (post: Found) => boolean },
): FilterSummary {
  const reaching = posts.filter((post) => matchesDiscoveryBounds(post, bounds))
  return {
    hiddenByMetrics: posts.length - reaching.length,
    unknownViews: bounds.minViews
      ? posts.filter((post) => discoveryMetric(post, 'views') === null).length
      : 0,
    hiddenWithoutPreview: onlyPreview ? reaching.filter((post) => !hasPreview(post)).length : 0,
  }
}

export interface ProgressiveRow<Found> {
  post: Found
  /** Nobody has measured its views yet. */
  pending: boolean
}

/** What a running search has found that isn't, or not yet, within the asked reach. */
export function progressiveDiscoveryRows<Found extends JsonRecord>(
  matching: readonly Found[],
  ofJob: readonly JsonRecord[],
  bounds: ReachBounds,
): ProgressiveRow<Found>[] {
  const found = new Set(ofJob.map((post) => discoveryKey(post)))
  return matching
    .filter((post) => found.has(discoveryKey(post)) && !matchesDiscoveryBounds(post, bounds))
    .map((post) => ({ post, views: discoveryMetric(post, 'views') }))
    .sort((a, b) => (b.views ?? -1) - (a.views ?? -1))
    .map(({ post, views }) => ({ post, pending: views === null }))
}
