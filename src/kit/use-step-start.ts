import { type RefObject, useLayoutEffect, useRef } from 'react'
import { focusQuietly } from './floating/focus.ts'

/**
 * For what stands at the top of a step in a dialog. Whoever goes on to the next step begins there, and hears what it is
 * about: the buttons below stay the same, and in a small window they are far from it.
 */
export function useStepStart<Start extends HTMLElement>(step: unknown): RefObject<Start | null> {
  const start = useRef<Start>(null)
  const shown = useRef(step)
  useLayoutEffect(() => {
    if (shown.current === step) return
    shown.current = step
    focusQuietly(start.current)
    start.current?.scrollIntoView({ block: 'start' })
  }, [step])
  return start
}
