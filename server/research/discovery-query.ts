import { clamp } from '../../src/models/core/numbers.ts'
import { isConcept } from '../../src/models/discover/concept-types.ts'
import {
  DISCOVERY_SCOPES,
  DISCOVERY_SORTS,
  type DiscoveryQuery,
} from '../../src/models/discover/discovery-answer.ts'
import { RADAR_TABS } from '../../src/models/discover/radar.ts'
import { normalizeFacetSelection, RADAR_FACETS } from '../../src/models/discover/radar-taxonomy.ts'

const leastViews: Readonly<Record<string, string>> = { all: '', '50k': '50000', '100k': '100000' }
const usualLeastViews = '1000000'

/** Reads what the Discover page asks for. Nothing is refused: what can't be read falls back to its usual value. */
export function normalizeDiscoveryQuery(params: URLSearchParams): DiscoveryQuery {
  const text = (name: string, length: number) => (params.get(name) ?? '').slice(0, length)
  const flag = (name: string) => ['1', 'true', 'yes'].includes(text(name, 10).toLowerCase())
  const oneOf = <Value extends string>(name: string, values: readonly Value[], usual: Value) =>
    values.find((value) => value === text(name, 20)) ?? usual
  const whole = (name: string, usual: number, least: number, most: number) => {
    const value = Number.parseInt(params.get(name) ?? '', 10)
    return Number.isNaN(value) ? usual : clamp(value, least, most)
  }
  const ids = (name: string, most: number) => {
    const found = (params.get(name) ?? '').split(',').map((id) => id.trim())
    return [...new Set(found.filter((id) => /^[\w-]{1,80}$/.test(id)))].slice(0, most)
  }
  const concept = text('concept', 20)
  const jobId = text('jobId', 80)
  return {
    q: text('q', 500).trim(),
    scope: oneOf('scope', DISCOVERY_SCOPES, 'search'),
    sort: oneOf('sort', DISCOVERY_SORTS, 'views'),
    minViews: params.has('minViews')
      ? leastCount(params.get('minViews'))
      : (leastViews[text('minPreset', 10)] ?? usualLeastViews),
    minLikes: leastCount(params.get('minLikes')),
    includeRelated: flag('includeRelated'),
    onlyPreview: flag('onlyPreview'),
    preset: flag('preset'),
    savedIds: ids('saved', 1000),
    page: whole('page', 1, 1, 100_000),
    pageSize: whole('pageSize', 12, 1, 240),
    extraLimit: whole('extraLimit', 24, 0, 240),
    jobId: /^[\w-]{1,80}$/.test(jobId) ? jobId : '',
    radar: flag('radar'),
    tab: oneOf('tab', RADAR_TABS, 'all'),
    ids: ids('ids', 24),
    facets: normalizeFacetSelection(
      Object.fromEntries(RADAR_FACETS.map((facet) => [facet, text(facet, 30)])),
    ),
    concept: isConcept(concept) ? concept : '',
    mix: flag('mix'),
    onlyJob: flag('onlyJob'),
  }
}

function leastCount(text: string | null): string {
  const least = text?.trim() ? Number(text) : Number.NaN
  return Number.isFinite(least) && least >= 0 ? String(least) : ''
}

/** Everything that changes what is found; which page of it is shown does not. */
export function discoverySearchKeyParts(query: DiscoveryQuery): unknown[] {
  const { scope, facets } = query
  return [
    scope,
    query.q,
    query.includeRelated,
    scope === 'saved' ? query.savedIds : [],
    scope === 'ids' ? query.ids : [],
    query.minViews,
    query.minLikes,
    query.onlyPreview,
    query.sort,
    query.preset,
    query.radar,
    query.tab,
    ...RADAR_FACETS.map((facet) => facets[facet]),
    query.concept,
    query.mix,
    query.onlyJob,
  ]
}
