export type Side = 'bottom' | 'top' | 'left' | 'right'
export type Align = 'start' | 'center' | 'end'

interface Size {
  width: number
  height: number
}

/** The edges of what a layer is placed against, in window coordinates. */
export type AnchorRect = Pick<DOMRect, 'left' | 'top' | 'right' | 'bottom' | 'width' | 'height'>

export interface Placement {
  left: number
  top: number
  /** The side that was used: the opposite one where the wanted side has too little room. */
  side: Side
  maxHeight: number
}

export interface PlacementWish {
  side?: Side
  align?: Align
  offset?: number
  margin?: number
}

const opposite = { bottom: 'top', top: 'bottom', left: 'right', right: 'left' } as const

/** Where a floating element of `size` stands beside its anchor so that it stays inside the window. */
export function placeAnchored(
  anchor: AnchorRect,
  size: Size,
  {
    side: wanted = 'bottom',
    align = 'start',
    offset = 6,
    margin = 8,
    viewport = windowSize(),
  }: PlacementWish & { viewport?: Size } = {},
): Placement {
  const room = {
    bottom: viewport.height - anchor.bottom - offset - margin,
    top: anchor.top - offset - margin,
    right: viewport.width - anchor.right - offset - margin,
    left: anchor.left - offset - margin,
  }
  const upright = wanted === 'bottom' || wanted === 'top'
  const needed = upright ? size.height : size.width
  const other = opposite[wanted]
  const side = room[wanted] < needed && room[other] > room[wanted] ? other : wanted

  const along = (start: number, length: number, own: number) => {
    if (align === 'end') return start + length - own
    return align === 'center' ? start + length / 2 - own / 2 : start
  }
  let left = along(anchor.left, anchor.width, size.width)
  let top = along(anchor.top, anchor.height, size.height)
  if (side === 'bottom') top = anchor.bottom + offset
  if (side === 'top') top = anchor.top - offset - size.height
  if (side === 'right') left = anchor.right + offset
  if (side === 'left') left = anchor.left - offset - size.width

  return {
    left: Math.round(keepInside(left, margin, viewport.width - size.width - margin)),
    top: Math.round(keepInside(top, margin, viewport.height - size.height - margin)),
    side,
    maxHeight: Math.max(120, viewport.height - 2 * margin),
  }
}

/** In an empty range the lower bound wins: the start of a layer matters more than its end. */
function keepInside(value: number, from: number, to: number): number {
  return Math.max(from, Math.min(value, to))
}

function windowSize(): Size {
  if (typeof window === 'undefined') return { width: 1024, height: 768 }
  return { width: window.innerWidth, height: window.innerHeight }
}
