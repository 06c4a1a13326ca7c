import { clamp } from '../../../models/core/numbers.ts'
import {
  fittedBaseFrameHeight,
  fittedLayerHeight,
  keepFrameInside,
  minFrameWidth,
} from '../../../models/editor/frame-fitting.ts'
import {
  clampToBounds,
  deckSnapBoxes,
  type ElementBox,
  elementBounds,
  elementBox,
  elementBoxes,
  isBaseId,
  layerOf,
  patchElementBoxes,
  snapBoxes,
} from '../../../models/editor/slide-elements.ts'
import {
  constrainMove,
  resizeTextBox,
  rotationFromPointer,
  snapRotation,
} from '../../../models/editor/text-box-gestures.ts'
import { layerTextSizing } from '../../../models/slide/layer-sizing.ts'
import { SLIDE_HEIGHT, SLIDE_WIDTH } from '../../../models/slide/render-formats.ts'
import type { Frame, Slide } from '../../../models/slide/slide-types.ts'
import { MIN_TEXT_FRAME } from '../../../models/slide/text-frames.ts'
import type { MeasureContext } from '../../../models/slide/text-measure.ts'
import { drawnTextSizing } from '../../../models/slide/text-sizing.ts'
import { withDesign, withLayer } from '../deck-operations.ts'
import {
  type EdgeDistances,
  edgeDistances,
  type GestureMode,
  type Guide,
  gestureReadout,
  guidesOnBox,
  moveGroup,
  SNAP_DISTANCE_PX,
  type SnapLines,
  snapEdge,
  snapLines,
  snapMove,
} from './snapping.ts'

/*
 * What dragging an element does to its slide. A gesture is worked out anew from its start for every position of the
 * pointer, so nothing adds up and nothing is stored before it ends.
 */

interface Point {
  x: number
  y: number
}

export interface ElementGesture {
  mode: GestureMode
  id: string
  slide: Slide
  box: ElementBox
  /** All that move together. */
  group: ElementBox[]
  lines: SnapLines
  zones: readonly Frame[]
  minWidth: number
  fontSize: number | undefined
  context: MeasureContext | null
}

export interface GestureOverlay {
  guides: Guide[]
  box: Frame
  distances: EdgeDistances | null
  readout: string
}

export interface GestureStep {
  change: (slide: Slide) => Slide
  overlay: GestureOverlay | null
}

/** Where the pointer went, with the slide's size on the screen. */
export interface GesturePointer {
  start: Point
  now: Point
  stage: { left: number; top: number; width: number; height: number }
  shiftKey: boolean
  altKey: boolean
  /** ⌘ or Ctrl switches snapping off. */
  free: boolean
}

const TEXT_LIMITS = {
  title: { maxWidth: 0.92, maxHeight: 0.58, maxFontSize: 160 },
  body: { maxWidth: 0.92, maxHeight: 0.68, maxFontSize: 96 },
}
const LAYER_LIMITS = { maxWidth: 1, maxHeight: 1, maxFontSize: 160 }

function drawnSize(context: MeasureContext | null, slide: Slide, id: string): number | undefined {
  if (!context) return undefined
  if (isBaseId(id)) return drawnTextSizing(context, slide, id).fit.size
  const layer = layerOf(slide, id)
  return layer?.type === 'text' ? layerTextSizing(context, layer).size : undefined
}

export function beginGesture({
  slide,
  id,
  mode,
  group = [],
  zones = [],
  neighbours = [],
  context,
}: {
  slide: Slide
  id: string
  mode: GestureMode
  group?: readonly string[]
  zones?: readonly Frame[]
  neighbours?: readonly (Slide | undefined)[]
  context: MeasureContext | null
}): ElementGesture | null {
  const box = elementBox(slide, id)
  if (!box || (box.locked && mode !== 'group')) return null
  const fontSize = drawnSize(context, slide, id)
  const isSide = mode === 'e' || mode === 'w'
  const least = isBaseId(id) ? MIN_TEXT_FRAME.width : 0.02
  const narrowest =
    isSide && box.type === 'text' ? minFrameWidth(context, slide, id, { renderedSize: fontSize }) : least
  return {
    mode,
    id,
    slide,
    box,
    group: mode === 'group' ? elementBoxes(slide, group) : [],
    lines: snapLines({
      others: snapBoxes(slide).filter((other) => other.id !== id),
      zones,
      deck: neighbours.flatMap(deckSnapBoxes),
    }),
    zones,
    minWidth: Math.min(box.width, narrowest),
    fontSize,
    context,
  }
}

export function continueGesture(gesture: ElementGesture, pointer: GesturePointer): GestureStep {
  const { mode, group, box } = gesture
  const { start, now, stage, shiftKey } = pointer
  let dx = (now.x - start.x) / stage.width
  let dy = (now.y - start.y) / stage.height
  if (mode === 'group') {
    if (shiftKey) ({ dx, dy } = constrainMove(dx, dy))
    return { change: (slide) => patchElementBoxes(slide, moveGroup(group, dx, dy)), overlay: null }
  }
  if (mode === 'rotate') return rotate(gesture, pointer)
  const { frame, guides, fontSize } =
    mode === 'move' ? move(gesture, pointer, dx, dy) : resize(gesture, pointer, dx, dy)
  return {
    change: (slide) => placeElement(slide, gesture, frame, fontSize),
    overlay: {
      guides,
      box: frame,
      distances: pointer.altKey ? edgeDistances(frame, gesture.zones) : null,
      readout: gestureReadout({ mode, box: frame, fontSize: box.type === 'text' ? fontSize : undefined }),
    },
  }
}

