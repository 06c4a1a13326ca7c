import type { JsonRecord } from '../../src/models/core/json.ts'
import type { RouteHandler } from '../core/request-road.ts'

/** The brand's YouTube channels and Shorts. Answers as for a feature that isn't set up. */
export function createYoutube() {
  return {
    signIn: null,
    history: (): JsonRecord[] => [],
    routes: [] as RouteHandler[],
  }
}
