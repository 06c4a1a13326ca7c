/*
 * Answers the HTTP requests under /api/results: reading the state, breakouts and thumbnails by
 * GET, and refreshing, syncing and importing TikTok Studio rows by POST. Each served request
 * resolves its workspace before it calls one of the functions passed in as options. The handler
 * returns true once it has answered and false for paths and methods it doesn't serve. Brief
 * answers leave out post fields that the page can do without, and the GET form of them is cached
 * per version of the posts.
 */
import { randomUUID } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { messageOf } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { isResultPlatform, type ResultPost } from '../../src/models/results/result-types.ts'
import type { Breakout, ResultsState } from '../../src/models/results/results-state.ts'
import {
  WORKSPACE_HEADER,
  type Workspace,
  workspaceFromRequest,
} from '../../src/models/workspace/workspaces.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import {
  compressStateResponse,
  createStateResponseCache,
  needsCompression,
  stateResponseEtag,
  writeStateResponse,
} from '../core/state-response-cache.ts'
import type { createMetricSync } from './metric-sync.ts'
import type { Thumbnail } from './post-thumbnails.ts'
import type { createStudioImport } from './studio-import.ts'

interface ResultsRoutesOptions {
  state: (workspaceId: string, options: { timeZone: string }) => Promise<ResultsState>
  sync: Pick<ReturnType<typeof createMetricSync>, 'refresh' | 'sync'>
  importStudio: ReturnType<typeof createStudioImport>
  recentBreakouts: (workspaceId: string) => Breakout[]
  thumbnail: (workspaceId: string, id: string) => Promise<Thumbnail | null>
  workspaceFor: (id: unknown) => Workspace
}

const MAX_REQUEST_BYTES = 4096
const MAX_STUDIO_BYTES = 524_288

function refuse(response: ServerResponse, status: number, code: string, error: string): void {
  json(response, status, { status: 'error', code, error })
}

/** Undefined for every channel, null for a list that isn't one. */
function wantedChannels(value: unknown): string[] | null | undefined {
  // An empty list is refused like an unknown channel, rather than read as all of them; ['tiktok',
  // 'tiktok'] becomes ['tiktok'].
  if (value === undefined || value === null) return undefined
  const isList = Array.isArray(value) && value.length > 0 && value.every(isResultPlatform)
  return isList ? [...new Set(value)] : null
}

/** What the interface works out itself, or doesn't show. */
const NOT_SHOWN: ReadonlySet<string> = new Set([
  ...['series', 'score', 'scoreReason', 'baselineN', 'medianViews', 'confirmed', 'accountKey', 'accountId'],
  ...['source', 'workspaceId', 'id', 'mediaId', 'productType', 'insights', 'insightsAt', 'reach', 'handle'],
  'platformId',
])

/** What a reader takes for granted. */
const USUAL: Readonly<Record<string, unknown>> = { origin: 'radarez', brandAccount: true, measurable: true }

/** Half of a long answer: readers take a missing field as an unknown one. */
function shownPosts(state: ResultsState): ResultsState {
  function shown({ hook, ...post }: ResultPost): ResultPost {
    // False and 0 stay, because they say something: brandAccount false is told while true is left
    // out. Keys outside USUAL compare with undefined, so undefined values drop out as well.
    const isTold = ([key, value]: [string, unknown]) =>
      value !== null && value !== '' && value !== USUAL[key] && !NOT_SHOWN.has(key)
    const told = Object.fromEntries(Object.entries(post).filter(isTold)) as unknown as ResultPost
    // The first words stand in for a title.
    return post.title || !hook ? told : { ...told, hook }
  }
  // Copies the state and its posts, since the state passed in may be remembered and handed out
  // again.
  return { ...state, posts: state.posts.map(shown) }
}

/** After these, everything is as it was before somebody asked. */
const NOTHING_NEW: readonly string[] = ['fresh', 'no-posts', 'not-connected', 'account-mismatch']

const replies = createStateResponseCache({ limit: 8 })
/** By the posts of a state, which stay the same ones until something changes. */
const versions = new WeakMap<object, string>()

/** Open pages ask every half minute; most of the time all they need to hear is that nothing has changed. */
async function sendToPage(
  request: IncomingMessage,
  response: ServerResponse,
  state: ResultsState,
): Promise<void> {
  // The state builder hands out the same posts array until something changes, so the array itself
  // can identify a version; a rebuilt state has a new array and gets a new id, and with it a new
  // ETag and body.
  const version = versions.get(state.posts) ?? randomUUID()
  versions.set(state.posts, version)
  const entry =
    replies.get(version) ??
    replies.set(version, [Buffer.from(JSON.stringify(shownPosts(state)))], stateResponseEtag(version))
  if (needsCompression(request, entry)) await compressStateResponse(request, entry)
  writeStateResponse(request, response, entry, {
    'Cache-Control': 'private, no-cache',
    Vary: WORKSPACE_HEADER,
  })
}

