import { messageOf } from '../../src/models/core/app-error.ts'
import { listOf } from '../../src/models/core/json.ts'
import {
  belongsToWorkspace,
  type Workspace,
  workspaceFromRequest,
} from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'

const atOnce = 48

export interface ConceptLabeler {
  /** How many of these posts have no label yet. */
  pending(ids: string[]): number
  label(ids: string[], owner: { workspaceId: string }): Promise<unknown>
}

interface ConceptLabelRouteOptions {
  store: DocumentStore
  workspaceFor: (id: string) => Workspace
  creationBusy: () => object | null
  conceptLabels: ConceptLabeler
}

/** Has the posts on screen labelled in the background, and says how many that will be. */
export function createConceptLabelRoute({
  store,
  workspaceFor,
  creationBusy,
  conceptLabels,
}: ConceptLabelRouteOptions): RouteHandler {
  return async (request, response, { path }) => {
    if (path !== '/api/discover/concept-labels' || request.method !== 'POST') return false
    const input = await body(request)
    const workspaceId = workspaceFor(workspaceFromRequest(request, input)).id
    const ids = listOf(input.ids)
      .slice(0, atOnce)
      .map(String)
      .filter((id) => {
        const post = /^\d{1,25}$/.test(id) ? store.get('post', id) : null
        return post !== null && belongsToWorkspace(post, workspaceId)
      })
    const queued = ids.length === 0 || creationBusy() ? 0 : conceptLabels.pending(ids)
    if (queued > 0) {
      conceptLabels.label(ids, { workspaceId }).catch((error) => {
        console.error('Concept labels skipped:', messageOf(error))
      })
    }
    json(response, 202, { queued })
    return true
  }
}
