import { useEffect, useEffectEvent, useState } from 'react'
import { resultsPostFromHash } from '../../features/results/results-format.ts'
import type { ResultPost } from '../../models/results/result-types.ts'
import {
  type FilterInput,
  filterPosts,
  isForeignAccount,
  type ResultsFilters,
} from '../../models/results/results-model.ts'
import { EVERYTHING } from './use-results-filters.ts'

interface PostLinkOptions {
  posts: readonly ResultPost[]
  filters: ResultsFilters
  nowMs: number
  onFilters: (filters: FilterInput) => void
}

/** The post that the page was opened for. Filters that hide it give way. */
export function usePostLink({ posts, filters, nowMs, onFilters }: PostLinkOptions): string | null {
  const [link, setLink] = useState(() => ({ key: resultsPostFromHash(location.hash) }))

  useEffect(() => {
    const changed = () => {
      const key = resultsPostFromHash(location.hash)
      // The same post, named again, is shown again.
      if (key) setLink({ key })
    }
    window.addEventListener('hashchange', changed)
    return () => window.removeEventListener('hashchange', changed)
  }, [])

  const found = posts.find(({ stableKey }) => stableKey === link.key)
  const isFound = found !== undefined
  const show = useEffectEvent(() => {
    if (!found) return
    if (!filterPosts([found], filters, nowMs).length) {
      onFilters({ ...EVERYTHING, accounts: isForeignAccount(found) ? 'all' : 'brand' })
    }
    if (location.hash.startsWith('#results?')) history.replaceState(history.state, '', '#results')
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each link, as soon as its post is there
  useEffect(() => {
    if (isFound) show()
  }, [isFound, link])

  return link.key
}
