/*
 * Finds, narrows, sorts and counts the slideshows that fit a query, then cuts a page from the
 * result. Posts become facts, each once by key, and pass through scope, the limit of best matches,
 * reach, radar and concept in that order; the counts are taken between these steps, so moving a
 * step changes what they mean. computeDiscoverySearch knows nothing of pages, which lets a caller
 * keep its result and call pageDiscoverySearch on it for each page. Deduplicated lists are
 * remembered per list object.
 */
import type { JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { conceptCounts, foldSmallConcepts, mixByConcept } from '../../src/models/discover/concepts.ts'
import { createTopicFilter } from '../../src/models/discover/discover-filters.ts'
import type {
  DiscoveryAnswer,
  DiscoveryCounts,
  DiscoveryPost,
  DiscoveryQuery,
  DiscoverySort,
} from '../../src/models/discover/discovery-answer.ts'
import type { CreatorBaseline } from '../../src/models/discover/outlier-score.ts'
import {
  compareByOutlier,
  compareByVelocity,
  inRadarTab,
  type Radar,
  radarTabCounts,
} from '../../src/models/discover/radar.ts'
import { applyRadarFacets, radarFacetCounts } from '../../src/models/discover/radar-taxonomy.ts'
import { STOP_WORDS } from '../../src/models/discover/topic-words.ts'
import { POST_METRICS, postMetricEvidence } from '../../src/models/references/metric-evidence.ts'
import { isExcludedCreator } from '../../src/models/research/metrics.ts'
import { tokenise } from '../../src/models/research/relevance.ts'
import { factsOf, metricValue, observedValue, type PostFacts } from './post-facts.ts'

/** A topic shows its best posts; what else speaks of it would only be in the way. */
const mostMatches = 100

type Found = {
  facts: PostFacts
  radar: Radar | undefined
}

/**
 * Pending means that the views are not known yet, as opposed to known and too low.
 */
type EmergingFound = Found & { pending: boolean }

/** All that a search has found, of which a page is cut. */
export interface DiscoveryResult extends Pick<DiscoveryAnswer, 'counts' | 'concepts' | 'tabs' | 'facets'> {
  /**
   * Rows with and without a picture are kept apart because only those with one are paged.
   */
  previewFound: readonly Found[]
  missingFound: readonly Found[]
  emergingPreview: readonly EmergingFound[]
  emergingMissing: readonly EmergingFound[]
}

interface DiscoverySearch {
  query: DiscoveryQuery
  /** Cards of the library. */
  posts: readonly JsonRecord[]
  /** What the search that takes part has found itself. */
  current?: readonly JsonRecord[]
  /** Whether to list what that search has found below the asked reach. */
  emerging?: boolean
  /** What each creator usually reaches, by handle. */
  baselines?: ReadonlyMap<string, CreatorBaseline>
  now?: number
}

export function computeDiscoverySearch({
  query,
  posts,
  current = [],
  emerging = false,
  baselines = new Map(),
  now = Date.now(),
}: DiscoverySearch): DiscoveryResult {
  const { onlyPreview, concept, tab } = query
  const found = (facts: PostFacts): Found => ({
    facts,
    radar: query.radar ? facts.radar(baselines, now) : undefined,
  })
  // Without onlyPreview everything is shown, and rows lacking a picture end up in missingFound.
  const isShown = ({ facts }: Found) => !onlyPreview || facts.hasPreview

  // The search's own finds join only in the search scope. Other scopes see the library alone, even
  // if current is given.
  const base =
    query.scope === 'search' && current.length > 0 ? withCurrent(posts, current) : slideshows(posts)
  const scoped = base.filter(scopeFilter(query)).map(found)
  // The cut comes before the reach, so a search has at most 100 matches, and hiddenByMetrics
  // counts only among these. Saved, named and all posts are not cut.
  const matches = query.scope === 'search' ? bestMatches(scoped) : scoped
  const reaches = reachFilter(query)
  const reaching = matches.filter(reaches)

  let eligible = reaching
  let radarCounts: Pick<DiscoveryResult, 'tabs' | 'facets'> = {}
  if (query.radar) {
    // Small concepts are folded over all reaching rows here, before tab and facets narrow them.
    // The folding further down works on the narrowed rows and may therefore group differently.
    const { effective } = foldSmallConcepts(conceptCounts(reaching.filter(isShown), conceptOf))
    const isCounted = (row: Found) =>
      row.facts.hasPreview && (!concept || effective(conceptOf(row)) === concept)
    const radarOf = ({ radar }: Found) => radar
    // Two narrowings side by side: the tab counts respect the facets but not the tab, so each tab
    // tells what it would hold. The facet counts respect the tab and receive the chosen facets
    // separately.
    const ofTab = reaching.filter(({ radar }) => inRadarTab(radar, tab))
    const narrowed = applyRadarFacets(reaching, query.facets, radarOf)
    radarCounts = {
      tabs: radarTabCounts(narrowed.filter(isCounted), radarOf),
      facets: radarFacetCounts(ofTab.filter(isCounted), query.facets, radarOf),
    }
    eligible = narrowed.filter(({ radar }) => inRadarTab(radar, tab))
  }
  // Of the cards: what has no picture yet gets none.
  const { counts: concepts, effective } = foldSmallConcepts(
    conceptCounts(
      eligible.filter(({ facts }) => facts.hasPreview),
      conceptOf,
    ),
  )
  // Comes after the concept counts, so choosing one concept doesn't empty the numbers of the
  // others.
  if (concept) eligible = eligible.filter((row) => effective(conceptOf(row)) === concept)

  const sorted = sortFound(eligible.filter(isShown), query.sort)
  const final = query.mix ? mixed(sorted, query.q) : sorted
  // Stays empty unless a search asks for emerging posts, and then no row passes the filter below.
  const ofJob = new Set(emerging && query.scope === 'search' ? current.map((post) => factsOf(post).key) : [])
  // Starts from matches, not from eligible: these are the rows that the reach has removed. Radar
  // tab, facets and concept don't apply to them. Unknown views rank as -1 and so come last.
  const emergingRows = matches
    .filter((row) => ofJob.has(row.facts.key) && !reaches(row) && isShown(row))
    .map((row) => ({ ...row, pending: row.facts.observed.views === null }))
    .sort((a, b) => rank(b.facts.observed.views) - rank(a.facts.observed.views))

  const [previewFound, missingFound] = byPreview(final)
  const [emergingPreview, emergingMissing] = byPreview(emergingRows)
  // The numbers come from different stages. With five matches of which three reach,
  // hiddenByMetrics is 2. eligible still includes rows without a picture when onlyPreview is set,
  // while found no longer does.
  const counts: DiscoveryCounts = {
    stored: slideshows(posts).length,
    matches: matches.length,
    eligible: eligible.length,
    found: final.length,
    withPreview: previewFound.length,
    missingPreview: missingFound.length,
    eligibleWithoutPreview: eligible.filter(({ facts }) => !facts.hasPreview).length,
    hiddenByMetrics: matches.length - reaching.length,
    unknownViews: boundsOf(query).minViews
      ? matches.filter(({ facts }) => facts.observed.views === null).length
      : 0,
    hiddenWithoutPreview: onlyPreview ? reaching.filter(({ facts }) => !facts.hasPreview).length : 0,
    emerging: emergingRows.length,
    emergingWithPreview: emergingPreview.length,
    emergingMissingPreview: emergingMissing.length,
  }
  return { ...radarCounts, previewFound, missingFound, emergingPreview, emergingMissing, concepts, counts }
}

const conceptOf = ({ facts }: Found) => facts.traits.concept

/**
 * Keyed by the list object, so a list must not be changed in place once it has been searched: the
 * old facts would be returned.
 */
const bases = new WeakMap<readonly JsonRecord[], readonly PostFacts[]>()

/** The slideshows of a list, each once. The library hands out the same list until a post is written. */
function slideshows(posts: readonly JsonRecord[]): readonly PostFacts[] {
  let base = bases.get(posts)
  if (!base) {
    base = eachOnce(posts)
    bases.set(posts, base)
  }
  return base
}

function withCurrent(posts: readonly JsonRecord[], current: readonly JsonRecord[]): PostFacts[] {
  // The library goes first and the search's finds second, since in a merge the second capture
  // supplies the fields that are not metrics.
  return eachOnce([...slideshows(posts).map(({ post }) => post), ...current])
}

/**
 * A post met again is merged into the earlier one and keeps that one's place, because a Map
 * doesn't move a key that is set anew. Posts without a key are left out, as they could not be told
 * apart.
 */
function eachOnce(posts: readonly JsonRecord[]): PostFacts[] {
  const byKey = new Map<string, PostFacts>()
  for (const post of posts) {
    if (!isSlideshow(post) || isExcludedCreator(post)) continue
    const facts = factsOf(post)
    const earlier = byKey.get(facts.key)
    if (facts.key) byKey.set(facts.key, earlier ? factsOf(mergePostEvidence(earlier.post, post)) : facts)
  }
  return [...byKey.values()]
}

/**
 * The address counts as well, so a post without the photo type is still recognised by "/photo/".
 */
function isSlideshow(post: JsonRecord): boolean {
  return post.type === 'photo' || textForm(post.url).includes('/photo/')
}

/** Two captures of one post: the later one counts, with every number that was seen last. */
export function mergePostEvidence(current: JsonRecord, next: JsonRecord): JsonRecord {
  const merged: JsonRecord = { ...current, ...next }
  const metricEvidence: JsonRecord = {}
  for (const metric of POST_METRICS) {
    const older = postMetricEvidence(current, metric)
    const newer = postMetricEvidence(next, metric)
    // A missing date gives NaN and makes this false, so without dates the next capture wins where
    // it has a number.
    const isNewer = Date.parse(older.observedAt ?? '') > Date.parse(newer.observedAt ?? '')
    // A number is never given up for an unknown one. If both are known, 2,000,000 seen on 1
    // February stays against 1 seen on 1 January.
    const keeps = observedValue(current, metric) !== null && (observedValue(next, metric) === null || isNewer)
    merged[metric] = keeps ? current[metric] : next[metric]
    // The evidence follows the number it belongs to; mixing them would date a value by the wrong
    // capture.
    metricEvidence[metric] = keeps ? older : newer
  }
  return { ...merged, metricEvidence }
}

function scopeFilter(query: DiscoveryQuery): (facts: PostFacts) => boolean {
  const named = (ids: readonly string[]) => {
    const wanted = new Set(ids)
    // Accepts the key as well as the stored id, so a list may name a post by either.
    return ({ key, post }: PostFacts) => wanted.has(key) || wanted.has(textForm(post.id))
  }
  switch (query.scope) {
    case 'all':
      return () => true
    case 'ids':
      return named(query.ids)
    case 'saved': {
      const isSaved = named(query.savedIds)
      // Saved posts are searched by plain text, as one connected piece and regardless of case, in
      // title, caption and handle. The topic filter is used only in the search scope.
      const text = query.q.toLocaleLowerCase()
      return (facts) => {
        const { title, caption, handle } = facts.post
        const words = [title, caption, handle].map(textForm).join(' ')
        return isSaved(facts) && words.toLocaleLowerCase().includes(text)
      }
    }
    case 'search': {
      const isAbout = createTopicFilter(query.q, query)
      return ({ evidence }) => isAbout(evidence)
    }
  }
}

/**
 * Puts an unknown number below a known 0.
 */
const rank = (value: number | null | undefined) => value ?? -1

/**
 * Chooses the best but keeps their incoming order; sorting is left to sortFound. A hundred or
 * fewer pass untouched.
 */
function bestMatches(matches: Found[]): Found[] {
  if (matches.length <= mostMatches) return matches
  // Compared from left to right. With radar the score leads, and a missing score counts as 0. Then
  // come the observed views, and last the number on the post itself, which can still separate rows
  // whose observed views are unknown.
  const order = ({ facts, radar }: Found) => [
    radar ? (radar.score ?? 0) : -1,
    rank(facts.observed.views),
    rank(metricValue(facts.post.views)),
  ]
  // The list is made once per row instead of at each comparison during the sort.
  const ranked = matches.map((row) => ({ row, order: order(row) }))
  ranked.sort((a, b) => compareLists(b.order, a.order))
  const best = new Set(ranked.slice(0, mostMatches).map(({ row }) => row))
  return matches.filter((row) => best.has(row))
}

/**
 * The first difference decides: [3, 500, 500] against [3, 200, 900] gives 300, and the third
 * numbers are not looked at. Both lists must have the same length.
 */
function compareLists(left: readonly number[], right: readonly number[]): number {
  const at = left.findIndex((value, index) => value !== right[index])
  return at < 0 ? 0 : left[at]! - right[at]!
}

/** What a person saved or named shows, whatever it reached. */
function boundsOf({ scope, minViews, minLikes }: DiscoveryQuery): { minViews: string; minLikes: string } {
  return scope === 'saved' || scope === 'ids' ? { minViews: '', minLikes: '' } : { minViews, minLikes }
}

function reachFilter(query: DiscoveryQuery): (row: Found) => boolean {
  const { minViews, minLikes } = boundsOf(query)
  // An empty bound lets everything through. With any bound set, even "0", an unknown count fails.
  const reaches = (count: number | null, least: string) =>
    least === '' || (count !== null && count >= Number(least))
  return ({ facts }) => reaches(facts.observed.views, minViews) && reaches(facts.likes, minLikes)
}

/**
 * Later metrics only break ties: at 10 likes each, the post with 3,000,000 views stands before the
 * one with 2,000,000.
 */
const orders = {
  views: ['views', 'likes', 'shares'],
  likes: ['likes', 'views'],
  shares: ['shares', 'views'],
  saves: ['saves', 'views'],
} as const

function sortFound(rows: readonly Found[], sort: DiscoverySort): Found[] {
  const viewsOf = ({ facts }: Found) => facts.observed.views
  // Sorting by outlier or velocity needs a radar on each row. If one lacks it, the whole list
  // falls back to views, as two measures can't share one order.
  const isRated = rows.every(({ radar }) => radar)
  if (isRated && sort === 'outlier') return rows.toSorted((a, b) => compareByOutlier(a, b, viewsOf))
  if (isRated && sort === 'velocity') return rows.toSorted((a, b) => compareByVelocity(a, b, viewsOf))
  const order = orders[sort === 'outlier' || sort === 'velocity' ? 'views' : sort]
  return rows.toSorted((a, b) => {
    for (const metric of order) {
      const difference = rank(b.facts.observed[metric]) - rank(a.facts.observed[metric])
      if (difference !== 0) return difference
    }
    return 0
  })
}

function mixed(rows: readonly Found[], q: string): Found[] {
  // Words of one or two letters and stop words say nothing about likeness to the topic, so they
  // are dropped.
  const queryTerms = tokenise(q).filter((word) => word.length > 2 && !STOP_WORDS.has(word))
  return mixByConcept(rows, {
    conceptFor: conceptOf,
    likenessFor: ({ facts }) => facts.likeness(queryTerms),
  })
}

/**
 * Both halves keep the order of the rows, so sorting must be done before.
 */
function byPreview<Row extends Found>(rows: readonly Row[]): [Row[], Row[]] {
  return [rows.filter(({ facts }) => facts.hasPreview), rows.filter(({ facts }) => !facts.hasPreview)]
}

type AnswerPage = Pick<
  DiscoveryAnswer,
  | 'items'
  | 'total'
  | 'page'
  | 'pageSize'
  | 'pages'
  | 'counts'
  | 'tabs'
  | 'facets'
  | 'concepts'
  | 'missing'
  | 'emerging'
  | 'emergingMissing'
>

/** One page of what was found, and the beginnings of the lists beside it. */
export function pageDiscoverySearch(
  { previewFound, missingFound, emergingPreview, emergingMissing, ...counts }: DiscoveryResult,
  { page, pageSize, extraLimit }: Pick<DiscoveryQuery, 'page' | 'pageSize' | 'extraLimit'>,
): AnswerPage {
  // An empty result still has one page, so the page number never falls to 0 here. Four rows at
  // three a page make two pages; a wish for page 9 is served page 2, the rows from index 3 on.
  const pages = Math.max(1, Math.ceil(previewFound.length / pageSize))
  const served = Math.min(page, pages)
  const emergingPost = (row: EmergingFound) => ({ post: shown(row), pending: row.pending })
  // The lists beside the page begin at their start whichever page is asked for, cut to extraLimit.
  // Their full lengths stand in the counts.
  return {
    items: previewFound.slice((served - 1) * pageSize, served * pageSize).map(shown),
    total: previewFound.length,
    page: served,
    pageSize,
    pages,
    ...counts,
    missing: missingFound.slice(0, extraLimit).map(shown),
    emerging: emergingPreview.slice(0, extraLimit).map(emergingPost),
    emergingMissing: emergingMissing.slice(0, extraLimit).map(emergingPost),
  }
}

/**
 * Builds a new object, so the radar never gets written onto the stored post. Without radar the
 * field is absent rather than undefined.
 */
function shown({ facts, radar }: Found): DiscoveryPost {
  return { ...(facts.post as DiscoveryPost), ...(radar && { radar }) }
}
