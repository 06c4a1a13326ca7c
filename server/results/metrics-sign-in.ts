/*
 * Runs a platform sign-in from a local callback listener to a finished connection. Starting one
 * opens the listener and returns an address for the browser; the answer that comes back is
 * checked, and its code goes to the caller's complete function. These steps share one Flow record
 * in a map, and its status decides what may still happen to it. The start returns before the
 * browser has answered, so the outcome is read afterwards by flow id and workspace.
 */
import { createHash, randomBytes } from 'node:crypto'
import type { Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { AppError } from '../../src/models/core/app-error.ts'
import { secretMatches } from '../core/callers.ts'
import { closeLater, listenForCallback } from '../core/sign-in-callback.ts'
import type { MetricsConfig, PlatformClient, SignInPlatform } from './metrics-config.ts'

// The read-only sign-in on a platform's own page, in the user's browser.

const LOOPBACK_CALLBACK_PATH = '/metrics-callback'
/**
 * Ten minutes, used when the caller gives no limitMs.
 */
const FLOW_LIMIT_MS = 600_000
/**
 * Ended sign-ins count too until they have expired, because only begin removes entries from the
 * map.
 */
const MAX_FLOWS = 16

interface PlatformOAuth {
  authorize: string
  scopes: readonly string[]
  clientParam: 'client_key' | 'client_id'
  /** Where the account names itself. */
  profile: string
  /** Instagram accepts registered addresses only, so its answer travels by way of the relay. */
  redirect: 'loopback' | 'relay'
  /**
   * When true, the authorization address carries a digest of the verifier. The verifier itself
   * goes to complete on either platform.
   */
  pkce: boolean
  /** Has the person choose an account: else the one that their browser is signed in to comes back, also for another brand. */
  choice: Readonly<Record<string, string>>
  /** A token that ends within this time is renewed first. */
  refreshWindowMs: number
}

/**
 * The scopes serve twice: they are requested in the address and compared with what the callback
 * reports. The refresh windows are one minute for TikTok (60,000 ms) and seven days for Instagram
 * (604,800,000 ms).
 */
export const PLATFORM_OAUTH: Readonly<Record<SignInPlatform, PlatformOAuth>> = {
  tiktok: {
    authorize: 'https://www.tiktok.com/v2/auth/authorize/',
    scopes: ['user.info.basic', 'video.list'],
    clientParam: 'client_key',
    profile: 'https://open.tiktokapis.com/v2/user/info/?fields=open_id,avatar_url,display_name',
    redirect: 'loopback',
    pkce: true,
    choice: { disable_auto_auth: '1' },
    refreshWindowMs: 60_000,
  },
  instagram: {
    authorize: 'https://www.instagram.com/oauth/authorize',
    scopes: ['instagram_business_basic', 'instagram_business_manage_insights'],
    clientParam: 'client_id',
    profile: 'https://graph.instagram.com/me?fields=user_id,username,profile_picture_url',
    redirect: 'relay',
    pkce: false,
    choice: { force_reauth: 'true' },
    refreshWindowMs: 604_800_000,
  },
}

/**
 * The first three are passed through in order; the last three are ends, and only end sets them.
 */
type FlowStatus = 'starting' | 'awaiting-callback' | 'exchanging' | 'connected' | 'error' | 'cancelled'

interface Flow {
  readonly id: string
  readonly workspaceId: string
  readonly platform: SignInPlatform
  readonly expiresAt: number
  status: FlowStatus
  /** Why it ended. */
  error: string | null
  /**
   * Emptied, like state and redirectUri, once the flow ends, so an ended entry keeps only what a
   * status query needs.
   */
  verifier: string
  /** What the callback must name; good for one. */
  state: string
  redirectUri: string
  server?: Server
  timer?: NodeJS.Timeout
}

export interface GrantedCode {
  workspaceId: string
  platform: SignInPlatform
  code: string
  redirectUri: string
  verifier: string
  /** False once its person has cancelled. */
  isWanted: () => boolean
}

interface SignInOptions {
  config: MetricsConfig
  now: () => number
  limitMs?: number
  /** Makes the connection. Throws an error with the code "scopes" where permissions are missing. */
  complete: (grant: GrantedCode) => Promise<void>
}

/**
 * Splits at commas and white space alike: "a,b c" gives a, b and c. Null or undefined gives an
 * empty list.
 */
export const scopesIn = (text: unknown): string[] =>
  String(text ?? '')
    .split(/[\s,]+/)
    .filter(Boolean)

/** TikTok wants the digest in hexadecimal digits, against the standard. */
function pkceChallenge(platform: SignInPlatform, verifier: string): string {
  return createHash('sha256')
    .update(verifier)
    .digest(platform === 'tiktok' ? 'hex' : 'base64url')
}

const loopbackRedirectUri = (port: number): string => `http://127.0.0.1:${port}${LOOPBACK_CALLBACK_PATH}`

const isWaiting = ({ status }: Flow) => status === 'starting' || status === 'awaiting-callback'
const isExchanging = ({ status }: Flow) => status === 'exchanging'

/** Sign-ins live in memory: after a restart the user begins again. */
export function createMetricsSignIn({ config, now, limitMs = FLOW_LIMIT_MS, complete }: SignInOptions) {
  const flows = new Map<string, Flow>()

  // The server has to be dealt with before the fields are overwritten, because the choice reads
  // the old status and state. A flow still waiting with an unused state, as after a timeout, goes
  // to closeLater; one whose callback has arrived has an empty state and its server is closed at
  // once.
  function end(flow: Flow, status: FlowStatus, error: string | null = null): void {
    clearTimeout(flow.timer)
    if (flow.status === 'awaiting-callback' && flow.state) closeLater(flow.server)
    else flow.server?.close()
    Object.assign(flow, { status, error, verifier: '', state: '', redirectUri: '' })
  }

  async function receive(flow: Flow, query: URLSearchParams): Promise<void> {
    // Drops a repeated callback and one that comes after a timeout or cancel.
    if (flow.status !== 'awaiting-callback') return
    const { workspaceId, platform, redirectUri, verifier } = flow
    // Uses the state up, and also tells end that the callback has arrived.
    flow.state = ''
    if (query.get('error')) return end(flow, 'cancelled', 'denied')
    const given = query.get('scopes')
    const needed = PLATFORM_OAUTH[platform].scopes
    // A callback without a scopes parameter passes here, and complete can still report missing
    // permissions. With "user.info.basic" alone, a TikTok flow ends with "scopes", as video.list
    // is not among them.
    if (given !== null && !needed.every((scope) => scopesIn(given).includes(scope))) {
      return end(flow, 'error', 'scopes')
    }
    const code = query.get('code')
    if (!code) return end(flow, 'error', 'callback')
    // Set before the wait below: from here the time limit no longer ends the flow, but cancel
    // still can.
    flow.status = 'exchanging'
    const isWanted = () => isExchanging(flow)
    try {
      await complete({ workspaceId, platform, code, redirectUri, verifier, isWanted })
      // A cancel during the exchange has already ended the flow, and its status must not be
      // overwritten with "connected". The catch branch checks the same for errors.
      if (isWanted()) end(flow, 'connected')
    } catch (error) {
      if (!isWanted()) return
      end(flow, 'error', error instanceof AppError && error.code === 'scopes' ? 'scopes' : 'exchange')
    }
  }

  // Needs flow.redirectUri to be set, and the verifier too where the platform uses PKCE.
  function authorizationUrl(flow: Flow, { clientId }: PlatformClient, state: string): string {
    const { authorize, clientParam, scopes, pkce, choice } = PLATFORM_OAUTH[flow.platform]
    const query = new URLSearchParams({
      [clientParam]: clientId,
      response_type: 'code',
      scope: scopes.join(','),
      redirect_uri: flow.redirectUri,
      state,
      ...choice,
    })
    if (pkce) {
      query.set('code_challenge', pkceChallenge(flow.platform, flow.verifier))
      query.set('code_challenge_method', 'S256')
    }
    return `${authorize}?${query}`
  }

  function flowStatus(id: string, workspaceId: string) {
    const flow = flows.get(id)
    // An unknown id and an id from another workspace both give null, so the caller can't tell them
    // apart.
    if (flow?.workspaceId !== workspaceId) return null
    return { id, platform: flow.platform, status: flow.status, error: flow.error }
  }

  return {
    flowStatus,

    async begin({ workspaceId, platform }: { workspaceId: string; platform: unknown }) {
      const isKnown = platform === 'tiktok' || platform === 'instagram'
      const client = isKnown ? config[platform] : undefined
      if (!isKnown || !client) {
        throw new AppError('Für diese Plattform ist keine Kennzahlen-Anmeldung eingerichtet.', {
          code: 'not-configured',
        })
      }
      // An expired flow whose server still listens stays in the map, so it keeps counting towards
      // the limit until the port is free.
      for (const { id, expiresAt, server } of flows.values()) {
        if (expiresAt <= now() && !server?.listening) flows.delete(id)
      }
      if (flows.size >= MAX_FLOWS) throw new AppError('Zu viele offene Anmeldungen.')
      const flow: Flow = {
        id: randomBytes(18).toString('base64url'),
        workspaceId,
        platform,
        expiresAt: now() + limitMs,
        status: 'starting',
        error: null,
        verifier: randomBytes(32).toString('base64url'),
        state: randomBytes(24).toString('base64url'),
        redirectUri: '',
      }
      // Entered before the listener is awaited, so that calls to begin running at the same time
      // count each other.
      flows.set(flow.id, flow)
      try {
        // Port 0 lets the operating system pick a free port, which is read back below for the
        // redirect address.
        flow.server = await listenForCallback({
          port: 0,
          path: LOOPBACK_CALLBACK_PATH,
          // Reads the flow at the moment of the request, not now: the state may still get its port
          // prefix after the listener has opened, and nothing is accepted while the status is
          // "starting".
          isExpected: (given) => flow.status === 'awaiting-callback' && secretMatches(given, flow.state),
          onCallback: (query) => void receive(flow, query),
        })
      } catch (error) {
        end(flow, 'error', 'listener')
        throw error
      }
      const { port } = flow.server.address() as AddressInfo
      // With a relay, port 51234 turns the state into "51234." plus the random part, and the
      // callback must return that whole text.
      const isRelayed = PLATFORM_OAUTH[platform].redirect === 'relay'
      flow.redirectUri = isRelayed ? `${client.relay}/callback` : loopbackRedirectUri(port)
      // The relay reads from it where to send the browser.
      if (isRelayed) flow.state = `${port}.${flow.state}`
      // Comes after the redirect address and the state are final, since this status opens the flow
      // to callbacks.
      flow.status = 'awaiting-callback'
      // The timer does nothing once the exchange has begun, and unref keeps it from holding the
      // process open.
      flow.timer = setTimeout(() => isWaiting(flow) && end(flow, 'error', 'timeout'), limitMs).unref()
      const { id, status, state } = flow
      return { id, status, platform, authorizationUrl: authorizationUrl(flow, client, state) }
    },

    /** Whoever opens another brand asks from there: the id alone says which one. */
    cancel(id: string, workspaceId: string) {
      const flow = flows.get(id)
      // A flow that has already ended keeps its result; cancelling it merely reports that.
      if (flow && (isWaiting(flow) || isExchanging(flow))) end(flow, 'cancelled', 'user')
      return flowStatus(id, workspaceId)
    },
  }
}
