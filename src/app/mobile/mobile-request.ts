import { localeFetch } from '../../clients/locale-fetch.ts'
import { AppError } from '../../models/core/app-error.ts'
import { isRecord, type JsonRecord } from '../../models/core/json.ts'

const NO_ANSWER = 'Der Mac hat nicht geantwortet. Ist Radarez geöffnet?'

/** A short question to the service; a body makes it a POST. */
export async function mobileRequest<Answer = JsonRecord>(
  path: string,
  body?: JsonRecord,
  timeoutMs = 8000,
): Promise<Answer> {
  const response = await localeFetch(`/api/${path}`, {
    signal: AbortSignal.timeout(timeoutMs),
    headers: { 'Content-Type': 'application/json' },
    ...(body && { method: 'POST', body: JSON.stringify(body) }),
  })
  const answer: unknown = await response.json().catch(() => ({}))
  if (response.ok) return answer as Answer
  const reason = isRecord(answer) && typeof answer.error === 'string' ? answer.error : ''
  throw new AppError(reason || NO_ANSWER, { status: response.status })
}
