import { useEffect, useState } from 'react'
import { subscribeChanges } from '../../clients/live-events.ts'
import type { ImageCollection } from '../../models/collections/image-collection.ts'
import { messageOf } from '../../models/core/app-error.ts'
import { listOf } from '../../models/core/json.ts'
import { readCollections } from './collections-client.ts'

export interface CollectionsState {
  /** Null until they were read for the first time. */
  collections: ImageCollection[] | null
  /** German, of the last read; empty when it went well. */
  error: string
  reload(): Promise<void>
}

/** The brand's collections of photos. Every screen has a list of its own. */
export function useCollections(): CollectionsState {
  const [state, setState] = useState<Omit<CollectionsState, 'reload'>>({ collections: null, error: '' })
  const [reload] = useState(() => async () => {
    try {
      const { collections = null } = await readCollections()
      setState({ collections, error: '' })
    } catch (error) {
      // What was read before stays.
      setState(({ collections }) => ({ collections, error: messageOf(error) }))
    }
  })
  useEffect(() => {
    void reload()
    // Another window may change them, too.
    return subscribeChanges((frame, { kinds }) => {
      if (frame === 'hello' || listOf(kinds).includes('image-collection')) void reload()
    })
  }, [reload])
  return { ...state, reload }
}
