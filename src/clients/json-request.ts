import { t } from '../locales/translate.ts'
import { AppError } from '../models/core/app-error.ts'
import { type JsonRecord, recordOf } from '../models/core/json.ts'
import { UNREACHABLE } from '../models/core/unreachable.ts'
import { workspaceFetch } from './workspace-scope.ts'

export interface JsonRequestOptions extends Omit<RequestInit, 'body' | 'headers'> {
  headers?: Readonly<Record<string, string>>
  /** The active brand when absent. */
  workspaceId?: string
  /** German text for a refusal without a reason of its own. */
  failure?: string
  /** Covers the reply's body too. */
  timeoutMs?: number
  /** Fields that are lists in every sound answer. Anything else counts as a failure. */
  lists?: readonly string[]
  fetchImpl?: typeof workspaceFetch
}

/**
 * A request to `/api/<path>` that answers with the parsed reply. A body makes it a POST.
 * A refusal becomes an `AppError` with the service's message, status and code.
 */
export async function apiRequest<T = JsonRecord>(
  path: string,
  body?: unknown,
  options: JsonRequestOptions = {},
): Promise<T> {
  const {
    workspaceId,
    failure = 'Anfrage fehlgeschlagen.',
    timeoutMs,
    lists = [],
    fetchImpl = workspaceFetch,
    ...init
  } = options
  if (timeoutMs !== undefined) {
    const timeout = AbortSignal.timeout(timeoutMs)
    init.signal = init.signal ? AbortSignal.any([init.signal, timeout]) : timeout
  }
  try {
    const response = await fetchImpl(`/api/${path}`, withJsonBody(init, body), workspaceId)
    if (response.ok) {
      const answer: unknown = await response.json()
      if (lists.every((field) => Array.isArray(recordOf(answer)[field]))) return answer as T
      throw new AppError(t(failure), { code: 'unsound-answer' })
    }
    throw refusal(response.status, await readLoosely(response), t(failure))
  } catch (error) {
    // Cut short, or not from the service at all.
    if (error instanceof SyntaxError) throw new AppError(t(failure), { cause: error })
    if (!(error instanceof DOMException) || error.name !== 'TimeoutError') throw error
    // In words for the user; callers tell it by its name.
    throw new DOMException(UNREACHABLE, 'TimeoutError')
  }
}

/** As `apiRequest`, for a full path; an answer without JSON counts as an empty record. */
export async function jsonRequest<T = JsonRecord>(
  url: string,
  body?: unknown,
  workspaceId?: string,
): Promise<T> {
  const response = await workspaceFetch(url, withJsonBody({}, body), workspaceId)
  const answer = await readLoosely(response)
  if (!response.ok) throw refusal(response.status, answer, `HTTP ${response.status}`)
  return answer as T
}

function withJsonBody(init: Omit<JsonRequestOptions, 'fetchImpl'>, body: unknown): RequestInit {
  if (body === undefined || body === null) return init
  // Files come with a type of their own.
  if (body instanceof Blob) return { ...init, method: 'POST', body }
  return {
    ...init,
    method: 'POST',
    headers: { ...init.headers, 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
  }
}

async function readLoosely(response: Response): Promise<unknown> {
  try {
    return await response.json()
  } catch (error) {
    if (error instanceof SyntaxError) return {}
    throw error
  }
}

function refusal(status: number, answer: unknown, failure: string): AppError {
  const { error, code, ...details } = recordOf(answer)
  const message = typeof error === 'string' && error ? error : failure
  return new AppError(message, { status, code: typeof code === 'string' ? code : undefined, details })
}
