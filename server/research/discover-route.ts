/*
 * Serves pages of the post search and keeps the costly part of the work between requests. A
 * request becomes a normalized query, then a key made of store revisions and search terms; the key
 * yields an ETag, and a match ends the request before anything is searched. Otherwise the result
 * comes from a small memory or from compute, which first waits until the facts of the library's
 * posts have been read. The page is cut last, so several pages share one result.
 */
import { createHash } from 'node:crypto'
import { setImmediate as pause } from 'node:timers/promises'
import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import type { DiscoveryAnswer, DiscoveryQuery } from '../../src/models/discover/discovery-answer.ts'
import { type CreatorBaseline, creatorBaselineMap } from '../../src/models/discover/outlier-score.ts'
import type { ResearchJob } from '../../src/models/research/research-job.ts'
import {
  belongsToWorkspace,
  WORKSPACE_HEADER,
  type Workspace,
  workspaceFromRequest,
} from '../../src/models/workspace/workspaces.ts'
import type { CoreStore } from '../core/document-store.ts'
import { etagMatches, writeCompressibleBody } from '../core/http-cache.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { StateProjection } from '../core/state-projection.ts'
import { computeDiscoverySearch, type DiscoveryResult, pageDiscoverySearch } from './discover-search.ts'
import { discoverySearchKeyParts, normalizeDiscoveryQuery } from './discovery-query.ts'
import { factsOf } from './post-facts.ts'
import { isVisibleSearch } from './research-jobs.ts'
import type { FoundPosts } from './research-posts.ts'

/**
 * Counts whole search results, not pages; the one unused for longest goes first.
 */
const keptResults = 8
/** So long, nobody who asks for something else notices. */
const readingMs = 4

interface DiscoverRouteOptions {
  store: CoreStore
  projection: StateProjection
  workspaceFor: (id: string) => Workspace
  postsOf: FoundPosts
}

