/*
 * Answers the POST routes that write slides, apply a template, and prepare or analyse a captured
 * post. The handler returns true once it has replied and false for a request that isn't its own.
 * Both writing routes share one path from body to reply, and both post routes look the post up
 * within the caller's workspace first. Refusals are thrown as errors and left to whoever calls the
 * handler.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import type { ContentLanguage } from '../../src/models/language/content-language.ts'
import {
  belongsToWorkspace,
  type Workspace,
  workspaceFromRequest,
} from '../../src/models/workspace/workspaces.ts'
import { whenClientLeaves } from '../core/client-gone.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { CreationBusy } from '../core/work-priority.ts'
import type { WriteSlides } from './studio-generation.ts'
import type { DraftFromTemplate } from './template-drafts.ts'

export interface DeckBrands {
  workspaceFor(id: unknown): Workspace
  contentLanguageFor(
    workspace: Workspace,
    requested?: unknown,
    request?: IncomingMessage | null,
  ): ContentLanguage
}

type Post = JsonRecord & { id: string }

export interface StudioRoutesOptions {
  store: Pick<DocumentStore, 'get'>
  brands: DeckBrands
  /** What a running creation answers to everyone else who needs the AI. */
  creationBusy: () => CreationBusy | null
  /**
   * Compared by identity when the busy check is made, so the route has to pass on this very
   * function and not a wrapper.
   */
  writeSlides: WriteSlides
  draftFromTemplate: DraftFromTemplate
  savePostImages: (post: Post) => Promise<unknown>
  /** Reads the originals of a captured post. */
  analyzePost: (postId: string, options: { workspaceId: string; signal?: AbortSignal }) => Promise<JsonRecord>
}

/**
 * Ids are digits only. "/api/posts/7/analyze" gives "7" and "analyze"; any other shape gives no
 * id, and the handler declines.
 */
const postPath = /^\/api\/posts\/(\d+)\/(warm-remix|analyze)$/

export function createStudioRoutes(options: StudioRoutesOptions): RouteHandler {
  const { store, brands, creationBusy, savePostImages, analyzePost } = options
  // Ids of posts being prepared right now, kept in memory for this one set of routes.
  const warming = new Set<string>()

  async function answerWith(
    write: WriteSlides | DraftFromTemplate,
    request: IncomingMessage,
    response: ServerResponse,
    bodyLimit?: number,
  ): Promise<void> {
    // Taken before the body is read, so that a client leaving at any later point is noticed.
    const signal = whenClientLeaves(response)
    const input = await body(request, bodyLimit)
    // Without the AI nothing is in the way.
    const busy = write === options.writeSlides && input.ai === true ? creationBusy() : null
    if (busy) return json(response, 409, busy)
    const workspace = brands.workspaceFor(workspaceFromRequest(request, input))
    const language = brands.contentLanguageFor(workspace, input.language, request)
    const written = await write({ input, workspace, language, signal })
    json(response, 200, written)
  }

  // A post that doesn't exist and one of another workspace get the same answer, so the reply
  // doesn't reveal that a foreign post exists.
  function findPost(id: string, workspaceId: string, status?: number): Post {
    const post = store.get<Post>('post', id)
    if (post && belongsToWorkspace(post, workspaceId)) return post
    throw new AppError('Beitrag nicht gefunden.', { status })
  }

  /** Does the slow part of an own version while its maker still chooses. */
  async function warm(post: Post, workspaceId: string): Promise<void> {
    // Runs before the first await, so a second request already finds the id taken.
    warming.add(post.id)
    try {
      await savePostImages(post)
      await analyzePost(post.id, { workspaceId })
    } catch (error) {
      const message = messageOf(error)
      // Nobody awaits this work, so a failure is logged here; left uncaught, it would be an
      // unhandled rejection.
      console.error('[remix-warm]', `${post.id}:`, message.slice(0, 200))
    } finally {
      // Released after a failure too, so the post can be prepared again.
      warming.delete(post.id)
    }
  }

  return async (request, response, { path }) => {
    if (request.method !== 'POST') return false
    if (path === '/api/templates/apply') {
      await answerWith(options.draftFromTemplate, request, response, 8192)
      return true
    }
    if (path === '/api/studio/generate') {
      await answerWith(options.writeSlides, request, response)
      return true
    }
    const busy = creationBusy()
    const [, id, action] = postPath.exec(path) ?? []
    if (!id) return false
    const workspaceId = workspaceFromRequest(request)
    if (action === 'warm-remix') {
      const post = findPost(id, workspaceId, 404)
      // A running creation doesn't make this an error: the reply is still 202, with started false.
      const started = !busy && !warming.has(id)
      // Not awaited, so the reply goes out while the work runs. It gets no client signal and goes
      // on after the client has left.
      if (started) void warm(post, workspaceId)
      json(response, 202, { started })
    } else if (busy) {
      json(response, 409, busy)
    } else {
      findPost(id, workspaceId)
      // Here the client waits for the result, so its leaving is passed on as a signal.
      const analysis = await analyzePost(id, { workspaceId, signal: whenClientLeaves(response) })
      json(response, 200, analysis)
    }
    return true
  }
}
