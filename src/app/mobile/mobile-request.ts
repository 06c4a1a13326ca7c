import { takingEarly } from '../../clients/early-answers.ts'
import { apiRequest } from '../../clients/json-request.ts'
import { localeFetch } from '../../clients/locale-fetch.ts'
import type { JsonRecord } from '../../models/core/json.ts'

/** A short question to the service, for whichever brand; a body makes it a POST. */
export function mobileRequest<Answer = JsonRecord>(
  path: string,
  body?: JsonRecord,
  timeoutMs = 8000,
): Promise<Answer> {
  return apiRequest<Answer>(path, body, {
    fetchImpl: takingEarly(localeFetch),
    timeoutMs,
    failure: 'Der Mac hat nicht geantwortet. Ist Radarez geöffnet?',
  })
}
