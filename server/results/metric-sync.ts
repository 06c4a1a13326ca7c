import { AppError } from '../../src/models/core/app-error.ts'
import { isFiniteNumber } from '../../src/models/core/numbers.ts'
import { type MetricKey, PLATFORM_IDS, type ResultPlatform } from '../../src/models/results/result-types.ts'
import type { DocumentStore } from '../core/document-store.ts'
import type { MetricConnection } from './metric-connections.ts'
import type { AccountList, MetricProviders } from './metric-providers.ts'
import type { ListedPost } from './platform-answers.ts'
import { classifyProviderError, type Failure, isSignedOut, ProviderError } from './provider-errors.ts'
import { type ListedPublication, measurablePosts } from './published-posts.ts'
import {
  countOf,
  httpsAddress,
  latestByPost,
  type MetricObservation,
  type MetricSnapshot,
  metricsOf,
  plainHandle,
  type RefreshEntry,
  type SyncStatus,
} from './result-records.ts'
import type { Measurement, ResultStore } from './result-store.ts'

// Fetches the numbers of the brand's own posts and stores them. It only reads from the platforms.

export const AUTO_REFRESH_MS = 21_600_000
export const MANUAL_REFRESH_MS = 600_000
const BACKGROUND_SNAPSHOT_MS = 86_400_000
const BACKGROUND_RETRY_MS = 10_800_000
const BACKGROUND_CHECK_MS = 600_000
const NETWORK_WAIT_MS = 60_000

/** Whether what is known of a fetch still holds: somebody may have signed in anew since it failed. */
export function isOfLogin(
  entry: { login?: string | undefined } | null | undefined,
  connection: MetricConnection | null,
): boolean {
  return !entry?.login || entry.login === connection?.credentialId
}

/** What was fetched of one account says nothing of another that has taken its place. */
export function isOfAccount(
  entry: { accountId?: string | null } | null | undefined,
  connection: MetricConnection | null,
): boolean {
  return entry?.accountId === undefined || (entry.accountId || null) === (connection?.accountId || null)
}

export const LIST_SOURCES: Record<ResultPlatform, string> = {
  tiktok: 'tiktok-video-list',
  instagram: 'instagram-media-list',
  youtube: 'youtube-uploads',
}

type RefreshResult =
  | { status: 'no-posts' | 'not-connected' }
  | { status: 'fresh'; at: string | null }
  | { status: 'account-mismatch'; code: 'account-mismatch'; skipped: number }
  | { status: 'ok'; saved: number }
  | Failure

interface SyncResult {
  channel: ResultPlatform
  status: SyncStatus
  code: string | null
  saved: number
  limit: number | null
  complete: boolean | null
  accountId: string | null
  at: string
  /** Some posts have no detailed numbers this time. */
  partial?: boolean
  insights?: AccountList['insights']
}

interface SyncRun {
  status: 'ok' | 'partial' | 'failed' | 'not-connected'
  results: SyncResult[]
  at: string
}

interface MetricSyncOptions {
  store: DocumentStore
  results: ResultStore
  providers: MetricProviders
  connectionOf: (workspaceId: string, platform: ResultPlatform) => Promise<MetricConnection | null>
  /** The platform takes the connection's login no more. */
  needsSignIn: (connection: MetricConnection) => void
  /** Whoever renames their account stays signed in. */
  takeName: (connection: MetricConnection, handle: string) => void
  publications: () => readonly ListedPublication[]
  /** Looks for posts that just began to do unusually well. */
  detectBreakouts: (workspaceId: string) => Promise<unknown>
  now: () => number
}

