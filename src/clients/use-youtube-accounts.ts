import { useEffect, useEffectEvent, useState } from 'react'
import { subscribeChanges } from './live-events.ts'
import {
  invalidateYouTubeAccounts,
  lookAtYouTubeSignIns,
  peekYouTubeAccounts,
  readYouTubeAccounts,
  type YouTubeAccounts,
} from './youtube-accounts-client.ts'

interface Screen {
  workspaceId: string
  readAgain: () => void
}

const screens = new Set<Screen>()
let stopListening: (() => void) | undefined

/** Together they ask once. */
function tellScreens(): void {
  for (const brand of new Set([...screens].map(({ workspaceId }) => workspaceId))) {
    invalidateYouTubeAccounts(brand)
  }
  for (const { readAgain } of [...screens]) readAgain()
}

function watch(screen: Screen): () => void {
  const { workspaceId } = screen
  const wasWatched = [...screens].some((other) => other.workspaceId === workspaceId)
  // What changed while no screen of the brand was open has told nobody.
  if (!wasWatched && peekYouTubeAccounts(workspaceId)) invalidateYouTubeAccounts(workspaceId)
  screens.add(screen)
  stopListening ??= subscribeChanges((frame, { kinds }) => {
    // A new connection to the service may have missed some news.
    if (frame === 'hello' || (Array.isArray(kinds) && kinds.includes('youtube-account'))) tellScreens()
  })
  return () => {
    screens.delete(screen)
    if (screens.size > 0) return
    stopListening?.()
    stopListening = undefined
  }
}

/** Tells of every reading of a brand's channels: the first, and one after each change, whoever made it. */
export function useYouTubeNews(
  workspaceId: string,
  isNeeded: boolean,
  onRead: (accounts: YouTubeAccounts | undefined) => void,
): void {
  const tell = useEffectEvent(onRead)
  useEffect(() => {
    if (!isNeeded) return
    let isCurrent = true
    const read = () =>
      void readYouTubeAccounts({ workspaceId })
        .then(
          (accounts) => isCurrent && tell(accounts),
          () => isCurrent && tell(undefined),
        )
        .then(() => lookAtYouTubeSignIns(workspaceId))
    const stop = watch({ workspaceId, readAgain: read })
    read()
    return () => {
      isCurrent = false
      stop()
    }
  }, [workspaceId, isNeeded])
}

/** A brand's channels as the service knows them now. */
export function useYouTubeAccounts(
  workspaceId: string,
  isNeeded = true,
): { known: YouTubeAccounts | undefined; isLoading: boolean } {
  const [read, setRead] = useState<{ workspaceId: string; known: YouTubeAccounts | undefined }>()
  useYouTubeNews(workspaceId, isNeeded, (accounts) =>
    setRead((last) => ({
      workspaceId,
      // Without an answer, what was known still holds.
      known: accounts ?? (last?.workspaceId === workspaceId ? last.known : undefined),
    })),
  )
  const isRead = read?.workspaceId === workspaceId
  return { known: isRead ? read.known : peekYouTubeAccounts(workspaceId), isLoading: !isRead }
}
