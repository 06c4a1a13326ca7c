/*
 * Fills the run's pool of posts and derives from it the creators to visit. For a topic, each query
 * is opened in the research tab and read in passes, with a scroll between them; for named posts
 * the addresses go straight into the pool. The pool lives in the run's state and is persisted
 * after each pass and each query, so an interrupted search repeats only the query it was in. Where
 * the browser offers the platform's own answers, they set the pace of scrolling; otherwise the
 * rendered cards do. The phase moves to `profiles` only at the very end.
 */
import { isRecord } from '../../src/models/core/json.ts'
import {
  canonicalPostKey,
  dedupeCandidates,
  isExcludedCreator,
  mergeCandidate,
  postIdentity,
} from '../../src/models/research/metrics.ts'
import { diversifyCandidates, roundRobinProfiles } from '../../src/models/research/query-plans.ts'
import type { SearchDataState } from '../../src/models/research/worker-host.ts'
import { TIKTOK_ORIGIN } from './page-reader.ts'
import type { Run } from './research-run.ts'
import {
  boundedCandidates,
  type Candidate,
  handleOf,
  isFromData,
  isRelevant,
  postIdOf,
  RESEARCH_RESULT_TARGET,
  type RunState,
  relevanceOf,
  resultsOf,
  viewStats,
  viewsOf,
} from './run-state.ts'
import { humanPause } from './worker-session.ts'

const RESEARCH_PROFILE_LIMIT = 25
const MOST_PASSES = 10
const MOST_CONCEPT_PASSES = 2
/** When so many posts carry the platform's own counts, nobody's profile is needed for them. */
const KNOWN_SHARE = 0.6

/**
 * Encoding keeps characters such as `&` and `#` inside the query.
 */
export const searchAddress = (query: string): string =>
  `${TIKTOK_ORIGIN}/search/photo?q=${encodeURIComponent(query)}`

/**
 * Under a concept plan, a query whose concept isn't `base` gets 2 passes. The others get 10, also
 * when no concept is listed for the index.
 */
export function queryPassLimit({ conceptPlan, queryConcepts }: RunState, index: number): number {
  const concept = queryConcepts[index]
  return conceptPlan && concept && concept !== 'base' ? MOST_CONCEPT_PASSES : MOST_PASSES
}

/** Nothing new, and nothing left to scroll: passes in a row. */
export const updateNoGrowthNoMovePasses = (current: number, growth: number, moved: boolean): number =>
  growth === 0 && !moved ? current + 1 : 0

type Pool = Map<string, Candidate>

/** True when the post is new to the pool. */
function insertCandidate(pool: Pool, { job }: Run, post: Candidate): boolean {
  const key = postIdentity(post.url)
  // Ids are compared as text, because the job may list them as numbers.
  const isUnwanted = (job.excludePostIds ?? []).map(String).includes(postIdOf(post.url))
  if (!key || isUnwanted || isExcludedCreator(post)) return false
  const known = pool.get(key)
  const merged = known ? mergeCandidate(known, post) : post
  // Setting a known key keeps its place in the map, so merging doesn't reorder the pool.
  pool.set(key, { ...merged, url: canonicalPostKey(merged.url) })
  return known === undefined
}

const asPool = (posts: readonly Candidate[]): Pool =>
  new Map(posts.map((post) => [postIdentity(post.url), post]))

