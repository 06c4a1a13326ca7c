import type { JsonRecord } from '../../src/models/core/json.ts'
import { json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'

/** From an idea or a captured post to a draft. Answers as for a feature that isn't set up. */
export function createCreation() {
  const routes: RouteHandler = (request, response, { path }) => {
    // The interface asks for a creation to follow whenever a brand opens.
    if (path !== '/api/public-adapt' || request.method !== 'GET') return false
    json(response, 200, { job: null })
    return true
  }
  return {
    /** Stored idea jobs are read as they are. */
    readIdeas: (job: JsonRecord): JsonRecord => job,
    /** True while ideas or post texts are being written. */
    preparesTexts: (): boolean => false,
    cancelIdeas: (): JsonRecord | null => null,
    isWritingCopy: (): boolean => false,
    dropCopyRequests: (): void => {},
    routes,
  }
}
