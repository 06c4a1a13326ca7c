import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { clampZoom, fitZoom, scrollForAnchor, zoomBy } from '../../models/video/timeline-operations.ts'

/** Room for the playhead's head at the start; the style sheet has it, too. */
const EDGE_PX = 8

export interface TimelineScale {
  width: number
  pxPerMs: number
  /** The whole video fills the width, whatever its length. */
  isFitted: boolean
  fit: () => void
  /** One step in or out; what stands at the anchor stays there. */
  zoom: (direction: 1 | -1, anchorMs: number) => void
  /** The moment under a pointer. */
  timeAt: (clientX: number) => number
}

/** How wide a millisecond is. The wheel zooms while Ctrl or ⌘ is held. */
export function useTimelineScale(scroller: RefObject<HTMLDivElement | null>, totalMs: number): TimelineScale {
  const [width, setWidth] = useState(800)
  const [chosen, setChosen] = useState<number | null>(null)
  const nextScroll = useRef<number | null>(null)
  const pxPerMs = chosen === null ? fitZoom(totalMs, width) : clampZoom(chosen, totalMs, width)

  useLayoutEffect(() => {
    const element = scroller.current
    if (!element) return
    const measure = () => setWidth(Math.max(200, element.clientWidth - EDGE_PX - 2))
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [scroller])

  // biome-ignore lint/correctness/useExhaustiveDependencies: scrolls once the new width is drawn
  useLayoutEffect(() => {
    if (nextScroll.current !== null) scroller.current?.scrollTo({ left: nextScroll.current })
    nextScroll.current = null
  }, [pxPerMs])

  const timeAt = (clientX: number) => {
    const content = scroller.current?.firstElementChild
    return content ? Math.max(0, (clientX - content.getBoundingClientRect().left) / pxPerMs) : 0
  }
  const zoomTo = (wanted: number, anchorMs: number) => {
    const next = clampZoom(wanted, totalMs, width)
    const offset = anchorMs * pxPerMs - (scroller.current?.scrollLeft ?? 0)
    nextScroll.current = scrollForAnchor(anchorMs, offset, next)
    setChosen(Math.abs(next - fitZoom(totalMs, width)) < 0.000001 ? null : next)
  }

  const turned = useEffectEvent((event: WheelEvent) => {
    if (!event.ctrlKey && !event.metaKey) return
    event.preventDefault()
    zoomTo(pxPerMs * Math.exp(-0.01 * event.deltaY), timeAt(event.clientX))
  })
  useEffect(() => {
    const element = scroller.current
    element?.addEventListener('wheel', turned, { passive: false })
    return () => element?.removeEventListener('wheel', turned)
  }, [scroller])

  return {
    width,
    pxPerMs,
    isFitted: chosen === null,
    fit: () => setChosen(null),
    zoom: (direction, anchorMs) => zoomTo(zoomBy(pxPerMs, direction, totalMs, width), anchorMs),
    timeAt,
  }
}
