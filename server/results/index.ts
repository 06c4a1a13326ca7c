import type { RouteHandler } from '../core/request-road.ts'

/** What the brand's own posts achieved. */
export function createResults() {
  return { backgroundSnapshot: async (): Promise<void> => {}, routes: [] as RouteHandler[] }
}
