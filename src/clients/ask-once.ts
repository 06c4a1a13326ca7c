import { AppError } from '../models/core/app-error.ts'
import type { JsonRecord } from '../models/core/json.ts'
import { apiRequest, type JsonRequestOptions } from './json-request.ts'
import { untilAnswered } from './until-answered.ts'
import { activeWorkspaceId, lastingFetch, requestId } from './workspace-scope.ts'

interface AskOnceOptions extends Omit<JsonRequestOptions, 'headers'> {
  mostTries?: number
}

/** The names of wishes whose answers never came. */
const unanswered = new Map<string, string>()

/**
 * As `apiRequest`, for whatever costs money or makes something new. It names itself, so the service does it once: a lost
 * answer is asked for again, by itself and with the next try of its person.
 */
export async function askOnce<Answer = JsonRecord>(
  path: string,
  body: unknown,
  { mostTries, workspaceId = activeWorkspaceId(), ...options }: AskOnceOptions = {},
): Promise<Answer> {
  const wish = JSON.stringify([workspaceId, path, body])
  const name = unanswered.get(wish) ?? requestId()
  // Whoever wishes for the same twice at a time gets two.
  unanswered.delete(wish)
  const headers = { 'X-Radarez-Request': name }
  try {
    return await untilAnswered(
      () => apiRequest<Answer>(path, body, { ...options, workspaceId, headers }),
      mostTries,
    )
  } catch (error) {
    if (error instanceof DOMException && error.name === 'AbortError') {
      const stop = { workspaceId, headers, fetchImpl: lastingFetch, keepalive: true }
      void apiRequest('requests/stop', {}, stop).catch(() => {})
    } else if (!(error instanceof AppError) || error.status === undefined) unanswered.set(wish, name)
    throw error
  }
}
