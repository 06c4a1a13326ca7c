import { useEffect, useState, useSyncExternalStore } from 'react'

const STORAGE_KEY = 'radarez:editor-rail-collapsed'
const NARROW_WINDOW = '(max-width: 1080px)'

export interface RailLayout {
  collapsed: boolean
  /** Shown whole above the content, while there is no room for it beside. */
  peeking: boolean
  toggle: () => void
  endPeek: () => void
}

/** The user's choice counts where there is room; a narrow window, the editor or a guide collapses the rail by itself. */
export function useRailLayout(page: string, needsRoom: boolean): RailLayout {
  const narrow = useNarrowWindow() || needsRoom
  const [chosen, setChosen] = useState(readChoice)
  /** The page above which the whole rail was called up; another page hides it again. */
  const [peekedAt, setPeekedAt] = useState('')
  const peeking = narrow && peekedAt === page

  useEffect(() => {
    try {
      localStorage.setItem(STORAGE_KEY, chosen ? '1' : '0')
    } catch {
      // The choice then lasts until the page is closed.
    }
  }, [chosen])

  return {
    collapsed: narrow ? !peeking : chosen,
    peeking,
    toggle: () => (narrow ? setPeekedAt(peeking ? '' : page) : setChosen(!chosen)),
    endPeek: () => setPeekedAt(''),
  }
}

function readChoice(): boolean {
  try {
    return localStorage.getItem(STORAGE_KEY) === '1'
  } catch {
    return false
  }
}

function useNarrowWindow(): boolean {
  return useSyncExternalStore(subscribeNarrow, () => window.matchMedia(NARROW_WINDOW).matches)
}

function subscribeNarrow(listener: () => void): () => void {
  const query = window.matchMedia(NARROW_WINDOW)
  query.addEventListener('change', listener)
  return () => query.removeEventListener('change', listener)
}
