import type { RouteHandler } from '../core/request-road.ts'

/** One-shot writing aids. */
export function createWriting() {
  return { routes: [] as RouteHandler[] }
}
