import type { JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { parseWebAddress } from '../../src/models/core/web-address.ts'
import { publicName } from '../../src/models/publishing/publication-evidence.ts'
import {
  METRIC_KEYS,
  PERIODS,
  type PeriodDays,
  type PostMetrics,
  type ResultPlatform,
} from '../../src/models/results/result-types.ts'
import type { Breakout } from '../../src/models/results/results-state.ts'

// What is stored about the brand's own posts. A number that a platform doesn't give is null, never 0.

export const DAILY_RETENTION_DAYS = 90
const DAY_MS = 86_400_000
/** How far from the end of a period a measurement may lie and still speak for it, in days. */
const PERIOD_TOLERANCE_DAYS: Record<PeriodDays, number> = { 7: 1, 28: 3, 90: 7 }

/** One measurement of a post that was published through Radarez. */
export interface MetricSnapshot {
  id: string
  workspaceId: string
  publicationId: string
  channel: ResultPlatform
  /** For Instagram the short code of the post's address. */
  platformId: string
  accountId: string | null
  observedAt: string
  metrics: PostMetrics
  source: string
  provenance: 'platform-api' | 'tiktok-studio'
  /** Newer measurements have taken its place. */
  archived?: true
}

/** The latest numbers of a post as its platform lists it for the connected account. */
export interface MetricObservation {
  id: string
  workspaceId: string
  channel: ResultPlatform
  platformId: string
  accountId: string
  handle: string | null
  title: string | null
  publishedAt: string | null
  url: string | null
  thumbnailUrl: string | null
  metrics: PostMetrics
  source: string
  observedAt: string
  mediaId?: string | null
  mediaType?: string | null
  productType?: string | null
  reach?: number | null
  insights?: 'ok' | 'unavailable' | 'skipped' | null
  insightsAt?: string | null
  isShort?: boolean
  durationSeconds?: number | null
  /** The platform lists it no longer. */
  archived?: true
  archivedAt?: string
}

/** What a post had reached on one day. Days without a measurement have none. */
export interface DailyPoint extends PostMetrics {
  /** In UTC, `2026-10-27`. */
  day: string
  at: string
  reach: number | null
}

export interface DailyHistory {
  id: string
  workspaceId: string
  channel: ResultPlatform
  accountId: string
  platformId: string
  /** Oldest first, at most one per day. */
  points: DailyPoint[]
  updatedAt: string
}

/** The numbers that the desktop program read in TikTok's own statistics, seen as a connection. */
export interface StudioConnection {
  id: string
  workspaceId: string
  platform: 'tiktok'
  source: 'tiktok-studio'
  status: 'connected' | 'disconnected'
  accountId: string
  handle: string
  displayName: string
  profileId: string | null
  connectedAt: string
  lastImportAt: string
}

export type SyncStatus = 'ok' | 'not-connected' | 'reauth' | 'rate-limited' | 'error'

export interface RefreshEntry {
  /** Of the last success. */
  at?: string
  status: SyncStatus
  saved?: number
  code?: string
  errorAt?: string
  /** The sign-in that failed: with another one, the failure is over. */
  login?: string | undefined
  /** Whose posts were measured; older entries don't say. */
  accountId?: string | null
}

export interface StoredSync {
  status: SyncStatus
  code: string | null
  at: string
  okAt?: string | null
  saved?: number
  limit?: number | null
  complete?: boolean
  partial?: boolean
  accountId: string | null
  /** As of `RefreshEntry`. */
  login?: string | undefined
}

/** When the brand's numbers were fetched, and what became of it. Its id is the brand's. */
export interface RefreshRecord {
  id: string
  platforms: Partial<Record<ResultPlatform, RefreshEntry>>
  sync?: Partial<Record<ResultPlatform, StoredSync>>
  tiktokSync?: StoredSync
  breakouts?: {
    since: string
    seen: Record<string, string>
    recent: Breakout[]
    /** Those that were looked at; older records don't say. */
    accounts?: string[]
  }
}

/** A whole number of at least 0; digits as text count, anything else is unknown. */
export function countOf(value: unknown): number | null {
  const number = typeof value === 'string' && /^\d+$/.test(value) ? Number(value) : value
  return Number.isSafeInteger(number) && Number(number) >= 0 ? Number(number) : null
}

export function metricsOf(values: object | null | undefined): PostMetrics {
  const given = (values ?? {}) as JsonRecord
  return Object.fromEntries(METRIC_KEYS.map((key) => [key, countOf(given[key])])) as PostMetrics
}

/** An ISO time in UTC, or null for what is none. */
export function isoTime(value: unknown): string | null {
  const ms = typeof value === 'string' ? Date.parse(value) : Number.NaN
  return Number.isNaN(ms) ? null : new Date(ms).toISOString()
}

export function httpsAddress(value: unknown): string | null {
  return typeof value === 'string' && /^https:\/\/\S+$/.test(value) ? value : null
}

export function withoutQuery(address: string): string {
  return parseWebAddress(address) ? address.replace(/[?#].*$/s, '') : address
}

const pathOn = (origin: string, address: unknown): string => {
  const url = parseWebAddress(address)
  return url?.origin === origin ? url.pathname : ''
}

export function tiktokHandleFromUrl(address: unknown): string | null {
  return /^\/@([\w.]+)\//.exec(pathOn('https://www.tiktok.com', address))?.[1]?.toLowerCase() ?? null
}

export function tiktokIdFromUrl(address: unknown): string | null {
  const path = pathOn('https://www.tiktok.com', address)
  return /^\/@[\w.]+\/(?:photo|video)\/(\d{8,25})\/?$/.exec(path)?.[1] ?? null
}

export function instagramCodeFromUrl(address: unknown): string | null {
  const path = pathOn('https://www.instagram.com', address)
  const [, name] = /^\/(?:p|reels?|tv)\/([\w-]+)\/?$/.exec(path) ?? []
  return name ? publicName(name) : null
}

export const plainHandle = (value: string | null | undefined): string =>
  textForm(value).trim().replace(/^@/, '').toLowerCase()

/** Two measurements of one post, of which the newest counts. */
export function latestByPost(snapshots: readonly MetricSnapshot[]): Map<string, MetricSnapshot> {
  const latest = new Map<string, MetricSnapshot>()
  for (const snapshot of snapshots) {
    const key = `${snapshot.channel}:${snapshot.platformId}`
    const known = latest.get(key)
    if (!known || snapshot.observedAt > known.observedAt) latest.set(key, snapshot)
  }
  return latest
}

export const dayOf = (ms: number): string => new Date(ms).toISOString().slice(0, 10)

export function upsertDailyPoint(
  points: readonly DailyPoint[],
  { at, metrics, reach = null }: { at: number; metrics: PostMetrics; reach?: number | null },
  { retentionDays = DAILY_RETENTION_DAYS } = {},
): DailyPoint[] {
  const day = dayOf(at)
  const cutoff = dayOf(at - retentionDays * DAY_MS)
  const kept = points.filter((point) => point.day && point.day !== day && point.day > cutoff)
  const point = { day, at: new Date(at).toISOString(), ...metricsOf(metrics), reach: countOf(reach) }
  return [...kept, point].sort((a, b) => (a.day < b.day ? -1 : 1))
}

/** The measurement nearest to a day; of two at the same distance the earlier one. */
function pointNear(
  points: readonly DailyPoint[],
  targetMs: number,
  toleranceDays: number,
): DailyPoint | null {
  const target = Date.parse(dayOf(targetMs))
  let nearest: { point: DailyPoint; distance: number; days: number } | undefined
  for (const point of points) {
    const days = Math.round((Date.parse(point.day) - target) / DAY_MS)
    const distance = Math.abs(days)
    if (!(distance <= toleranceDays)) continue
    const isNearer = !nearest || distance < nearest.distance
    if (isNearer || (distance === nearest?.distance && days < nearest.days)) {
      nearest = { point, distance, days }
    }
  }
  return nearest?.point ?? null
}

/** What a post of the period before the present one had reached when that period ended. */
export function periodBaselines(
  points: readonly DailyPoint[],
  publishedAt: string | null | undefined,
  now: number,
): Partial<Record<PeriodDays, PostMetrics | null>> | null {
  const published = Date.parse(publishedAt ?? '')
  if (Number.isNaN(published) || points.length === 0) return null
  const entries = PERIODS.filter(
    (days) => published >= now - 2 * days * DAY_MS && published < now - days * DAY_MS,
  ).map((days) => {
    const point = pointNear(points, now - days * DAY_MS, PERIOD_TOLERANCE_DAYS[days])
    return [days, point && metricsOf(point)] as const
  })
  return entries.length > 0 ? Object.fromEntries(entries) : null
}
