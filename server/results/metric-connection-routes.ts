import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { StorageProblem } from '../../src/models/core/storage-problem.ts'
import { textForm } from '../../src/models/core/text.ts'
import { type Workspace, workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { MetricConnections } from './metric-connections.ts'

interface ConnectionRoutesOptions {
  connections: MetricConnections
  /** How many posts each account gets today, in a time zone. */
  usageToday: (workspaceId: string, timeZone: string) => readonly { channel: string }[]
  workspaceFor: (id: unknown) => Workspace
}

const MAX_BODY_BYTES = 8192
const UNKNOWN_FLOW = { error: 'Anmeldung nicht gefunden.' }

export function createMetricConnectionRoutes({
  connections,
  usageToday,
  workspaceFor,
}: ConnectionRoutesOptions): RouteHandler {
  const operations: Record<string, (workspaceId: string, input: JsonRecord) => unknown> = {
    '/api/channels/metrics/connect': (workspaceId, { platform }) =>
      connections.begin({ workspaceId, platform }),
    '/api/channels/metrics/cancel': (workspaceId, { id }) => connections.cancel(textForm(id), workspaceId),
    '/api/channels/metrics/disconnect': (workspaceId, { platform, source }) =>
      source === 'tiktok-studio'
        ? connections.endStudio(workspaceId)
        : connections.disconnect(workspaceId, platform),
  }

  return async (request, response, { path, url }) => {
    if (path === '/api/channels' && request.method === 'GET') {
      const { id } = workspaceFor(workspaceFromRequest(request))
      const usage = usageToday(id, url.searchParams.get('tz') ?? 'UTC')
      json(response, 200, await connections.state(id, usage))
      return true
    }
    if (path === '/api/channels/metrics/status' && request.method === 'GET') {
      const flow = connections.flowStatus(url.searchParams.get('id') ?? '', workspaceFromRequest(request))
      json(response, flow ? 200 : 404, flow ?? UNKNOWN_FLOW)
      return true
    }
    const operation =
      request.method === 'POST' && Object.hasOwn(operations, path) ? operations[path] : undefined
    if (!operation) return false
    const input = await body(request, MAX_BODY_BYTES)
    const { id } = workspaceFor(workspaceFromRequest(request, input))
    try {
      const answer = await operation(id, input)
      json(response, answer ? 200 : 404, answer ?? UNKNOWN_FLOW)
    } catch (error) {
      if (error instanceof StorageProblem) throw error
      const code = error instanceof AppError ? error.code : (error as { code?: unknown }).code
      json(response, 400, { error: messageOf(error), code: code ?? null })
    }
    return true
  }
}
