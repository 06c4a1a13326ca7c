import { clipText } from '../../src/models/core/clip-text.ts'
import { isRecord, type JsonRecord, listOf, recordOf, recordsOf } from '../../src/models/core/json.ts'
import { clamp, isFiniteNumber } from '../../src/models/core/numbers.ts'
import { textForm } from '../../src/models/core/text.ts'
import {
  type MetricEvidence,
  POST_METRICS,
  postMetricEvidence,
  verifiedView,
} from '../../src/models/references/metric-evidence.ts'
import type { ReferenceFile } from '../../src/models/references/reference-files.ts'
import { isExcludedCreator } from '../../src/models/research/metrics.ts'
import { classifyRelevance } from '../../src/models/research/relevance.ts'
import {
  isNetworkFailure,
  LINK_JOB_KIND,
  type PublicResearchJob,
  type ResearchCounters,
  type ResearchEvent,
  type ResearchJob,
  type ResearchPauseReason,
} from '../../src/models/research/research-job.ts'
import { isBridgeInterruptedJob, namesPosts } from './research-jobs.ts'

const mostPosts = 120
const mostSlides = 35
const shownEvents = 8
const maxCount = 10_000
const counters = ['pages', 'pageCap', 'measured', 'candidates', 'viewsKnown', 'over50k', 'over1m'] as const
/** What a person can see to in the research browser. */
const helpReasons: readonly unknown[] = ['captcha', 'login', 'check', 'legacy-manual-resume']
const interrupted =
  'Die lokale Recherche-Verbindung wurde unterbrochen. Gesicherte Treffer bleiben erhalten; öffne die App erneut oder setze die gespeicherte Suche fort.'

/** A search without what only workers and the service need to know. */
export function publicJob(job: ResearchJob): PublicResearchJob {
  const counts = Object.fromEntries(counters.map((name) => [name, bounded(job[name])]))
  const captureCount = bounded(job.captureCount ?? listOf(job.postUrls).length)
  const isLink = job.jobKind === LINK_JOB_KIND
  const isCapture = captureCount > 0 || job.jobKind === 'capture'
  const linkPostId = isLink && /^\d{1,25}$/.test(textForm(job.linkPostId)) ? job.linkPostId : undefined
  const reason = helpReason(job)
  return {
    id: job.id,
    keyword: job.keyword,
    status: job.status,
    createdAt: job.createdAt,
    updatedAt: job.updatedAt ?? job.createdAt,
    jobKind: isLink ? 'link' : isCapture ? 'capture' : 'research',
    ...(linkPostId && { linkPostId }),
    captureCount,
    target: clamp(numberIn(job.target) || 50, 1, 60),
    minViews: isFiniteNumber(job.minViews) ? Math.max(0, job.minViews) : 50_000,
    ...(reason && { pauseReason: reason }),
    ...(counts as unknown as ResearchCounters),
    ...(job.pageCapReached === true && { pageCapReached: true }),
    canResume: job.status === 'paused' || isBridgeInterruptedJob(job),
    phase: job.phase && ['search', 'profiles', 'details'].includes(job.phase) ? job.phase : null,
    current: Math.max(0, numberIn(job.current)),
    total: Math.max(0, numberIn(job.total)),
    events: publicEvents(job.events),
  }
}

function publicEvents(events: unknown): ResearchEvent[] {
  return recordsOf(events)
    .slice(-shownEvents)
    .map(({ at, text }) => ({
      at: textForm(at),
      text: isNetworkFailure(text) ? interrupted : clipText(textForm(text), 500),
    }))
}

function helpReason({ status, pauseReason }: ResearchJob): ResearchPauseReason | undefined {
  const isShown = helpReasons.includes(pauseReason)
  return isShown && (status === 'paused' || pauseReason === 'legacy-manual-resume')
    ? (pauseReason ?? undefined)
    : undefined
}

/** A captured post as the results of a search show it. */
export function publicPost(
  post: JsonRecord,
  previewFiles: readonly ReferenceFile[],
): JsonRecord & { id: string } {
  const raw = recordOf(post.raw)
  const text = (field: string, length: number) => clipText(textForm(post[field] || raw[field]), length)
  const views = verifiedView(post)
  const evidence = Object.fromEntries(
    POST_METRICS.map((metric): [string, MetricEvidence] => [metric, postMetricEvidence(post, metric)]),
  )
  if (views === null) evidence.views = { known: false, source: null, observedAt: null }
  const count = (value: unknown) => (isFiniteNumber(value) && value >= 0 ? value : null)
  const hashtags = Array.isArray(post.hashtags) ? post.hashtags : listOf(raw.hashtags)
  const slideCount = [raw.capturedSlides, listOf(post.slides).length, listOf(post.files).length]
  return {
    id: textForm(post.id),
    url: post.url,
    handle: post.handle,
    type: post.type,
    observedAt: post.observedAt,
    caption: clipText(textForm(post.caption), 6000),
    title: text('title', 1000),
    description: text('description', 3000),
    text: text('text', 3000),
    hashtags: hashtags.slice(0, 40).map((tag) => clipText(textForm(tag), 100)),
    format: clipText(textForm(post.format) || 'Unsortiert', 100),
    relevance: isRecord(raw.relevance) ? publicRelevance(raw.relevance) : null,
    metricEvidence: evidence,
    views,
    likes: count(post.likes),
    comments: count(post.comments),
    shares: count(post.shares),
    saves: count(post.saves),
    slideCount: clamp(slideCount.map(numberIn).find(Boolean) ?? 0, 0, mostSlides),
    previewFiles,
  }
}

function publicRelevance({ status, matchedTerms }: JsonRecord): JsonRecord {
  return {
    status: status === 'match' || status === 'mismatch' ? status : 'uncertain',
    matchedTerms: listOf(matchedTerms)
      .slice(0, 12)
      .map((term) => clipText(textForm(term), 60)),
  }
}

const relevanceOrder = ['mismatch', 'uncertain', 'match']

/** What a search has found so far, best first. A topic search leaves out what turned out to be about something else. */
export function selectPublicResearchPosts(
  posts: readonly JsonRecord[],
  job: ResearchJob,
  limit = mostPosts,
): JsonRecord[] {
  const judged = job.keyword && !namesPosts(job)
  const rankOf = (post: JsonRecord) =>
    relevanceOrder.indexOf(judged ? classifyRelevance(post, job.keyword).status : 'uncertain')
  return posts
    .filter(
      (post) => post.type === 'photo' && textForm(post.url).includes('/photo/') && !isExcludedCreator(post),
    )
    .map((post) => {
      const counts = [verifiedView(post), post.likes, post.shares]
      return { post, order: [rankOf(post), ...counts.map((count) => (isFiniteNumber(count) ? count : -1))] }
    })
    .filter(({ order }) => order[0] !== 0)
    .sort((a, b) => compareOrders(b.order, a.order) || compareObserved(b.post, a.post))
    .slice(0, clamp(limit, 1, mostPosts))
    .map(({ post }) => post)
}

function compareOrders(left: readonly number[], right: readonly number[]): number {
  const at = left.findIndex((value, index) => value !== right[index])
  return at < 0 ? 0 : left[at]! - right[at]!
}

function compareObserved(left: JsonRecord, right: JsonRecord): number {
  const [a, b] = [textForm(left.observedAt), textForm(right.observedAt)]
  return a < b ? -1 : a > b ? 1 : 0
}

function numberIn(value: unknown): number {
  return Number(value) || 0
}

function bounded(value: unknown): number {
  return clamp(numberIn(value), 0, maxCount)
}
