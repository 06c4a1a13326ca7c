import type { TextValues } from '../../locales/translate.ts'
import { compactNumber } from '../../models/core/display-values.ts'
import { type JsonRecord, recordOf } from '../../models/core/json.ts'
import { conceptLabel, isConcept } from '../../models/discover/concept-types.ts'
import { RADAR_TAB_LABELS } from '../../models/discover/radar.ts'
import {
  type FacetCounts,
  FORMAT_LABELS,
  HOOK_LABELS,
  PROMOTES_LABELS,
  RADAR_FACETS,
  type RadarFacet,
  SLIDE_LABELS,
} from '../../models/discover/radar-taxonomy.ts'
import type { DiscoverScope, DiscoverView, ReachPreset } from './view-state.ts'

/** What of a view narrows its results. */
export type Narrowing = Pick<
  DiscoverView,
  'facets' | 'minPreset' | 'minViews' | 'minLikes' | 'onlyPreview' | 'includeRelated' | 'scope'
>

export const noFacets: DiscoverView['facets'] = { format: '', hook: '', slides: '', promotes: '' }

const leastViews: Readonly<Record<ReachPreset, string>> = {
  all: '',
  '50k': '50000',
  '100k': '100000',
  '1m': '1000000',
}

/** Zero asks for nothing: it would leave out every post that nobody has measured. */
export const leastCount = (typed: string): string => String(Number(typed) || '')

/** A typed least count goes before the preset. */
export function activeMinViews({ minViews, minPreset }: Pick<Narrowing, 'minViews' | 'minPreset'>): string {
  return minViews === '' ? leastViews[minPreset] : leastCount(minViews)
}

export const FACET_HEADINGS: Readonly<Record<RadarFacet, string>> = {
  format: 'Format',
  hook: 'Hook',
  slides: 'Slides',
  promotes: 'Bewirbt',
}

const facetLabels: Readonly<Record<RadarFacet, Readonly<Record<string, string>>>> = {
  format: FORMAT_LABELS,
  hook: HOOK_LABELS,
  slides: SLIDE_LABELS,
  promotes: PROMOTES_LABELS,
}

const facetLabel = (facet: RadarFacet, value: string) => facetLabels[facet][value] ?? value

export interface FacetOption {
  value: string
  label: string
  count: number
}

/** What there is to choose. A chosen value stays, so that it can be let go again. */
export function facetOptions(
  facet: RadarFacet,
  counts: Partial<FacetCounts>[RadarFacet] = {},
  selected = '',
): FacetOption[] {
  return Object.keys(facetLabels[facet])
    .toSorted((a, b) => Number(a === 'unknown') - Number(b === 'unknown'))
    .map((value) => ({ value, label: facetLabel(facet, value), count: counts[value] ?? 0 }))
    .filter(({ value, count }) => count > 0 || value === selected)
}

export interface ActiveFilter {
  id: string
  /** German. */
  label: string
  values?: TextValues
  /** What the view takes on when the filter goes. */
  clear: Partial<Narrowing>
}

export function activeFilterList(narrowing: Narrowing, locale = 'de-DE'): ActiveFilter[] {
  const { facets, minLikes, onlyPreview, includeRelated, scope } = narrowing
  const views = activeMinViews(narrowing)
  const compact = (count: string) => compactNumber(Number(count), locale)
  const filters: (ActiveFilter | false)[] = [
    ...RADAR_FACETS.map(
      (facet) =>
        facets[facet] !== '' && {
          id: facet,
          label: facetLabel(facet, facets[facet]),
          clear: { facets: { ...facets, [facet]: '' } },
        },
    ),
    Number(views) > 0 && {
      id: 'views',
      label: 'ab {value} Aufrufen',
      values: { value: compact(views) },
      clear: { minViews: '', minPreset: 'all' },
    },
    Number(minLikes) > 0 && {
      id: 'likes',
      label: 'ab {value} Likes',
      values: { value: compact(minLikes) },
      clear: { minLikes: '' },
    },
    onlyPreview && { id: 'preview', label: 'Nur mit Bildvorschau', clear: { onlyPreview: false } },
    !includeRelated && { id: 'related', label: 'Ohne ähnliche Themen', clear: { includeRelated: true } },
    scope === 'all' && {
      id: 'scope',
      label: 'Alle erfassten Themen',
      clear: { scope: 'search' as DiscoverScope },
    },
  ]
  return filters.filter((filter) => filter !== false)
}

/** A filter that the page let go because nothing was left. */
export interface DroppedFilter {
  key: string
  value: string
  /** German. */
  label: string
}

/** What was let go for one topic, or one reach, says nothing of the next: there, it narrows again. */
export function withDropped<
  View extends Pick<Selection, 'facets' | 'concept'> & { dropped: DroppedFilter[] },
>({ facets, concept, dropped }: View): Pick<View, 'facets' | 'concept' | 'dropped'> {
  const { concept: own = concept, ...others } = Object.fromEntries(
    dropped.map(({ key, value }) => [key, value]),
  )
  return { facets: { ...facets, ...others }, concept: own, dropped: [] }
}

interface Selection {
  radarTab: string
  facets: DiscoverView['facets']
  concept: string
}

/** Whether an answer belongs to what is chosen now, and not to an earlier choice. */
function answersSelection(query: JsonRecord, { radarTab, facets }: Selection): boolean {
  const answered = recordOf(query.facets)
  return (
    (query.tab ?? 'all') === radarTab &&
    RADAR_FACETS.every((facet) => (answered[facet] ?? '') === facets[facet])
  )
}

/** The next filter to let go, when a topic has posts but the filters leave none of them. */
export function relaxOneFilter(
  { query, counts }: { query?: JsonRecord | undefined; counts: { found?: number; matches?: number } },
  selection: Selection,
): { dropped: DroppedFilter; change: Partial<Selection> } | null {
  if (!query || !answersSelection(query, selection)) return null
  if ((counts.found ?? 0) > 0 || counts.matches === 0) return null
  const { concept, facets, radarTab } = selection
  if (concept && query.concept === concept) {
    const label = isConcept(concept) ? conceptLabel(concept) : concept
    return { dropped: { key: 'concept', value: concept, label }, change: { concept: '' } }
  }
  const facet = (['slides', 'hook', 'format', 'promotes'] as const).find((name) => facets[name])
  if (facet) {
    const value = facets[facet]
    return {
      dropped: { key: facet, value, label: facetLabel(facet, value) },
      change: { facets: { ...facets, [facet]: '' } },
    }
  }
  if (radarTab === 'all') return null
  const labels: Readonly<Record<string, string>> = RADAR_TAB_LABELS
  return {
    dropped: { key: 'tab', value: radarTab, label: labels[radarTab] ?? radarTab },
    change: { radarTab: 'all' },
  }
}
