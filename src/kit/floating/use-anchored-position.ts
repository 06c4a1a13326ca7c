import { type RefObject, useEffectEvent, useLayoutEffect, useState } from 'react'
import { type Anchor, anchorElement, anchorRect } from './anchor.ts'
import { type Placement, type PlacementWish, placeAnchored } from './place-anchored.ts'

/** Follows the place of a floating element beside its anchor while `open`. */
export function useAnchoredPosition({
  open,
  anchor,
  floating,
  matchWidth = false,
  side,
  align,
  offset,
  margin,
}: PlacementWish & {
  open: boolean
  anchor: Anchor
  floating: RefObject<HTMLElement | null>
  matchWidth?: boolean
}): Placement | null {
  const [placement, setPlacement] = useState<Placement | null>(null)

  const measure = useEffectEvent(() => {
    const rect = anchorRect(anchor)
    const element = floating.current
    if (!rect || !element) return
    if (matchWidth && rect.width > 0) element.style.minWidth = `${Math.round(rect.width)}px`
    const size = { width: element.offsetWidth, height: element.offsetHeight }
    const next = placeAnchored(rect, size, { side, align, offset, margin })
    setPlacement((current) => (current && samePlace(current, next) ? current : next))
  })
  const anchorToWatch = useEffectEvent(() => anchorElement(anchor))

  useLayoutEffect(() => {
    if (!open) {
      setPlacement(null)
      return
    }
    measure()
    let frame = 0
    const measureSoon = () => {
      frame ||= requestAnimationFrame(() => {
        frame = 0
        measure()
      })
    }
    const sizes = new ResizeObserver(measureSoon)
    for (const element of [floating.current, anchorToWatch()]) if (element) sizes.observe(element)
    window.addEventListener('resize', measureSoon)
    document.addEventListener('scroll', measureSoon, true)
    return () => {
      cancelAnimationFrame(frame)
      sizes.disconnect()
      window.removeEventListener('resize', measureSoon)
      document.removeEventListener('scroll', measureSoon, true)
    }
  }, [open, floating])

  return placement
}

function samePlace(a: Placement, b: Placement): boolean {
  return a.left === b.left && a.top === b.top && a.side === b.side && a.maxHeight === b.maxHeight
}
