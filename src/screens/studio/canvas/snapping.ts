import { clamp, roundTo } from '../../../models/core/numbers.ts'
import { clampToBounds, elementBounds, type SnapBox } from '../../../models/editor/slide-elements.ts'
import type { ResizeHandle } from '../../../models/editor/text-box-gestures.ts'
import { SLIDE_HEIGHT, SLIDE_WIDTH } from '../../../models/slide/render-formats.ts'
import type { Frame } from '../../../models/slide/slide-types.ts'

/*
 * Which lines a dragged element catches, and what is shown meanwhile. Positions are fractions of the slide.
 */

/** On the screen, at every zoom. */
export const SNAP_DISTANCE_PX = 5

const SAME = 1e-6
const ON_BOX = 1e-4

type Axis = 'x' | 'y'

export interface SnapLine {
  pos: number
  /** What it belongs to: the slide, a platform's controls, another element, or a text on the next slide. */
  kind: 'slide' | 'zone' | 'layer' | 'deck'
}
export interface Guide extends SnapLine {
  axis: Axis
}
export type SnapLines = Record<Axis, SnapLine[]>
export type Threshold = Record<Axis, number>

const SIZE = { x: 'width', y: 'height' } as const

/** Edges and middle of a box along an axis. */
function edgesOf(box: Frame, axis: Axis): number[] {
  const size = box[SIZE[axis]]
  return [box[axis], box[axis] + size / 2, box[axis] + size]
}

function hasSize({ width, height }: Frame): boolean {
  return width > 0 && height > 0
}

export function snapLines({
  others = [],
  zones = [],
  deck = [],
}: {
  others?: readonly Frame[]
  zones?: readonly Frame[]
  deck?: readonly Frame[]
}): SnapLines {
  const along = (axis: Axis): SnapLine[] => {
    const lines: SnapLine[] = [0, 0.5, 1].map((pos) => ({ pos, kind: 'slide' }))
    const add = (pos: number, kind: SnapLine['kind'], isTaken = (line: SnapLine) => line.kind === kind) => {
      const known = lines.some((line) => isTaken(line) && Math.abs(line.pos - pos) < SAME)
      if (Number.isFinite(pos) && !known) lines.push({ pos, kind })
    }
    for (const zone of zones) {
      const [start, , end] = edgesOf(zone, axis)
      for (const edge of [start!, end!]) if (edge > SAME && edge < 1 - SAME) add(edge, 'zone')
    }
    for (const box of others.filter(hasSize)) for (const edge of edgesOf(box, axis)) add(edge, 'layer')
    for (const box of deck.filter(hasSize)) {
      const edges = edgesOf(box, axis).slice(0, axis === 'x' ? 2 : 1)
      for (const edge of edges) add(edge, 'deck', () => true)
    }
    return lines
  }
  return { x: along('x'), y: along('y') }
}

function bestSnap(
  edges: readonly number[],
  lines: readonly SnapLine[],
  threshold: number,
): { delta: number; line: SnapLine } | null {
  let best: { delta: number; line: SnapLine } | null = null
  for (const line of lines) {
    for (const edge of edges) {
      const delta = line.pos - edge
      const distance = Math.abs(delta)
      if (distance > threshold + SAME) continue
      const lead = best ? Math.abs(best.delta) - distance : Number.POSITIVE_INFINITY
      const winsTie = Math.abs(lead) < SAME && line.kind === 'slide' && best?.line.kind !== 'slide'
      if (lead >= SAME || winsTie) best = { delta, line }
    }
  }
  return best
}

export function guidesOnBox<Line extends Guide>(guides: readonly Line[], box: Frame): Line[] {
  return guides.filter(({ axis, pos }) => edgesOf(box, axis).some((edge) => Math.abs(edge - pos) <= ON_BOX))
}

export function snapMove(
  box: Frame,
  lines: SnapLines,
  threshold: Threshold,
): { x: number; y: number; guides: Guide[] } {
  const snapped = { ...box }
  const guides: Guide[] = []
  for (const axis of ['x', 'y'] as const) {
    const snap = bestSnap(edgesOf(box, axis), lines[axis], threshold[axis])
    if (!snap) continue
    snapped[axis] += snap.delta
    const onAxis = lines[axis].map((line) => ({ ...line, axis }))
    guides.push(...guidesOnBox(onAxis, snapped))
  }
  return { x: snapped.x, y: snapped.y, guides }
}

