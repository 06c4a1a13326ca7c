import { type RefObject, useLayoutEffect, useRef } from 'react'
import { PHONE_EDITOR, useEditor } from '../editor-state.ts'

/** The buttons that opened it stay above it. */
const ROOM_ABOVE_PX = 76

/** For what a press opens: on phones it may lie below the edge of the sheet, where nobody looks for it. */
export function useInSight<Part extends HTMLElement>(): RefObject<Part | null> {
  const part = useRef<Part>(null)
  // They come a moment later, and push away what lies below them.
  const hasChecks = useEditor().checks.status !== null
  // biome-ignore lint/correctness/useExhaustiveDependencies: looks again once they are there
  useLayoutEffect(() => {
    const panel = part.current?.closest('.inspector-body')
    if (!part.current || !panel || !matchMedia(PHONE_EDITOR).matches) return
    // Only the panel is scrolled: its sheet may still be on its way up.
    const [shown, wanted] = [panel.getBoundingClientRect(), part.current.getBoundingClientRect()]
    const hidden = wanted.bottom - shown.bottom
    if (hidden > 0) panel.scrollTop += Math.min(hidden, wanted.top - shown.top - ROOM_ABOVE_PX)
  }, [hasChecks])
  return part
}
