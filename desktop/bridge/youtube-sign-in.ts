import { isRecord, type JsonRecord, listOf, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { parseWebAddress } from '../../src/models/core/web-address.ts'
import { serviceHeaders } from '../service/service-headers.ts'

const GOOGLE_ACCOUNTS_ORIGIN = 'https://accounts.google.com'
const REQUEST_LIMIT_MS = 15_000
/** The service looks at the chosen channel before it answers. */
const CONFIRM_LIMIT_MS = 90_000
const NOT_STARTED = 'YouTube OAuth konnte nicht gestartet werden.'

interface YoutubeSignInOptions {
  origin: string
  /** Known to the program and the service alone; the interface never sees it. */
  nonce(): string
  openExternal(address: string): Promise<void>
  fetchImpl?: typeof fetch
}

type FlowAction = 'status' | 'confirm' | 'cancel'

export interface YoutubeSignIn {
  start(workspace: unknown): Promise<JsonRecord>
  continue(action: FlowAction, request: JsonRecord): Promise<JsonRecord>
}

/** Relays the sign-in to the service and opens Google's page in the default browser, never in the program. */
export function createYoutubeSignIn(options: YoutubeSignInOptions): YoutubeSignIn {
  const { origin, nonce, openExternal, fetchImpl = fetch } = options

  async function relay(action: 'start' | FlowAction, request: JsonRecord): Promise<JsonRecord> {
    const workspaceId = String(request.workspaceId)
    const posts = action !== 'status'
    const query = posts ? '' : `?flowId=${encodeURIComponent(textForm(request.flowId))}`
    const response = await fetchImpl(`${origin}/api/youtube-oauth${query}`, {
      method: posts ? 'POST' : 'GET',
      headers: {
        ...serviceHeaders(origin, workspaceId),
        'X-Radarez-Desktop-Nonce': nonce(),
        ...(posts ? { 'Content-Type': 'application/json' } : {}),
      },
      body: posts ? JSON.stringify({ action, ...request }) : undefined,
      signal: AbortSignal.timeout(action === 'confirm' ? CONFIRM_LIMIT_MS : REQUEST_LIMIT_MS),
    })
    const reply: unknown = await response.json().catch(() => ({}))
    const answer = recordOf(reply)
    if (!response.ok) throw new Error(textForm(answer.error) || NOT_STARTED)
    return answer
  }

  return {
    async start(workspace) {
      const workspaceId = readBrand(isRecord(workspace) ? workspace.workspaceId : workspace)
      const { authorizationUrl, id, status, channels } = await relay('start', { workspaceId })
      if (!isGoogleAuthorization(authorizationUrl) || !id || typeof status !== 'string') {
        throw new Error('Ungültige YouTube OAuth-Antwort.')
      }
      try {
        await openExternal(authorizationUrl)
      } catch (cause) {
        await relay('cancel', { workspaceId, flowId: id }).catch(() => {})
        throw new Error('Google-Anmeldung konnte nicht geöffnet werden.', { cause })
      }
      return { id: String(id), status, channels: listOf(channels) }
    },

    async continue(action, request) {
      const workspaceId = readBrand(request.workspaceId)
      const flowId = textForm(request.flowId)
      const flow = { workspaceId, flowId }
      const reply = await relay(
        action,
        action === 'confirm' ? { ...flow, channelId: request.channelId } : flow,
      )
      return {
        ...(typeof reply.configured === 'boolean' ? { configured: reply.configured } : {}),
        id: textForm(reply.id) || flowId,
        status: reply.status == null ? null : String(reply.status),
        channels: listOf(reply.channels),
        ...(reply.error ? { error: textForm(reply.error).slice(0, 240) } : {}),
      }
    },
  }
}

function readBrand(value: unknown): string {
  const brand = textForm(value).trim()
  if (!/^[A-Za-z0-9_-]{1,80}$/.test(brand)) throw new Error('Ungültige Marke.')
  return brand
}

const requiredParameters = [
  'client_id',
  'redirect_uri',
  'response_type',
  'scope',
  'state',
  'code_challenge',
  'code_challenge_method',
]

/** Google's own page, asking with a challenge, and answering to nobody but this computer. */
function isGoogleAuthorization(address: unknown): address is string {
  const url = parseWebAddress(address)
  if (!url || url.origin !== GOOGLE_ACCOUNTS_ORIGIN || url.pathname !== '/o/oauth2/v2/auth') return false
  if (url.username || url.password || url.hash) return false
  const query = new URLSearchParams(url.search)
  if (!requiredParameters.every((name) => query.get(name))) return false
  if (query.get('response_type') !== 'code' || query.get('code_challenge_method') !== 'S256') return false
  const callback = parseWebAddress(query.get('redirect_uri'))
  return (
    callback?.protocol === 'http:' &&
    callback.hostname === '127.0.0.1' &&
    callback.pathname === '/oauth2callback' &&
    !callback.username &&
    !callback.password &&
    !callback.hash
  )
}
