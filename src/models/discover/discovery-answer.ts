import type { JsonRecord } from '../core/json.ts'
import type { ConceptCounts } from './concepts.ts'
import type { Radar, RadarTab } from './radar.ts'
import type { FacetCounts, FacetSelection } from './radar-taxonomy.ts'

// What the Discover page asks of `GET /api/posts`, and what it gets.

export const DISCOVERY_SCOPES = Object.freeze(['search', 'all', 'saved', 'ids'] as const)
/** A topic, every captured post, the saved ones, or those that are named. */
export type DiscoveryScope = (typeof DISCOVERY_SCOPES)[number]

export const DISCOVERY_SORTS = Object.freeze([
  'views',
  'likes',
  'shares',
  'saves',
  'outlier',
  'velocity',
] as const)
export type DiscoverySort = (typeof DISCOVERY_SORTS)[number]

export interface DiscoveryQuery {
  q: string
  scope: DiscoveryScope
  sort: DiscoverySort
  /** Lower bounds as text; the empty text means none. */
  minViews: string
  minLikes: string
  includeRelated: boolean
  onlyPreview: boolean
  /** Opened from a saved search. */
  preset: boolean
  savedIds: string[]
  page: number
  pageSize: number
  /** How many entries each of the lists beside the page holds. */
  extraLimit: number
  jobId: string
  /** Whether every post carries its radar record. */
  radar: boolean
  tab: RadarTab
  ids: string[]
  /** The empty text chooses nothing. */
  facets: FacetSelection
  /** A concept, or the empty text. */
  concept: string
  mix: boolean
  /** Only what the named search has found. */
  onlyJob: boolean
}

/** The card of a captured post. */
export type DiscoveryPost = JsonRecord & { id: string; radar?: Radar }

/** Found by the running search, but still without a measurement or below the asked reach. */
export interface EmergingPost {
  post: DiscoveryPost
  /** Its views are still unknown. */
  pending: boolean
}

export interface DiscoveryCounts {
  /** All that the brand has collected, on whatever topic. */
  stored?: number
  /** Posts of the scope, for a topic its best hundred. */
  matches: number
  /** Those that also pass bounds, tab, facets and concept. */
  eligible: number
  found: number
  withPreview: number
  missingPreview: number
  eligibleWithoutPreview: number
  hiddenByMetrics: number
  unknownViews: number
  hiddenWithoutPreview: number
  emerging: number
  emergingWithPreview: number
  emergingMissingPreview: number
}

export interface DiscoveryAnswer {
  /** One page of posts that have a picture. */
  items: DiscoveryPost[]
  total: number
  /** The page that is served, which exists. */
  page: number
  pageSize: number
  pages: number
  counts: DiscoveryCounts
  /** Posts per radar tab; only with `radar`. */
  tabs?: Record<RadarTab, number>
  /** Posts per value of each facet; only with `radar`. */
  facets?: FacetCounts
  /** Posts per concept. */
  concepts: ConceptCounts
  /** Results without a picture. */
  missing: DiscoveryPost[]
  emerging: EmergingPost[]
  emergingMissing: EmergingPost[]
  /** Captured posts of the brand. */
  libraryCount: number
  query: Omit<DiscoveryQuery, 'savedIds' | 'jobId'> & { jobId: string | null; savedCount: number }
  workspaceId: string
}
