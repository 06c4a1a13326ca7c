import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { type DiscoverBookmarks, useDiscoverBookmarks } from '../../clients/discover-bookmarks.ts'
import { apiRequest } from '../../clients/json-request.ts'
import { whenCalm } from '../../clients/when-idle.ts'
import { recordsOf } from '../../models/core/json.ts'
import type { DiscoveryAnswer } from '../../models/discover/discovery-answer.ts'
import { type DiscoverParams, useDiscoverySearch } from './discover-search-client.ts'
import { activeFilterList, activeMinViews, leastCount, noFacets, relaxOneFilter } from './narrowing.ts'
import { useOnDeviceRadarLabels } from './on-device-labels.ts'
import type { DiscoverPage, DiscoverState } from './use-discover-view.ts'
import { useScrollRestore } from './use-discover-view.ts'
import type { Research } from './use-research.ts'
import { DEFAULT_VORLAGEN_VIEW } from './view-state.ts'

export const PORTION = 24
export const MOST_CARDS = 240
const MOST_LABELS = 24
/** The service looks for no more at once; the latest stand last. */
const MOST_SAVED = 1000

/** As many cards as are shown at once; the next saved ones follow on request. */
const sheetOf = ({ page }: DiscoverState): number => Math.ceil((PORTION * page) / MOST_CARDS)

export interface FoundPosts {
  result: DiscoveryAnswer | null
  error: string
  loading: boolean
  reload: () => void
  bookmarks: DiscoverBookmarks
  /** Shows other bookmarks than these, and after the last ones the first again; null while all are shown. */
  otherBookmarks: (() => void) | null
  activeFilters: number
  /** The shown search has found nothing yet: these are from earlier ones. */
  isStored: boolean
  /** Nothing was searched for yet, and nothing is narrowed. */
  isStart: boolean
  resetAll: () => void
}

function discoverParams(
  state: DiscoverState,
  research: Research,
  savedIds: readonly string[],
): DiscoverParams {
  const { scope, linkFocus, presetQuery } = state
  const isSaved = scope === 'saved'
  const focus = scope === 'search' ? linkFocus : ''
  const jobId = scope === 'search' && presetQuery === null ? research.searchJobId : ''
  const flag = (on: boolean) => (on ? '1' : '')
  // What a person saved or named shows, whatever they have narrowed their searches to.
  const narrowing = isSaved || focus ? { ...DEFAULT_VORLAGEN_VIEW, concept: '' } : state
  return {
    radar: '1',
    tab: narrowing.radarTab,
    ...narrowing.facets,
    concept: narrowing.concept,
    mix: flag(state.mix),
    ids: focus,
    q: isSaved ? state.bookmarkFilter : research.appliedQuery,
    scope: focus ? 'ids' : scope,
    minViews: activeMinViews(narrowing),
    minLikes: leastCount(narrowing.minLikes),
    sort: state.ranking,
    includeRelated: flag(state.includeRelated),
    onlyPreview: flag(narrowing.onlyPreview),
    saved: isSaved ? savedIds.join(',') : '',
    jobId,
    onlyJob: flag(jobId !== ''),
    preset: flag(presetQuery !== null),
    page: String(sheetOf(state)),
    pageSize: String(Math.min(MOST_CARDS, PORTION * state.page)),
    extraLimit: '0',
  }
}

/** The posts that the page shows, and what it does by itself with every answer. */
export function useFoundPosts({ state, change }: DiscoverPage, research: Research): FoundPosts {
  const bookmarks = useDiscoverBookmarks()
  const { job, searchJobId, task } = research
  const isOwn = job !== null && job.id === searchJobId
  // With every new post, and at its end, the search is asked again for what it has found.
  const progress = isOwn && [task.active || job.status, recordsOf(task.result?.posts).length]
  const [lot, setLot] = useState(0)
  const lots = Math.ceil(bookmarks.ids.length / MOST_SAVED)
  const end = bookmarks.ids.length - (lot % Math.max(1, lots)) * MOST_SAVED
  const params = discoverParams(state, research, bookmarks.ids.slice(Math.max(0, end - MOST_SAVED), end))
  const search = useDiscoverySearch(params, { refreshKey: `${job?.status}:${progress}` })
  const { result, error, loading, reload } = search
  const { scope, linkFocus } = state
  const labelled = useRef(new Set<string>())

  const relax = useEffectEvent((answer: DiscoveryAnswer) => {
    if (scope !== 'search' || linkFocus) return
    const relaxed = relaxOneFilter(answer, state)
    if (relaxed) change({ ...relaxed.change, dropped: [...state.dropped, relaxed.dropped] })
  })
  const requestConceptLabels = useEffectEvent(({ items }: DiscoveryAnswer) => {
    const ids = items
      .filter(({ id, conceptLabel }) => id && !conceptLabel)
      .map(({ id }) => String(id))
      .filter((id) => !labelled.current.has(id))
      .slice(0, MOST_LABELS)
    if (ids.length === 0) return
    for (const id of ids) labelled.current.add(id)
    whenCalm(() =>
      apiRequest('discover/concept-labels', { ids }).catch(() => {
        // The word rules have named the concepts already.
      }),
    )
  })
  useEffect(() => {
    if (!result) return
    relax(result)
    requestConceptLabels(result)
  }, [result])
  useOnDeviceRadarLabels(result?.items ?? [])
  useScrollRestore(state.scrollY, result !== null)

  const activeFilters = activeFilterList(state).length
  const total = result?.total ?? 0
  const otherBookmarks = () => {
    const shown = sheetOf(state) * MOST_CARDS
    const isLast = shown >= total
    if (isLast) setLot(lot + 1)
    change({ page: isLast ? 1 : shown / PORTION + 1 })
    window.scrollTo({ top: 0, behavior: 'instant' })
  }
  // Whoever has never searched gets the start at once: nothing moves when the answer is as empty as expected.
  const isFirstVisit = result === null && research.tabs.tabs.length === 0
  return {
    result,
    error,
    loading,
    reload,
    bookmarks,
    otherBookmarks: scope === 'saved' && (lots > 1 || total > MOST_CARDS) ? otherBookmarks : null,
    activeFilters,
    isStored: params.jobId !== '' && result !== null && result.query?.jobId !== params.jobId,
    isStart:
      scope === 'search' &&
      !linkFocus &&
      !result?.items.length &&
      (!loading || isFirstVisit) &&
      !error &&
      !research.isTopicActive &&
      !research.researching &&
      !result?.counts.matches &&
      activeFilters === 0,
    resetAll: () =>
      change({
        facets: noFacets,
        concept: '',
        minViews: '',
        minLikes: '',
        minPreset: 'all',
        includeRelated: true,
        onlyPreview: false,
        scope: scope === 'all' ? 'search' : scope,
      }),
  }
}
