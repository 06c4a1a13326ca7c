import { useEffectEvent, useLayoutEffect } from 'react'
import { isTopLayer, pushLayer } from './layer-stack.ts'

/**
 * For what lies over the page and is no dialog, popover or sheet of the kit: "Back" closes it, and so does Escape
 * where `onEscape` is given.
 */
export function useLayer(open: boolean, close: () => void, onEscape?: (event: KeyboardEvent) => void): void {
  const left = useEffectEvent(() => close())
  const escaped = useEffectEvent((event: KeyboardEvent) => onEscape?.(event))
  useLayoutEffect(() => {
    if (!open) return
    const layer = { leave: () => left() }
    const leaveStack = pushLayer(layer)
    const listener = (event: KeyboardEvent) => {
      if (event.key === 'Escape' && isTopLayer(layer)) escaped(event)
    }
    window.addEventListener('keydown', listener, true)
    return () => {
      leaveStack()
      window.removeEventListener('keydown', listener, true)
    }
  }, [open])
}