/** In fractions of the slide, 5 pixels of the screen. */
function thresholdOf({ stage }: GesturePointer) {
  return { x: SNAP_DISTANCE_PX / stage.width, y: SNAP_DISTANCE_PX / stage.height }
}

interface Placed {
  frame: Frame
  guides: Guide[]
  fontSize?: number
}

function move({ id, box, lines }: ElementGesture, pointer: GesturePointer, dx: number, dy: number): Placed {
  const axis = pointer.shiftKey ? constrainMove(dx, dy) : null
  const wished = { ...box, x: box.x + (axis?.dx ?? dx), y: box.y + (axis?.dy ?? dy) }
  let guides: Guide[] = []
  if (!pointer.free && !box.rotation) {
    const snapped = snapMove(wished, lines, thresholdOf(pointer))
    guides = axis ? snapped.guides.filter((guide) => guide.axis === axis.axis) : snapped.guides
    if (axis?.axis !== 'y') wished.x = snapped.x
    if (axis?.axis !== 'x') wished.y = snapped.y
  }
  const frame = clampToBounds(wished, id)
  return { frame, guides: guidesOnBox(guides, frame) }
}

function resize(gesture: ElementGesture, pointer: GesturePointer, dx: number, dy: number): Placed {
  const { mode, id, slide, box, lines, minWidth, fontSize, context } = gesture
  const handle = mode as Exclude<GestureMode, 'move' | 'rotate' | 'group'>
  const { left, right, top, bottom } = elementBounds(id)
  const limits = isBaseId(id) ? TEXT_LIMITS[id] : LAYER_LIMITS
  const minHeight = isBaseId(id) ? MIN_TEXT_FRAME.height : 0.02
  const {
    nextFontSize,
    scale: _,
    ...resized
  } = resizeTextBox(box, handle, dx, dy, {
    ...limits,
    minWidth,
    minHeight,
    fontSize,
    rotation: box.rotation,
    canvasWidth: SLIDE_WIDTH,
    canvasHeight: SLIDE_HEIGHT,
    bounds: { xMin: left, yMin: top, xMax: right, yMax: bottom },
  })
  if (handle.length === 2) return { frame: resized, guides: [], fontSize: nextFontSize }

  let frame: Frame = resized
  let guides: Guide[] = []
  if (!pointer.free && !box.rotation) {
    const snapped = snapEdge(resized, handle, lines, thresholdOf(pointer), { minWidth, minHeight })
    const { x, y, width, height } = snapped.box
    const isInside =
      x >= left - 1e-9 && y >= top - 1e-9 && x + width <= right + 1e-9 && y + height <= bottom + 1e-9
    if (isInside) ({ box: frame, guides } = snapped)
  }
  if (box.type === 'text' && (handle === 'e' || handle === 'w')) {
    const height = isBaseId(id)
      ? fittedBaseFrameHeight(context, slide, id, { width: frame.width })
      : fittedLayerHeight(context, layerOf(slide, id), { width: frame.width })
    if (height !== null) frame = { ...frame, ...keepFrameInside(frame, height, { yMin: top, yMax: bottom }) }
  }
  return { frame, guides }
}

function rotate({ id, box, context }: ElementGesture, pointer: GesturePointer): GestureStep {
  const { stage, start, now, shiftKey, free } = pointer
  const center = {
    x: stage.left + (box.x + box.width / 2) * stage.width,
    y: stage.top + (box.y + box.height / 2) * stage.height,
  }
  const startAngle = (Math.atan2(start.y - center.y, start.x - center.x) * 180) / Math.PI
  const turned = rotationFromPointer(center, now, startAngle, box.rotation)
  const rotation = snapRotation(turned, { steps: shiftKey, free })
  return {
    change: (slide) => turnElement(slide, id, rotation, context),
    overlay: {
      guides: [],
      box,
      distances: null,
      readout: gestureReadout({ mode: 'rotate', box, rotation }),
    },
  }
}

export function turnElement(
  slide: Slide,
  id: string,
  rotation: number,
  context: MeasureContext | null,
): Slide {
  return isBaseId(id)
    ? withDesign(slide, { [`${id}Rotation`]: rotation }, context)
    : withLayer(slide, id, { rotation })
}

function placeElement(slide: Slide, gesture: ElementGesture, frame: Frame, fontSize?: number): Slide {
  const { id, box, context } = gesture
  const { x, y, width, height } = frame
  if (!isBaseId(id)) {
    return withLayer(slide, id, {
      x,
      y,
      width,
      height,
      ...(box.type === 'text' && fontSize && { size: fontSize }),
    })
  }
  const patch = {
    [`${id}X`]: x,
    [`${id}Y`]: y,
    [`${id}Width`]: width,
    [`${id}Height`]: height,
    ...(fontSize && { [`${id}FontSize`]: clamp(fontSize, 2, TEXT_LIMITS[id].maxFontSize) }),
  }
  return withDesign(slide, patch, context)
}
