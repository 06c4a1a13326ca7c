import { useEffect, useRef, useState } from 'react'
import { subscribeChanges } from './live-events.ts'

/** Counts up when the service, which greets everyone, is back after something could not be had of it. */
export function useAnotherTry(): { attempt: number; missed: () => void } {
  const [attempt, setAttempt] = useState(0)
  const isMissing = useRef(false)
  useEffect(
    () =>
      subscribeChanges((frame) => {
        if (frame !== 'hello' || !isMissing.current) return
        isMissing.current = false
        setAttempt((last) => last + 1)
      }),
    [],
  )
  const [missed] = useState(() => () => {
    isMissing.current = true
  })
  return { attempt, missed }
}
