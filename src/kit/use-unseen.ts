import { type MouseEvent, useLayoutEffect, useRef } from 'react'
import { isUnseen } from './second-press.ts'
import { presses } from './stray-presses.ts'

const NEW_MS = 1500

/** However long it took, what a press led to comes in under the finger only now. */
function renewPress(): void {
  const [press] = presses
  if (press) press.at = performance.now()
}

/**
 * For the element of what opens as a whole, as a dialog or the editor, or goes on to its next step: whoever presses again
 * on what led there has yet to see what lies there now.
 */
export function useUnseen(step?: unknown) {
  const changedAt = useRef(0)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each step brings something else
  useLayoutEffect(() => {
    changedAt.current = performance.now()
    renewPress()
  }, [step])
  const ignoreUnseen = (event: MouseEvent) => {
    const isNew = event.detail > 0 && performance.now() - changedAt.current < NEW_MS
    if (!isNew || !presses[0]?.control || !isUnseen()) return
    event.preventDefault()
    event.stopPropagation()
  }
  // A slider moves before the click.
  return { onMouseDownCapture: ignoreUnseen, onClickCapture: ignoreUnseen }
}

/** For a button that is busy or disabled until its press is answered: what takes its place shows only then. */
export function useBusyPress(busy: boolean): void {
  useLayoutEffect(() => {
    const control = presses[0]?.control
    if (!busy || !control?.matches(':disabled, [aria-disabled=true]')) return
    return () => {
      // Whoever has pressed elsewhere since means the next press, too.
      if (presses[0]?.control === control) renewPress()
    }
  }, [busy])
}
