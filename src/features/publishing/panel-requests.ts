import type { askOnce } from '../../clients/ask-once.ts'
import { apiRequest, type JsonRequestOptions } from '../../clients/json-request.ts'
import { UPLOAD_TIMEOUT_MS } from '../../clients/picture-upload.ts'
import { invalidatePublicationHistory } from '../../clients/publication-history-client.ts'
import { type BrandRoad, roadToBrand } from '../../clients/workspace-scope.ts'
import { AppError } from '../../models/core/app-error.ts'
import { isUnreachable, UNREACHABLE } from '../../models/core/unreachable.ts'

const READ_MS = 15_000
const WRITE_MS = 180_000

const timeoutFor = (body: unknown) => (body === undefined ? READ_MS : WRITE_MS)

const gotNoReply = (error: unknown) =>
  isUnreachable(error) || (error instanceof DOMException && error.name === 'TimeoutError')

/** Prepares a post, and sends nothing yet: whoever lost the reply may ask again. */
const PREPARE = 'publications'
const SENDS = /\/(?:publish|desktop-resume|youtube-start)$/

/** A request about a publication. Without a reply nobody knows whether it was sent, and the text says so. */
export async function publicationRequest<Answer>(
  path: string,
  body?: object,
  // What was asked for takes effect, whatever brand is open by then.
  road: Partial<BrandRoad> & Pick<JsonRequestOptions, 'headers'> = body ? roadToBrand() : {},
): Promise<Answer> {
  try {
    // It brings all slides as pictures.
    const timeoutMs = body && path === PREPARE ? UPLOAD_TIMEOUT_MS : timeoutFor(body)
    const answer = await apiRequest<Answer>(path, body, { timeoutMs, ...road })
    if (body && path.startsWith('publications')) invalidatePublicationHistory(road.workspaceId)
    return answer
  } catch (error) {
    if (!gotNoReply(error)) throw error
    if (path !== PREPARE && !SENDS.test(path)) throw new AppError(UNREACHABLE, { cause: error })
    throw new AppError(
      path === PREPARE
        ? 'Verbindung zum lokalen Dienst unterbrochen. Es wurde nichts gesendet. Versuch es noch einmal.'
        : 'Verbindung zum lokalen Dienst unterbrochen. Der gespeicherte Status wird erneut geladen – sende nicht erneut.',
      { cause: error },
    )
  }
}

/** A request about texts and preferences. */
export async function panelRequest<Answer>(
  path: string,
  body?: object,
  request: typeof askOnce = apiRequest,
): Promise<Answer> {
  try {
    return await request<Answer>(path, body, { timeoutMs: timeoutFor(body) })
  } catch (error) {
    if (!gotNoReply(error)) throw error
    throw new AppError('Anfrage fehlgeschlagen.', { status: 0, cause: error })
  }
}

/** The route is not there, or not for this draft: an older one may answer. */
export const isRefusedRoute = (error: unknown): boolean =>
  error instanceof AppError && (error.status === 403 || error.status === 404)
