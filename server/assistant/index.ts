import type { RouteHandler } from '../core/request-road.ts'

/** The assistant and what it may do. */
export function createAssistant() {
  return { routes: [] as RouteHandler[] }
}