/** Fills the pool with posts and chooses the creators whose profiles are visited next. */
export async function search(run: Run): Promise<void> {
  const { job, kind, state } = run
  if (kind === 'research') {
    if (state.queries.length === 0) state.queries = [job.keyword]
    while (state.queryIndex < state.queries.length) {
      // A concept plan goes through all its queries even with a full pool; each later one then
      // gets a single pass, and `boundedCandidates` shares out the places.
      if (state.candidates.length >= RESEARCH_RESULT_TARGET && !state.conceptPlan) break
      await searchFor(run, state.queries[state.queryIndex]!)
      // Advanced only after the query has been read, so that an interrupted one is opened again.
      state.queryIndex++
      state.candidates = boundedCandidates(state.candidates)
      await run.persist()
    }
  } else {
    // Named posts pass through `insertCandidate` too, so the job's exclusions hold for them and
    // repeated addresses become one entry.
    const pool: Pool = new Map()
    for (const post of state.candidates) insertCandidate(pool, run, post)
    for (const [searchRank, url] of (job.postUrls ?? []).entries()) {
      insertCandidate(pool, run, { url, type: 'photo', caption: '', views: null, searchRank })
    }
    state.candidates = [...pool.values()]
  }
  state.candidates = (dedupeCandidates(state.candidates) as Candidate[]).slice(0, RESEARCH_RESULT_TARGET)

  // Of 100 posts, 60 with a count from the platform are enough to skip the profiles, 59 are not.
  // The test for more than 0 is needed because an empty pool would otherwise pass with 0 >= 0.
  const knownFromData = state.candidates.filter((post) => isFromData(post) && viewsOf(post) !== null).length
  const needsNobody =
    kind === 'research' && knownFromData > 0 && knownFromData >= state.candidates.length * KNOWN_SHARE
  state.handles = needsNobody ? [] : creatorsToVisit(state)
  state.profileIndex = 0
  if (state.handles.length === 0 && !needsNobody) {
    // What could be read speaks of something else, or the platform has nothing.
    const isOver = state.candidates.length > 0 || state.queries.every((query) => hasNothing(run, query))
    if (kind === 'research' && isOver) {
      await run.complete('Keine neuen Treffer für diese Suche.', { measured: 0 })
    }
    // Handing over persists the state, so the reset has to come first; after a person has helped,
    // all queries are read again.
    state.queryIndex = 0
    await run.handOver(
      'Die Suchseiten haben keine verwertbaren Foto-Karten geliefert. Suche unvollständig; bitte den Recherche-Browser prüfen.',
    )
  }
  // Until this is persisted, a resumed run enters the search again.
  state.phase = 'profiles'
  await run.persist()
}

async function searchFor(run: Run, query: string): Promise<void> {
  const { state, tab, reader } = run
  const { sleep } = run.timing
  // Looks only for a creation that needs the browser; cancellation is asked about at the start of
  // each pass.
  await run.checkpoint({ cancellation: false })
  // The page of a new search may have been answered already. Later, the list may have begun anew since.
  let data = state.candidates.length > 0 ? searchDataState(run, query) : null
  await reader.navigate(tab, searchAddress(query), 0, { pause: false })
  // Both waits run side by side: the pause is the least time spent here, and the answer gets about
  // six seconds. Without one, `data` is null and the passes rely on the rendered cards.
  const [, arrived] = await Promise.all([
    sleep(humanPause(1100)),
    waitForSearchData(run, query, data?.version ?? 0, 6000),
  ])
  data = arrived
  const passes = Math.min(MOST_PASSES, queryPassLimit(state, state.queryIndex))
  let stagnant = 0
  let stuck = 0
  let moved = true
  const read = new Set<string>()
  for (let pass = 0; pass < passes && stagnant < 2; pass++) {
    await run.checkpoint()
    const growth = await readResults(run, query, { hasData: data !== null, read })
    stagnant = growth === 0 ? stagnant + 1 : 0
    stuck = updateNoGrowthNoMovePasses(stuck, growth, moved)
    const ofThisQuery = state.candidates.filter((post) => post.sourceQuery === query).length
    // Passes count from 0, so the limit of 60 holds from the fifth on. `boundedCandidates` keeps
    // no more than 60 of one query, so the query has filled its share by then.
    if (state.candidates.length >= RESEARCH_RESULT_TARGET || (pass >= 4 && ofThisQuery >= 60)) return
    if (stuck >= 2 || stagnant >= 2 || data?.hasMore === false) return

    moved = (await reader.scroll(tab, 1800)).moved
    if (!data) {
      await sleep(650)
      continue
    }
    // The next pass is worth it only if the platform has answered again with a higher count;
    // otherwise the query ends here.
    const [, next] = await Promise.all([sleep(650), waitForSearchData(run, query, data.version, 4500)])
    if (!next || next.count <= data.count) return
    data = next
  }
}

interface Visit {
  hasData: boolean
  /** The posts that this visit has shown so far. */
  read: Set<string>
}

