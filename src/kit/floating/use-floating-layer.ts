import { type RefObject, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { type Anchor, anchorElement } from './anchor.ts'
import { type DismissScope, useDismissScope } from './dismiss-scope.ts'
import { canTakeFocus, type FocusTarget, focusInitial, returnFocus } from './focus.ts'
import { isTopLayer, type Layer, pushLayer } from './layer-stack.ts'

interface FloatingLayerOptions {
  open: boolean
  surface: RefObject<HTMLElement | null>
  anchor: Anchor | undefined
  autoFocus: boolean
  initialFocus: FocusTarget | undefined
  returnsFocus?: boolean
  onEscape: () => void
  /** Any other key, while nothing lies above the layer. */
  onKey?: (event: KeyboardEvent) => void
  /** Begins with the opening; the returned function ends it. */
  whileOpen?: () => () => void
}

/** What popovers and sheets have in common: a place in the stack, Escape, and the way of the focus in and back. */
export function useFloatingLayer(options: FloatingLayerOptions): DismissScope {
  const { open, surface } = options
  // Null if it was nowhere; undefined before the first opening.
  const focusedBefore = useRef<Element | null>(undefined)
  const scope = useDismissScope(surface)

  const keyPressed = useEffectEvent((event: KeyboardEvent, layer: Layer) => {
    if (event.defaultPrevented || !isTopLayer(layer)) return
    if (event.key !== 'Escape') return options.onKey?.(event)
    event.preventDefault()
    event.stopPropagation()
    options.onEscape()
  })
  const left = useEffectEvent(() => options.onEscape())
  const opened = useEffectEvent(() => {
    // What lies in the layer may have taken the focus already: that is no place to return to.
    const { activeElement } = document
    focusedBefore.current = scope.contains(activeElement) ? null : activeElement
    const layer = { leave: () => left() }
    const leaveStack = pushLayer(layer)
    const end = options.whileOpen?.()
    const listener = (event: KeyboardEvent) => keyPressed(event, layer)
    window.addEventListener('keydown', listener, true)
    if (options.autoFocus && surface.current) focusInitial(surface.current, options.initialFocus)
    return () => {
      leaveStack()
      end?.()
      window.removeEventListener('keydown', listener, true)
    }
  })
  const closed = useEffectEvent(() => {
    const { anchor, returnsFocus = true } = options
    const { current: before } = focusedBefore
    if (!returnsFocus || before === undefined) return
    // It may lie beside another control than the one that opened it. A menu that did so is gone by now.
    returnFocus(scope, canTakeFocus(before) ? before : null, anchorElement(anchor), before)
  })

  useLayoutEffect(() => {
    if (!open) {
      // Once more: while it removes the old state, React itself puts the focus back into the closing layer.
      closed()
      return
    }
    const leave = opened()
    return () => {
      leave()
      closed()
    }
  }, [open])

  return scope
}
