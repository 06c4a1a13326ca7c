import { type RefObject, useEffect, useRef, useState } from 'react'
import { showToast } from './toast-stack.ts'

/** False once its screen or dialog was left: whatever it still waits for then leads nobody anywhere. */
export function useIsShown(): RefObject<boolean> {
  const isShown = useRef(true)
  useEffect(() => {
    isShown.current = true
    return () => {
      isShown.current = false
    }
  }, [])
  return isShown
}

/** What went wrong, in the interface's words. Whoever has left the place that shows it gets a notice. */
export function useProblem(): readonly [problem: string, tell: (problem: string) => void] {
  const [problem, setProblem] = useState('')
  const isShown = useIsShown()
  const tell = (message: string) => {
    if (isShown.current) setProblem(message)
    else if (message) showToast({ tone: 'error', message })
  }
  return [problem, tell]
}
