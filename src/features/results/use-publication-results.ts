import { useEffect, useState } from 'react'
import { readResults } from '../../clients/results-client.ts'
import { type PublicationResult, publicationResults } from './results-format.ts'

type Results = ReadonlyMap<string, readonly PublicationResult[]>

const nothing: Results = new Map()

/** What each publication of a brand achieved; empty until that is known. */
export function usePublicationResults(workspaceId: string): Results {
  const [known, setKnown] = useState({ of: workspaceId, results: nothing })
  useEffect(() => {
    let isOpen = true
    readResults().then(
      ({ posts }) => {
        if (isOpen) setKnown({ of: workspaceId, results: publicationResults(posts, Date.now()) })
      },
      () => {
        // The history is complete without them.
      },
    )
    return () => {
      isOpen = false
    }
  }, [workspaceId])
  return known.of === workspaceId ? known.results : nothing
}
