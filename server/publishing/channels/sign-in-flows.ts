import { randomBytes } from 'node:crypto'
import type { Server } from 'node:http'
import { AppError } from '../../../src/models/core/app-error.ts'
import type { ApiChannelId } from '../../../src/models/publishing/channel-capabilities.ts'
import { secretMatches } from '../../core/callers.ts'
import { closeLater, listenForCallback } from '../../core/sign-in-callback.ts'
import { type AppKeys, authorizationUrl, type OwnAppSignIn } from './own-app-sign-in.ts'

/** Platforms accept only the exact address that was registered, so each channel keeps its port. */
const LOOPBACK_PORTS: Readonly<Record<string, number>> = { pinterest: 47321, linkedin: 47322 }
const FLOW_LIMIT_MS = 600_000

type FlowStatus = 'starting' | 'awaiting-callback' | 'exchanging' | 'connected' | 'error' | 'cancelled'

export interface SignInFlow {
  readonly id: string
  readonly workspaceId: string
  readonly channel: ApiChannelId
  readonly oauth: OwnAppSignIn
  readonly redirectUri: string
  readonly expiresAt: number
  status: FlowStatus
  /** Why it ended. */
  error: string | null
  /** Good for one callback; empty afterwards. */
  state: string
  app: AppKeys | null
  missingScopes?: string[]
  server?: Server
  timer?: NodeJS.Timeout
}

interface SignInFlowsOptions {
  now: () => number
  limitMs?: number
  ports?: Readonly<Record<string, number>>
  /** Answers with the permissions that are missing, or null when the account is connected. */
  complete: (flow: SignInFlow, app: AppKeys, code: string) => Promise<{ missingScopes: string[] } | null>
}

const callbackPath = (channel: string) => `/${channel}-callback`

export function redirectUriFor(channel: string, ports = LOOPBACK_PORTS): string {
  return `http://127.0.0.1:${ports[channel]}${callbackPath(channel)}`
}

/** The app itself lacks a permission, so its owner was never asked. */
const isAppRefused = (query: URLSearchParams) => /scope/i.test(query.get('error') ?? '')

/** The platform names the first one that it misses. */
function refusedScopes(query: URLSearchParams, { scopes }: OwnAppSignIn): string[] {
  const named = scopes.filter((scope) => query.get('error_description')?.includes(scope))
  return named.length > 0 ? named : [...scopes]
}

const isWaiting = ({ status }: SignInFlow) => status === 'starting' || status === 'awaiting-callback'
/** Whoever sees whom their browser was signed in as may cancel while the account is still being asked for. */
export const isExchanging = ({ status }: SignInFlow) => status === 'exchanging'

/** Sign-ins on a platform's own page. They live in memory: after a restart the user begins again. */
export function createSignInFlows({
  now,
  limitMs = FLOW_LIMIT_MS,
  ports = LOOPBACK_PORTS,
  complete,
}: SignInFlowsOptions) {
  const flows = new Map<string, SignInFlow>()

  function end(flow: SignInFlow, status: FlowStatus, error: string | null = null): void {
    clearTimeout(flow.timer)
    if (flow.status === 'awaiting-callback' && flow.state) closeLater(flow.server)
    else flow.server?.close()
    Object.assign(flow, { status, error, state: '', app: null })
  }

  async function begin({
    workspaceId,
    channel,
    app,
    oauth,
  }: Pick<SignInFlow, 'workspaceId' | 'channel' | 'oauth'> & { app: AppKeys }) {
    for (const other of flows.values()) {
      const isSame = other.channel === channel
      if (isSame && isWaiting(other)) end(other, 'cancelled', 'replaced')
      else if (other.expiresAt <= now() && !other.server?.listening) flows.delete(other.id)
      // The new one needs its port.
      if (isSame) other.server?.close()
    }
    const state = randomBytes(24).toString('base64url')
    const redirectUri = redirectUriFor(channel, ports)
    const flow: SignInFlow = {
      id: randomBytes(18).toString('base64url'),
      workspaceId,
      channel,
      oauth,
      redirectUri,
      expiresAt: now() + limitMs,
      status: 'starting',
      error: null,
      state,
      app,
    }
    flows.set(flow.id, flow)
    try {
      flow.server = await listenForCallback({
        port: ports[channel] ?? 0,
        path: callbackPath(channel),
        isExpected: (given) => flow.status === 'awaiting-callback' && secretMatches(given, flow.state),
        onCallback: (query) => void receive(flow, query),
      })
    } catch (cause) {
      end(flow, 'error', 'port')
      throw new AppError(
        'Der lokale Anmelde-Port ist belegt. Schließe andere Anmeldungen und versuche es erneut.',
        { code: 'port', cause },
      )
    }
    // Replaced or cancelled while the port was opened.
    if (flow.status === 'starting') {
      flow.status = 'awaiting-callback'
      flow.timer = setTimeout(() => isWaiting(flow) && end(flow, 'error', 'timeout'), limitMs).unref()
    } else flow.server.close()
    const { id, status } = flow
    const url = authorizationUrl(oauth, { clientId: app.clientId, redirectUri, state })
    return { id, channel, status, redirectUri, authorizationUrl: url }
  }

  async function receive(flow: SignInFlow, query: URLSearchParams): Promise<void> {
    const { app } = flow
    if (flow.status !== 'awaiting-callback' || !app) return
    flow.state = ''
    if (isAppRefused(query)) {
      flow.missingScopes = refusedScopes(query, flow.oauth)
      return end(flow, 'error', 'app-scopes')
    }
    if (query.has('error')) return end(flow, 'cancelled', 'denied')
    const code = query.get('code')
    if (!code) return end(flow, 'error', 'callback')
    flow.status = 'exchanging'
    clearTimeout(flow.timer)
    try {
      const partial = await complete(flow, app, code)
      if (!isExchanging(flow)) return
      if (partial) flow.missingScopes = partial.missingScopes
      end(flow, partial ? 'error' : 'connected', partial ? 'scopes' : null)
    } catch {
      if (isExchanging(flow)) end(flow, 'error', 'exchange')
    }
  }

  function status(flowId: string, workspaceId: string) {
    const flow = flows.get(flowId)
    if (flow?.workspaceId !== workspaceId) return null
    const { id, channel, status, error, missingScopes } = flow
    return { id, channel, status, error, ...(missingScopes ? { missingScopes } : {}) }
  }

  return {
    begin,
    status,
    /** Whoever opens another brand asks from there: the id alone says which one. */
    cancel(flowId: string, workspaceId: string) {
      const flow = flows.get(flowId)
      if (flow && (isWaiting(flow) || isExchanging(flow))) end(flow, 'cancelled', 'user')
      return status(flowId, workspaceId)
    },
  }
}
