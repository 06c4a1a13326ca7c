import { AppError, messageOf } from '../../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../../src/models/core/json.ts'
import { StorageProblem } from '../../../src/models/core/storage-problem.ts'
import { type Workspace, workspaceFromRequest } from '../../../src/models/workspace/workspaces.ts'
import { cameFromPhone } from '../../core/callers.ts'
import { body, json } from '../../core/reply.ts'
import type { RouteHandler } from '../../core/request-road.ts'
import { type Approvals, publicOutcome } from './approvals.ts'
import type { KnownIds } from './automation-input.ts'
import type { AutomationRecords } from './automation-records.ts'
import type { AutopilotReports } from './autopilot-reports.ts'
import type { RunWorker } from './run-worker.ts'

interface AutomationRoutesOptions {
  records: AutomationRecords
  worker: RunWorker
  approvals: Approvals
  reports: AutopilotReports
  workspaceFor: (id: unknown) => Workspace
  knownIds: (workspaceId: string) => KnownIds
  log?: (line: string) => void
}

const BASE = '/api/automations'
const MAX_BODY_BYTES = 65_536
const RUN_ACTION = /^\/runs\/([\w:.%-]+)\/(retry|autopilot)$/
const ACTION = /^\/([\w-]+)\/(update|pause|resume|autopilot|delete|run)$/
const CONFLICTS: readonly unknown[] = [
  'daily-cap',
  'already-running',
  'autopilot-off',
  'automation-changed',
  'autopilot-busy',
  'autopilot-final',
  'attempts-exhausted',
  'not-ready',
]

/** Ids of runs contain colons. */
function decoded(id: string): string {
  try {
    return decodeURIComponent(id)
  } catch {
    return ''
  }
}

export function createAutomationRoutes({
  records,
  worker,
  approvals,
  reports,
  workspaceFor,
  knownIds,
  log = console.error,
}: AutomationRoutesOptions): RouteHandler {
  function read(path: string, workspaceId: () => string, query: URLSearchParams): unknown {
    switch (path) {
      case '':
        return approvals.state(workspaceId())
      case '/approvals': {
        const brand = workspaceId()
        return {
          approvals: approvals.approvals(brand),
          autopilotScheduled: approvals.autopilotScheduled(brand),
        }
      }
      case '/channels':
        return approvals.wishFor(query.get('draft') ?? '', workspaceId())
      // For every brand: whoever prepares the drafts doesn't ask for one.
      case '/autopilot':
        return {
          items: reports.queue({
            runnerId: (query.get('runner') ?? '').slice(0, 80),
            askedAt: query.get('askedAt') ?? '',
          }),
        }
      default:
        return undefined
    }
  }

  function changeRun(id: string, action: string, workspaceId: string, input: JsonRecord): unknown {
    if (action === 'retry') return records.retry(id, workspaceId)
    const run = reports.report(id, workspaceId, input)
    return { runId: run.id, autopilot: publicOutcome(run) }
  }

  function change(id: string, action: string, workspaceId: string, input: JsonRecord): unknown {
    switch (action) {
      case 'update':
        return approvals.listed(records.update(id, workspaceId, input, knownIds(workspaceId)))
      case 'pause':
        return approvals.listed(records.setStatus(id, workspaceId, 'paused'))
      case 'resume':
        return approvals.listed(records.setStatus(id, workspaceId, 'active'))
      case 'autopilot':
        return approvals.listed(records.setAutopilot(id, workspaceId, input))
      case 'delete':
        records.remove(id, workspaceId)
        return { deleted: true }
      default:
        return { run: worker.runNow(id, workspaceId) }
    }
  }

  return async (request, response, { path, url }) => {
    if (path !== BASE && !path.startsWith(`${BASE}/`)) return false
    const rest = path.slice(BASE.length)
    if (request.method === 'GET') {
      const brand = () => workspaceFor(workspaceFromRequest(request, {})).id
      const answer = read(rest, brand, url.searchParams)
      if (answer === undefined) return false
      json(response, 200, answer)
      return true
    }
    const [, runId = '', runAction] = RUN_ACTION.exec(rest) ?? []
    const [, id = '', action] = ACTION.exec(rest) ?? []
    if (request.method !== 'POST' || !(rest === '' || runAction || action)) return false
    const input = await body(request, MAX_BODY_BYTES)
    // A phone can end automatic posting. Whoever lets it begin sits at the computer.
    const begins = action === 'autopilot' ? input.enabled !== false : input.autopilotConsent === true
    if (begins && cameFromPhone(request)) {
      throw new AppError('Diese Funktion ist nur auf dem Mac verfügbar.', { status: 403 })
    }
    const workspaceId = workspaceFor(workspaceFromRequest(request, input)).id
    try {
      if (runAction) {
        json(response, 200, changeRun(decoded(runId), runAction, workspaceId, input))
      } else if (action) {
        json(response, action === 'run' ? 202 : 200, change(id, action, workspaceId, input))
      } else {
        const created = records.create(workspaceId, input, knownIds(workspaceId))
        json(response, 201, approvals.listed(created))
      }
    } catch (error) {
      if (error instanceof StorageProblem) throw error
      const code = error instanceof AppError ? error.code : undefined
      json(response, CONFLICTS.includes(code) ? 409 : 400, { error: messageOf(error), code: code ?? null })
      return true
    }
    if (action === 'run' || runAction === 'retry') {
      // Somebody waits for it, so it doesn't wait for the next look.
      worker
        .processPass({ isAsked: true })
        .catch((error) => log(`Automation run failed: ${messageOf(error)}`))
    }
    return true
  }
}
