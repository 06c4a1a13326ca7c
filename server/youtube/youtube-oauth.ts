import { createHash, randomBytes } from 'node:crypto'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { AppError } from '../../src/models/core/app-error.ts'
import { recordOf, recordsOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import {
  YOUTUBE_OAUTH_SCOPES,
  YOUTUBE_SCOPES_MISSING,
  YOUTUBE_SIGN_IN_FAILED,
} from '../../src/models/publishing/youtube-scopes.ts'
import { secretMatches } from '../core/callers.ts'
import { CUSTOMER_YOUTUBE_SERVICE, createKeychain, type Keychain } from '../core/secure-credentials.ts'
import { closeLater } from '../core/sign-in-callback.ts'
import { askBounded, type FetchImpl, requestToken, TOKEN_RELAY } from './token-requests.ts'
import type { YoutubeAccount, YoutubeAccounts } from './youtube-accounts.ts'
import { YOUTUBE_API } from './youtube-api.ts'

interface Owner {
  workspaceId?: string
}

interface ChannelChoice {
  id: string
  title: string | null
  description: string | null
  thumbnailUrl: string | null
}

interface Flow {
  readonly id: string
  readonly workspaceId: string
  readonly expiresAt: number
  status:
    | 'starting'
    | 'awaiting-callback'
    | 'exchanging'
    | 'ready'
    | 'confirming'
    | 'committing'
    | 'connected'
    | 'cancelled'
    | 'error'
  redirectUri: string
  /** Good for one callback; empty afterwards. */
  state: string
  verifier: string
  channels: ChannelChoice[]
  tokens: { access: string; refresh: string } | null
  error?: string
  server?: Server
  timer?: NodeJS.Timeout
}

const shownStatus = {
  starting: 'authorizing',
  'awaiting-callback': 'authorizing',
  exchanging: 'authorizing',
  ready: 'choosing-channel',
  confirming: 'choosing-channel',
  committing: 'choosing-channel',
  connected: 'connected',
  cancelled: 'cancelled',
  error: 'error',
} as const satisfies Record<Flow['status'], string>

const authorizationEndpoint = 'https://accounts.google.com/o/oauth2/v2/auth'
const callbackPath = '/oauth2callback'
const RECONNECT = 'YOUTUBE_RECONNECT_REQUIRED'
/** After a move to another Mac, its keychain may keep the earlier one to itself. */
const needsSignIn: readonly unknown[] = [RECONNECT, 'keychain-interaction-required']
const maxFlows = 64
const maxPages = 5
const expired = 'Die OAuth-Verbindung ist abgelaufen.'

const page = (text: string) =>
  `<!doctype html><html lang="en"><meta charset="utf-8"><title>Radarez</title><p>${text}</p></html>`

const randomText = (bytes: number) => randomBytes(bytes).toString('base64url')
const hasEnded = ({ status }: Flow) => ['connected', 'cancelled', 'error'].includes(status)

interface OAuthOptions {
  clientId: string
  accounts: Pick<YoutubeAccounts, 'connectVerified' | 'select' | 'noteSignIn' | 'signedIn'>
  fetchImpl?: FetchImpl
  keychainFactory?: (entry: { service: string; account: string }) => Keychain
  now?: () => number
  ttlMs?: number
  fetchTimeoutMs?: number
  tokenEndpoint?: string
}

/**
 * Connects YouTube channels in the person's own browser. Flows live in memory: after a restart, the person begins
 * again. Only the refresh token lasts, in the keychain.
 */
export function createYoutubeOAuth({
  clientId,
  accounts,
  fetchImpl = fetch,
  keychainFactory = createKeychain,
  now = Date.now,
  ttlMs = 600_000,
  fetchTimeoutMs = 30_000,
  tokenEndpoint = TOKEN_RELAY,
}: OAuthOptions) {
  if (!clientId) throw new TypeError('YouTube OAuth clientId is required.')
  const flows = new Map<string, Flow>()
  const limits = { fetchImpl, timeoutMs: fetchTimeoutMs }
  const keychain = (account: string) => keychainFactory({ service: CUSTOMER_YOUTUBE_SERVICE, account })

  /** Nothing secret outlives its use. */
  function settle(flow: Flow, status: 'connected' | 'cancelled' | 'error', error?: string): void {
    clearTimeout(flow.timer)
    if (flow.status === 'awaiting-callback') closeLater(flow.server)
    else flow.server?.close()
    Object.assign(flow, { status, error, tokens: null, verifier: '', state: '' })
  }

  const fail = (flow: Flow, error = YOUTUBE_SIGN_IN_FAILED) => settle(flow, 'error', error)

  function view(flow: Flow) {
    const isWaiting = flow.status === 'awaiting-callback' || flow.status === 'ready'
    if (isWaiting && now() > flow.expiresAt) fail(flow, expired)
    const { id, status, channels, error } = flow
    return { id, status: shownStatus[status], channels, ...(error ? { error } : {}) }
  }

  function ownFlow(id: string, { workspaceId }: Owner): Flow | undefined {
    const flow = flows.get(id)
    if (flow && workspaceId && workspaceId !== flow.workspaceId) {
      throw new AppError('OAuth workspace mismatch.')
    }
    return flow
  }

  async function listen(flow: Flow): Promise<void> {
    const server = createServer((request, response) => {
      response.setHeader('Connection', 'close')
      const url = URL.parse(request.url ?? '', flow.redirectUri)
      if (!url) return response.writeHead(400).end()
      const isOwn = request.headers.host === new URL(flow.redirectUri).host
      if (url.pathname !== callbackPath || !isOwn) return response.writeHead(404).end()
      response
        .writeHead(200, {
          'Content-Type': 'text/html; charset=utf-8',
          'Cache-Control': 'no-store',
          'Referrer-Policy': 'no-referrer',
        })
        .end(
          page(
            hasEnded(flow)
              ? 'This sign-in has ended. Start it again in Radarez.'
              : 'You can return to Radarez.',
          ),
        )
      void receive(flow, url.searchParams)
    })
    flow.server = server
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject).listen(0, '127.0.0.1', resolve)
    })
    const address = server.address() as AddressInfo | null
    if (!address?.port) throw new AppError('OAuth callback unavailable.')
    flow.redirectUri = `http://127.0.0.1:${address.port}${callbackPath}`
  }

  async function start({ workspaceId = 'main' }: Owner) {
    for (const flow of flows.values()) {
      if (hasEnded(flow) && now() - flow.expiresAt > ttlMs) flows.delete(flow.id)
    }
    if (flows.size >= maxFlows) throw new AppError('Too many OAuth flows are active.')
    const flow: Flow = {
      id: randomText(24),
      workspaceId,
      expiresAt: now() + ttlMs,
      status: 'starting',
      redirectUri: '',
      state: randomText(32),
      verifier: randomText(32),
      channels: [],
      tokens: null,
    }
    flows.set(flow.id, flow)
    try {
      await listen(flow)
    } catch (error) {
      fail(flow)
      throw error
    }
    flow.status = 'awaiting-callback'
    flow.timer = setTimeout(() => !hasEnded(flow) && fail(flow, expired), ttlMs).unref()
    const query = new URLSearchParams({
      client_id: clientId,
      redirect_uri: flow.redirectUri,
      response_type: 'code',
      scope: YOUTUBE_OAUTH_SCOPES.join(' '),
      access_type: 'offline',
      // Google would go on with whom this browser chose last, and offer no other channel.
      prompt: 'select_account consent',
      code_challenge: createHash('sha256').update(flow.verifier).digest('base64url'),
      code_challenge_method: 'S256',
      state: flow.state,
    })
    const { redirectUri } = flow
    return { ...view(flow), redirectUri, authorizationUrl: `${authorizationEndpoint}?${query}` }
  }

  /**
   * Google sent the browser back. A flow that was cancelled meanwhile drops whatever comes in, and every flow drops
   * what another page sent.
   */
  async function receive(flow: Flow, query: URLSearchParams): Promise<void> {
    if (flow.status !== 'awaiting-callback') return
    if (!secretMatches(query.get('state'), flow.state)) return
    flow.state = ''
    flow.status = 'exchanging'
    if (query.has('error')) return settle(flow, 'cancelled')
    const code = query.get('code')
    if (!code) return fail(flow)
    const isCurrent = () => (flow.status as Flow['status']) === 'exchanging'
    try {
      const { isAllGranted, ...tokens } = await exchange(flow, code)
      if (!isCurrent()) return
      if (!isAllGranted) return fail(flow, YOUTUBE_SCOPES_MISSING)
      const channels = await listChannels(tokens.access)
      if (!isCurrent()) return
      if (!channels.length) return fail(flow)
      Object.assign(flow, { status: 'ready', tokens, channels, verifier: '' })
      flow.server?.close()
    } catch {
      if (isCurrent()) fail(flow)
    }
  }

  async function exchange({ verifier, redirectUri }: Flow, code: string) {
    const grant = {
      grant_type: 'authorization_code',
      code,
      code_verifier: verifier,
      redirect_uri: redirectUri,
    }
    const { ok, json } = await requestToken(tokenEndpoint, grant, clientId, limits)
    const access = textForm(json.access_token)
    const refresh = textForm(json.refresh_token)
    if (!ok || !access || !refresh) throw new Error('token exchange failed')
    const granted = textForm(json.scope).split(/\s+/).filter(Boolean)
    const isAllGranted =
      granted.length === 0 || YOUTUBE_OAUTH_SCOPES.every((scope) => granted.includes(scope))
    return { access, refresh, isAllGranted }
  }

  async function listChannels(accessToken: string): Promise<ChannelChoice[]> {
    const channels: ChannelChoice[] = []
    let pageToken = ''
    for (let count = 0; count < maxPages; count += 1) {
      const query = new URLSearchParams({ part: 'id,snippet', mine: 'true', ...(pageToken && { pageToken }) })
      const headers = { Authorization: `Bearer ${accessToken}` }
      const { ok, json } = await askBounded(`${YOUTUBE_API}/channels?${query}`, { headers }, limits)
      if (!ok || !Array.isArray(json.items)) throw new Error('channel lookup failed')
      channels.push(
        ...recordsOf(json.items)
          .filter(({ id }) => textForm(id))
          .map(readChannel),
      )
      pageToken = textForm(json.nextPageToken)
      if (!pageToken) break
    }
    return channels
  }

  async function confirm({ id, channelId, workspaceId }: Owner & { id: string; channelId: string }) {
    const flow = flows.get(id)
    if (!flow || (flow.status !== 'awaiting-callback' && flow.status !== 'ready')) {
      throw new AppError('OAuth flow is no longer active.')
    }
    if (now() > flow.expiresAt) {
      fail(flow, expired)
      throw new AppError('OAuth flow expired.')
    }
    ownFlow(id, { workspaceId })
    const { tokens } = flow
    if (!tokens || !flow.channels.some((channel) => channel.id === channelId)) {
      throw new AppError('Channel is not an OAuth candidate.')
    }
    flow.status = 'confirming'
    const current = await listChannels(tokens.access).catch(() => [])
    const channel = current.find((each) => each.id === channelId)
    if ((flow.status as Flow['status']) !== 'confirming' || now() > flow.expiresAt) {
      if (!hasEnded(flow)) fail(flow, expired)
      throw new AppError('OAuth flow expired.')
    }
    if (!channel) {
      fail(flow)
      throw new AppError(YOUTUBE_SIGN_IN_FAILED)
    }
    // From here on, the credential is either committed or removed again: nobody can cancel in between.
    flow.status = 'committing'
    const credentialId = `youtube-${randomText(16)}`
    const entry = keychain(credentialId)
    await entry.set(JSON.stringify({ refresh_token: tokens.refresh, client_id: clientId }))
    const owner = { workspaceId: flow.workspaceId }
    try {
      accounts.connectVerified({ ...owner, channelId, title: channel.title, credentialId })
      accounts.select(channelId, owner)
    } catch (error) {
      await entry.remove().catch(() => {})
      fail(flow)
      throw error
    }
    flow.channels = [channel]
    settle(flow, 'connected')
    return view(flow)
  }

  return {
    start,
    confirm,
    getStatus(id: string, { workspaceId }: Owner) {
      const flow = flows.get(id)
      return flow && (!workspaceId || flow.workspaceId === workspaceId) ? view(flow) : null
    },
    cancel(id: string, owner: Owner) {
      const flow = ownFlow(id, owner)
      if (!flow) return { id, status: 'cancelled', channels: [] }
      if (flow.status !== 'committing') settle(flow, 'cancelled')
      return view(flow)
    },

    /** A fresh access token. Nothing is kept: a revoked sign-in shows at once, and everywhere. */
    async tokenProvider({ credentialId }: Pick<YoutubeAccount, 'credentialId'>): Promise<string> {
      if (!credentialId) throw new AppError('YouTube OAuth credential is missing.')
      const works = accounts.signedIn()
      try {
        return await renew(credentialId)
      } catch (error) {
        // Whoever takes the permission back at Google takes it from all channels of their account.
        if ((error as AppError).code === RECONNECT && works.includes(credentialId)) {
          for (const other of accounts.signedIn()) renew(other).catch(() => {})
        }
        throw error
      }
    },
    scopes: [...YOUTUBE_OAUTH_SCOPES],
  }

  async function renew(credentialId: string): Promise<string> {
    try {
      const token = await freshToken(credentialId)
      accounts.noteSignIn(credentialId, true)
      return token
    } catch (error) {
      if (needsSignIn.includes((error as AppError).code)) accounts.noteSignIn(credentialId, false)
      throw error
    }
  }

  async function freshToken(credentialId: string): Promise<string> {
    const stored = await keychain(credentialId).get()
    // Somebody removed it from the keychain: only a new sign-in helps.
    if (!stored) {
      throw new AppError('YouTube OAuth-Verbindung für diesen Kanal fehlt.', { code: RECONNECT })
    }
    const credential = recordOf(JSON.parse(stored))
    const grant = { refresh_token: textForm(credential.refresh_token), grant_type: 'refresh_token' }
    const owner = textForm(credential.client_id) || clientId
    const { ok, status, json } = await requestToken(tokenEndpoint, grant, owner, limits)
    const accessToken = textForm(json.access_token)
    if (ok && accessToken) return accessToken
    // Whoever is out of order, or asked too often, has refused nothing: signing in again wouldn't help. Neither has a
    // network that blocks Google with a page of its own.
    if (ok || status >= 500 || status === 429 || Object.keys(json).length === 0) {
      throw new AppError(`YouTube OAuth network error (${status}).`, { code: 'YOUTUBE_NETWORK' })
    }
    const isRevoked = json.error === 'invalid_grant' || json.code === 'invalid_grant'
    throw new AppError('YouTube OAuth refresh failed.', {
      code: isRevoked ? RECONNECT : 'YOUTUBE_AUTH',
    })
  }
}

function readChannel({ id, snippet }: Record<string, unknown>): ChannelChoice {
  const { title, description, thumbnails } = recordOf(snippet)
  return {
    id: textForm(id),
    title: textForm(title) || null,
    description: textForm(description) || null,
    thumbnailUrl: textForm(recordOf(recordOf(thumbnails).default).url) || null,
  }
}
