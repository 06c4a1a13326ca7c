import { useEffect, useState } from 'react'
import { requestId } from '../../clients/workspace-scope.ts'
import {
  loadDiscoveryPresets,
  type SavedSearch,
  type StoredSearches,
  saveDiscoveryPresets,
  upsertDiscoveryPreset,
} from './saved-searches.ts'
import type { DiscoverPage } from './use-discover-view.ts'
import type { Research } from './use-research.ts'

export interface SavedSearches extends StoredSearches {
  name: string
  setName: (name: string) => void
  /** What has just happened, as a German text with its values. */
  status: { text: string; name: string }
  clearStatus: () => void
  save: () => void
  load: (id: string | undefined) => void
  remove: (id: string) => void
}

const noStatus = { text: '', name: '' }

/** The searches that the user has given a name. */
export function useSavedSearches(
  { state, change, storage }: DiscoverPage,
  research: Research,
): SavedSearches {
  const [stored, setStored] = useState(() => loadDiscoveryPresets(storage))
  const [name, setName] = useState('')
  const [status, setStatus] = useState(noStatus)
  const [problem, setProblem] = useState('')
  const { submitting } = research.task
  useEffect(() => {
    if (submitting) setStatus(noStatus)
  }, [submitting])

  useEffect(() => {
    // Another window has saved or removed one.
    const read = () => setStored(loadDiscoveryPresets(storage))
    window.addEventListener('storage', read)
    return () => window.removeEventListener('storage', read)
  }, [storage])

  /** Begins with what is stored now: another window may have saved meanwhile. */
  function alter(change: (presets: SavedSearch[]) => SavedSearch[], failure: string): boolean {
    setStatus(noStatus)
    setProblem('')
    const now = loadDiscoveryPresets(storage)
    if (!now.writable) {
      setProblem(now.error)
      return false
    }
    try {
      setStored({ presets: saveDiscoveryPresets(storage, change(now.presets)), writable: true, error: '' })
      return true
    } catch (error) {
      setProblem((error instanceof Error && error.message) || failure)
      return false
    }
  }

  return {
    ...stored,
    error: problem || stored.error,
    name,
    setName,
    status,
    clearStatus: () => setStatus(noStatus),
    save() {
      const { ranking, minPreset, minViews, minLikes, includeRelated, onlyPreview, searchValue } = state
      let saved: SavedSearch | undefined
      const isSaved = alter((presets) => {
        const filters = { ranking, minPreset, minViews, minLikes, includeRelated, onlyPreview }
        const next = upsertDiscoveryPreset(presets, { id: requestId(), name, query: searchValue, filters })
        saved = next.preset
        return next.presets
      }, 'Die Suche konnte nicht gespeichert werden.')
      if (!isSaved || !saved) return
      setName(saved.name)
      setStatus({ text: '„{v0}“ gespeichert.', name: saved.name })
    },
    load(id) {
      const preset = stored.presets.find((other) => other.id === id)
      if (!preset || research.task.active || research.task.submitting) return
      research.apply(preset.query, preset.query)
      change({ ...preset.filters, page: 1 })
      setName(preset.name)
      setProblem('')
      setStatus({
        text: '„{v0}“ geladen. Passende gespeicherte Slideshows werden angezeigt.',
        name: preset.name,
      })
    },
    remove(id) {
      const isRemoved = alter(
        (presets) => presets.filter((preset) => preset.id !== id),
        'Die Suche konnte nicht entfernt werden.',
      )
      if (!isRemoved) return
      setName('')
      setStatus({ text: 'Gespeicherte Suche entfernt. Deine Slideshows bleiben erhalten.', name: '' })
    },
  }
}
