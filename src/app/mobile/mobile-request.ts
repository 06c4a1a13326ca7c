import { takingEarly } from '../../clients/early-answers.ts'
import { apiRequest } from '../../clients/json-request.ts'
import { localeFetch } from '../../clients/locale-fetch.ts'
import { AppError } from '../../models/core/app-error.ts'
import type { JsonRecord } from '../../models/core/json.ts'
import { UNREACHABLE } from '../../models/core/unreachable.ts'

const ask = takingEarly(localeFetch)

/** The browser's own words for a lost connection mean nothing to anybody. */
async function askPlainly(...request: Parameters<typeof ask>): Promise<Response> {
  try {
    return await ask(...request)
  } catch (lost) {
    throw lost instanceof TypeError ? new AppError(UNREACHABLE, { cause: lost }) : lost
  }
}

/** A short question to the service, for whichever brand; a body makes it a POST. */
export function mobileRequest<Answer = JsonRecord>(
  path: string,
  body?: JsonRecord | Blob,
  timeoutMs = 8000,
  signal?: AbortSignal,
): Promise<Answer> {
  return apiRequest<Answer>(path, body, {
    fetchImpl: askPlainly,
    timeoutMs,
    signal,
    failure: 'Der Mac hat nicht geantwortet. Ist Radarez geöffnet?',
  })
}