export function createMetricSync({
  store,
  results,
  providers,
  connectionOf,
  needsSignIn,
  takeName,
  publications,
  detectBreakouts,
  now,
}: MetricSyncOptions) {
  const isoNow = () => new Date(now()).toISOString()
  const connectionFor = (workspaceId: string, platform: ResultPlatform) =>
    connectionOf(workspaceId, platform).catch(() => null)
  const syncs = new Map<string, Promise<SyncRun>>()
  /** When the background last tried a channel: a try that stored nothing counts, too. */
  const backgroundTries = new Map<string, number>()
  let background: Promise<{ workspaceId: string; channels: ResultPlatform[]; status: string }[]> | undefined
  let lastCheck = 0

  /** The settings offer the way back in, too. */
  function failureOf(error: unknown, connection: MetricConnection): Failure {
    // Where a token couldn't be renewed, the connection has judged that itself.
    if (error instanceof ProviderError && isSignedOut(error)) needsSignIn(connection)
    return classifyProviderError(error)
  }

  // Posts that went out through Radarez.

  async function measureChannel(
    workspaceId: string,
    channel: ResultPlatform,
    waitMs: number,
  ): Promise<{ result: RefreshResult; entry?: RefreshEntry }> {
    const posts = measurablePosts(publications(), workspaceId).filter((post) => post.channel === channel)
    if (posts.length === 0) return { result: { status: 'no-posts' } }
    const connection = await connectionFor(workspaceId, channel)
    if (!connection) return { result: { status: 'not-connected' } }
    if (connection.source === 'tiktok-studio') {
      return { result: { status: 'fresh', at: connection.lastImportAt ?? null } }
    }
    // A platform is never asked for another account's posts. Those that it lists are its own, whatever its name was.
    const handle = plainHandle(connection.handle)
    const listed = new Set(
      results
        .observations(workspaceId)
        .filter((each) => each.channel === channel && each.accountId === connection.accountId)
        .map(({ platformId }) => platformId),
    )
    const own = posts.filter(
      ({ expectedHandle, platformId }) =>
        !handle || !expectedHandle || plainHandle(expectedHandle) === handle || listed.has(platformId),
    )
    if (own.length === 0) {
      const code = 'account-mismatch'
      return { result: { status: code, code, skipped: posts.length } }
    }
    const known = results.refreshRecord(workspaceId).platforms[channel]
    const previous = isOfAccount(known, connection) ? known : undefined
    const accountId = connection.accountId || null
    const at = now()
    if (previous?.at && Math.abs(at - Date.parse(previous.at)) < waitMs) {
      return { result: { status: 'fresh', at: previous.at } }
    }
    try {
      const measured = await providers[channel].measure(own, connection)
      const measurements = own.flatMap(({ publicationId, platformId }): Measurement[] => {
        const found = measured.get(platformId)
        return found ? [{ publicationId, channel, platformId, ...found }] : []
      })
      store.transaction(
        () => {
          results.addSnapshots(measurements, { workspaceId, accountId, at, provenance: 'platform-api' })
          for (const { platformId, metrics } of measurements) {
            results.recordDaily({ workspaceId, channel, accountId, platformId, metrics, at })
          }
        },
        { durable: true },
      )
      const saved = measurements.length
      return {
        result: { status: 'ok', saved },
        entry: { at: new Date(at).toISOString(), status: 'ok', saved, accountId },
      }
    } catch (error) {
      const failure = failureOf(error, connection)
      const login = connection.credentialId ?? undefined
      return { result: failure, entry: { ...previous, ...failure, errorAt: isoNow(), login, accountId } }
    }
  }

  /** Measures what was published through Radarez, at most every few hours unless the user asks. */
  async function refresh({ workspaceId, trigger }: { workspaceId: string; trigger?: unknown }) {
    const waitMs = trigger === 'manual' ? MANUAL_REFRESH_MS : AUTO_REFRESH_MS
    const outcome: Partial<Record<ResultPlatform, RefreshResult>> = {}
    for (const channel of PLATFORM_IDS) {
      const { result, entry } = await measureChannel(workspaceId, channel, waitMs)
      outcome[channel] = result
      if (!entry) continue
      results.updateRefresh(workspaceId, ({ platforms }) => ({
        platforms: { ...platforms, [channel]: entry },
      }))
    }
    return outcome
  }

  // Everything that the account has posted, wherever it was made.

  /** What Instagram leaves out today keeps its latest number, whichever way that came. */
  function withEarlierInsights(
    row: ListedPost,
    earlier: MetricObservation | undefined,
    measured: MetricSnapshot | undefined,
    observedAt: string,
  ): Pick<MetricObservation, 'metrics' | 'reach' | 'insightsAt'> {
    const metrics = metricsOf(row.metrics)
    const reach = countOf(row.reach)
    const readAt = row.insights === 'ok' ? observedAt : null
    const listed = earlier?.archived ? undefined : earlier
    const isLater = (measured?.observedAt ?? '') > (listed?.insightsAt ?? '')
    const [latest, before] = isLater
      ? [measured?.metrics, listed?.metrics]
      : [listed?.metrics, measured?.metrics]
    const known = (key: MetricKey) => metrics[key] ?? latest?.[key] ?? before?.[key] ?? null
    return {
      metrics: { ...metrics, views: known('views'), shares: known('shares'), saves: known('saves') },
      reach: reach ?? listed?.reach ?? null,
      insightsAt: readAt ?? listed?.insightsAt ?? null,
    }
  }

  function observationOf(
    row: ListedPost,
    { earlier, measured }: { earlier?: MetricObservation; measured?: MetricSnapshot },
    place: Pick<MetricObservation, 'workspaceId' | 'channel' | 'accountId' | 'handle' | 'observedAt'>,
  ): MetricObservation {
    const { workspaceId, channel, accountId, observedAt } = place
    const base: MetricObservation = {
      id: `${workspaceId}:${channel}:${accountId}:${row.platformId}`,
      platformId: row.platformId,
      ...place,
      // After a new name, its earlier ones are known by the posts that had them.
      handle: earlier?.handle ?? place.handle,
      title: row.title || null,
      publishedAt: row.publishedAt || null,
      url: row.url || null,
      thumbnailUrl: httpsAddress(row.thumbnailUrl),
      metrics: metricsOf(row.metrics),
      source: LIST_SOURCES[channel],
    }
    if (channel === 'instagram') {
      const { mediaId = null, mediaType = null, productType = null, insights = null } = row
      const numbers = withEarlierInsights(row, earlier, measured, observedAt)
      return { ...base, mediaId, mediaType, productType, insights, ...numbers }
    }
    if (channel !== 'youtube') return base
    const durationSeconds = isFiniteNumber(row.durationSeconds) ? row.durationSeconds : null
    return { ...base, isShort: row.isShort === true, durationSeconds }
  }

  /** Stores a list whole, and puts away what the platform no longer shows. */
  function storeList(
    { rows, complete }: AccountList,
    place: Pick<MetricObservation, 'workspaceId' | 'channel' | 'accountId' | 'handle' | 'observedAt'>,
  ): void {
    const { workspaceId, channel, accountId, observedAt } = place
    const known = new Map(
      results
        .observations(workspaceId)
        .filter((each) => each.channel === channel && each.accountId === accountId)
        .map((each) => [each.platformId, each]),
    )
    const measured = latestByPost(results.snapshots(workspaceId))
    const listed = new Set(rows.map(({ platformId }) => platformId))
    const times = rows.map(({ publishedAt }) => publishedAt ?? '').filter(Boolean)
    const oldest = times.sort()[0]
    store.transaction(
      () => {
        for (const row of rows) {
          const before = {
            earlier: known.get(row.platformId),
            measured: measured.get(`${channel}:${row.platformId}`),
          }
          const observation = observationOf(row, before, place)
          store.put('metric-observation', observation)
          results.recordDaily({ ...observation, at: Date.parse(observedAt) })
        }
        for (const observation of known.values()) {
          if (observation.archived || listed.has(observation.platformId)) continue
          const { publishedAt } = observation
          // Beyond the end of an incomplete list, a missing post is only an older one.
          const isGone = complete || (oldest !== undefined && publishedAt !== null && publishedAt >= oldest)
          if (isGone) {
            store.put('metric-observation', { ...observation, archived: true, archivedAt: observedAt })
          }
        }
      },
      { durable: true },
    )
  }

  async function syncChannel(channel: ResultPlatform, workspaceId: string): Promise<SyncResult> {
    const ended = (status: SyncStatus, code: string | null, more: Partial<SyncResult> = {}): SyncResult => ({
      channel,
      status,
      code,
      saved: 0,
      limit: null,
      complete: null,
      accountId: null,
      at: isoNow(),
      ...more,
    })
    const connection = await connectionFor(workspaceId, channel)
    if (!connection) return ended('not-connected', 'not-connected')
    const accountId = connection.accountId || null
    if (connection.source === 'tiktok-studio') {
      const at = connection.lastImportAt ?? isoNow()
      return ended('ok', 'tiktok-studio', { accountId, at, complete: false })
    }
    const failed = ({ status, code }: Failure): SyncResult => {
      const result = ended(status, code, { accountId })
      const login = connection.credentialId ?? undefined
      if (accountId) results.saveSync(workspaceId, channel, { status, code, at: result.at, accountId, login })
      return result
    }
    if (connection.status === 'reauth') return failed({ status: 'reauth', code: 'reauth' })
    if (!accountId) return failed({ status: 'error', code: 'account-unknown' })

    let list: AccountList
    try {
      list = await providers[channel].list(connection)
    } catch (error) {
      return failed(failureOf(error, connection))
    }
    const at = isoNow()
    const handle = list.handle || connection.handle || null
    if (handle && handle !== connection.handle) takeName(connection, handle)
    storeList(list, { workspaceId, channel, accountId, handle, observedAt: at })
    const { rows, limit, complete, insights } = list
    const partial = insights && (insights.stoppedBy !== null || insights.received < insights.requested)
    const code = insights?.stoppedBy ? 'insights-rate-limited' : partial ? 'insights-partial' : null
    const stored = { status: 'ok' as const, code, saved: rows.length, limit, complete, accountId, at }
    results.saveSync(workspaceId, channel, { ...stored, partial })
    return { channel, ...stored, ...(insights ? { partial, insights } : {}) }
  }

  /** For callers that know TikTok alone and expect a failure to be thrown. */
  async function syncTikTok({ workspaceId }: { workspaceId: string }) {
    const { status, code, at, saved, limit, complete, accountId } = await syncChannel('tiktok', workspaceId)
    if (status === 'not-connected') return { status, code, saved }
    if (status === 'ok') return { at, status, saved, limit, complete, accountId }
    const message =
      code === 'not-configured'
        ? 'TikTok-Synchronisierung ist nicht verfügbar.'
        : 'TikTok-Synchronisierung fehlgeschlagen.'
    throw new AppError(message, { code: code ?? undefined })
  }

  async function syncNow(workspaceId: string, channels: readonly ResultPlatform[]): Promise<SyncRun> {
    const settled = await Promise.all(
      channels.map((channel) =>
        syncChannel(channel, workspaceId).catch((error): SyncResult => {
          const { code } = error as { code?: unknown }
          return {
            channel,
            status: 'error',
            code: typeof code === 'string' ? code : 'sync-failed',
            saved: 0,
            limit: null,
            complete: null,
            accountId: null,
            at: isoNow(),
          }
        }),
      ),
    )
    const isOk = settled.some(({ status }) => status === 'ok')
    const hasFailed = settled.some(({ status }) => status !== 'ok' && status !== 'not-connected')
    try {
      results.prune(workspaceId, now())
      if (isOk) await detectBreakouts(workspaceId)
    } catch {
      // The numbers are stored; the next sync tidies up and looks again.
    }
    const status = hasFailed ? (isOk ? 'partial' : 'failed') : isOk ? 'ok' : 'not-connected'
    return { status, results: settled, at: isoNow() }
  }

  /** Lists the connected accounts anew. The same request, made twice at once, asks the platforms once. */
  function sync({
    workspaceId,
    channels = [],
  }: {
    workspaceId: string
    channels?: readonly string[]
  }): Promise<SyncRun> {
    const named = PLATFORM_IDS.filter((id) => channels.includes(id))
    const wanted = named.length > 0 ? named : PLATFORM_IDS
    const key = `${workspaceId}:${wanted.join()}`
    const running = syncs.get(key)
    if (running) return running
    const work = syncNow(workspaceId, wanted).finally(() => syncs.delete(key))
    syncs.set(key, work)
    return work
  }

  // Once a day without anybody asking.

  /** Notes the try. */
  async function isDue(workspaceId: string, channel: ResultPlatform): Promise<boolean> {
    const connection = await connectionFor(workspaceId, channel)
    if (!connection || connection.status === 'reauth') return false
    const at = now()
    const sync = results.refreshRecord(workspaceId).sync?.[channel]
    const isKnown = isOfLogin(sync, connection) && isOfAccount(sync, connection)
    const last = Date.parse((isKnown && sync?.at) || '') || 0
    const account = `${workspaceId}:${channel}:${connection.accountId}`
    const lastTry = backgroundTries.get(account) ?? 0
    const isLate =
      Math.abs(at - last) >= BACKGROUND_SNAPSHOT_MS && Math.abs(at - lastTry) >= BACKGROUND_RETRY_MS
    if (isLate) backgroundTries.set(account, at)
    return isLate
  }

  /** A computer that just woke up has no network yet, and the next try would be a day away. */
  async function syncOnNetwork(workspaceId: string, channels: readonly ResultPlatform[]): Promise<SyncRun> {
    const run = await sync({ workspaceId, channels })
    const unanswered = run.results.filter(({ code }) => code === 'provider-error')
    if (unanswered.length === 0) return run
    await new Promise((resolve) => setTimeout(resolve, NETWORK_WAIT_MS).unref())
    return sync({ workspaceId, channels: unanswered.map(({ channel }) => channel) })
  }

  async function runInBackground(workspaceIds: readonly string[]) {
    const due: { workspaceId: string; channels: ResultPlatform[] }[] = []
    for (const workspaceId of workspaceIds) {
      const channels: ResultPlatform[] = []
      for (const channel of PLATFORM_IDS) if (await isDue(workspaceId, channel)) channels.push(channel)
      if (channels.length > 0) due.push({ workspaceId, channels })
    }
    const ran = []
    for (const { workspaceId, channels } of due) {
      const { status } = await syncOnNetwork(workspaceId, channels)
      // What the lists didn't reach, under its own rule of how often.
      await refresh({ workspaceId }).catch(() => {})
      ran.push({ workspaceId, channels, status })
    }
    return ran
  }

  async function backgroundSnapshot(workspaceIds: readonly string[], { force = false } = {}) {
    if (!background) {
      if (!force && Math.abs(now() - lastCheck) < BACKGROUND_CHECK_MS)
        return { ran: [], skipped: 'checked-recently' }
      lastCheck = now()
      background = runInBackground([...new Set(workspaceIds)]).finally(() => {
        background = undefined
      })
    }
    return { ran: await background }
  }

  return { refresh, sync, syncTikTok, backgroundSnapshot }
}