/** Snaps the one edge that a side handle drags. */
export function snapEdge(
  box: Frame,
  handle: ResizeHandle,
  lines: SnapLines,
  threshold: Threshold,
  { minWidth = 0.02, minHeight = 0.02 }: { minWidth?: number; minHeight?: number } = {},
): { box: Frame; guides: Guide[] } {
  if (handle.length !== 1) return { box, guides: [] }
  const axis: Axis = handle === 'e' || handle === 'w' ? 'x' : 'y'
  const size = SIZE[axis]
  const least = axis === 'x' ? minWidth : minHeight
  const movesStart = handle === 'w' || handle === 'n'
  const end = box[axis] + box[size]
  const snap = bestSnap([movesStart ? box[axis] : end], lines[axis], threshold[axis])
  if (!snap) return { box, guides: [] }
  const start = movesStart ? Math.min(box[axis] + snap.delta, end - least) : box[axis]
  const length = movesStart ? end - start : Math.max(least, box[size] + snap.delta)
  return { box: { ...box, [axis]: start, [size]: length }, guides: [{ ...snap.line, axis }] }
}

/*
 * Distances and sizes
 */

export interface EdgeDistance {
  from: number
  to: number
  kind: 'slide' | 'zone'
  px: number
}
export type EdgeDistances = Record<'left' | 'right' | 'top' | 'bottom', EdgeDistance>

/** To the slide's edges, or to platform controls on the way there. */
export function edgeDistances(box: Frame, zones: readonly Frame[] = []): EdgeDistances {
  const measure = (axis: Axis, direction: 1 | -1): EdgeDistance => {
    const other: Axis = axis === 'x' ? 'y' : 'x'
    const from = direction > 0 ? box[axis] + box[SIZE[axis]] : box[axis]
    let to = direction > 0 ? 1 : 0
    let kind: EdgeDistance['kind'] = 'slide'
    for (const zone of zones) {
      const isBeside =
        zone[other] < box[other] + box[SIZE[other]] - SAME &&
        zone[other] + zone[SIZE[other]] > box[other] + SAME
      const edge = direction > 0 ? zone[axis] : zone[axis] + zone[SIZE[axis]]
      const isBeyond = (edge - from) * direction >= -SAME
      if (isBeside && isBeyond && (to - edge) * direction > 0) [to, kind] = [edge, 'zone']
    }
    const pixels = axis === 'x' ? SLIDE_WIDTH : SLIDE_HEIGHT
    return { from, to, kind, px: Math.round(Math.abs(to - from) * pixels) }
  }
  return { left: measure('x', -1), right: measure('x', 1), top: measure('y', -1), bottom: measure('y', 1) }
}

export type GestureMode = 'move' | 'rotate' | 'group' | ResizeHandle

export function gestureReadout({
  mode,
  box,
  fontSize,
  rotation = 0,
}: {
  mode: GestureMode
  box?: Frame | null
  fontSize?: number | null
  rotation?: number
}): string {
  if (mode === 'rotate') return `${Math.round(rotation)}°`
  if (mode === 'move' || mode === 'group' || !box) return ''
  const size = `${Math.round(box.width * SLIDE_WIDTH)} × ${Math.round(box.height * SLIDE_HEIGHT)} px`
  return fontSize && fontSize > 0 ? `${size} · Aa ${Math.round(fontSize)}` : size
}

export type ChromePlacement = 'above' | 'below' | 'below-far'

