import type { Workspace } from '../../src/models/workspace/workspaces.ts'
import { json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { ServiceCore } from '../core/service-core.ts'
import { createCollectionRoutes } from './collection-routes.ts'
import { createImageCollections, type ImageCollections } from './image-collections.ts'
import { createPinDownload, type PinDownload } from './pin-download.ts'
import { createPinterestStub, type PinterestStub } from './pinterest-stub.ts'

interface CollectionsOptions {
  core: Pick<ServiceCore, 'root' | 'store' | 'now'>
  media: { has(name: string): Promise<boolean>; write(name: string, bytes: Buffer): Promise<unknown> }
  workspaceFor: (id: unknown) => Workspace
}

export interface Collections extends Pick<ImageCollections, 'owned' | 'draw' | 'state'> {
  routes: RouteHandler
}

/** Named sets of a brand's own photos, and the pictures that can be added to them. */
export function createCollections({ core, media, workspaceFor }: CollectionsOptions): Collections {
  const stub = process.env.RADAREZ_PINTEREST_STUB === '1' ? createPinterestStub(core) : null
  const download = createPinDownload()
  const collections = createImageCollections({
    ...core,
    media,
    download: stub ? localFirst(stub, download) : download,
  })
  const answer = createCollectionRoutes({ collections, workspaceFor })
  return {
    owned: collections.owned,
    draw: collections.draw,
    state: collections.state,
    routes(request, response, context) {
      const { path, url } = context
      if (!stub || path !== '/api/collections/pinterest-stub' || request.method !== 'GET') {
        return answer(request, response, context)
      }
      const found = stub.search(url.searchParams)
      if (typeof found !== 'string') json(response, 200, found)
      else response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).end(found)
      return true
    },
  }
}

/** The pins of the offline search have their pictures on this computer. */
function localFirst(stub: PinterestStub, download: PinDownload): PinDownload {
  return async (addresses) => (await stub.readLocal(addresses[0] ?? '')) ?? download(addresses)
}
