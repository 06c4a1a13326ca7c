import { isRecord, type JsonRecord, listOf, recordOf } from '../../src/models/core/json.ts'
import { isFiniteNumber } from '../../src/models/core/numbers.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { MediaEntry } from '../../src/models/research/bridge-protocol.ts'
import {
  dedupeCandidates,
  METRIC_NAMES,
  mergeCandidate,
  parseMetric,
} from '../../src/models/research/metrics.ts'
import { researchQueryPlan, topicQueries } from '../../src/models/research/query-plans.ts'
import type { RelevanceVerdict } from '../../src/models/research/relevance.ts'
import {
  LINK_JOB_KIND,
  type ResearchJob,
  type ResearchPhase,
} from '../../src/models/research/research-job.ts'
import type { WorkerBrowser } from '../../src/models/research/worker-host.ts'

/** A post that a search has found, as its pages showed it. */
export type Candidate = JsonRecord & { url: string }

export interface DetailResult {
  url: string
  mode: 'preview' | 'full'
  /** Stored from what the platform answered, without a visit. */
  source?: 'tiktok-data'
  slideCount: number
  storedFiles: number
  metrics: { views: unknown; likes: unknown; shares: unknown }
}

export interface ProfileFailure {
  handle: string
  at: string
  reason: string
}

/** All that a search has learned. It goes on from here, whoever claims it next. */
export interface RunState {
  version: typeof STATE_VERSION
  id: string
  phase: ResearchPhase
  tabId: number | null
  queries: string[]
  queryConcepts: string[]
  /** Some searches look for a style of the topic. */
  conceptPlan: boolean
  queryIndex: number
  candidates: Candidate[]
  /** Creators to visit, in order. */
  handles: string[]
  profileIndex: number
  profileLoadFailure?: ProfileFailure
  profileFailures?: ProfileFailure[]
  consecutiveProfileFailures?: number
  profileGridUnavailable?: boolean
  detailUrls: string[]
  detailIndex: number
  detailResults: DetailResult[]
  selectionMode?: 'verified-views' | 'explicit-handoff' | 'lower-floor-preview'
  lowerFloorPreviewUsed?: boolean
  targetReached?: boolean
  fullUrls?: string[]
  fullIndex?: number
  fullDirectDone?: boolean
}

const STATE_VERSION = 3
const MOST_STORED_RUNS = 10
/** How many posts a search collects, and how many of them one query may bring. */
export const RESEARCH_RESULT_TARGET = 100
const MOST_OF_ONE_QUERY = 60
const RESEARCH_PAGE_CAP = { research: 36, link: 6 }

/** `link`: a pasted post. `capture`: the slides of named posts. `research`: a topic. */
export type JobKind = 'research' | 'link' | 'capture'

export function kindOf(job: ResearchJob): JobKind {
  if (!job.postUrls?.length) return 'research'
  return job.jobKind === LINK_JOB_KIND ? 'link' : 'capture'
}

export function pageCapFor(job: ResearchJob): number {
  return job.jobKind === LINK_JOB_KIND ? RESEARCH_PAGE_CAP.link : RESEARCH_PAGE_CAP.research
}

export function researchPlanFor(
  keyword: string,
): Pick<RunState, 'queries' | 'queryConcepts' | 'conceptPlan'> {
  const plan = researchQueryPlan(keyword)
  if (plan.length === 0) return { queries: topicQueries(keyword), queryConcepts: [], conceptPlan: false }
  return {
    queries: plan.map(({ query }) => query),
    queryConcepts: plan.map(({ concept }) => concept),
    conceptPlan: plan.some(({ concept }) => concept !== 'base'),
  }
}

export const newState = (job: ResearchJob): RunState => ({
  version: STATE_VERSION,
  id: job.id,
  phase: 'search',
  tabId: null,
  ...researchPlanFor(job.keyword),
  queryIndex: 0,
  candidates: [],
  handles: [],
  profileIndex: 0,
  detailUrls: [],
  detailIndex: 0,
  detailResults: [],
})

/** Where an earlier worker stopped, else the beginning. */
export async function restoreState({ storage }: WorkerBrowser, job: ResearchJob): Promise<RunState> {
  const { run, runs } = await storage.local.get(['run', 'runs'])
  const stored = recordOf(runs)[job.id] ?? run
  if (!isRecord(stored) || stored.id !== job.id || stored.version !== STATE_VERSION) return newState(job)
  // Only `persistState` writes it, and the version says in which form.
  const state = stored as unknown as RunState
  return {
    ...state,
    ...(state.queries?.length ? {} : researchPlanFor(job.keyword)),
    // An older name.
    phase: (state.phase as string) === 'previews' ? 'profiles' : state.phase,
  }
}

