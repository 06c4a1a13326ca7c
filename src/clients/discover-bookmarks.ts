import { useEffect, useState } from 'react'
import { activeWorkspaceId, workspaceKey } from './workspace-scope.ts'

const KEY = 'vazuved-research:bookmarks'
const CHANGED = 'radarez:discover-bookmarks'

export interface DiscoverBookmarks {
  /** Keys of posts, the latest last. */
  ids: string[]
  has(key: string): boolean
  /** Unless it is said how it is to be, as it is not now. */
  toggle(key: string, isSaved?: boolean): void
  /** German; empty when all went well. */
  error: string
}

function readBookmarks(workspaceId: string): string[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(workspaceKey(KEY, workspaceId)) ?? '[]')
    return Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : []
  } catch {
    return []
  }
}

/** The captured posts that the user wants to find again. Every brand has its own. */
export function useDiscoverBookmarks(): DiscoverBookmarks {
  const [workspaceId] = useState(activeWorkspaceId)
  const [ids, setIds] = useState(() => readBookmarks(workspaceId))
  const [error, setError] = useState('')
  useEffect(() => {
    const read = () => setIds(readBookmarks(workspaceId))
    window.addEventListener(CHANGED, read)
    window.addEventListener('storage', read)
    return () => {
      window.removeEventListener(CHANGED, read)
      window.removeEventListener('storage', read)
    }
  }, [workspaceId])

  return {
    ids,
    error,
    has: (key) => ids.includes(key),
    toggle(key, isSaved) {
      if (!key) return
      const stored = readBookmarks(workspaceId)
      const others = stored.filter((id) => id !== key)
      const next = (isSaved ?? !stored.includes(key)) ? [...others, key] : others
      try {
        localStorage.setItem(workspaceKey(KEY, workspaceId), JSON.stringify(next))
        setIds(next)
        setError('')
        window.dispatchEvent(new Event(CHANGED))
      } catch {
        setError('Merkliste konnte in diesem Browser nicht gespeichert werden.')
      }
    },
  }
}
