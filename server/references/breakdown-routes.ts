import type { ServerResponse } from 'node:http'
import { recoveryOf } from '../../src/models/ai/recovery.ts'
import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import type { ReferencePost } from '../../src/models/references/reference-post.ts'
import { belongsToWorkspace, workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import { type BreakdownOptions, readBreakdown, type TemplateBreakdown } from './template-breakdown.ts'

const breakdownPath = /^\/api\/posts\/(\d{1,40})\/breakdown$/

interface BreakdownRoutesOptions extends TemplateBreakdown {
  store: Pick<DocumentStore, 'get'>
}

/** Why a captured post works: what is known (GET), and a new explanation (POST). */
export function createBreakdownRoutes({ store, ensure, isExplaining }: BreakdownRoutesOptions): RouteHandler {
  const find = (id: string, workspaceId: string) => {
    const post = store.get<ReferencePost>('post', id)
    return post && belongsToWorkspace(post, workspaceId) ? post : null
  }

  async function explain(response: ServerResponse, id: string, request: BreakdownOptions): Promise<void> {
    try {
      // Goes on without its caller: what is paid for is kept for the next look.
      await ensure(id, request)
    } catch (error) {
      refuse(response, error)
      return
    }
    json(response, 200, readBreakdown(store.get('post', id)))
  }

  return async (request, response, { path }) => {
    const [, id] = breakdownPath.exec(path) ?? []
    if (!id || (request.method !== 'GET' && request.method !== 'POST')) return false
    const input = request.method === 'POST' ? await body(request, 4000) : {}
    const workspaceId = workspaceFromRequest(request, input)
    const post = find(id, workspaceId)
    if (!post) {
      json(response, 404, { error: 'Vorlage nicht gefunden.' })
      return true
    }
    const force = input.force === true
    const known = readBreakdown(post)
    if (request.method === 'GET')
      json(response, 200, { ...known, ...(isExplaining(id) && { running: true }) })
    else if (known.fresh && !force) json(response, 200, { ...known, cached: true })
    else await explain(response, id, { language: input.language, workspaceId, force })
    return true
  }
}

function refuse(response: ServerResponse, error: unknown): void {
  const { status, code } = error instanceof AppError ? error : {}
  json(response, code === 'originals-missing' ? 409 : status === 401 ? 401 : 422, {
    error: clipText(messageOf(error), 400) || 'Die Analyse ist fehlgeschlagen.',
    code: code ?? 'breakdown-failed',
    recovery: recoveryOf(error),
  })
}
