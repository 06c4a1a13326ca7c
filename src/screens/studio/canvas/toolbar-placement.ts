import { clamp } from '../../../models/core/numbers.ts'

type Rect = Pick<DOMRect, 'left' | 'top' | 'right' | 'bottom' | 'width' | 'height'>

export interface ToolbarPlace {
  left: number
  top: number
  /** Of what it belongs to. */
  side: 'above' | 'below' | 'inside'
}

const FROM_ELEMENT = 14
const FROM_SLIDE = 12
const EDGE = 6

/** Beside the selection where there is room, else at the upper edge. */
export function toolbarPlacement({
  target,
  isElement,
  container,
  viewport,
  bar,
}: {
  target: Rect
  /** Otherwise it is the slide. */
  isElement: boolean
  container: Rect
  viewport: Rect
  bar: { width: number; height: number }
}): ToolbarPlace {
  const gap = isElement ? FROM_ELEMENT : FROM_SLIDE
  const highest = Math.max(EDGE, viewport.top - container.top + EDGE)
  const lowest = viewport.bottom - container.top - bar.height - EDGE
  let top = target.top - container.top - bar.height - gap
  let side: ToolbarPlace['side'] = 'above'
  if (isElement && top < highest) {
    top = target.bottom - container.top + gap
    side = 'below'
    if (top > lowest) [top, side] = [highest, 'inside']
  }
  const left = target.left + target.width / 2 - container.left - bar.width / 2
  return {
    left: clamp(left, 8, Math.max(8, container.width - bar.width - 8)),
    top: clamp(top, highest, Math.max(highest, lowest)),
    side,
  }
}