/** Reads the cards that are there, and returns how many posts are new. */
async function readResults(run: Run, query: string, { hasData, read }: Visit): Promise<number> {
  const { job, state, tab, reader } = run
  // With an answer from the platform the cards are captured at once. `handOver` ends the run by
  // throwing, so nothing after it is reached for a blocked page.
  if (!hasData) {
    const page = await reader.waitForRenderedContent(tab)
    if (page.blocked) return run.handOver(page.reason)
  }
  const capture = await reader.capture(tab, job.keyword, 'none')
  if (capture.blocked) return run.handOver(capture.reason)

  const pool = asPool(state.candidates)
  let growth = 0
  for (const post of capture.posts) {
    if (post.type !== 'photo') continue
    const key = postIdentity(post.url)
    const known = pool.get(key)
    // A known post keeps the query and rank it was first found with. A new one takes the pool's
    // size as its rank, so with 24 posts in the pool the next gets 24.
    const found = known ? {} : { sourceQuery: query, searchRank: pool.size }
    // A search that was interrupted meets its own posts first; those that it lacks come after them.
    const isMetAgain = known?.sourceQuery === query && !read.has(key)
    // The insertion has to stand first: it also merges new values into known posts, and behind
    // `isMetAgain` it would be skipped whenever that is true.
    if (insertCandidate(pool, run, { ...post, ...found }) || isMetAgain) growth++
    read.add(key)
  }
  state.candidates = boundedCandidates([...pool.values()])
  // Stored before the report goes out, so a report that fails costs no posts.
  await run.persist()

  // Leaves out mismatches, so the reported count can be lower than the pool size that ends the
  // search.
  const results = resultsOf(run)
  const count = results.length
  const { known, above50k, above1m } = viewStats(results)
  await run.report(
    `${count} von ${RESEARCH_RESULT_TARGET} Slideshows gefunden · ${known} Views bekannt · ${above50k} ab 50.000 · ${above1m} ab 1 Mio.`,
    {
      measured: count,
      candidates: count,
      target: RESEARCH_RESULT_TARGET,
      phase: 'search',
      current: state.queryIndex + 1,
      total: state.queries.length,
      viewsKnown: known,
      viewsAtLeast50k: above50k,
      viewsAtLeast1m: above1m,
    },
  )
  return growth
}

function searchDataState({ browser }: Run, query: string): SearchDataState | null {
  // A browser without this source, an error and an unexpected shape all count as no answer.
  try {
    const state: unknown = browser.researchData?.searchState(query)
    return isRecord(state) ? (state as unknown as SearchDataState) : null
  } catch {
    return null
  }
}

/** As the platform itself says, rather than a page that can't be read. */
function hasNothing(run: Run, query: string): boolean {
  // Without an answer this is false: not knowing is kept apart from having nothing.
  const data = searchDataState(run, query)
  return data?.hasMore === false && data.count === 0
}

/** The platform's next answer for the search; null when none comes in time. */
async function waitForSearchData(
  run: Run,
  query: string,
  since: number,
  limitMs: number,
): Promise<SearchDataState | null> {
  if (!run.browser.researchData) return null
  const { sleep, looks } = run.timing
  // Looks once even when the count is 0. A count of 30 means 31 looks with 30 sleeps of 200 ms
  // between them, six seconds in all.
  for (let look = looks(limitMs / 200); ; look--) {
    const state = searchDataState(run, query)
    if (state && state.version > since) return state
    if (look <= 0) return null
    await sleep(200)
  }
}

interface Strength {
  /** 2 when one of the posts surely belongs to the topic. */
  rank: number
  /**
   * -1 when no count is known, which places the creator behind one with 0 views.
   */
  views: number
}

/** Creators of posts on the topic, the strongest first; under a concept plan every search gets its turn. */
function creatorsToVisit({ candidates, conceptPlan }: RunState): string[] {
  const relevant = candidates.filter(isRelevant)
  const best = new Map<string, Strength>()
  for (const post of relevant) {
    const handle = handleOf(post.url)
    const { rank = 0, views = -1 } = best.get(handle) ?? {}
    // Rank and views are raised separately and may come from different posts: a match with 10K and
    // an uncertain post with 2M make rank 2 with 2M views.
    best.set(handle, {
      rank: Math.max(rank, relevanceOf(post) === 'match' ? 2 : 1),
      views: Math.max(views, viewsOf(post) ?? -1),
    })
  }
  const byStrength = (a: string, b: string) => {
    const [first, second] = [best.get(a)!, best.get(b)!]
    // Rank goes before views, so a creator with a sure match and unknown views precedes one with
    // 5M on uncertain posts.
    return second.rank - first.rank || second.views - first.views
  }
  // The set keeps the order of first appearance, so the order of the posts decides the order of
  // the creators. Addresses without a handle drop out here.
  const handlesOf = (posts: readonly Candidate[]) =>
    [...new Set(posts.map((post) => handleOf(post.url)))].filter(
      (handle) => handle && !isExcludedCreator(handle),
    )
  if (conceptPlan) {
    // Sorted before the posts are spread over the queries, and not again afterwards, since that
    // would undo the turns.
    const strongestFirst = relevant.toSorted((a, b) => byStrength(handleOf(a.url), handleOf(b.url)))
    return handlesOf(diversifyCandidates(strongestFirst)).slice(0, RESEARCH_PROFILE_LIMIT)
  }
  const picked = roundRobinProfiles(relevant, RESEARCH_PROFILE_LIMIT) as Candidate[]
  // Sorting comes after the choice, so here strength decides who is visited first, not who is
  // among those picked.
  return handlesOf(picked).sort(byStrength)
}
