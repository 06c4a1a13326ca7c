/*
 * Maps requests under /api/performance to the methods of a Performance object and replies in JSON.
 * The handler returns true once it has replied and false for a path or method that it leaves to
 * others. Errors from the methods pass through uncaught.
 */
import { type Workspace, workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { Performance } from './performance.ts'

interface PerformanceRoutesOptions {
  performance: Performance
  workspaceFor: (id: unknown) => Workspace
}

/** For somebody who measures by hand, or a program that does so; the interface doesn't ask here. */
export function createPerformanceRoutes({
  performance,
  workspaceFor,
}: PerformanceRoutesOptions): RouteHandler {
  return async (request, response, { path }) => {
    // The slash in the prefix keeps out neighbours such as /api/performance-x.
    if (path !== '/api/performance' && !path.startsWith('/api/performance/')) return false
    if (request.method === 'GET' && path === '/api/performance') {
      const { id: workspaceId } = workspaceFor(workspaceFromRequest(request))
      json(response, 200, { ...performance.state(workspaceId), workspaceId })
      return true
    }
    if (request.method !== 'POST') return false
    const input = await body(request)
    // A function, so that the two review routes never look up a workspace. Its result is spread in
    // after the input and so replaces a workspaceId sent in the body.
    const brand = () => workspaceFor(workspaceFromRequest(request, input)).id
    switch (path) {
      case '/api/performance':
        json(response, 201, performance.measure({ ...input, workspaceId: brand() }))
        return true
      case '/api/performance/plan':
        json(response, 200, performance.recommend({ ...input, workspaceId: brand() }))
        return true
      case '/api/performance/review/claim':
        json(response, 200, performance.claimReview())
        return true
      case '/api/performance/review/finish':
        json(response, 200, performance.finishReview(input))
        return true
      default:
        return false
    }
  }
}
