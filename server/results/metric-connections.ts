import { randomBytes } from 'node:crypto'
import { AppError } from '../../src/models/core/app-error.ts'
import { type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { PLATFORM_IDS, type ResultPlatform } from '../../src/models/results/result-types.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { CUSTOMER_METRICS_SERVICE, createKeychain, type Keychain } from '../core/secure-credentials.ts'
import { tiktokHandleOf } from './brand-accounts.ts'
import type { MetricsConfig, SignInPlatform } from './metrics-config.ts'
import { createMetricsSignIn, type GrantedCode, PLATFORM_OAUTH, scopesIn } from './metrics-sign-in.ts'
import type { MetricObservation, StudioConnection } from './result-records.ts'

// The read-only logins through which the numbers of the brand's own posts arrive. Their tokens lie in the system's
// keychain and nowhere else.

export const YOUTUBE_ANALYTICS_SCOPE = 'https://www.googleapis.com/auth/yt-analytics.readonly'
const REQUEST_LIMIT_MS = 20_000
/** A token with less time left counts as ended. */
const TOKEN_REST_MS = 60_000
const STORED_TOKEN_SECONDS = 3600

const BROWSER_ACCOUNT = ['App-Browser-Konto']
/** What each platform's login must allow, as the settings list it. */
const SCOPES_NEEDED: Record<ResultPlatform, JsonRecord> = {
  tiktok: { publish: BROWSER_ACCOUNT, results: PLATFORM_OAUTH.tiktok.scopes },
  instagram: { publish: BROWSER_ACCOUNT, results: PLATFORM_OAUTH.instagram.scopes },
  youtube: {
    publish: ['youtube.upload', 'youtube.readonly'],
    results: ['youtube.readonly'],
    optional: ['yt-analytics.readonly'],
  },
}

/** What a login must allow before its numbers are complete. */
export const REQUIRED_METRIC_SCOPES: Record<ResultPlatform, readonly string[]> = {
  tiktok: ['video.list'],
  instagram: PLATFORM_OAUTH.instagram.scopes,
  youtube: [],
}

interface StoredConnection {
  id: string
  workspaceId: string
  platform: SignInPlatform
  accountId: string
  handle: string
  displayName: string
  avatarUrl: string
  scopes: string[]
  /** Names the entry in the keychain. */
  credentialId: string | null
  status: 'connected' | 'reauth' | 'disconnected'
  connectedAt: string
  disconnectedAt?: string
}

/** Where the numbers of one platform come from. */
export interface MetricConnection {
  workspaceId?: string
  platform: ResultPlatform
  status: 'connected' | 'reauth' | 'disconnected'
  accountId: string | null
  credentialId?: string | null
  handle?: string
  displayName?: string | null
  /** Of all accounts that the brand has, by id. */
  accountNames?: Readonly<Record<string, string | null>>
  avatarUrl?: string
  scopes?: readonly string[]
  grantedScopes?: readonly string[]
  connectedAt?: string
  /** The numbers that the desktop program reads; no interface is asked for them. */
  source?: 'tiktok-studio'
  lastImportAt?: string
  /** With which the program posts there, too. */
  profileId?: string | null
}

/** The brand's YouTube channels and the login that they are published with. */
export interface YoutubeLogins {
  accounts(workspaceId: string): Promise<readonly YoutubeAccount[]>
  token(credentialId: string): Promise<string>
  scopes: readonly string[]
}

interface YoutubeAccount {
  channelId: string
  title?: string | null
  selected?: boolean
  connectionState?: string
  credentialId?: string | null
}

interface TokenRecord {
  access_token?: string
  refresh_token?: string
  expires_at?: number
  client_key?: string
}

interface ConnectionsOptions {
  store: DocumentStore
  config: MetricsConfig
  /** Null while no YouTube login is set up. */
  youtube: () => YoutubeLogins | null
  fetchImpl?: typeof fetch
  keychain?: (account: string) => Keychain
  now?: () => number
  requestLimitMs?: number
  /** How long a sign-in may take. */
  limitMs?: number
}

export type MetricConnections = ReturnType<typeof createMetricConnections>

export function createMetricConnections({
  store,
  config,
  youtube,
  fetchImpl = fetch,
  keychain = (account) => createKeychain({ service: CUSTOMER_METRICS_SERVICE, account }),
  now = Date.now,
  requestLimitMs = REQUEST_LIMIT_MS,
  limitMs,
}: ConnectionsOptions) {
  /** Renewals under way, by credential: a platform may take a renewal token only once. */
  const renewals = new Map<string, Promise<string>>()

  const stored = (workspaceId: string, platform: string) =>
    store.get<StoredConnection>('metric-connection', `${workspaceId}:${platform}`)

  async function ask(url: string, init: RequestInit = {}): Promise<JsonRecord> {
    const limits = { redirect: 'error', signal: AbortSignal.timeout(requestLimitMs) } as const
    const response = await fetchImpl(url, { ...init, ...limits })
    if (response.status === 401) throw new AppError('reauth', { code: 'reauth' })
    if (!response.ok) throw new AppError(`HTTP ${response.status}`, { code: 'http' })
    return recordOf(await response.json().catch(() => ({})))
  }

  const askRelay = (platform: SignInPlatform, path: string, body: JsonRecord) =>
    ask(`${config[platform]?.relay}${path}`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    })

  const endOf = ({ expires_in }: JsonRecord) => now() + (Number(expires_in) || STORED_TOKEN_SECONDS) * 1000

  async function profileOf(platform: SignInPlatform, token: string): Promise<JsonRecord> {
    const { profile } = PLATFORM_OAUTH[platform]
    if (platform === 'instagram') return ask(`${profile}&${new URLSearchParams({ access_token: token })}`)
    const reply = await ask(profile, { headers: { Authorization: `Bearer ${token}` } })
    return recordOf(recordOf(reply.data).user)
  }

  /** Writes nothing before the account has named itself, so that a failed sign-in leaves the old one as it was. */
  async function complete({ workspaceId, platform, code, redirectUri, verifier, isWanted }: GrantedCode) {
    const client = config[platform]
    const own = platform === 'tiktok' ? { code_verifier: verifier, client_key: client?.clientId } : {}
    const grant = await askRelay(platform, '/token', { code, redirect_uri: redirectUri, ...own })
    const token = textForm(grant.access_token)
    if (!token) throw new AppError('No token was given.')
    const scopes = scopesIn(grant.scope)
    if (!PLATFORM_OAUTH[platform].scopes.every((scope) => scopes.includes(scope))) {
      throw new AppError('Permissions are missing.', { code: 'scopes' })
    }
    const expires_at = endOf(grant)
    const profile = await profileOf(platform, token)
    const isTiktok = platform === 'tiktok'
    const accountId = textForm(isTiktok ? profile.open_id : profile.user_id || profile.id)
    if (!accountId) throw new AppError('The account has no id.')
    if (!isWanted()) return

    const credentialId = `${platform}-${randomBytes(12).toString('base64url')}`
    const tokens: TokenRecord = {
      access_token: token,
      refresh_token: textForm(grant.refresh_token),
      expires_at,
      ...(isTiktok ? { client_key: client?.clientId } : {}),
    }
    await keychain(credentialId).set(JSON.stringify(tokens))
    const earlier = stored(workspaceId, platform)?.credentialId
    store.put<StoredConnection>('metric-connection', {
      id: `${workspaceId}:${platform}`,
      workspaceId,
      platform,
      accountId,
      handle: isTiktok ? '' : textForm(profile.username),
      displayName: textForm(profile.display_name) || textForm(profile.username),
      avatarUrl: textForm(isTiktok ? profile.avatar_url : profile.profile_picture_url),
      scopes,
      credentialId,
      status: 'connected',
      connectedAt: new Date(now()).toISOString(),
    })
    if (earlier) await forget(earlier)
  }

  const forget = (credentialId: string) =>
    keychain(credentialId)
      .remove()
      .catch(() => {})

  const signIn = createMetricsSignIn({ config, now, limitMs, complete })

  /** Told by whoever finds out. A login that was made anew meanwhile stays as it is. */
  function note(
    { workspaceId = '', platform, credentialId }: MetricConnection,
    news: Partial<StoredConnection>,
  ): void {
    const connection = stored(workspaceId, platform)
    if (connection && connection.credentialId === credentialId) {
      store.put('metric-connection', { ...connection, ...news })
    }
  }
  const needsSignIn = (connection: MetricConnection) => note(connection, { status: 'reauth' })

  const signInAgain = (cause?: unknown) =>
    new AppError('Verbinde dein Konto erneut, um den sicheren Zugriff wiederherzustellen.', {
      code: 'reauth',
      cause,
    })

  async function readTokens(connection: MetricConnection, credentialId: string): Promise<TokenRecord> {
    try {
      return JSON.parse((await keychain(credentialId).get()) || '{}')
    } catch (error) {
      if (!(error instanceof AppError) || error.code !== 'keychain-interaction-required') throw error
      needsSignIn(connection)
      throw signInAgain(error)
    }
  }

  function renewalRequest(
    platform: SignInPlatform,
    tokens: TokenRecord,
    isValid: boolean,
  ): JsonRecord | null {
    const client = config[platform]
    if (!client) return null
    // Instagram renews a living token with itself.
    if (platform === 'instagram') return isValid ? { access_token: tokens.access_token } : null
    const { refresh_token, client_key = client.clientId } = tokens
    return refresh_token ? { refresh_token, client_key } : null
  }

  async function validToken(connection: MetricConnection, credentialId: string): Promise<string> {
    const platform = connection.platform as SignInPlatform
    const tokens = await readTokens(connection, credentialId)
    const { access_token = '', expires_at = 0 } = tokens
    const restMs = expires_at - now()
    if (access_token && restMs > PLATFORM_OAUTH[platform].refreshWindowMs) return access_token
    const isValid = access_token !== '' && restMs > TOKEN_REST_MS
    const request = renewalRequest(platform, tokens, isValid)
    if (!request) {
      needsSignIn(connection)
      throw signInAgain()
    }
    let reply: JsonRecord
    try {
      reply = await askRelay(platform, '/refresh', request)
    } catch (error) {
      if (isValid) return access_token
      if (error instanceof AppError && error.code === 'reauth') needsSignIn(connection)
      throw error
    }
    const renewed = textForm(reply.access_token)
    if (!renewed) {
      if (isValid) return access_token
      // What a network shows in place of a site that it blocks refuses nothing.
      throw new AppError('No token was given.', { code: 'http' })
    }
    // Disconnected meanwhile: its entry is gone and must not come back.
    if (stored(connection.workspaceId ?? '', platform)?.credentialId === credentialId) {
      const refresh_token = textForm(reply.refresh_token) || tokens.refresh_token || ''
      await keychain(credentialId).set(
        JSON.stringify({ ...tokens, access_token: renewed, refresh_token, expires_at: endOf(reply) }),
      )
    }
    return renewed
  }

  async function youtubeConnection(workspaceId: string): Promise<MetricConnection | null> {
    const logins = youtube()
    if (!logins) return null
    const accounts = (await logins.accounts(workspaceId)).filter(({ credentialId }) => credentialId)
    const account = accounts.find(({ selected }) => selected) ?? accounts[0]
    if (!account) return null
    return {
      platform: 'youtube',
      credentialId: account.credentialId,
      accountId: account.channelId,
      displayName: account.title ?? null,
      accountNames: Object.fromEntries(accounts.map(({ channelId, title = null }) => [channelId, title])),
      scopes: logins.scopes,
      status: account.connectionState === 'reconnect-required' ? 'reauth' : 'connected',
    }
  }

  async function forPlatform(
    workspaceId: string,
    platform: ResultPlatform,
  ): Promise<MetricConnection | null> {
    if (platform === 'youtube') return youtubeConnection(workspaceId).catch(() => null)
    const connection = stored(workspaceId, platform)
    if (connection && connection.status !== 'disconnected') return connection
    if (platform !== 'tiktok') return null
    const studio = store.get<StudioConnection>('metric-studio', `${workspaceId}:tiktok`)
    return studio?.status === 'connected' ? studio : null
  }

  const configured = (platform: ResultPlatform): boolean =>
    platform === 'youtube' ? youtube() !== null : Boolean(config[platform])
  const sandbox = (platform: ResultPlatform): boolean =>
    platform === 'tiktok' && config.tiktok?.sandbox === true

  function handleOf({ handle, platform, accountId }: MetricConnection): string {
    if (handle || platform !== 'tiktok') return handle ?? ''
    const imported = store.cachedList<MetricObservation>('metric-observation')
    return tiktokHandleOf(imported.filter((each) => each.accountId === accountId))
  }

  function shownConnection(connection: MetricConnection): JsonRecord {
    const { status, displayName, avatarUrl, scopes, connectedAt, source, lastImportAt } = connection
    return {
      status,
      displayName: displayName || null,
      handle: handleOf(connection) || null,
      avatarUrl: avatarUrl || null,
      scopes: scopes ?? [],
      connectedAt: connectedAt ?? null,
      ...(source ? { source, lastImportAt } : {}),
      ...(connection.platform === 'youtube'
        ? { analyticsScope: scopes?.includes(YOUTUBE_ANALYTICS_SCOPE) ?? false }
        : {}),
    }
  }

  return {
    begin: signIn.begin,
    cancel: signIn.cancel,
    flowStatus: signIn.flowStatus,
    forPlatform,
    needsSignIn,
    takeName: (connection: MetricConnection, handle: string) =>
      note(connection, { handle, displayName: handle }),
    configured,
    sandbox,

    /** A token that is good for the next request. */
    async token(connection: MetricConnection): Promise<string> {
      const { platform, credentialId } = connection
      if (platform === 'youtube') {
        const logins = youtube()
        if (!logins || !credentialId) throw new AppError('not-configured', { code: 'not-configured' })
        return logins.token(credentialId)
      }
      if (!credentialId) throw signInAgain()
      const underWay = renewals.get(credentialId)
      if (underWay) return underWay
      const work = validToken(connection, credentialId).finally(() => renewals.delete(credentialId))
      renewals.set(credentialId, work)
      return work
    },

    async disconnect(workspaceId: string, platform: unknown) {
      const connection = stored(workspaceId, textForm(platform))
      if (connection) {
        store.put<StoredConnection>('metric-connection', {
          ...connection,
          status: 'disconnected',
          credentialId: null,
          disconnectedAt: new Date(now()).toISOString(),
        })
        if (connection.credentialId) await forget(connection.credentialId)
      }
      return { platform, connected: false }
    },

    /** Its account was removed, so its statistics page is read no more. What was read stays stored. */
    endStudio(workspaceId: string) {
      const studio = store.get<StudioConnection>('metric-studio', `${workspaceId}:tiktok`)
      if (studio) store.put<StudioConnection>('metric-studio', { ...studio, status: 'disconnected' })
      return { platform: 'tiktok', connected: false }
    },

    /** What the settings show of every platform's login. */
    async state(workspaceId: string, usage: readonly { channel: string }[]): Promise<JsonRecord> {
      const entries = PLATFORM_IDS.map(async (platform) => {
        const connection = await forPlatform(workspaceId, platform)
        return [
          platform,
          {
            configured: configured(platform),
            ...(sandbox(platform) ? { sandbox: true } : {}),
            metrics: connection && shownConnection(connection),
            scopes: SCOPES_NEEDED[platform],
            today: usage.filter(({ channel }) => channel === platform),
          },
        ] as const
      })
      return Object.fromEntries(await Promise.all(entries))
    },
  }
}
