import { clamp, isFiniteNumber } from '../core/numbers.ts'
import type { Frame } from '../slide/slide-types.ts'

/*
 * What dragging a box does to it. Boxes are kept in fractions of the canvas, but angles and diagonals
 * only mean something in pixels, since the canvas is taller than wide.
 */

/** Letters of the edges that the handle moves; the opposite edge or corner stays. */
export type ResizeHandle = 'n' | 's' | 'e' | 'w' | 'ne' | 'nw' | 'se' | 'sw'

export interface ResizeOptions {
  minWidth?: number
  maxWidth?: number
  minHeight?: number
  maxHeight?: number
  /** Keeps the proportions; corners do so by default. */
  uniform?: boolean
  fontSize?: number
  minFontSize?: number
  maxFontSize?: number
  /** Degrees, clockwise. */
  rotation?: number
  canvasWidth?: number
  canvasHeight?: number
  bounds?: { xMin: number; yMin: number; xMax: number; yMax: number }
}

export interface ResizedBox extends Frame {
  scale: number
  nextFontSize: number | undefined
}

const WHOLE_CANVAS = { xMin: 0, yMin: 0, xMax: 1, yMax: 1 }

function toNumber(value: unknown, fallback: number): number {
  const number = typeof value === 'string' && value.trim() !== '' ? Number(value) : value
  return isFiniteNumber(number) ? number : fallback
}

/** How far a box sticks out, summed over its sides. */
function overflow(box: Frame, bounds: typeof WHOLE_CANVAS): number {
  return (
    Math.max(0, bounds.xMin - box.x) +
    Math.max(0, bounds.yMin - box.y) +
    Math.max(0, box.x + box.width - bounds.xMax) +
    Math.max(0, box.y + box.height - bounds.yMax)
  )
}

/** The share of a gesture, at most 1, after which the box would stick out further than before. */
function allowedShare(boxAt: (share: number) => Frame, bounds: typeof WHOLE_CANVAS): number {
  const allowed = overflow(boxAt(0), bounds) + 1e-9
  if (overflow(boxAt(1), bounds) <= allowed) return 1
  let [low, high] = [0, 1]
  for (let step = 0; step < 40; step++) {
    const middle = (low + high) / 2
    if (overflow(boxAt(middle), bounds) <= allowed) low = middle
    else high = middle
  }
  return low
}

