import type { IncomingMessage, ServerResponse } from 'node:http'
import { AppError } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { type JsonRecord, listOf, recordsOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { DraftCard } from '../../src/models/drafts/draft-card.ts'
import {
  belongsToWorkspace,
  publicWorkspace,
  type Workspace,
  workspaceFromRequest,
} from '../../src/models/workspace/workspaces.ts'
import type { ChangeHub } from './change-events.ts'
import type { CoreStore } from './document-store.ts'
import { etagMatches } from './http-cache.ts'
import { createPageStates } from './page-state.ts'
import { body, json } from './reply.ts'
import type { RouteContext, RouteHandler } from './request-road.ts'
import { SharedRecords, writeStateBody } from './state-body.ts'
import { projectLightFormats, projectStateJobs, type StateProjection } from './state-projection.ts'
import {
  compressStateResponse,
  createStateResponseCache,
  needsCompression,
  stateResponseEtag,
  writeStateResponse,
} from './state-response-cache.ts'

/** Whether a research worker is there, and which. */
export interface BridgeStatus {
  connected: boolean
  /** Epoch milliseconds; null before the first contact. */
  lastSeen: number | null
  autoResearch: boolean
  workerProtocol: number | null
  transport: string | null
  updateRequired: boolean
}

export interface StateRoutesOptions {
  store: CoreStore
  changes: ChangeHub
  projection: StateProjection
  workspaceFor: (id: string) => Workspace
  workspaceList: () => Workspace[]
  requestUiLocale: (request: IncomingMessage) => 'de' | 'en'
  /** The settings as the brand's pages read them. */
  settingsFor: (workspace: Workspace, request: IncomingMessage) => JsonRecord
  bridgeStatus: () => BridgeStatus
  /** Groups the brand's posts by format. */
  strategy: (posts: readonly JsonRecord[]) => JsonRecord[]
  demo: { accounts: readonly JsonRecord[]; posts: readonly JsonRecord[] }
  /** Stores the captured slide images of a post. */
  savePostImages: (post: JsonRecord & { id: string }) => Promise<{ files: unknown[]; errors: unknown[] }>
}

/** Everything a brand's pages read at start, and the stream that tells them when to read again. */
export function createStateRoutes(options: StateRoutesOptions): RouteHandler {
  const { store, changes, workspaceFor, requestUiLocale, bridgeStatus, savePostImages } = options
  const responses = createStateResponseCache({ limit: 6 })
  const pages = createPageStates()

  let lookedForWrites = false
  /** Once for all requests that arrived together: what came before them is seen, and asking costs time. */
  function lookForExternalWrites(): void {
    if (lookedForWrites) return
    lookedForWrites = true
    setImmediate(() => {
      lookedForWrites = false
    })
    store.syncExternalWrites()
  }

  async function sendState(
    request: IncomingMessage,
    response: ServerResponse,
    context: RouteContext,
  ): Promise<void> {
    const workspaceId = workspaceFromRequest(request)
    lookForExternalWrites()
    const { bootId, stateRevision } = store.revisions()
    const revision = `${bootId}:${stateRevision}`
    const bridge = bridgeStatus()
    const query = request.url === context.path ? null : context.url.searchParams
    const parts = query?.get('parts')?.split(',').sort()
    const light = ['0', 'false'].includes(query?.get('includePosts') ?? '')
    const mode = parts ? `parts ${parts}` : light ? 'light' : 'full'
    const key = `${revision}|${workspaceId}|${bridgeKey(bridge)}|${mode}|${requestUiLocale(request)}`
    const headers = {
      'X-Dividaro-State-Revision': revision,
      'X-Dividaro-Bridge-Last-Seen': String(bridge.lastSeen ?? ''),
    }
    if (parts) {
      const workspace = workspaceFor(workspaceId)
      const change = pages.changeTo(key, query?.get('since') ?? null, () =>
        pageState(options, { workspace, parts, request }),
      )
      for (const [name, value] of Object.entries(headers)) response.setHeader(name, value)
      return json(response, 200, change)
    }
    let entry = responses.get(key)
    const etag = entry?.etag ?? stateResponseEtag(key)
    // A brand whose state is held exists: writing a brand changes the revision.
    if (!entry) workspaceFor(workspaceId)
    if (etagMatches(request.headers['if-none-match'], etag)) {
      const unchanged = { 'Content-Type': 'application/json; charset=utf-8', 'Cache-Control': 'no-store' }
      response.writeHead(304, { ...unchanged, ETag: etag, ...headers }).end()
      return
    }
    if (!entry) {
      const state = brandState(options, { workspace: workspaceFor(workspaceId), light, request })
      responses.deleteWhere((known) => !known.startsWith(`${revision}|`))
      entry = responses.set(key, writeStateBody(state), etag)
    }
    if (needsCompression(request, entry)) await compressStateResponse(request, entry)
    writeStateResponse(request, response, entry, headers)
  }

  function openEvents(request: IncomingMessage, response: ServerResponse, url: URL): void {
    // An event stream can't send headers, so its brand stands in the address.
    const named = url.searchParams.get('workspaceId')
    const { id } = workspaceFor(named ?? workspaceFromRequest(request))
    store.syncExternalWrites()
    if (changes.connect(request, response, { workspaceId: id })) return
    response.setHeader('Retry-After', '10')
    json(response, 503, {
      error: 'Zu viele offene Live-Verbindungen. Die App aktualisiert sich weiter regelmäßig.',
    })
  }

  function ownPost(id: string, workspaceId: string): (JsonRecord & { id: string }) | null {
    const post = store.get<JsonRecord & { id: string }>('post', id)
    return post && belongsToWorkspace(post, workspaceId) ? post : null
  }

  async function answerPost(
    request: IncomingMessage,
    response: ServerResponse,
    { id, download }: { id: string; download: boolean },
  ): Promise<void> {
    if (request.method === 'GET') {
      const post = ownPost(id, workspaceFromRequest(request))
      if (!post) throw new AppError('Beitrag nicht gefunden.', { status: 404 })
      return json(response, 200, post)
    }
    const input = await body(request)
    const post = ownPost(id, workspaceFromRequest(request, input))
    if (!post) throw new AppError('Beitrag nicht gefunden.')
    if (download) {
      if (listOf(post.slides).length === 0) {
        throw new AppError('Keine Slide-URLs erfasst. Öffne den Beitrag in Chrome und erfasse ihn erneut.')
      }
      return json(response, 200, await savePostImages(post))
    }
    const noted = {
      ...post,
      format: clipText(textForm(input.format ?? post.format), 100),
      notes: clipText(textForm(input.notes), 3000),
    }
    json(response, 200, store.put('post', noted))
  }

  return async (request, response, context) => {
    const { path } = context
    if (path === '/api/state' && request.method === 'GET') {
      await sendState(request, response, context)
      return true
    }
    if (path === '/api/events' && request.method === 'GET') {
      openEvents(request, response, context.url)
      return true
    }
    const [, id, download] = /^\/api\/posts\/(\d{1,30})(\/download)?$/.exec(path) ?? []
    const fits = download ? request.method === 'POST' : ['GET', 'POST'].includes(request.method ?? '')
    if (!id || !fits) return false
    await answerPost(request, response, { id, download: Boolean(download) })
    return true
  }
}

/** Everything that shows, so not when the worker was last heard. */
export function bridgeKey(bridge: BridgeStatus): string {
  const { connected, autoResearch, workerProtocol, transport, updateRequired } = bridge
  return `${connected},${autoResearch},${workerProtocol},${transport},${updateRequired}`
}

/** The first page shows a handful; the editor opens the last one. */
const RECENT_DRAFTS = 24

interface PageStateRequest {
  workspace: Workspace
  parts: readonly string[]
  request: IncomingMessage
}

/** What every page shows, with the parts that this one asked for. */
function pageState(options: StateRoutesOptions, { workspace, parts, request }: PageStateRequest) {
  const { projection, settingsFor, strategy, demo, workspaceList, bridgeStatus } = options
  const { posts, jobs, vault } = projection.refresh()
  const own = (records: readonly JsonRecord[]) =>
    records.filter((record) => belongsToWorkspace(record, workspace.id))
  const drafts = projection.draftCardsFor(workspace.id)
  const allDrafts = parts.includes('allDrafts')
  return {
    fields: {
      workspace: publicWorkspace(workspace),
      workspaces: workspaceList(),
      settings: settingsFor(workspace, request),
      jobs: projectStateJobs(own(jobs)),
      bridge: bridgeStatus(),
      allDrafts,
      repair: lastRepair(options.store),
      ...(parts.includes('formats') && { formats: projectLightFormats(strategy(own(posts))) }),
      ...(parts.includes('demo') && { demo }),
    },
    lists: {
      drafts: (allDrafts ? drafts : recentDrafts(drafts)) as readonly object[] as readonly JsonRecord[],
      ...(parts.includes('accounts') && { accounts: projection.accountCardsFor(workspace.id) }),
      ...(parts.includes('posts') && { posts: projection.postCardsFor(workspace.id) }),
      ...(parts.includes('vault') && { vault: own(vault) }),
    },
  }
}

function lastRepair(store: CoreStore): JsonRecord | null {
  const happened = [...store.cachedList('library-repair'), ...store.cachedList('library-return')]
  const [last, before] = happened.toSorted((a, b) => (String(a.id) < String(b.id) ? 1 : -1))
  if (!last) return null
  if (last.kept) return { id: last.id, damage: damageOf(last) }
  if (last.begunAt) return { id: last.id, begunAt: last.begunAt }
  // The damage may have taken what tells the newest state of the library from a copy.
  const isOfDamage = Date.parse(String(last.id)) - Date.parse(String(before?.id)) < SAME_START_MS
  return {
    id: last.id,
    isOlderCopy: true,
    ...(isOfDamage && before?.kept ? { damage: damageOf(before) } : {}),
  }
}

const SAME_START_MS = 600_000

function damageOf({ kept, missing, isCut }: JsonRecord): JsonRecord {
  const lost: Record<string, number> = {}
  for (const { kind } of recordsOf(missing)) {
    const thing = lostThings[String(kind)] ?? 'other'
    lost[thing] = (lost[thing] ?? 0) + 1
  }
  return { kept, lost, ...(isCut === true && { isCut }) }
}

/** What people call the records whose loss they would notice. */
const lostThings: Readonly<Record<string, string>> = {
  draft: 'drafts',
  publication: 'publications',
  'channel-post': 'publications',
  'schedule-job': 'publications',
  asset: 'pictures',
  settings: 'settings',
  workspace: 'settings',
  'workspace-ai': 'settings',
  'ai-connection': 'settings',
  'publish-preferences': 'settings',
  'posting-rhythm': 'settings',
  automation: 'automations',
}

function recentDrafts(drafts: readonly DraftCard[]): DraftCard[] {
  return drafts
    .filter(({ trashedAt }) => !trashedAt)
    .sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : -1))
    .slice(0, RECENT_DRAFTS)
}

interface BrandStateRequest {
  workspace: Workspace
  /** Without the posts, which are most of a large library. */
  light: boolean
  request: IncomingMessage
}

function brandState(options: StateRoutesOptions, { workspace, light, request }: BrandStateRequest) {
  const { projection, settingsFor, strategy, demo, workspaceList, bridgeStatus } = options
  const { posts, accounts, drafts, jobs, vault } = projection.refresh()
  const own = (records: readonly JsonRecord[]) =>
    records.filter((record) => belongsToWorkspace(record, workspace.id))
  const cards = projection.postCardsFor(workspace.id)
  const formats = strategy(own(posts))
  return {
    accounts: new SharedRecords(own(accounts)),
    posts: new SharedRecords(light ? [] : cards),
    postsLoaded: !light,
    postCount: cards.length,
    drafts: new SharedRecords(own(drafts)),
    jobs: projectStateJobs(own(jobs)),
    vault: new SharedRecords(own(vault)),
    settings: settingsFor(workspace, request),
    demo,
    formats: light ? projectLightFormats(formats) : formats,
    workspaceId: workspace.id,
    workspace: publicWorkspace(workspace),
    workspaces: workspaceList(),
    bridge: bridgeStatus(),
  }
}
