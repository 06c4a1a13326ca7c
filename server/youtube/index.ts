import type { JsonRecord } from '../../src/models/core/json.ts'
import { json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'

const noAccounts: RouteHandler = (request, response, { path }) => {
  if (path !== '/api/youtube-accounts' || request.method !== 'GET') return false
  json(response, 200, { selectedChannelId: null, accounts: [] })
  return true
}

/** The brand's YouTube channels and Shorts. Answers as for a feature that isn't set up. */
export function createYoutube() {
  return {
    signIn: null,
    /** The brand's channels and their tokens, for reading numbers. */
    logins: null,
    history: (): JsonRecord[] => [],
    routes: [noAccounts],
  }
}