/**
 * The nosniff and content policy headers keep a browser from reading the picture as another type
 * or loading something from it; private keeps it out of shared caches, as it belongs to one
 * workspace.
 */
function sendPicture(response: ServerResponse, { contentType, body: picture }: Thumbnail): void {
  response
    .writeHead(200, {
      'Content-Type': contentType,
      'Content-Length': picture.length,
      'Cache-Control': 'private, max-age=3600',
      'X-Content-Type-Options': 'nosniff',
      'Content-Security-Policy': "default-src 'none'",
    })
    .end(picture)
}

export function createResultsRoutes({
  state,
  sync,
  importStudio,
  recentBreakouts,
  thumbnail,
  workspaceFor,
}: ResultsRoutesOptions): RouteHandler {
  // Anything can be thrown: null becomes an empty object, and a code that isn't a string gives way
  // to the fallback.
  const codeOf = (error: unknown, otherwise: string): string => {
    const { code } = (error ?? {}) as { code?: unknown }
    return typeof code === 'string' ? code : otherwise
  }

  // In a request body brief must be the boolean true, whereas the GET route looks for the text 1.
  async function stateAfter(workspaceId: string, { tz, brief }: JsonRecord): Promise<ResultsState> {
    const answer = await state(workspaceId, { timeZone: textForm(tz) || 'UTC' })
    return brief === true ? shownPosts(answer) : answer
  }

  return async (request, response, { path, url }) => {
    if (!path.startsWith('/api/results')) return false
    const query = url.searchParams

    if (request.method === 'GET') {
      if (path === '/api/results') {
        const { id } = workspaceFor(workspaceFromRequest(request))
        const answer = await state(id, { timeZone: query.get('tz') || 'UTC' })
        // Only the brief form goes through the version cache; the full one is serialised anew each
        // time.
        if (query.get('brief') === '1') await sendToPage(request, response, answer)
        else json(response, 200, answer)
      } else if (path === '/api/results/breakouts') {
        const { id } = workspaceFor(workspaceFromRequest(request))
        json(response, 200, { breakouts: recentBreakouts(id) })
      } else if (path === '/api/results/thumbnail') {
        // An image element can't send a workspace header, so a picture's address carries the
        // workspace in its query; it is left out there for the main one.
        const named = { workspaceId: query.get('workspace') ?? undefined }
        const { id } = workspaceFor(workspaceFromRequest(request, named))
        const picture = await thumbnail(id, query.get('id') ?? '')
        if (picture) sendPicture(response, picture)
        else refuse(response, 404, 'thumbnail-unavailable', 'Kein Vorschaubild verfügbar.')
      } else return false
      return true
    }
    if (request.method !== 'POST') return false

    if (path === '/api/results/refresh') {
      const input = await body(request, MAX_REQUEST_BYTES)
      const { id } = workspaceFor(workspaceFromRequest(request, input))
      const results = await sync.refresh({ workspaceId: id, trigger: input.trigger })
      // With tiktok fresh and instagram not-connected, a brief request gets the results alone; one
      // other status, such as an error, brings the whole state along.
      const isKnown = Object.values(results).every(({ status }) => NOTHING_NEW.includes(status))
      // An open page has just read it.
      if (input.brief === true && isKnown) json(response, 200, { results })
      else json(response, 200, { results, state: await stateAfter(id, input) })
      return true
    }
    if (path === '/api/results/sync') {
      const input = await body(request, MAX_REQUEST_BYTES)
      const { id } = workspaceFor(workspaceFromRequest(request, input))
      const channels = wantedChannels(input.channels)
      // Compared with null exactly, because undefined is a valid answer that stands for every
      // channel.
      if (channels === null) {
        refuse(response, 400, 'invalid-channels', 'Unbekannter Kanal.')
        return true
      }
      // The state is built inside the try too, so an error there is answered with 500 just as one
      // from the sync is.
      try {
        const run = await sync.sync({ workspaceId: id, channels })
        json(response, 200, { ...run, state: await stateAfter(id, input) })
      } catch (error) {
        const message = messageOf(error) || 'Synchronisierung fehlgeschlagen.'
        refuse(response, 500, codeOf(error, 'sync-failed'), message)
      }
      return true
    }
    if (path === '/api/results/tiktok-studio') {
      const input = await body(request, MAX_STUDIO_BYTES)
      const { id } = workspaceFor(workspaceFromRequest(request, input))
      const { handle, profileId, rows } = input
      // The import's result goes to json without an await; if the import became asynchronous, it
      // would need one for this catch to answer its errors with 400.
      try {
        json(response, 200, importStudio({ workspaceId: id, handle, profileId, rows }))
      } catch (error) {
        const message = messageOf(error) || 'TikTok-Studio-Zahlen konnten nicht gespeichert werden.'
        refuse(response, 400, codeOf(error, 'studio-import-failed'), message)
      }
      return true
    }
    return false
  }
}
