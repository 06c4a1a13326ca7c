export interface Point {
  clientX: number
  clientY: number
}

type Spread = (factor: number, between: Point) => void

/** Two fingers on the element, and on nothing around it. What `begin` answers hears how far they have spread since. */
export function followTwoFingers(element: HTMLElement, begin: () => Spread): () => void {
  let pinch: { distance: number; spread: Spread } | null = null
  const touched = (event: TouchEvent) => {
    const [one, other] = event.touches
    if (!one || !other) {
      pinch = null
      return
    }
    event.preventDefault()
    event.stopPropagation()
    const distance = Math.hypot(one.clientX - other.clientX, one.clientY - other.clientY)
    pinch ??= { distance: Math.max(1, distance), spread: begin() }
    const between = { clientX: (one.clientX + other.clientX) / 2, clientY: (one.clientY + other.clientY) / 2 }
    if (event.type === 'touchmove') pinch.spread(distance / pinch.distance, between)
  }
  const kinds = ['touchstart', 'touchmove', 'touchend', 'touchcancel'] as const
  for (const kind of kinds) element.addEventListener(kind, touched, { passive: false })
  return () => {
    for (const kind of kinds) element.removeEventListener(kind, touched)
  }
}
