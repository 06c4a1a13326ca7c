import { type JsonRecord, listOf, recordOf, recordsOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { postMetricEvidence, verifiedView } from '../../src/models/references/metric-evidence.ts'
import type { CapturedPost, CreatorAccount } from '../../src/models/research/captured-records.ts'
import { normalizeAccount, normalizePost } from '../../src/models/research/captured-records.ts'
import { isExcludedCreator } from '../../src/models/research/metrics.ts'
import type { ResearchJob } from '../../src/models/research/research-job.ts'
import { withAccountCapture, withPostCapture } from '../../src/models/research/stored-captures.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { namesPosts, postIdIn, sameKeyword } from './research-jobs.ts'

const mostEntries = 100
const mostAddresses = 40
const leastBaselinePosts = 10
/** Numbers of a creator's profile that are younger spare another visit. */
const knownProfileMs = 72 * 60 * 60_000

export interface Capture {
  accounts: unknown
  posts: unknown
  /** The search that it was made for. */
  job: ResearchJob | null
  now: () => string
}

/** Stores what a worker has read off a page: all of it or, when something in it is wrong, nothing. */
export function storeCapture(
  store: DocumentStore,
  { accounts, posts, job, now }: Capture,
): { accounts: number; posts: CapturedPost[] } {
  const options = { source: 'chrome', now } as const
  const workspaceId = job?.workspaceId || 'main'
  const creators = recordsOf(accounts)
    .slice(0, mostEntries)
    .map((account) => normalizeAccount(account, options))
    .filter((account) => !isExcludedCreator(account))
  const found = recordsOf(posts)
    .slice(0, mostEntries)
    .map((post) => normalizePost(post, options))
    .filter((post) => !isExcludedCreator(post))
    .flatMap((post) => (job && sameKeyword(post.niche, job.keyword) ? foundBy(job, post) : post))
  /** What is read again by a post's link keeps the topic that it was found for. */
  const nicheOf = (known: { niche: string } | null, read: { niche: string }) =>
    (job && namesPosts(job) && known?.niche) || read.niche
  const stored = store.transaction(() => {
    // Most searches visit nobody's profile: then only the post knows what its creator was found for.
    const named = job && store.get<CapturedPost>('post', postIdIn(job))
    for (const account of creators) {
      const known = store.get<CreatorAccount>('account', account.id)
      const niche = nicheOf(known ?? named, account)
      store.put('account', withAccountCapture(known, { ...account, niche }, workspaceId))
    }
    return found.map((post) => {
      const known = store.get<CapturedPost>('post', post.id)
      const niche = nicheOf(known, post)
      return store.put('post', withPostCapture(known, { ...post, niche }, workspaceId))
    })
  })
  return { accounts: creators.length, posts: stored }
}

function foundBy(job: ResearchJob, post: CapturedPost): CapturedPost[] {
  if (job.excludePostIds?.includes(post.id)) return []
  return [{ ...post, raw: { ...post.raw, researchJobId: job.id } }]
}

const recentMs = 30 * 24 * 60 * 60_000
const mostExcluded = 500

/** What a daily campaign leaves out: posts that it has used, or has read lately. */
export function excludedPostIds(store: DocumentStore, keyword: unknown, at = Date.now()): string[] {
  const used = new Set(store.cachedList('autopilot-run').map(({ sourceId }) => sourceId))
  const wasRead = (post: JsonRecord) =>
    sameKeyword(post.niche, keyword) &&
    at - Date.parse(textForm(post.observedAt)) <= recentMs &&
    (recordOf(post.raw).coverage === 'post-detail' || listOf(post.files).length > 0)
  return store
    .cachedList<CapturedPost>('post')
    .filter((post) => used.has(post.id) || wasRead(post))
    .slice(0, mostExcluded)
    .map(({ id }) => id)
}

type KnownViews = Record<string, { views: number; observedAt: string }>

/** The views of these posts when all of them, and what their creator usually reaches, were read lately; else null. */
export function knownProfileViews(
  store: DocumentStore,
  { handle, urls, at }: { handle: unknown; urls: unknown; at: number },
): KnownViews | null {
  const id = textForm(handle).replace(/^@/, '').toLowerCase()
  const addresses = Array.isArray(urls) ? urls.slice(0, mostAddresses).map(textForm) : []
  if (!/^[a-z0-9_.]{1,50}$/.test(id) || addresses.length === 0) return null
  const isRecent = (time: unknown) => {
    const age = at - Date.parse(textForm(time))
    return age >= 0 && age <= knownProfileMs
  }
  const { raw } = store.get<{ raw?: { baseline?: JsonRecord } }>('account', id) ?? {}
  if (!(Number(raw?.baseline?.n) >= leastBaselinePosts) || !isRecent(raw?.baseline?.capturedAt)) return null
  const known: KnownViews = {}
  for (const url of addresses) {
    const postId = /\/(?:photo|video)\/(\d{1,25})(?!\d)/.exec(url)?.[1]
    const post = postId ? store.get('post', postId) : null
    const views = post && verifiedView(post)
    const observedAt = post && postMetricEvidence(post, 'views').observedAt
    if (views === null || !isRecent(observedAt)) return null
    known[url] = { views, observedAt: new Date(textForm(observedAt)).toISOString() }
  }
  return known
}
