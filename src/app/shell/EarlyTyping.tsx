import { type RefObject, useEffectEvent, useLayoutEffect } from 'react'

/**
 * Stands in for a search that is still loading: what is typed meanwhile is kept for it, and does nothing to the page
 * behind. Enter chooses nothing, since there is nothing to be seen yet.
 */
export function EarlyTyping({ typed, onClose }: { typed: RefObject<string>; onClose: () => void }): null {
  const pressed = useEffectEvent((event: KeyboardEvent) => {
    const { key, altKey, ctrlKey, metaKey } = event
    if (metaKey || (ctrlKey && !altKey)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    if (key === 'Escape') onClose()
    else if (key === 'Backspace') typed.current = typed.current.slice(0, -1)
    else if (key.length === 1) typed.current += key
  })
  useLayoutEffect(() => {
    const listener = (event: KeyboardEvent) => pressed(event)
    window.addEventListener('keydown', listener, true)
    return () => window.removeEventListener('keydown', listener, true)
  }, [])
  return null
}
