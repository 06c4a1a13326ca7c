import { type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { serviceHeaders } from '../service/service-headers.ts'
import { pause } from './driver/steps.ts'

const LIMITS_MS = {
  'desktop-start': 15_000,
  'desktop-manifest': 120_000,
  'desktop-progress': 15_000,
  'desktop-abandon': 15_000,
} as const
/** Only what the service recognises as a repetition is tried again. */
const PROGRESS_PAUSES_MS = [350, 700]

export type RunRequest = keyof typeof LIMITS_MS

/** The service answered, and said no. */
export class RefusedRequest extends Error {
  /** Asking again with the same gives the same answer. */
  readonly isFinal: boolean
  readonly code: string | undefined

  constructor(message: string, { status, code }: { status: number; code: unknown }) {
    super(message)
    this.isFinal = status < 500
    this.code = textForm(code) || undefined
  }
}

export type AskService = (request: RunRequest, publicationId: string, body: object) => Promise<JsonRecord>

/** The shell's way to the service during a publication. */
export function createRunRequests(origin: string, fetchImpl: typeof fetch = fetch): AskService {
  async function ask(request: RunRequest, publicationId: string, body: object): Promise<JsonRecord> {
    const id = encodeURIComponent(publicationId)
    const sent = fetchImpl(`${origin}/api/publications/${id}/${request}`, {
      method: 'POST',
      headers: {
        ...serviceHeaders(origin, textForm(recordOf(body).workspaceId) || 'main'),
        'Content-Type': 'application/json',
      },
      body: JSON.stringify(body),
      signal: AbortSignal.timeout(LIMITS_MS[request]),
    })
    // In words that nobody takes for the platform's connection.
    const reply = await sent.catch((cause: unknown) => {
      throw new Error('Der lokale Dienst antwortet nicht.', { cause })
    })
    const answer: JsonRecord = await reply.json().then(recordOf, (cause) => {
      if (!reply.ok) return {} as JsonRecord
      throw cause
    })
    if (reply.ok) return answer
    const message = textForm(answer.error) || 'Der Veröffentlichungsstatus konnte nicht gespeichert werden.'
    throw new RefusedRequest(message, { status: reply.status, code: answer.code })
  }

  return async (request, publicationId, body) => {
    const pauses = request === 'desktop-progress' ? [...PROGRESS_PAUSES_MS] : []
    for (;;) {
      try {
        return await ask(request, publicationId, body)
      } catch (error) {
        const delayMs = pauses.shift()
        if (delayMs === undefined || (error instanceof RefusedRequest && error.isFinal)) throw error
        await pause(delayMs)
      }
    }
  }
}
