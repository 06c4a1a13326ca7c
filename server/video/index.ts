import type { RouteHandler } from '../core/request-road.ts'

/** Short films made from slideshows. */
export function createVideo() {
  return { routes: [] as RouteHandler[] }
}
