import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import {
  belongsToWorkspace,
  type Workspace,
  workspaceFromRequest,
} from '../../src/models/workspace/workspaces.ts'
import { type ActivityReaders, activityFeed, liveElsewhere } from './activity-feed.ts'
import type { DocumentStore } from './document-store.ts'
import { body, json } from './reply.ts'
import type { RouteHandler } from './request-road.ts'

export interface ActivityRoutesOptions {
  store: DocumentStore
  workspaceFor: (id: string) => Workspace
  readers: ActivityReaders
  /** Keeps what was found so far; null when nothing can be stopped. */
  cancelIdeas: (id: string) => JsonRecord | null
  /** Drops the requests that are writing this draft's post texts, so that a late answer is not saved. */
  dropCopyRequests: (id: string) => void
  /** Null when the brand has no such run. */
  cancelAutomationRun: (id: string, workspaceId: string) => JsonRecord | null
}

type StoredJob = JsonRecord & { id: string }

/** Lists a brand's long-running work, and stops what has no stop button of its own. */
export function createActivityRoutes({
  store,
  workspaceFor,
  readers,
  cancelIdeas,
  dropCopyRequests,
  cancelAutomationRun,
}: ActivityRoutesOptions): RouteHandler {
  const missing = () => new AppError('Auftrag nicht gefunden.', { status: 404 })

  function stopRun(id: string, workspaceId: string): JsonRecord {
    const run = cancelAutomationRun(id, workspaceId)
    if (!run) throw missing()
    return { item: run, pendingJobId: run.state === 'cancelled' ? (run.pendingJobId ?? null) : null }
  }

  function stopCopy(job: StoredJob): JsonRecord {
    if (job.status !== 'running') return job
    dropCopyRequests(job.id)
    return store.put('copy-job', { ...job, status: 'cancelled', updatedAt: new Date().toISOString() })
  }

  function stopCommand(command: StoredJob): JsonRecord {
    // Asked once more, because the answer was lost.
    if (command.status === 'cancelled') return command
    if (command.status !== 'preparing' && command.status !== 'queued') {
      throw new AppError('Der Mac führt diesen Auftrag schon aus.', { status: 409 })
    }
    const stopped = { status: 'cancelled', error: 'Von dir abgebrochen.', completedAt: Date.now() }
    return store.put('mobile-command', { ...command, ...stopped })
  }

  function stop(kind: string, id: string, workspaceId: string): JsonRecord {
    if (!/^[\w:.-]{1,200}$/.test(id)) throw new AppError('Ungültiger Auftrag.')
    if (kind === 'automation-run') return stopRun(id, workspaceId)
    const record = ['creator-ideas', 'copy-job', 'mobile-command'].includes(kind)
      ? store.get<StoredJob>(kind, id)
      : null
    if (!record || (kind !== 'mobile-command' && !belongsToWorkspace(record, workspaceId))) throw missing()
    if (kind === 'creator-ideas') return { item: cancelIdeas(id) ?? record }
    return { item: kind === 'copy-job' ? stopCopy(record) : stopCommand(record) }
  }

  return async (request, response, { path }) => {
    if (path === '/api/activity' && request.method === 'GET') {
      const workspaceId = workspaceFromRequest(request)
      const work = { workspaceId, list: store.cachedList }
      const items = activityFeed({ ...work, readers, now: Date.now() })
      json(response, 200, { items, elsewhere: liveElsewhere(work) })
      return true
    }
    if (path !== '/api/activity/stop' || request.method !== 'POST') return false
    const input = await body(request, 4096)
    const { id } = workspaceFor(workspaceFromRequest(request, input))
    json(response, 200, stop(textForm(input.kind), textForm(input.id), id))
    return true
  }
}
