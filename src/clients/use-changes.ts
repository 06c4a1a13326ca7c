import { useEffect, useEffectEvent } from 'react'
import { subscribeChanges } from './live-events.ts'

/** Tells when the service has written a record of one of these kinds, whoever asked it to. */
export function useChangesOf(kinds: readonly string[], onChange: () => void, isNeeded = true): void {
  const tell = useEffectEvent((changed: readonly unknown[] | null) => {
    if (!changed || kinds.some((kind) => changed.includes(kind))) onChange()
  })
  useEffect(() => {
    if (!isNeeded) return
    return subscribeChanges((frame, news) => {
      // Whoever was away, as a window in the background is, is greeted, but not told what they missed.
      if (frame === 'hello') tell(null)
      else if (Array.isArray(news.kinds)) tell(news.kinds)
    })
  }, [isNeeded])
}
