import type { RefObject } from 'react'
import type { AnchorRect } from './place-anchored.ts'

interface Point {
  x: number
  y: number
}

/** What a layer is placed against: an element, a reference that holds one, or a point of the window. */
export type Anchor = Element | RefObject<Element | null> | Point | null | undefined

export function resolveAnchor(anchor: Anchor): Element | Point | null {
  if (!anchor) return null
  return 'current' in anchor ? anchor.current : anchor
}

export function anchorElement(anchor: Anchor): Element | null {
  const found = resolveAnchor(anchor)
  return found instanceof Element ? found : null
}

export function anchorRect(anchor: Anchor): AnchorRect | null {
  const found = resolveAnchor(anchor)
  if (!found) return null
  return found instanceof Element ? found.getBoundingClientRect() : new DOMRect(found.x, found.y, 0, 0)
}

/** Where a layer opened from `element` is rendered: inside its dialog or sheet, else at the end of the page. */
export function layerRoot(element: Element | null): Element {
  return element?.closest('.dividaro-modal-host, [data-ds3-layer]') ?? document.body
}