/** `GET /api/posts`: one page of captured slideshows that fit a search. */
export function createDiscoverRoute(options: DiscoverRouteOptions): RouteHandler {
  const { store, projection, workspaceFor, postsOf } = options
  const results = new Map<string, DiscoveryResult>()
  // Held weakly by the list itself: once the projection hands out another list and the old one is
  // dropped, its entry can go too.
  const readings = new WeakMap<readonly JsonRecord[], Promise<void>>()

  // A hidden job, one of another workspace and an unknown one all give the same 404.
  function searchOf(jobId: string, workspaceId: string): ResearchJob {
    const job = store.get<ResearchJob>('job', jobId)
    if (!job || !isVisibleSearch(job) || !belongsToWorkspace(job, workspaceId)) {
      throw new AppError('Recherche nicht gefunden.', { status: 404 })
    }
    return job
  }

  async function compute(
    query: DiscoveryQuery,
    workspaceId: string,
    job: ResearchJob | null,
  ): Promise<DiscoveryResult> {
    const current = job ? await postsOf(job) : []
    await readOnce(projection.postCardsFor(workspaceId))
    // Asked again: they may have changed meanwhile.
    const library = projection.postCardsFor(workspaceId)
    // What AI and computer have read of a post stands in the library only.
    const found = new Set(current.map((post) => factsOf(post).key))
    // The job's posts serve only as keys here; the cards come from the library. The job's own
    // captures still reach the search as current.
    const posts = query.onlyJob && job ? library.filter((post) => found.has(factsOf(post).key)) : library
    const baselines = query.radar ? baselinesOf(store.rows('account')) : undefined
    return computeDiscoverySearch({
      query,
      posts,
      current,
      emerging: job !== null && !query.preset,
      baselines,
    })
  }

  // Deleting and setting again moves the key to the end of the Map, which keeps insertion order.
  // The first key is therefore the one unused for longest, and a ninth result pushes it out.
  async function resultFor(key: string, make: () => Promise<DiscoveryResult>): Promise<DiscoveryResult> {
    const result = results.get(key) ?? (await make())
    results.delete(key)
    results.set(key, result)
    for (const oldest of results.keys()) {
      if (results.size <= keptResults) break
      results.delete(oldest)
    }
    return result
  }

  /** Reads what all posts say, so that searches only compare. Meanwhile, others are answered. */
  async function readAll(posts: readonly JsonRecord[]): Promise<void> {
    const baselines = baselinesOf(store.rows('account'))
    let startedAt = performance.now()
    for (const post of posts) {
      factsOf(post).readAhead(baselines, Date.now())
      // The clock is read after each post, so a batch ends with the first post that passes 4 ms.
      // The pause lets waiting requests run, and the timer starts anew afterwards so that their
      // time isn't counted.
      if (performance.now() - startedAt < readingMs) continue
      await pause()
      startedAt = performance.now()
    }
  }

  // Stores the promise, not its outcome, so requests that arrive during a reading wait for that
  // same one.
  function readOnce(posts: readonly JsonRecord[]): Promise<void> {
    const reading = readings.get(posts) ?? readAll(posts)
    readings.set(posts, reading)
    return reading
  }

  return async (request, response, { path, url }) => {
    if (path !== '/api/posts' || request.method !== 'GET') return false
    const { id: workspaceId } = workspaceFor(workspaceFromRequest(request))
    const query = normalizeDiscoveryQuery(url.searchParams)
    // Must come before the key is built: the revisions in the key are read after this call.
    store.syncExternalWrites()
    // A named job is checked in each scope, so a wrong id is a 404 even where the search doesn't
    // use the job. Only the search scope then takes it along.
    const named = query.jobId ? searchOf(query.jobId, workspaceId) : null
    const job = query.scope === 'search' ? named : null
    // Whatever can change the result has to stand here, or an old one would be served. The account
    // revision counts only with radar, as baselines are used nowhere else; the job's status is
    // included because a job changes as it runs.
    const key = JSON.stringify([
      store.revisions().bootId,
      store.kindRevision('post'),
      query.radar ? store.kindRevision('account') : null,
      workspaceId,
      discoverySearchKeyParts(query),
      job && [job.id, job.status],
    ])
    // Kept out of the key but part of the ETag: pages 1 and 2 share one stored result, yet a
    // browser must not take one for the other.
    const paging = [query.page, query.pageSize, query.extraLimit].join('|')
    const digest = createHash('sha256').update(`${key}|${paging}`).digest('hex')
    const headers = {
      'Content-Type': 'application/json; charset=utf-8',
      'Cache-Control': 'no-cache',
      ETag: `"posts-${digest.slice(0, 40)}"`,
      Vary: WORKSPACE_HEADER,
    }
    if (etagMatches(request.headers['if-none-match'], headers.ETag)) {
      response.writeHead(304, headers).end()
      return true
    }
    const result = await resultFor(key, () => compute(query, workspaceId, job))
    // The saved ids are not sent back, only their number. The jobId in the answer is the job that
    // took part, so it is null outside the search scope.
    const { savedIds, ...asked } = query
    const library = projection.postCardsFor(workspaceId)
    const answer: DiscoveryAnswer = {
      ...pageDiscoverySearch(result, query),
      libraryCount: library.length,
      query: { ...asked, jobId: job?.id ?? null, savedCount: savedIds.length },
      workspaceId,
    }
    writeCompressibleBody(request, response, 200, headers, JSON.stringify(answer))
    return true
  }
}

const baselines = new WeakMap<JsonRecord, ReadonlyMap<string, CreatorBaseline>>()

/** What creators usually reach. An account stays the same object until it is written, and so does its baseline. */
function baselinesOf(accounts: readonly JsonRecord[]): Map<string, CreatorBaseline> {
  const all = new Map<string, CreatorBaseline>()
  for (const account of accounts) {
    let own = baselines.get(account)
    if (!own) {
      own = creatorBaselineMap([account])
      baselines.set(account, own)
    }
    // A missing date parses to NaN, and comparing with NaN is false, so the negated test lets the
    // first baseline of a handle in. Of two dated ones the later stays; at equal times the account
    // further down the list wins.
    for (const [handle, baseline] of own) {
      const earlier = Date.parse(all.get(handle)?.capturedAt ?? '')
      if (!(earlier > Date.parse(baseline.capturedAt ?? ''))) all.set(handle, baseline)
    }
  }
  return all
}
