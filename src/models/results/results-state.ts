import type { BestTimes } from './best-times.ts'
import type { PlatformInfos, ResultPlatform, ResultPost, SyncEntry } from './result-types.ts'

/** A send whose outcome somebody has to look at. It counts as no post. */
export interface AttemptedPost {
  publicationId: string
  stableKey: string
  title: string
  hook: string
  channel: ResultPlatform
  status: string
  confirmation: string | null
  error: string | null
  reviewRequired: true
}

/** A post that first reached twice what its account usually gets. */
export interface Breakout {
  stableKey: string
  channel: ResultPlatform
  accountId?: string | null
  title: string | null
  /** How many times the usual views. */
  score: number
  views: number | null
  at: string
}

/** What the brand's own posts achieved, as the service tells it. */
export interface ResultsState {
  /** Newest first. */
  posts: ResultPost[]
  attempted: AttemptedPost[]
  platforms: PlatformInfos
  sync: Partial<Record<ResultPlatform, SyncEntry | null>>
  lastSyncAt: string | null
  now: string
  breakouts: Breakout[]
  bestTimes: BestTimes
  bestTimesByChannel: Partial<Record<ResultPlatform, BestTimes>>
}
