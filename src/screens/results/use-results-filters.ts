import { useEffect, useState } from 'react'
import { useKeptState } from '../../clients/use-kept-state.ts'
import { isRecord, type JsonRecord, recordOf } from '../../models/core/json.ts'
import type { ResultPost } from '../../models/results/result-types.ts'
import {
  type FilterInput,
  normalizeFilters,
  type ResultsFilters,
  SORT_KEYS,
  type SortKey,
  usualFilters,
} from '../../models/results/results-model.ts'

const STORED = 'radarez:results-filters'
const OPEN_EVENT = 'radarez:results-open'

export const EVERYTHING: ResultsFilters = { period: 'all', platform: 'all', source: 'all', accounts: 'brand' }

export interface ResultsSort {
  key: SortKey
  dir: 'asc' | 'desc'
}

interface Choice {
  filters: ResultsFilters
  /** Only from the assistant: it may choose before the page is there. */
  sort?: ResultsSort
}

function choiceOf(filters: JsonRecord, key: unknown): Choice {
  const known = SORT_KEYS.find((each) => each === key)
  return { filters: normalizeFilters(filters), ...(known ? { sort: { key: known, dir: 'desc' } } : {}) }
}

function storedChoice(): Choice | null {
  try {
    const stored: unknown = JSON.parse(sessionStorage.getItem(STORED) ?? 'null')
    return isRecord(stored) ? choiceOf(stored, stored.sort) : null
  } catch {
    return null
  }
}

function storeFilters(filters: ResultsFilters): void {
  try {
    sessionStorage.setItem(STORED, JSON.stringify(filters))
  } catch {
    // The choice then ends with the visit.
  }
}

/** What is shown and in which order; the assistant may choose, too. */
export function useResultsFilters(posts: readonly ResultPost[], nowMs: number) {
  /** Null until somebody chose. */
  const [chosen, setChosen] = useState(() => storedChoice()?.filters ?? null)
  const [ownSort, setOwnSort] = useKeptState<ResultsSort>('results sort', { key: 'date', dir: 'desc' })
  const [askedSort, setAskedSort] = useState(() => storedChoice()?.sort)

  const filters = chosen ?? usualFilters(posts, nowMs)

  function choose(next: FilterInput): void {
    const normal = normalizeFilters(next)
    setChosen(normal)
    storeFilters(normal)
  }

  function sortBy(next: ResultsSort): void {
    setOwnSort(next)
    setAskedSort(undefined)
    // The assistant's order has had its time.
    if (chosen) storeFilters(chosen)
  }

  useEffect(() => {
    const opened = (event: Event) => {
      const { filters: wanted, sort: key } = recordOf((event as CustomEvent).detail)
      const choice = choiceOf(recordOf(wanted), key)
      if (isRecord(wanted)) setChosen(choice.filters)
      if (choice.sort) setAskedSort(choice.sort)
    }
    window.addEventListener(OPEN_EVENT, opened)
    return () => window.removeEventListener(OPEN_EVENT, opened)
  }, [])

  return { filters, choose, sort: askedSort ?? ownSort, sortBy }
}
