import { AppError } from '../../src/models/core/app-error.ts'
import { textForm } from '../../src/models/core/text.ts'
import { isSameIdea } from '../../src/models/creator/same-idea.ts'
import { normalizeWaitingIdea, type WaitingIdea } from '../../src/models/creator/waiting-idea.ts'
import { belongsToWorkspace, workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { DraftBrands } from './draft-routes.ts'

interface StoredIdea extends WaitingIdea {
  workspaceId: string
  createdAt: string
}

const KIND = 'waiting-idea'
const MOST = 50

interface WaitingIdeasOptions {
  store: DocumentStore
  brands: Pick<DraftBrands, 'workspaceFor'>
  now: () => string
}

/** Keeps the ideas that a phone has for a brand until somebody goes on with them. Nothing is made or spent. */
export function createWaitingIdeasRoute({ store, brands, now }: WaitingIdeasOptions): RouteHandler {
  const listOf = (workspaceId: string) =>
    store
      .list<StoredIdea>(KIND)
      .filter((idea) => belongsToWorkspace(idea, workspaceId))
      .sort((a, b) => b.createdAt.localeCompare(a.createdAt))

  return async (request, response, { path }) => {
    if (path !== '/api/waiting-ideas') return false
    const isRead = request.method === 'GET'
    if (!isRead && request.method !== 'POST') return false
    const input = isRead ? {} : await body(request, 16_384)
    const workspaceId = brands.workspaceFor(workspaceFromRequest(request, input)).id
    const known = listOf(workspaceId)
    if (input.taken !== undefined) {
      const taken = known.find(({ id }) => id === textForm(input.taken))
      if (taken) store.removeDoc(KIND, taken.id)
    } else if (!isRead) {
      const idea = normalizeWaitingIdea(input.idea)
      if (!idea) throw new AppError('Beschreibe zuerst kurz deine Idee.')
      // One that is sent again, after a lost answer or with another look, still waits once.
      const earlier = known.filter(({ topic }) => isSameIdea(topic, idea.topic))
      if (known.length - earlier.length >= MOST) {
        throw new AppError('Hier warten schon 50 Ideen. Mach zuerst mit einer davon weiter.', { status: 409 })
      }
      store.transaction(() => {
        for (const { id } of earlier) store.removeDoc(KIND, id)
        store.put(KIND, { ...idea, workspaceId, createdAt: now() })
      })
    }
    json(response, 200, { ideas: listOf(workspaceId) })
    return true
  }
}