export async function persistState({ storage }: WorkerBrowser, state: RunState): Promise<void> {
  const { runs } = await storage.local.get(['runs'])
  const others = Object.entries(recordOf(runs)).filter(([id]) => id !== state.id)
  const newest = [...others, [state.id, state]].slice(-MOST_STORED_RUNS)
  await storage.local.set({ run: state, runs: Object.fromEntries(newest) })
}

export const postIdOf = (url: string): string => /\/(?:photo|video)\/(\d+)/.exec(url)?.[1] ?? ''

/** Of a post's address; the address of a profile alone names none. */
export const handleOf = (url: string): string => /^https?:\/\/[^/]+\/@([\w.]+)\//.exec(url)?.[1] ?? ''

export const viewsOf = (post: JsonRecord): number | null => parseMetric(post.views)

export function relevanceOf(post: JsonRecord): RelevanceVerdict['status'] | undefined {
  return recordOf(recordOf(post.raw).relevance).status as RelevanceVerdict['status'] | undefined
}

export const isRelevant = (post: JsonRecord): boolean => relevanceOf(post) !== 'mismatch'

/** What a person gets to see of what was found. Named posts are read whatever they speak of. */
export function resultsOf({ kind, state }: { kind: JobKind; state: RunState }): Candidate[] {
  return kind === 'research' ? state.candidates.filter(isRelevant) : state.candidates
}

/** The count comes from the platform's own answers. */
export const isFromData = (post: JsonRecord): boolean => recordOf(post.raw).viewMetricKind === 'tiktok-data'

const relevanceRank = { match: 2, uncertain: 1, mismatch: 0 }

function byRelevance(a: Candidate, b: Candidate): number {
  const rank = (post: Candidate) => relevanceRank[relevanceOf(post) ?? 'mismatch']
  const place = (post: Candidate) => (isFiniteNumber(post.searchRank) ? post.searchRank : 999_999)
  return rank(b) - rank(a) || (viewsOf(b) ?? -1) - (viewsOf(a) ?? -1) || place(a) - place(b)
}

/** The best of every query in turn, so that no query crowds out the others. */
export function boundedCandidates(posts: readonly Candidate[]): Candidate[] {
  const groups = Map.groupBy(
    dedupeCandidates(posts) as Candidate[],
    (post) => textForm(post.sourceQuery) || 'default',
  )
  const ranked = [...groups.values()].map((group) => group.sort(byRelevance).slice(0, MOST_OF_ONE_QUERY))
  const rounds = Math.max(0, ...ranked.map((group) => group.length))
  return Array.from({ length: rounds }, (_, round) => ranked.flatMap((group) => group[round] ?? []))
    .flat()
    .slice(0, RESEARCH_RESULT_TARGET)
}

export interface ViewStats {
  known: number
  above50k: number
  above1m: number
}

export function viewStats(posts: readonly JsonRecord[]): ViewStats {
  const views = posts.map(viewsOf).filter((count) => count !== null)
  return {
    known: views.length,
    above50k: views.filter((count) => count >= 50_000).length,
    above1m: views.filter((count) => count >= 1_000_000).length,
  }
}

/** How many images of the post the service has stored. */
export function storedFilesOf(media: readonly MediaEntry[], url: string): number {
  const id = postIdOf(url)
  return listOf(media.find((entry) => String(entry.id) === id)?.files).length
}

/** What a visit showed of a post, merged into the pool under the address that the post already has there. */
export function mergeReading(post: Candidate, reading: Candidate): Candidate {
  const merged = mergeCandidate(post, reading)
  const kept = METRIC_NAMES.map((name) => [name, merged[name] ?? post[name] ?? null])
  const renamed = reading.url === post.url ? {} : { canonicalMatchedFrom: reading.url }
  const raw = recordOf(merged.raw)
  // A page without a caption says nothing new about the topic.
  const isJudged = recordOf(raw.relevance).inspected === true
  const relevance = isJudged ? raw.relevance : (recordOf(post.raw).relevance ?? raw.relevance)
  return {
    ...merged,
    ...Object.fromEntries(kept),
    url: post.url,
    raw: { ...raw, relevance, ...renamed },
  }
}

const DEFAULT_MIN_VIEWS = 50_000

/** So many views make a post worth a visit of its own. */
export const selectionThreshold = ({ minViews }: ResearchJob): number =>
  Math.max(0, minViews ?? DEFAULT_MIN_VIEWS)
