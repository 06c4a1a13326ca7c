/*
 * Answers how far one post ran beyond its creator's other posts, using stored documents and no
 * outside fetch. The route finds the post and passes it with the stored accounts to
 * creatorContext, which reduces handles to one spelling, picks the newest account holding a sample
 * and builds a baseline from it. That one baseline then rates the post and labels each row of the
 * sample.
 */
import { AppError } from '../../src/models/core/app-error.ts'
import { type JsonRecord, recordOf, recordsOf } from '../../src/models/core/json.ts'
import { isFiniteNumber } from '../../src/models/core/numbers.ts'
import { textForm } from '../../src/models/core/text.ts'
import { type CreatorBaseline, creatorBaseline, outlierFor } from '../../src/models/discover/outlier-score.ts'
import { postIdOf } from '../../src/models/discover/post-id.ts'
import { verifiedView } from '../../src/models/references/metric-evidence.ts'
import type { CreatorContext, CreatorPost } from '../../src/models/research/creator-context.ts'
import { belongsToWorkspace, workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'

const shownPosts = 30

/** `GET /api/research/creator`: how far a post ran beyond its creator's others, from stored numbers alone. */
export function createCreatorRoute(store: DocumentStore): RouteHandler {
  return (request, response, { path, url }) => {
    if (path !== '/api/research/creator' || request.method !== 'GET') return false
    const id = url.searchParams.get('postId') ?? ''
    // A missing or malformed id never reaches the store: it becomes null and ends in the same 404
    // as an unknown post or one of another workspace.
    const post = /^[\w-]{1,80}$/.test(id) ? store.get('post', id) : null
    if (!post || !belongsToWorkspace(post, workspaceFromRequest(request))) {
      throw new AppError('Beitrag nicht gefunden.', { status: 404 })
    }
    json(response, 200, creatorContext({ post, accounts: store.cachedList('account') }))
    return true
  }
}

interface ContextOptions {
  post: JsonRecord
  accounts: readonly JsonRecord[]
  now?: number
}

export function creatorContext({ post, accounts, now = Date.now() }: ContextOptions): CreatorContext {
  const handle = plainHandle(post.handle || /\/@([^/]+)/.exec(textForm(post.url))?.[1])
  const id = postIdOf(post)
  const views = verifiedView(post)
  const account = latestAccount(accounts, handle)
  const sample = recordsOf(recordOf(account?.raw).baselineSample)
  const baseline = account
    ? creatorBaseline(
        { handle, sample, capturedAt: capturedAtOf(account), followers: account.followers },
        { now },
      )
    : null
  // The baseline above was built from the whole sample; the cut to 30 limits only the rows handed
  // out.
  const posts = sample.slice(0, shownPosts).map((row) => creatorPost(row, id, baseline))
  return {
    handle,
    followers: baseline?.followers ?? null,
    ...outlierFor({ id, views }, baseline),
    views,
    inSample: posts.some(({ state }) => state === 'self'),
    posts,
  }
}

function creatorPost(row: JsonRecord, ownId: string, baseline: CreatorBaseline | null): CreatorPost {
  const id = textForm(row.id)
  const views = isFiniteNumber(row.views) ? row.views : null
  // The order of the tests decides, since several can hold for one row. The post itself comes
  // first, and a pinned row that the baseline used counts as used. What is left over with known
  // views is called young.
  const state = () => {
    if (id === ownId) return 'self'
    if (baseline?.rows.some((used) => used.id === id)) return 'used'
    if (row.pinned === true) return 'pinned'
    return views === null ? 'unknown' : 'young'
  }
  return { id, views, state: state() }
}

/** An account is known once, but an imported library can hold it under another id, too. */
function latestAccount(accounts: readonly JsonRecord[], handle: string): JsonRecord | undefined {
  // An unreadable date counts as 0, so such an account wins only if no other has a later one. At
  // equal times the last in the list wins, as the sort is stable.
  const timeOf = (account: JsonRecord) => Date.parse(textForm(capturedAtOf(account))) || 0
  return accounts
    .filter((account) => plainHandle(account.handle || account.id) === handle)
    .filter(({ raw }) => Array.isArray(recordOf(raw).baselineSample))
    .toSorted((a, b) => timeOf(a) - timeOf(b))
    .at(-1)
}

function capturedAtOf(account: JsonRecord): unknown {
  return recordOf(account.raw).baselineCapturedAt ?? account.observedAt
}

function plainHandle(value: unknown): string {
  return textForm(value).replace(/^@/, '').toLowerCase()
}
