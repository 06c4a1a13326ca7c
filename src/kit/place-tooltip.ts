import type { AnchorRect, Side } from './floating/place-anchored.ts'

const edge = 6
const gap = 6
const gapBeside = 8

interface Size {
  width: number
  height: number
}

/** Beside its control and inside the window: right of it, below it, or above it. */
export function placeTooltip(
  control: AnchorRect,
  { width, height }: Size,
  side: Side,
  viewport: Size,
): { left: number; top: number } {
  const middle = (start: number, length: number, own: number, room: number) =>
    Math.max(edge, Math.min(start + length / 2 - own / 2, room - own - edge))

  if (side === 'right') {
    const right = control.right + gapBeside
    const fits = right + width <= viewport.width - edge
    return {
      left: fits ? right : Math.max(edge, control.left - gapBeside - width),
      top: middle(control.top, control.height, height, viewport.height),
    }
  }
  const left = middle(control.left, control.width, width, viewport.width)
  const above = control.top - gap - height
  const below = control.bottom + gap
  if (side === 'bottom') {
    const fits = below + height <= viewport.height - edge
    return { left, top: fits ? below : Math.max(edge, above) }
  }
  return { left, top: above >= edge ? above : Math.min(below, viewport.height - height - edge) }
}
