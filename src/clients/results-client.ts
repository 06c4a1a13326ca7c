import { isRecord, type JsonRecord, recordsOf } from '../models/core/json.ts'
import type { ResultPlatform } from '../models/results/result-types.ts'
import type { ResultsState } from '../models/results/results-state.ts'
import { type LiveSync, NO_NUMBERS } from '../models/results/sync-status.ts'
import { desktopBridge } from './desktop-bridge.ts'
import { apiRequest } from './json-request.ts'
import { userTimeZone } from './user-time-zone.ts'
import { activeWorkspaceId } from './workspace-scope.ts'

const TIMEOUT_MS = 20_000
const REFRESH_MS = 90_000
/** Every platform is asked for every post. */
const SYNC_MS = 180_000

const LISTS = ['posts', 'attempted', 'breakouts']

const ask = <Answer = JsonRecord>(
  path: string,
  body?: JsonRecord,
  timeoutMs = TIMEOUT_MS,
  workspaceId = activeWorkspaceId(),
): Promise<Answer> => apiRequest<Answer>(path, body, { timeoutMs, workspaceId })
const zone = () => encodeURIComponent(userTimeZone())

// Numbers of the brand's own posts.

// Brief: of each post only what pages show.
export const readResults = () =>
  apiRequest<ResultsState>(`results?tz=${zone()}&brief=1`, undefined, { timeoutMs: TIMEOUT_MS, lists: LISTS })

/** What a measurement answers along with its results; an unsound state counts as none. */
function stateOf(answer: { state?: unknown } | null): ResultsState | undefined {
  const state = answer?.state
  return isRecord(state) && LISTS.every((field) => Array.isArray(state[field]))
    ? (state as unknown as ResultsState)
    : undefined
}
/** Answers the state only when something was measured. */
export async function refreshResults(trigger = 'open') {
  const answer = await ask<{
    results?: Partial<Record<ResultPlatform, { status?: string }>>
    state?: unknown
  } | null>('results/refresh', { trigger, tz: userTimeZone(), brief: true }, REFRESH_MS)
  return { results: answer?.results ?? {}, state: stateOf(answer) }
}

export interface ResultsSync {
  results: (LiveSync & { channel: ResultPlatform })[]
  state?: ResultsState
}

/** The desktop program reads TikTok's statistics page, also for an account of which the service has no numbers yet. */
export const readsTikTokStudio = (): boolean => desktopBridge()?.syncTikTokStudio !== undefined

/** A phone gets what the computer has read. */
const ON_COMPUTER = { status: 'ok', code: 'on-computer' } as const

/** Has it read anew. Answers why there are no newer numbers; null if there are, or if the brand has no account there. */
async function readTikTokStudio(workspaceId: string): Promise<Pick<LiveSync, 'status' | 'code'> | null> {
  const bridge = desktopBridge()
  const brand = { workspaceId }
  const known = await bridge?.listAccountProfiles?.(brand).catch(() => null)
  const own = known?.profiles.filter(({ platform }) => platform === 'tiktok').map(({ id }) => id)
  if (!bridge?.syncTikTokStudio) return own?.length ? ON_COMPUTER : null
  const read = async () => {
    const answer = await bridge.syncTikTokStudio?.(brand).catch(() => null)
    return recordsOf(answer?.results).filter(({ profileId }) => !own || own.includes(String(profileId)))
  }
  let results = await read()
  // Whoever asks while it reads hears how that ended: perhaps another brand's accounts, or none that was read lately.
  const isOfOthers = results.every(({ status }) => status === 'fresh')
  if (own?.length && isOfOthers) results = await read()
  const ends = results.map(({ status }) => status)
  if (ends.length === 0 || ends.includes('ok')) return null
  if (ends.includes('login-required')) return { status: 'reauth', code: 'reauth' }
  if (ends.includes('other-account')) return { status: 'account-mismatch', code: 'account-mismatch' }
  if (ends.includes('error')) return { status: 'error', code: 'sync-failed' }
  // A search or a post has TikTok's pages.
  if (ends.includes('busy')) return { status: 'not-refreshed', code: 'busy' }
  return { status: 'never-synced', code: ends.includes('empty') ? NO_NUMBERS : null }
}

export async function syncResults(channels: readonly ResultPlatform[] = []): Promise<ResultsSync> {
  // Reading TikTok's page takes up to half a minute, in which another brand may be opened.
  const brand = activeWorkspaceId()
  const isTikTokWanted = channels.length === 0 || channels.includes('tiktok')
  const failure = isTikTokWanted ? await readTikTokStudio(brand) : null
  const wanted = channels.length > 0 ? { channels } : {}
  const answer = await ask<{ results?: unknown; state?: unknown } | null>(
    'results/sync',
    { ...wanted, tz: userTimeZone(), brief: true },
    SYNC_MS,
    brand,
  )
  const results = recordsOf(answer?.results) as unknown as ResultsSync['results']
  const state = stateOf(answer)
  function endOf({ channel, code }: ResultsSync['results'][number]): typeof failure {
    // The service has none, and knows of no account.
    if (code !== 'tiktok-studio') return channel === 'tiktok' && code === 'not-connected' ? failure : null
    if (!readsTikTokStudio()) return ON_COMPUTER
    // There were some before: its posts were deleted, or its page can't be read any more.
    if (failure?.code === NO_NUMBERS) return { status: 'not-refreshed', code: 'none-found' }
    return failure?.status === 'never-synced' ? null : failure
  }
  return { results: results.map((result) => ({ ...result, ...endOf(result) })), state }
}

// Read-only sign-ins that these numbers come through.

export type MetricPlatform = 'tiktok' | 'instagram' | 'youtube'

export interface MetricConnection {
  /** Whether this installation offers the sign-in. */
  configured?: boolean
  /** TikTok lets only its test account in. */
  sandbox?: boolean
  metrics?: {
    status?: 'connected' | 'reauth'
    displayName?: string
    handle?: string
    source?: 'tiktok-studio'
  } | null
  scopes?: { publish?: string[]; results?: string[]; optional?: string[] }
  /** The brand's posts today, by account. */
  today?: { account?: string; used?: number; cap?: number }[]
}

export interface MetricsFlow {
  id: string
  status: 'starting' | 'awaiting-callback' | 'exchanging' | 'connected' | 'cancelled' | 'error'
  error?: string | null
  /** Given once, when the sign-in begins. */
  authorizationUrl?: string
}

export const readChannels = () =>
  ask<Partial<Record<MetricPlatform, MetricConnection>>>(`channels?tz=${zone()}`)
export const connectMetrics = (platform: MetricPlatform) =>
  ask<MetricsFlow>('channels/metrics/connect', { platform })
export const metricsFlowStatus = (flowId: string) =>
  ask<MetricsFlow>(`channels/metrics/status?id=${encodeURIComponent(flowId)}`)
export const cancelMetricsFlow = (id: string) => ask('channels/metrics/cancel', { id })
export const disconnectMetrics = (platform: MetricPlatform) =>
  ask('channels/metrics/disconnect', { platform })
