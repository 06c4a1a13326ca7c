import { useEffect, useState } from 'react'
import { findDrafts } from './draft-reads.ts'

const TYPING_PAUSE_MS = 120

/** The ids of slideshows whose texts hold these words; undefined while nothing is searched for or known yet. */
export function useFoundDrafts(words: string): ReadonlySet<string> | undefined {
  const [found, setFound] = useState<{ words: string; ids: ReadonlySet<string> }>()
  useEffect(() => {
    if (!words) return
    const ended = new AbortController()
    const timer = setTimeout(() => {
      findDrafts(words, ended.signal).then(
        (ids) => setFound({ words, ids: new Set(ids) }),
        () => {
          // Titles are found without the service.
        },
      )
    }, TYPING_PAUSE_MS)
    return () => {
      clearTimeout(timer)
      ended.abort()
    }
  }, [words])
  return found?.words === words ? found.ids : undefined
}