/** Resizes a box by a pointer movement in canvas fractions. At an edge the whole gesture stops, not one side. */
export function resizeTextBox(
  box: Partial<Frame>,
  handle: ResizeHandle,
  dx: number,
  dy: number,
  options: ResizeOptions = {},
): ResizedBox {
  const { uniform = handle.length === 2, bounds = WHOLE_CANVAS, fontSize } = options
  const start: Frame = {
    x: toNumber(box.x, 0),
    y: toNumber(box.y, 0),
    width: Math.max(0.001, toNumber(box.width, 0.2)),
    height: Math.max(0.001, toNumber(box.height, 0.2)),
  }
  const canvasWidth = Math.max(1, toNumber(options.canvasWidth, 1080))
  const canvasHeight = Math.max(1, toNumber(options.canvasHeight, 1350))
  const angle = (toNumber(options.rotation, 0) * Math.PI) / 180
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  // The movement along the box's own edges, in pixels.
  const alongWidth = cos * dx * canvasWidth + sin * dy * canvasHeight
  const alongHeight = -sin * dx * canvasWidth + cos * dy * canvasHeight
  const directionX = handle.includes('w') ? -1 : handle.includes('e') ? 1 : 0
  const directionY = handle.includes('n') ? -1 : handle.includes('s') ? 1 : 0

  const minWidth = toNumber(options.minWidth, 0.08)
  const maxWidth = toNumber(options.maxWidth, 1)
  const minHeight = toNumber(options.minHeight, 0.05)
  const maxHeight = toNumber(options.maxHeight, 1)

  function uniformScale(): number {
    const [width, height] = [start.width * canvasWidth, start.height * canvasHeight]
    const movement = directionX * alongWidth * width + directionY * alongHeight * height
    const proposed = 1 + movement / (width ** 2 + height ** 2)
    const limits = [
      { size: start.width, min: minWidth, max: maxWidth },
      { size: start.height, min: minHeight, max: maxHeight },
    ]
    if (fontSize && fontSize > 0) {
      const min = toNumber(options.minFontSize, 2)
      limits.push({ size: fontSize, min, max: toNumber(options.maxFontSize, 160) })
    }
    // What is already outside its limits is not forced back.
    const smallest = Math.max(...limits.map(({ size, min }) => Math.min(1, min / size)))
    const largest = Math.min(...limits.map(({ size, max }) => Math.max(1, max / size)))
    return clamp(proposed, smallest, largest)
  }

  const stretch = (size: number, by: number, min: number, max: number) =>
    clamp(size + by, Math.min(size, min), Math.max(size, max))
  const scale = uniform ? uniformScale() : 1
  const width = uniform
    ? start.width * scale
    : directionX === 0
      ? start.width
      : stretch(start.width, (directionX * alongWidth) / canvasWidth, minWidth, maxWidth)
  const height = uniform
    ? start.height * scale
    : directionY === 0
      ? start.height
      : stretch(start.height, (directionY * alongHeight) / canvasHeight, minHeight, maxHeight)

  /** The box after a share of the gesture; its middle moves so that the opposite side stays put. */
  function boxAt(share: number): Frame {
    const grownX = share * (width - start.width)
    const grownY = share * (height - start.height)
    const shiftX = (directionX * grownX * canvasWidth) / 2
    const shiftY = (directionY * grownY * canvasHeight) / 2
    return {
      x: start.x - grownX / 2 + (cos * shiftX - sin * shiftY) / canvasWidth,
      y: start.y - grownY / 2 + (sin * shiftX + cos * shiftY) / canvasHeight,
      width: start.width + grownX,
      height: start.height + grownY,
    }
  }

  const share = allowedShare(boxAt, bounds)
  const reachedScale = 1 + (scale - 1) * share
  return {
    ...boxAt(share),
    scale: reachedScale,
    nextFontSize: isFiniteNumber(fontSize) ? fontSize * reachedScale : fontSize,
  }
}

/** Into the range from -180 up to, but not including, 180 degrees. */
function wrapAngle(angle: number): number {
  return ((((angle + 180) % 360) + 360) % 360) - 180
}

interface Point {
  x: number
  y: number
}

/** Both points in screen pixels; `startAngle` is the pointer's angle when the drag began. */
export function rotationFromPointer(
  center: Point,
  pointer: Point,
  startAngle = 0,
  initialRotation = 0,
): number {
  const angle = (Math.atan2(pointer.y - center.y, pointer.x - center.x) * 180) / Math.PI
  return Math.round(wrapAngle(initialRotation + angle - startAngle))
}

export interface SnapOptions {
  /** Turns in steps of 15 degrees. */
  steps?: boolean
  free?: boolean
  /** Catches right angles that are this near. */
  within?: number
}

export function snapRotation(
  angle: unknown,
  { steps = false, free = false, within = 3 }: SnapOptions = {},
): number {
  const degrees = toNumber(angle, 0)
  if (free) return degrees
  if (steps) return wrapAngle(Math.round(degrees / 15) * 15)
  const rightAngle = [-180, -90, 0, 90, 180].find((target) => Math.abs(degrees - target) <= within)
  return rightAngle === undefined ? degrees : wrapAngle(rightAngle)
}

/** Keeps a move on the axis on which it went further. */
export function constrainMove(
  dx: number,
  dy: number,
  canvasWidth = 1080,
  canvasHeight = 1350,
): { dx: number; dy: number; axis: 'x' | 'y' } {
  // Whole thousandths of a pixel, so that a tie is a tie.
  const pixels = (distance: number, length: number) => Math.round(Math.abs(distance * length) * 1000)
  return pixels(dx, canvasWidth) >= pixels(dy, canvasHeight)
    ? { dx, dy: 0, axis: 'x' }
    : { dx: 0, dy, axis: 'y' }
}

export function rotatedTextStyle(rotation: unknown = 0): string {
  const degrees = toNumber(rotation, 0)
  return degrees === 0 ? 'none' : `rotate(${degrees}deg)`
}
