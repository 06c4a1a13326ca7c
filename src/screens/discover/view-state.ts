import type { ScopedStorage } from '../../clients/workspace-scope.ts'
import { clipText } from '../../models/core/clip-text.ts'
import { type JsonRecord, recordOf } from '../../models/core/json.ts'
import { clamp, isFiniteNumber } from '../../models/core/numbers.ts'
import { textForm } from '../../models/core/text.ts'
import type { RadarFacet } from '../../models/discover/radar-taxonomy.ts'

// Where someone was on the Discover page. Every brand has its own place.

export const SCOPES = ['search', 'saved', 'all', 'creators'] as const
export type DiscoverScope = (typeof SCOPES)[number]

export const RANKINGS = ['velocity', 'views', 'saves', 'likes', 'shares'] as const
export type Ranking = (typeof RANKINGS)[number]

export const REACH_PRESETS = ['all', '50k', '100k', '1m'] as const
export type ReachPreset = (typeof REACH_PRESETS)[number]

export type SecondMetric = 'saves' | 'likes'

export interface DiscoverView {
  searchValue: string
  /** A search in what is stored already; null follows the latest search on the platform. */
  presetQuery: string | null
  /** The latest topic search. */
  jobId: string
  scope: DiscoverScope
  radarTab: string
  /** The empty text narrows nothing. */
  facets: Record<RadarFacet, string>
  ranking: Ranking
  minPreset: ReachPreset
  /** Typed digits, or nothing. */
  minViews: string
  minLikes: string
  includeRelated: boolean
  onlyPreview: boolean
  /** How many portions of cards are shown. */
  page: number
  /** The post of a link that was read: only this one shows. */
  linkFocus: string
  scrollY: number
  secondMetric: SecondMetric
}

const KEY = 'radarez:vorlagen-view:v1'
const LONGEST_QUERY = 200
const MOST_PORTIONS = 500
const LOWEST_SCROLL = 200_000

export function normalizeVorlagenView(value: unknown): DiscoverView {
  const view = recordOf(value)
  const facets = recordOf(view.facets)
  const query = (given: unknown) => (typeof given === 'string' ? clipText(given, LONGEST_QUERY) : null)
  const facet = (name: RadarFacet, length: number) => {
    const chosen = facets[name]
    return typeof chosen === 'string' ? chosen.slice(0, length) : ''
  }
  const digits = (given: unknown) => (/^\d{0,12}$/.test(textForm(given)) ? textForm(given) : '')
  const name = (given: unknown, length: number) =>
    new RegExp(`^[\\w-]{1,${length}}$`).test(textForm(given)) ? textForm(given) : ''
  return {
    searchValue: query(view.searchValue) ?? '',
    presetQuery: query(view.presetQuery),
    jobId: name(view.jobId, 80),
    scope: oneOf(SCOPES, view.scope, 'search'),
    radarTab: name(view.radarTab, 30) || 'all',
    facets: {
      format: facet('format', 60),
      hook: facet('hook', 60),
      slides: facet('slides', 20),
      promotes: facet('promotes', 60),
    },
    ranking: oneOf(RANKINGS, view.ranking, 'views'),
    minPreset: oneOf(REACH_PRESETS, view.minPreset, 'all'),
    minViews: digits(view.minViews),
    minLikes: digits(view.minLikes),
    includeRelated: view.includeRelated !== false,
    onlyPreview: view.onlyPreview === true,
    page: Number.isInteger(view.page) ? clamp(Number(view.page), 1, MOST_PORTIONS) : 1,
    linkFocus: /^\d{8,30}$/.test(textForm(view.linkFocus)) ? textForm(view.linkFocus) : '',
    scrollY: isFiniteNumber(view.scrollY) ? clamp(Math.round(view.scrollY), 0, LOWEST_SCROLL) : 0,
    secondMetric: view.secondMetric === 'likes' ? 'likes' : 'saves',
  }
}

export const DEFAULT_VORLAGEN_VIEW: Readonly<DiscoverView> = Object.freeze(normalizeVorlagenView({}))

export function loadVorlagenView(storage: ScopedStorage | null): DiscoverView | null {
  try {
    const stored = storage?.getItem(KEY)
    return stored ? normalizeVorlagenView(JSON.parse(stored)) : null
  } catch {
    return null
  }
}

export function saveVorlagenView(storage: ScopedStorage | null, view: DiscoverView | JsonRecord): boolean {
  try {
    storage?.setItem(KEY, JSON.stringify({ ...normalizeVorlagenView(view), savedAt: Date.now() }))
    return true
  } catch {
    return false
  }
}

/** The search that the list shows. An empty preset counts, too. */
export function appliedVorlagenQuery({
  presetQuery = null,
  topicJobKeyword = '',
  keyword = '',
}: {
  presetQuery?: string | null
  topicJobKeyword?: string
  keyword?: string
}): string {
  return presetQuery ?? (topicJobKeyword || keyword)
}

export function oneOf<Value extends string>(
  values: readonly Value[],
  given: unknown,
  otherwise: Value,
): Value {
  return values.find((value) => value === given) ?? otherwise
}
