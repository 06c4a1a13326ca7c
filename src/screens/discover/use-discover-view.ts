import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { type ScopedStorage, scopedStorage } from '../../clients/workspace-scope.ts'
import { recordOf } from '../../models/core/json.ts'
import { isConcept } from '../../models/discover/concept-types.ts'
import { type DroppedFilter, withDropped } from './narrowing.ts'
import { DEFAULT_VORLAGEN_VIEW, type DiscoverView, loadVorlagenView, saveVorlagenView } from './view-state.ts'

const SCROLL_REST_MS = 100
const CONCEPT_KEY = 'radarez:discover-concepts'

/** Everything that decides which posts the page shows, and how. */
export interface DiscoverState extends DiscoverView {
  /** Empty for all. */
  concept: string
  /** Concepts take turns. */
  mix: boolean
  /** The text in the field above the saved posts. */
  bookmarkFilter: string
  /** Let go by the page, because nothing was left. */
  dropped: DroppedFilter[]
}

export interface DiscoverPage {
  state: DiscoverState
  /** Whatever changes the results begins them anew, unless the change says how far they go. */
  change: (change: Partial<DiscoverState>) => void
  /** Null where the browser keeps nothing. */
  storage: ScopedStorage | null
  /** The page was here before. */
  restored: boolean
}

/** These leave the results as they are. */
const apart: readonly string[] = ['searchValue', 'jobId', 'secondMetric', 'dropped', 'scrollY', 'presetQuery']

/** These decide what there is for filters to narrow. */
const rangeKeys = [
  ...(['presetQuery', 'jobId', 'linkFocus', 'scope', 'includeRelated'] as const),
  ...(['minPreset', 'minViews', 'minLikes', 'onlyPreview'] as const),
]

export function useDiscoverView(keyword: string): DiscoverPage {
  const [storage] = useState(openStorage)
  const [stored] = useState(() => loadVorlagenView(storage))
  const [state, setState] = useState<DiscoverState>(() => ({
    ...(stored ?? { ...DEFAULT_VORLAGEN_VIEW, searchValue: keyword }),
    // The page has one radar tab.
    radarTab: 'all',
    bookmarkFilter: '',
    dropped: [],
    ...readConceptChoice(storage),
  }))
  const scrollY = useRef(stored?.scrollY ?? 0)
  const { concept, mix, bookmarkFilter: _filter, dropped: _dropped, ...view } = state
  const save = useEffectEvent(() => saveVorlagenView(storage, { ...view, scrollY: scrollY.current }))

  // biome-ignore lint/correctness/useExhaustiveDependencies: every change of the view is stored
  useEffect(() => {
    save()
  }, [state])
  useEffect(() => writeConceptChoice(storage, { concept, mix }), [storage, concept, mix])
  useEffect(() => {
    let timer = 0
    // Asking in every frame would have the page laid out twice.
    const scrolled = () => {
      clearTimeout(timer)
      timer = window.setTimeout(() => {
        scrollY.current = window.scrollY
      }, SCROLL_REST_MS)
    }
    window.addEventListener('scroll', scrolled, { passive: true })
    return () => {
      clearTimeout(timer)
      window.removeEventListener('scroll', scrolled)
      save()
    }
  }, [])

  return {
    // Whoever types a topic sees what is stored on it, and the post of their link again once the field is empty.
    state: state.presetQuery === null ? state : { ...state, linkFocus: '' },
    storage,
    restored: stored !== null,
    change: (change) => setState((current) => changedState(current, change)),
  }
}

export function changedState(current: DiscoverState, change: Partial<DiscoverState>): DiscoverState {
  const startsAnew = Object.keys(change).some((key) => !apart.includes(key))
  const isOther =
    change.dropped?.length === 0 || rangeKeys.some((key) => key in change && change[key] !== current[key])
  const isNarrowed = 'facets' in change || 'concept' in change
  return {
    ...current,
    ...(startsAnew && { page: 1 }),
    ...(isNarrowed ? { dropped: [] } : isOther && withDropped(current)),
    ...change,
  }
}

function openStorage(): ScopedStorage | null {
  try {
    return scopedStorage(localStorage)
  } catch {
    return null
  }
}

type ConceptChoice = Pick<DiscoverState, 'concept' | 'mix'>

function readConceptChoice(storage: ScopedStorage | null): ConceptChoice {
  try {
    const { concept, mix } = recordOf(JSON.parse(storage?.getItem(CONCEPT_KEY) ?? '{}'))
    return { concept: isConcept(concept) ? concept : '', mix: mix !== false }
  } catch {
    return { concept: '', mix: true }
  }
}

function writeConceptChoice(storage: ScopedStorage | null, { concept, mix }: ConceptChoice): void {
  try {
    storage?.setItem(CONCEPT_KEY, JSON.stringify({ concept: isConcept(concept) ? concept : '', mix }))
  } catch {
    // The next visit then starts with everything.
  }
}

/** Back to where the page was left, once its first posts are there. */
export function useScrollRestore(scrollY: number, hasAnswer: boolean): void {
  const restored = useRef(scrollY <= 0)
  useEffect(() => {
    if (!hasAnswer || restored.current) return
    restored.current = true
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => window.scrollTo({ top: scrollY, left: 0, behavior: 'instant' }))
    })
    return () => cancelAnimationFrame(frame)
  }, [hasAnswer, scrollY])
}
