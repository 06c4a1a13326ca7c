/*
 * Turns rows read from a TikTok statistics page into stored numbers for one workspace. The
 * function that is handed out checks the handle and the list, reduces the rows to a map keyed by
 * post id, and looks up the known connections before it writes. Connection, observations, daily
 * values, snapshots and sync state are then written inside one store transaction, all with the
 * same moment. The search for breakouts starts only after that transaction, and the answer does
 * not wait for it.
 */
import { AppError } from '../../src/models/core/app-error.ts'
import { recordsOf } from '../../src/models/core/json.ts'
import { oneLine, textForm } from '../../src/models/core/text.ts'
import type { PostMetrics } from '../../src/models/results/result-types.ts'
import { MAX_READ_AGE_MS } from '../../src/models/results/results-model.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { type ListedPublication, measurablePosts } from './published-posts.ts'
import {
  isoTime,
  type MetricObservation,
  metricsOf,
  plainHandle,
  type StudioConnection,
  tiktokHandleFromUrl,
  tiktokIdFromUrl,
  withoutQuery,
} from './result-records.ts'
import type { ResultStore } from './result-store.ts'

/**
 * A longer list is refused as a whole, not cut short: 300 rows pass, 301 throw.
 */
const MAX_ROWS = 300

interface StudioImportOptions {
  store: DocumentStore
  results: ResultStore
  /**
   * Asked anew on each import, so that posts published since the last one can be matched.
   */
  publications: () => readonly ListedPublication[]
  /** The profile of the account that the brand posts to. */
  usualAccount: (workspaceId: string) => string | null | undefined
  /** Looks for posts that just began to do unusually well. */
  detectBreakouts: (workspaceId: string) => Promise<unknown>
  now: () => number
}

/**
 * The unknown fields come unchecked from the caller; each is tested or turned into text before it
 * is stored.
 */
interface StudioRequest {
  workspaceId: string
  handle: unknown
  profileId: unknown
  rows: unknown
}

interface StudioRow {
  platformId: string
  url: string
  title: string | null
  publishedAt: string | null
  metrics: PostMetrics
}

/** Only posts of this very account; their numbers come from a page, so nothing of a row is believed. */
function rowsOf(rows: readonly unknown[], handle: string): Map<string, StudioRow> {
  const kept = new Map<string, StudioRow>()
  for (const { platformId: id, url: address, caption, publishedAt, views, likes, comments } of recordsOf(
    rows,
  )) {
    const platformId = textForm(id)
    const url = withoutQuery(textForm(address))
    // The address must name both the post and the account. A row with the right id but another
    // handle in its address is dropped, without failing the import.
    const isOwn = tiktokIdFromUrl(url) === platformId && tiktokHandleFromUrl(url) === handle
    // The first row of a post wins; later ones with the same id are ignored.
    if (!isOwn || kept.has(platformId)) continue
    // An empty caption becomes null, as the type wants it for a missing title.
    const title = oneLine(caption).slice(0, 300) || null
    const metrics = metricsOf({ views, likes, comments })
    kept.set(platformId, { platformId, url, title, publishedAt: isoTime(publishedAt), metrics })
  }
  return kept
}

/** Takes the numbers that the desktop program read on TikTok's statistics page. */
export function createStudioImport({
  store,
  results,
  publications,
  usualAccount,
  detectBreakouts,
  now,
}: StudioImportOptions) {
  return ({ workspaceId, handle: given, profileId, rows }: StudioRequest) => {
    const handle = plainHandle(textForm(given))
    // The handle becomes part of record ids whose parts are joined by colons, so a colon must not
    // get through.
    if (!/^[a-z0-9_.]{1,50}$/.test(handle)) {
      throw new AppError('Ungültiges TikTok-Konto.', { code: 'invalid-handle' })
    }
    if (!Array.isArray(rows) || rows.length > MAX_ROWS) {
      throw new AppError('Ungültige TikTok-Studio-Liste.', { code: 'invalid-rows' })
    }
    // The clock is read once, so the number and the ISO text stand for the same instant.
    const ms = now()
    const at = new Date(ms).toISOString()
    const accountId = `studio:${handle}`
    const kept = rowsOf(rows, handle)
    // Keeps only receipts whose post is in the map, which is what makes the non-null lookup in the
    // snapshots below hold.
    const receipts = measurablePosts(publications(), workspaceId).filter(
      ({ channel, platformId }) => channel === 'tiktok' && kept.has(platformId),
    )
    // One connection record per workspace: importing a second handle replaces the first, unless
    // the rule below keeps it.
    const id = `${workspaceId}:tiktok`
    const earlier = store.get<StudioConnection>('metric-studio', id)
    const login = store.get('metric-connection', id)
    const hasLogin = login !== null && login.status !== 'disconnected'
    const usual = usualAccount(workspaceId)
    /** While the account that the brand posts to can be read, no other one of the brand takes its place. */
    const isBeside =
      earlier !== null &&
      Boolean(usual) &&
      earlier.profileId === usual &&
      profileId !== usual &&
      ms - Date.parse(earlier.lastImportAt) < MAX_READ_AGE_MS

    store.transaction(
      () => {
        // With usual profile A stored and read recently, an import for profile B leaves this
        // record alone. B's observations are still written, under its own account id.
        if (!isBeside) {
          store.put<StudioConnection>('metric-studio', {
            id,
            workspaceId,
            platform: 'tiktok',
            source: 'tiktok-studio',
            status: 'connected',
            accountId,
            handle,
            displayName: `@${handle}`,
            profileId: textForm(profileId).slice(0, 100) || null,
            connectedAt: (earlier?.accountId === accountId && earlier.connectedAt) || at,
            lastImportAt: at,
          })
        }
        for (const { platformId, url, title, publishedAt, metrics } of kept.values()) {
          const observationId = `${id}:${accountId}:${platformId}`
          const known = store.get<MetricObservation>('metric-observation', observationId)
          // A row without a usable date keeps the date already stored; title and metrics come from
          // this row alone.
          const observation: MetricObservation = {
            id: observationId,
            workspaceId,
            channel: 'tiktok',
            accountId,
            platformId,
            handle,
            title,
            publishedAt: publishedAt ?? known?.publishedAt ?? null,
            url,
            thumbnailUrl: null,
            metrics,
            source: 'tiktok-studio',
            observedAt: at,
          }
          store.put('metric-observation', observation)
          results.recordDaily({ ...observation, at: ms })
        }
        results.addSnapshots(
          receipts.map(({ publicationId, platformId }) => ({
            publicationId,
            channel: 'tiktok',
            platformId,
            metrics: kept.get(platformId)!.metrics,
            source: 'tiktok-studio',
          })),
          { workspaceId, accountId, at: ms, provenance: 'tiktok-studio' },
        )
        // Beside a login of its own, this is no import of that account.
        if (!hasLogin && !isBeside) {
          // Counts the posts kept, not the rows sent: 20 rows with 3 duplicates and 2 foreign
          // posts give 15.
          const saved = kept.size
          const code = 'tiktok-studio'
          const whole = { limit: null, complete: false }
          results.saveSync(workspaceId, 'tiktok', { status: 'ok', code, at, saved, accountId, ...whole })
        }
      },
      { durable: true },
    )
    // The service's own daily sync, which looks too, never falls due beside these readings.
    detectBreakouts(workspaceId).catch(() => {})
    // An empty list, or one with no row of the account, also ends here, with zero saved.
    return { status: 'ok', saved: kept.size, matched: receipts.length, accountId, at }
  }
}
