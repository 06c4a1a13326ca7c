/*
 * Answers HTTP requests below /api/schedule by calling the scheduler or the claims and sending
 * what they return as JSON. A GET reads the plan or the next free slot; a POST has its body read
 * and its workspace resolved, then `change` picks the operation by path. The handler returns true
 * once it has replied and false when it wrote nothing. Errors thrown by an operation become 409 or
 * 400 here, while a storage problem is thrown on to the caller.
 */
import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { StorageProblem } from '../../src/models/core/storage-problem.ts'
import { type Workspace, workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { ScheduleClaims } from './schedule-claims.ts'
import type { Scheduler } from './scheduler.ts'

interface ScheduleRoutesOptions {
  scheduler: Scheduler
  claims: ScheduleClaims
  workspaceFor: (id: unknown) => Workspace
}

const MAX_BODY_BYTES = 65_536
/**
 * An id is made of word characters and hyphens; with anything else, or a trailing slash, nothing
 * matches and `change` ends in undefined.
 */
const JOB_ACTION = /^\/api\/schedule\/jobs\/([\w-]+)\/(reschedule|cancel|confirm|report)$/
/**
 * Typed as unknown so that `includes` takes whatever code an error carries, undefined too.
 */
const CONFLICTS: readonly unknown[] = [
  'daily-cap',
  'already-scheduled',
  'autopilot-off',
  'automation-changed',
]

export function createScheduleRoutes({
  scheduler,
  claims,
  workspaceFor,
}: ScheduleRoutesOptions): RouteHandler {
  /** Undefined for a path that isn't ours. */
  function change(path: string, input: JsonRecord & { workspaceId: string }): unknown {
    const { workspaceId, runnerId, signedInAt } = input
    if (path === '/api/schedule/rhythm') return scheduler.saveRhythm(workspaceId, input)
    if (path === '/api/schedule/jobs') return scheduler.create(input)
    if (path === '/api/schedule/claim') {
      return input.allWorkspaces === true
        ? claims.claimAny({ runnerId, signedInAt, isFree: input.isFree })
        : claims.claim({ workspaceId, runnerId, signedInAt })
    }
    const [, id = '', action] = JOB_ACTION.exec(path) ?? []
    switch (action) {
      case 'reschedule':
        return scheduler.reschedule(id, input)
      case 'cancel':
        return scheduler.cancel(id, input)
      case 'confirm':
        return scheduler.confirmMissed(id, input)
      case 'report':
        return claims.report(id, input)
      default:
        return undefined
    }
  }

  return async (request, response, { path, url }) => {
    // The slash in the prefix keeps out a neighbour such as '/api/schedules'.
    if (path !== '/api/schedule' && !path.startsWith('/api/schedule/')) return false
    const query = url.searchParams
    if (request.method === 'GET') {
      const workspaceId = workspaceFor(workspaceFromRequest(request, {})).id
      if (path === '/api/schedule') {
        json(response, 200, scheduler.state(workspaceId, query.get('tz') ?? 'UTC'))
      } else if (path === '/api/schedule/next-slot') {
        // For `channels`, 'tiktok,,instagram' gives two names, an empty value gives an empty list,
        // and a missing one gives null.
        const wish = {
          workspaceId,
          publicationId: query.get('publicationId'),
          channels: query.get('channels')?.split(',').filter(Boolean) ?? null,
          timezone: query.get('tz'),
        }
        json(response, 200, scheduler.nextFreeSlot(wish))
      } else return false
      return true
    }
    if (request.method !== 'POST') return false
    // Read outside the try, so a failing body or workspace lookup reaches the caller and is not
    // turned into a 400 here.
    const input = await body(request, MAX_BODY_BYTES)
    const workspaceId = workspaceFor(workspaceFromRequest(request, input)).id
    try {
      // The resolved id comes after the spread, so it wins over a workspaceId in the body.
      const answer = change(path, { ...input, workspaceId })
      if (answer === undefined) return false
      json(response, path === '/api/schedule/jobs' ? 201 : 200, answer)
    } catch (error) {
      if (error instanceof StorageProblem) throw error
      const { code, details } = error instanceof AppError ? error : { code: undefined, details: undefined }
      const usage = (details as JsonRecord | undefined)?.usage
      json(response, CONFLICTS.includes(code) ? 409 : 400, {
        error: messageOf(error),
        code: code ?? null,
        ...(usage ? { usage } : {}),
      })
    }
    return true
  }
}