/** On which side of an element its own buttons cover the least. */
export function chromePlacement(box: Frame, others: readonly SnapBox[], isCoarse = false): ChromePlacement {
  const height = isCoarse ? 0.15 : 0.075
  const covered = (strip: Frame, other: Frame) =>
    Math.max(0, Math.min(strip.x + strip.width, other.x + other.width) - Math.max(strip.x, other.x)) *
    Math.max(0, Math.min(strip.y + strip.height, other.y + other.height) - Math.max(strip.y, other.y))
  const stripAt = (y: number): Frame => ({ x: box.x, y, width: box.width, height })
  const costOf = (strip: Frame) => {
    const isOutside = strip.y < -SAME || strip.y + strip.height > 1 + SAME
    const overlap = others.reduce((sum, other) => sum + covered(strip, other) * other.weight, 0)
    return (isOutside ? 1 : 0) + overlap / (strip.width * strip.height)
  }
  const below = stripAt(box.y + box.height)
  if (costOf(below) >= costOf(stripAt(box.y - height))) return 'above'
  const lines = others.filter((other) => other.weight < 1 && covered(below, other) > 0)
  if (lines.length === 0) return 'below'
  const far = stripAt(Math.max(...lines.map((line) => line.y + line.height)))
  const isFree = others.every((other) => other.weight < 1 || covered(far, other) === 0)
  return far.y + far.height <= 1 && isFree ? 'below-far' : 'below'
}

/*
 * Aligning and distributing
 */

export type HorizontalAlign = 'left' | 'center' | 'right'
export type VerticalAlign = 'top' | 'middle' | 'bottom'
type Bounds = Record<'left' | 'right' | 'top' | 'bottom', number>

function alignedTo<Box extends Frame>(
  box: Box,
  { left, right, top, bottom }: Bounds,
  horizontal?: HorizontalAlign | null,
  vertical?: VerticalAlign | null,
): Box {
  const xs = { left, center: (left + right - box.width) / 2, right: right - box.width }
  const ys = { top, middle: (top + bottom - box.height) / 2, bottom: bottom - box.height }
  return {
    ...box,
    x: roundTo(horizontal ? xs[horizontal] : box.x, 4),
    y: roundTo(vertical ? ys[vertical] : box.y, 4),
  }
}

/** On the slide. */
export function alignElement<Box extends Frame>(
  box: Box,
  id: string,
  horizontal?: HorizontalAlign | null,
  vertical?: VerticalAlign | null,
): Box {
  return clampToBounds(alignedTo(box, elementBounds(id), horizontal, vertical), id)
}

/** With one another. */
export function alignElements<Box extends Frame>(
  boxes: readonly Box[],
  horizontal?: HorizontalAlign | null,
  vertical?: VerticalAlign | null,
): Box[] {
  const bounds = {
    left: Math.min(...boxes.map((box) => box.x)),
    right: Math.max(...boxes.map((box) => box.x + box.width)),
    top: Math.min(...boxes.map((box) => box.y)),
    bottom: Math.max(...boxes.map((box) => box.y + box.height)),
  }
  return boxes.map((box) => alignedTo(box, bounds, horizontal, vertical))
}

/** Equal gaps; the first and the last box stay. */
export function distributeElements<Box extends Frame>(boxes: readonly Box[], axis: Axis): Box[] {
  if (boxes.length < 3) return [...boxes]
  const size = SIZE[axis]
  const sorted = boxes.toSorted((a, b) => a[axis] - b[axis])
  const [first, last] = [sorted[0]!, sorted.at(-1)!]
  const filled = sorted.reduce((sum, box) => sum + box[size], 0)
  const gap = (last[axis] + last[size] - first[axis] - filled) / (sorted.length - 1)
  let next = first[axis]
  return sorted.map((box) => {
    const placed = { ...box, [axis]: roundTo(next, 4) }
    next += box[size] + gap
    return placed
  })
}

/** All by one offset, as far as every box stays inside. */
export function moveGroup<Box extends Frame & { id: string }>(
  boxes: readonly Box[],
  dx: number,
  dy: number,
): Box[] {
  const room = (axis: Axis, start: 'left' | 'top', end: 'right' | 'bottom', wanted: number) => {
    const least = Math.max(...boxes.map((box) => elementBounds(box.id)[start] - box[axis]))
    const most = Math.min(...boxes.map((box) => elementBounds(box.id)[end] - box[axis] - box[SIZE[axis]]))
    return clamp(wanted, Math.min(least, 0), Math.max(most, 0))
  }
  const [byX, byY] = [room('x', 'left', 'right', dx), room('y', 'top', 'bottom', dy)]
  return boxes.map((box) => ({ ...box, x: roundTo(box.x + byX, 4), y: roundTo(box.y + byY, 4) }))
}
