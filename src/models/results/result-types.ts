// What the service tells about the brand's own posts. A number that a platform doesn't give is null, never 0.

export const PLATFORM_IDS = ['tiktok', 'instagram', 'youtube'] as const
export type ResultPlatform = (typeof PLATFORM_IDS)[number]

export const PLATFORM_NAMES: Readonly<Record<ResultPlatform, string>> = {
  tiktok: 'TikTok',
  instagram: 'Instagram',
  youtube: 'YouTube',
}

export const METRIC_KEYS = ['views', 'likes', 'comments', 'shares', 'saves'] as const
export type MetricKey = (typeof METRIC_KEYS)[number]
export type PostMetrics = Record<MetricKey, number | null>

export const METRIC_LABELS: Readonly<Record<MetricKey, string>> = {
  views: 'Aufrufe',
  likes: 'Likes',
  comments: 'Kommentare',
  shares: 'Geteilt',
  saves: 'Speicherungen',
}

export const PERIODS = [7, 28, 90] as const
export type PeriodDays = (typeof PERIODS)[number]

export interface ViewsPoint {
  at: string
  views: number
}

export type ScoreReason =
  | ''
  | 'no-data'
  | 'no-date'
  | 'young'
  | 'few-posts'
  | 'zero-baseline'
  | 'no-views'
  | 'zero-median'
  | 'imported'

export type HookKind = 'question' | 'number' | 'how-why' | 'personal' | 'statement'

export interface PostTemplate {
  kind?: string | null
  id?: string | null
  name?: string | null
  nameEn?: string | null
}

export interface ResultPost {
  /** One per post and platform; stays the same across measurements. */
  stableKey: string
  channel: ResultPlatform
  publishedAt?: string | null
  metrics?: Partial<PostMetrics> | null
  origin?: 'radarez' | 'imported'
  external?: boolean
  /** False when the account belongs to another brand, null when nobody knows. */
  brandAccount?: boolean | null
  /** False where the platform's id of the post is unknown. */
  measurable?: boolean
  score?: number | null
  scoreReason?: ScoreReason
  /** How many other posts the score compares with, and their median. */
  baselineN?: number
  medianViews?: number | null
  /** What the post had reached when each period before the present one ended. */
  periodBaseline?: Partial<Record<PeriodDays, PostMetrics | null>> | null
  series?: ViewsPoint[]
  publicationId?: string | null
  platformId?: string | null
  draftId?: string | null
  title?: string | null
  hook?: string | null
  url?: string | null
  thumbnail?: string | null
  observedAt?: string | null
  source?: string | null
  accountKey?: string | null
  expectedHandle?: string | null
  /** Where the channel's accounts have no handle. */
  accountName?: string
  template?: PostTemplate | null
  format?: string | null
  hookKind?: HookKind | null
  look?: string | null
  made?: 'automation' | 'manual' | null
  automation?: { id: string; name?: string | null } | null
  mediaType?: string | null
  isShort?: boolean
  reach?: number | null
}

export type ConnectionStatus =
  'ok' | 'never-synced' | 'not-connected' | 'reauth' | 'rate-limited' | 'error' | 'account-mismatch'

export interface SyncEntry {
  status?: ConnectionStatus
  code?: string | null
  at?: string
  okAt?: string | null
  saved?: number | null
  partial?: boolean
  /** Whether the import listed every post of the account. */
  complete?: boolean
  /** The most posts that one import reads. */
  limit?: number | null
  accountId?: string | null
}

export interface PlatformInfo {
  status?: ConnectionStatus
  connected?: boolean
  configured?: boolean
  source?: string | null
  provides?: MetricKey[]
  handle?: string | null
  displayName?: string | null
  connectedAt?: string | null
  /** The platform's test mode: only released test accounts have numbers. */
  sandbox?: boolean
  scopeMissing?: string[]
  measuredOwn?: number
  lastOkAt?: string | null
  lastRefresh?: { at?: string } | null
  sync?: SyncEntry | null
  brand?: {
    match: boolean | null
    handle: string | null
    expected: string[]
    otherBrands: { id: string; name: string }[]
  } | null
}

export type PlatformInfos = Partial<Record<ResultPlatform, PlatformInfo>>

export function isResultPlatform(value: unknown): value is ResultPlatform {
  return PLATFORM_IDS.some((id) => id === value)
}

/** Undefined for an unknown time. */
export function timeOf(post: Pick<ResultPost, 'publishedAt'>): number | undefined {
  const ms = Date.parse(post.publishedAt ?? '')
  return Number.isNaN(ms) ? undefined : ms
}

/** Undefined for a number that the platform didn't give. */
export function metricOf(post: Pick<ResultPost, 'metrics'>, key: MetricKey): number | undefined {
  const value = post.metrics?.[key]
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined
}
