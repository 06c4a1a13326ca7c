import { useEffect, useState } from 'react'
import { isRecord, recordOf } from '../../models/core/json.ts'
import type { ResultPost } from '../../models/results/result-types.ts'
import {
  type FilterInput,
  filterPosts,
  normalizeFilters,
  type ResultsFilters,
  SORT_KEYS,
  type SortKey,
} from '../../models/results/results-model.ts'

const STORED = 'radarez:results-filters'
const OPEN_EVENT = 'radarez:results-open'

export const EVERYTHING: ResultsFilters = { period: 'all', platform: 'all', source: 'all', accounts: 'brand' }

export interface ResultsSort {
  key: SortKey
  dir: 'asc' | 'desc'
}

function storedFilters(): ResultsFilters | null {
  try {
    const stored: unknown = JSON.parse(sessionStorage.getItem(STORED) ?? 'null')
    return isRecord(stored) ? normalizeFilters(stored) : null
  } catch {
    return null
  }
}

/** What is shown and in which order; the assistant may choose, too. */
export function useResultsFilters(posts: readonly ResultPost[], nowMs: number) {
  /** Null until somebody chose. */
  const [chosen, setChosen] = useState(storedFilters)
  const [sort, setSort] = useState<ResultsSort>({ key: 'date', dir: 'desc' })

  const usual = normalizeFilters()
  // Who hasn't posted lately sees older posts rather than none.
  const isTooShort = !chosen && posts.length > 0 && filterPosts(posts, usual, nowMs).length === 0
  const filters = chosen ?? (isTooShort ? { ...usual, period: 'all' as const } : usual)

  function choose(next: FilterInput): void {
    const normal = normalizeFilters(next)
    setChosen(normal)
    try {
      sessionStorage.setItem(STORED, JSON.stringify(normal))
    } catch {
      // The choice then ends with the visit.
    }
  }

  useEffect(() => {
    const opened = (event: Event) => {
      const { filters: wanted, sort: key } = recordOf((event as CustomEvent).detail)
      if (isRecord(wanted)) setChosen(normalizeFilters(wanted))
      const known = SORT_KEYS.find((each) => each === key)
      if (known) setSort({ key: known, dir: 'desc' })
    }
    window.addEventListener(OPEN_EVENT, opened)
    return () => window.removeEventListener(OPEN_EVENT, opened)
  }, [])

  return { filters, choose, sort, setSort }
}
