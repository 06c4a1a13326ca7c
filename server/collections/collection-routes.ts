import { type Workspace, workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { ImageCollections } from './image-collections.ts'

interface CollectionRoutesOptions {
  collections: ImageCollections
  workspaceFor: (id: unknown) => Workspace
}

const BODY_LIMIT = 262_144
const changePath = /^\/api\/collections\/([\w-]+)\/(rename|delete|add|remove|import)$/

export function createCollectionRoutes({ collections, workspaceFor }: CollectionRoutesOptions): RouteHandler {
  return async (request, response, { path }) => {
    const isList = path === '/api/collections'
    if (isList && request.method === 'GET') {
      json(response, 200, collections.state(workspaceFor(workspaceFromRequest(request)).id))
      return true
    }
    const [, id = '', change] = changePath.exec(path) ?? []
    if (request.method !== 'POST' || !(isList || change)) return false
    const input = await body(request, BODY_LIMIT)
    const workspaceId = workspaceFor(workspaceFromRequest(request, input)).id
    switch (change) {
      case 'rename':
        json(response, 200, collections.rename(id, workspaceId, input))
        break
      case 'delete':
        collections.remove(id, workspaceId)
        json(response, 200, { deleted: true })
        break
      case 'add':
        json(response, 200, collections.add(id, workspaceId, input))
        break
      case 'remove':
        json(response, 200, collections.removeItems(id, workspaceId, input))
        break
      case 'import':
        json(response, 200, await collections.importPins(id, workspaceId, input))
        break
      default:
        json(response, 201, collections.create(workspaceId, input))
    }
    return true
  }
}
