import { useRef, useState } from 'react'
import { messageOf } from '../../models/core/app-error.ts'
import type { Pin } from '../../models/pinterest/pinterest-dom.ts'
import { searchPictures } from './collections-client.ts'

/** What is looked for: words, or a board by its address. */
export type PictureQuery = { query: string } | { boardUrl: string }

export interface PictureSearchState {
  /** Null before the first search. */
  query: PictureQuery | null
  pins: Pin[]
  /** The next page to load; null when there is none. */
  nextPage: number | null
  loading: boolean
  needsLogin: boolean
  limited: boolean
  /** German. */
  error: string
}

const NOTHING: PictureSearchState = {
  query: null,
  pins: [],
  nextPage: null,
  loading: false,
  needsLogin: false,
  limited: false,
  error: '',
}

/** Looks for pictures, page by page. A new search takes the place of one that still runs. */
export function usePictureSearch() {
  const [state, setState] = useState(NOTHING)
  /** Answers of earlier searches have nowhere to go. */
  const latest = useRef<PictureSearchState['query']>(null)
  const loadingPage = useRef(-1)

  async function load(query: PictureQuery, page: number): Promise<void> {
    if (latest.current !== query || loadingPage.current === page) return
    loadingPage.current = page
    setState((last) => ({ ...last, loading: true, error: '' }))
    try {
      const found = await searchPictures({ ...query, page })
      if (latest.current !== query) return
      setState((last) => {
        const known = new Set(last.pins.map(({ id }) => id))
        return {
          ...last,
          pins: [...last.pins, ...found.pins.filter(({ id }) => !known.has(id))],
          nextPage: found.more && !found.needsLogin ? page + 1 : null,
          needsLogin: found.needsLogin,
          limited: page === 0 ? Boolean(found.limited) : last.limited,
          loading: false,
        }
      })
    } catch (error) {
      if (latest.current !== query) return
      const message = messageOf(error) || 'Pinterest-Suche fehlgeschlagen.'
      setState((last) => ({ ...last, loading: false, nextPage: null, error: message }))
    } finally {
      if (latest.current === query) loadingPage.current = -1
    }
  }

  return {
    ...state,
    search(wanted: PictureQuery): void {
      const query = { ...wanted }
      latest.current = query
      loadingPage.current = -1
      setState({ ...NOTHING, query })
      void load(query, 0)
    },
    loadMore(): void {
      if (state.query && state.nextPage !== null) void load(state.query, state.nextPage)
    },
  }
}
