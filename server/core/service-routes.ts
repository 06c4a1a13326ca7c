import type { JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { isLoopbackPeer } from './callers.ts'
import { body, json } from './reply.ts'
import type { RouteHandler } from './request-road.ts'

/** Tells the desktop program that this service is the one it expects. */
export function createHealthRoute(version: string): RouteHandler {
  return (_request, response, { path }) => {
    if (path !== '/api/health') return false
    json(response, 200, { ok: true, edition: 'v2', version })
    return true
  }
}

/** Writes down where the interface broke. */
export const clientErrorRoute: RouteHandler = async (request, response, { path }) => {
  if (path !== '/api/client-errors' || request.method !== 'POST') return false
  if (!isLoopbackPeer(request)) {
    json(response, 403, { error: 'Nur auf diesem Mac verfügbar.' })
    return true
  }
  const report: JsonRecord = await body(request, 24_576).catch(() => ({}))
  const field = (name: string, limit: number) => textForm(report[name]).slice(0, limit)
  console.error(`[client-error] ${field('page', 60)} ${field('message', 400)}`)
  console.error(field('stack', 3000))
  console.error(`components:${field('componentStack', 3000)}`)
  json(response, 200, { ok: true })
  return true
}
