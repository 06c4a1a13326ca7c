import { useEffect, useEffectEvent } from 'react'
import { subscribeChanges } from './live-events.ts'

/** Tells when the service has written a record of this kind, whoever asked it to. */
export function useChangesOf(kind: string, onChange: () => void, isNeeded = true): void {
  const tell = useEffectEvent(onChange)
  useEffect(() => {
    if (!isNeeded) return
    return subscribeChanges((frame, { kinds }) => {
      if (frame === 'change' && Array.isArray(kinds) && kinds.includes(kind)) tell()
    })
  }, [kind, isNeeded])
}
