import { json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { ServiceCore } from '../core/service-core.ts'
import { createPinterestStub } from './pinterest-stub.ts'

export interface Collections {
  routes: RouteHandler
}

/** Where the pictures of a brand come from. Without the desktop program only an offline search can answer. */
export function createCollections({ core }: { core: Pick<ServiceCore, 'root'> }): Collections {
  const stub = process.env.RADAREZ_PINTEREST_STUB === '1' ? createPinterestStub(core) : null
  return {
    routes(request, response, { path, url }) {
      if (!stub || path !== '/api/collections/pinterest-stub' || request.method !== 'GET') return false
      const answer = stub.search(url.searchParams)
      if (typeof answer !== 'string') json(response, 200, answer)
      else response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).end(answer)
      return true
    },
  }
}
