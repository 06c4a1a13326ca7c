export interface Picture {
  width: number
  height: number
  /** RGBA, row by row. */
  data: Uint8ClampedArray
}

const COLOR_TOLERANCE = 32
const REACH = 2

function differs(a: Picture, b: Picture, x: number, y: number): boolean {
  const at = (y * a.width + x) * 4
  for (let channel = 0; channel < 3; channel++) {
    const value = a.data[at + channel]!
    if (Math.abs(value - b.data[at + channel]!) <= COLOR_TOLERANCE) continue
    let low = 255
    let high = 0
    for (let row = Math.max(0, y - REACH); row <= Math.min(b.height - 1, y + REACH); row++) {
      for (let column = Math.max(0, x - REACH); column <= Math.min(b.width - 1, x + REACH); column++) {
        const near = b.data[(row * b.width + column) * 4 + channel]!
        low = Math.min(low, near)
        high = Math.max(high, near)
      }
    }
    if (value < low - COLOR_TOLERANCE || value > high + COLOR_TOLERANCE) return true
  }
  return false
}

/**
 * How many pixels of either picture show something that the other doesn't show there or right beside.
 * Two renderers set the edges of letters up to a pixel apart; a missing or moved word counts hundreds.
 */
export function pictureDifference(a: Picture, b: Picture): number {
  if (a.width !== b.width || a.height !== b.height) return Number.POSITIVE_INFINITY
  const pixelsOf = ({ data }: Picture) => new Uint32Array(data.buffer, data.byteOffset, data.length / 4)
  const pixelsOfA = pixelsOf(a)
  const pixelsOfB = pixelsOf(b)
  let count = 0
  for (let y = 0; y < a.height; y++) {
    for (let x = 0; x < a.width; x++) {
      const at = y * a.width + x
      if (pixelsOfA[at] === pixelsOfB[at]) continue
      if (differs(a, b, x, y) || differs(b, a, x, y)) count++
    }
  }
  return count
}
