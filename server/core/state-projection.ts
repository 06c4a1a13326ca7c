import { type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { type DraftCard, draftCard } from '../../src/models/drafts/draft-card.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { belongsToWorkspace } from '../../src/models/workspace/workspaces.ts'
import type { CoreStore, StateProjectionKind } from './document-store.ts'
import { projectStatePost } from './post-card.ts'
import { visibleRecords } from './visible-records.ts'

const terminalJobLimit = 40
const jobEventLimit = 8
const finishedStatuses = new Set(['done', 'error', 'cancelled', 'completed', 'failed'])

/** The library as its readers see it. They share these objects and must not change them. */
export interface StateParts {
  /** Every captured post as it is stored, by id. */
  rawPosts: readonly JsonRecord[]
  /** The same posts, corrected and without archived ones. */
  posts: readonly JsonRecord[]
  accounts: readonly JsonRecord[]
  drafts: readonly JsonRecord[]
  /** Research jobs, newest first. */
  jobs: readonly JsonRecord[]
  vault: readonly JsonRecord[]
  settings: JsonRecord
}

export interface StateProjection {
  /** Brings the parts up to date that were written to since; `only` limits the work to some kinds. */
  refresh(only?: readonly StateProjectionKind[]): Readonly<StateParts>
  postCardsFor(workspaceId: string): readonly JsonRecord[]
  /** Creators without the sample of posts that their usual reach was read from. */
  accountCardsFor(workspaceId: string): readonly JsonRecord[]
  /** The same objects until their slideshow is written. */
  draftCardsFor(workspaceId: string): readonly DraftCard[]
}

interface StateProjectionOptions {
  store: CoreStore
  isUntouchedExample: (draft: JsonRecord) => boolean
}

/** Keeps the library parsed, so that a write costs only the kind that it touched. */
export function createStateProjection({
  store,
  isUntouchedExample,
}: StateProjectionOptions): StateProjection {
  const parts: StateParts = {
    rawPosts: [],
    posts: [],
    accounts: [],
    drafts: [],
    jobs: [],
    vault: [],
    settings: {},
  }
  const stale = store.staleProjections
  // Per parsed row: a write of one post reuses the work done for all the others.
  const corrections = new WeakMap<JsonRecord, JsonRecord[]>()
  const cards = new WeakMap<JsonRecord, JsonRecord>()
  const accountCards = new WeakMap<JsonRecord, JsonRecord>()
  const draftCards = new WeakMap<JsonRecord, DraftCard>()
  const cardsByWorkspace = new Map<string, readonly JsonRecord[]>()

  const visible = (kind: string, rows: readonly JsonRecord[], postRows?: readonly JsonRecord[]) =>
    visibleRecords({ kind, rows, postRows, isUntouchedExample })

  const rebuild: Record<StateProjectionKind, () => void> = {
    post() {
      parts.rawPosts = store.rows('post')
      parts.posts = parts.rawPosts.flatMap((row) =>
        remembered(corrections, row, () => visible('post', [row])),
      )
      cardsByWorkspace.clear()
    },
    account() {
      parts.accounts = visible('account', store.rows('account'), store.rows('post'))
    },
    draft() {
      parts.drafts = visible('draft', store.rows('draft'))
    },
    job() {
      parts.jobs = store.rows('job').sort((a, b) => compareText(b.createdAt, a.createdAt))
    },
    asset() {
      parts.vault = visible('asset', store.rows('asset'))
    },
    settings() {
      parts.settings = store.get('settings', 'main') ?? parts.settings
    },
  }

  function refresh(only?: readonly StateProjectionKind[]): StateParts {
    store.syncExternalWrites()
    for (const kind of [...stale]) {
      if (only && !only.includes(kind)) continue
      rebuild[kind]()
      stale.delete(kind)
    }
    return parts
  }

  return {
    refresh,
    postCardsFor(workspaceId) {
      const { posts } = refresh(['post'])
      let known = cardsByWorkspace.get(workspaceId)
      if (!known) {
        known = posts
          .filter((post) => belongsToWorkspace(post, workspaceId))
          .map((post) => remembered(cards, post, () => projectStatePost(post)))
        cardsByWorkspace.set(workspaceId, known)
      }
      return known
    },
    accountCardsFor(workspaceId) {
      return refresh(['post', 'account'])
        .accounts.filter((account) => belongsToWorkspace(account, workspaceId))
        .map((account) => remembered(accountCards, account, () => accountCard(account)))
    },
    draftCardsFor(workspaceId) {
      return refresh(['draft'])
        .drafts.filter((draft) => belongsToWorkspace(draft, workspaceId))
        .map((draft) => remembered(draftCards, draft, () => draftCard(draft as unknown as Draft)))
    },
  }
}

function remembered<T>(memory: WeakMap<JsonRecord, T>, row: JsonRecord, make: () => T): T {
  let known = memory.get(row)
  if (known === undefined) {
    known = make()
    memory.set(row, known)
  }
  return known
}

function accountCard(account: JsonRecord): JsonRecord {
  const { baselineSample: _sample, ...raw } = recordOf(account.raw)
  return { ...account, raw }
}

function compareText(a: unknown, b: unknown): number {
  const [left, right] = [String(a ?? ''), String(b ?? '')]
  return left < right ? -1 : left > right ? 1 : 0
}

/** Research jobs for the interface: all that are open, and the first of those that ended. */
export function projectStateJobs(
  jobs: readonly JsonRecord[],
  terminalLimit = terminalJobLimit,
): JsonRecord[] {
  let finished = 0
  return jobs
    .filter((job) => !isFinished(job) || ++finished <= terminalLimit)
    .map(({ excludePostIds: _excludePostIds, ...job }) => ({
      ...job,
      events: Array.isArray(job.events) ? job.events.slice(-jobEventLimit) : [],
    }))
}

function isFinished({ status, resumeAllowed }: JsonRecord): boolean {
  return finishedStatuses.has(String(status)) && !(status === 'error' && resumeAllowed === true)
}

/** Format groups with the number of their posts in place of the posts. */
export function projectLightFormats(formats: readonly JsonRecord[]): JsonRecord[] {
  return formats.map((format) => ({
    ...format,
    posts: [],
    postCount: Array.isArray(format.posts) ? format.posts.length : 0,
  }))
}
