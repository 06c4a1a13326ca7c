import { clamp, roundTo } from '../core/numbers.ts'
import { BASE_BOUNDS, createLayerId, EXTRA_BOUNDS, isLayerId, LAYER_RANGES } from '../slide/layers.ts'
import { SLIDE_HEIGHT, SLIDE_WIDTH } from '../slide/render-formats.ts'
import type { Frame, Slide, SlideLayer, TextRole } from '../slide/slide-types.ts'
import { isTextRoleVisible } from '../slide/text-frames.ts'
import { referenceTextBoxes } from '../slide/text-sizing.ts'

/*
 * What can be taken hold of on a slide: its title, its body and its layers, all by one kind of id. Frames are
 * fractions of the slide. What changes nothing gives back the very same slide.
 */

export interface ElementBox extends Frame {
  /** "title", "body" or the id of a layer. */
  id: string
  type: SlideLayer['type']
  rotation: number
  locked: boolean
}

export interface SnapBox extends Frame {
  id: string
  /** How much it counts as an obstacle: a thin line little. */
  weight: number
}

export function isBaseId(id: string | null | undefined): id is TextRole {
  return id === 'title' || id === 'body'
}

export function elementBounds(id: string): typeof BASE_BOUNDS | typeof EXTRA_BOUNDS {
  return isBaseId(id) ? BASE_BOUNDS : EXTRA_BOUNDS
}

export function layerOf(slide: Slide | null | undefined, id: string | null | undefined): SlideLayer | null {
  return slide?.layers.find((layer) => layer.id === id) ?? null
}

/** Of a title, body or text layer. */
export function textOf(slide: Slide | null | undefined, id: string): string {
  if (isBaseId(id)) return slide?.[id] ?? ''
  const layer = layerOf(slide, id)
  return layer?.type === 'text' ? layer.text : ''
}

export function elementBox(
  slide: Slide | null | undefined,
  id: string | null | undefined,
): ElementBox | null {
  if (!slide || !id) return null
  if (isBaseId(id)) {
    const { design } = slide
    if (!design) return null
    const frame = referenceTextBoxes(design)[id]
    const rotation = design[`${id}Rotation`] ?? 0
    return { ...frame, id, type: 'text', rotation, locked: design[`${id}Locked`] === true }
  }
  const layer = layerOf(slide, id)
  if (!layer) return null
  const { type, x, y, width, height, rotation, locked } = layer
  return { id, type, x, y, width, height, rotation, locked: locked === true }
}

/** A heading or text that was deleted keeps its frame, which nobody sees. An empty one waits for its words. */
export function isShownElement(slide: Slide | null | undefined, id: string | null | undefined): boolean {
  if (!slide || !id || !elementBox(slide, id)) return false
  return isBaseId(id) ? slide.design?.[`${id}Visible`] !== false : layerOf(slide, id)?.visible !== false
}

export function elementBoxes(slide: Slide, ids: readonly string[]): ElementBox[] {
  return ids.map((id) => elementBox(slide, id)).filter((box) => box !== null)
}

/** Brings a frame to where its element may lie and be stored. */
export function clampToBounds<Box extends Frame>(box: Box, id: string): Box {
  const { left, right, top, bottom } = elementBounds(id)
  const width = clamp(box.width, 0.02, right - left)
  const height = clamp(box.height, 0.02, bottom - top)
  // A layer thinner than this margin would be refused at the very edge.
  const [farthestX, farthestY] = isBaseId(id) ? [right, bottom] : [LAYER_RANGES.x.max, LAYER_RANGES.y.max]
  return {
    ...box,
    x: clamp(box.x, left, Math.min(right - width, farthestX)),
    y: clamp(box.y, top, Math.min(bottom - height, farthestY)),
    width,
    height,
  }
}

function rounded<Box extends Frame>(box: Box): Box {
  const { x, y, width, height } = box
  return { ...box, x: roundTo(x, 4), y: roundTo(y, 4), width: roundTo(width, 4), height: roundTo(height, 4) }
}

export function patchElementBox(slide: Slide, id: string, patch: Partial<Frame>): Slide {
  const box = elementBox(slide, id)
  if (!box) return slide
  const { x, y, width, height } = rounded(clampToBounds({ ...box, ...patch }, id))
  if (isBaseId(id)) {
    const frame = { [`${id}X`]: x, [`${id}Y`]: y, [`${id}Width`]: width, [`${id}Height`]: height }
    return { ...slide, design: { ...slide.design, ...frame } }
  }
  return patchLayer(slide, id, { x, y, width, height })
}

export function patchElementBoxes(slide: Slide, boxes: readonly (Frame & { id: string })[]): Slide {
  return boxes.reduce((changed, { id, x, y, width, height }) => {
    return patchElementBox(changed, id, { x, y, width, height })
  }, slide)
}

export function patchLayer(slide: Slide, id: string, patch: object): Slide {
  const layers = slide.layers.map((layer) =>
    layer.id === id ? ({ ...layer, ...patch } as SlideLayer) : layer,
  )
  return { ...slide, layers }
}

/** By pixels of the slide. */
export function nudgeElement(box: Frame, dx: number, dy: number, id: string): Frame {
  const moved = { ...box, x: box.x + dx / SLIDE_WIDTH, y: box.y + dy / SLIDE_HEIGHT }
  return rounded(clampToBounds(moved, id))
}

function isShown({ visible, opacity }: SlideLayer): boolean {
  return visible && opacity > 0
}

/** Only a design's own texts have anything behind them. */
export function isBehindText({ design }: Slide, layer: SlideLayer | null): boolean {
  return design !== null && layer?.type === 'image' && layer.behindText === true
}

/** Everything that shows, from the title to the frontmost layer. */
export function selectableIds(slide: Slide | null | undefined): string[] {
  if (!slide) return []
  const roles = slide.design
    ? (['title', 'body'] as const).filter((role) => isTextRoleVisible(slide, role))
    : []
  return [...roles, ...slide.layers.filter(isShown).map((layer) => layer.id)]
}

export function cycleSelection(
  ids: readonly string[],
  current: string | null | undefined,
  step: 1 | -1,
): string | null {
  if (ids.length === 0) return null
  const index = ids.indexOf(current ?? '')
  if (index < 0) return ids.at(step > 0 ? 0 : -1)!
  return ids[(index + step + ids.length) % ids.length]!
}

/*
 * Groups, locks and order
 */

export function groupMembers(slide: Slide | null | undefined, id: string | null | undefined): string[] {
  if (!id) return []
  const groupId = layerOf(slide, id)?.groupId
  if (!slide || !groupId) return [id]
  return slide.layers.filter((layer) => layer.groupId === groupId).map((layer) => layer.id)
}

export function createGroupId(): string {
  return `group-${createLayerId().slice('layer-'.length, 'layer-'.length + 12)}`
}

export function groupElements(slide: Slide, ids: readonly string[], groupId: string): Slide {
  const members = slide.layers.filter((layer) => ids.includes(layer.id))
  if (members.length < 2 || !isLayerId(groupId)) return slide
  const layers = slide.layers.map((layer) => (members.includes(layer) ? { ...layer, groupId } : layer))
  return { ...slide, layers }
}

/** Dissolves every group that one of the elements belongs to. */
export function ungroupElements(slide: Slide, ids: readonly string[]): Slide {
  const groups = new Set(ids.map((id) => layerOf(slide, id)?.groupId).filter((groupId) => groupId))
  if (groups.size === 0) return slide
  const layers = slide.layers.map((layer) => {
    if (!groups.has(layer.groupId)) return layer
    const { groupId, ...rest } = layer
    return rest
  })
  return { ...slide, layers }
}

export function isElementLocked(slide: Slide, id: string): boolean {
  return elementBox(slide, id)?.locked ?? false
}

export function setElementLocked(slide: Slide, id: string, locked: boolean): Slide {
  if (isBaseId(id)) {
    if (!slide.design) return slide
    return { ...slide, design: { ...slide.design, [`${id}Locked`]: locked || undefined } }
  }
  const layers = slide.layers.map((layer) => {
    if (layer.id !== id) return layer
    const { locked: _, ...rest } = layer
    return locked ? { ...rest, locked } : rest
  })
  return { ...slide, layers }
}

/** Forward is towards the front; base texts have no order. */
export function swapLayerOrder(layers: SlideLayer[], id: string, step: 1 | -1): SlideLayer[] {
  const index = layers.findIndex((layer) => layer.id === id)
  const other = layers[index + step]
  if (index < 0 || !other) return layers
  return layers.with(index, other).with(index + step, layers[index]!)
}

/** One step past what is drawn together with it: stickers behind the heading and text stay behind all others. */
export function moveLayerBy(slide: Slide, id: string, step: 1 | -1): Slide {
  const isBehind = isBehindText(slide, layerOf(slide, id))
  const together = slide.layers.filter((layer) => isBehindText(slide, layer) === isBehind)
  const moved = swapLayerOrder(together, id, step)
  if (moved === together) return slide
  const layers = slide.layers.map((layer) => moved[together.indexOf(layer)] ?? layer)
  return { ...slide, layers }
}

/*
 * Boxes for snapping and for selecting with a rectangle
 */

export function snapBoxes(slide: Slide): SnapBox[] {
  return elementBoxes(slide, selectableIds(slide)).map(({ id, type, x, y, width, height }) => ({
    id,
    x,
    y,
    width,
    height,
    weight: type === 'line' ? 0.3 : 1,
  }))
}

/** The texts of a neighbouring slide that this slide's texts may line up with. */
export function deckSnapBoxes(slide: Slide | null | undefined): (Frame & { id: string })[] {
  if (!slide) return []
  return elementBoxes(slide, selectableIds(slide))
    .filter(({ type, rotation, width, height }) => type === 'text' && !rotation && width > 0 && height > 0)
    .map(({ id, x, y, width, height }) => ({ id, x, y, width, height }))
}

type Point = [x: number, y: number]

/** In pixels of the slide, as angles are. */
function cornersOf({ x, y, width, height, rotation = 0 }: Frame & { rotation?: number }): Point[] {
  const [centerX, centerY] = [(x + width / 2) * SLIDE_WIDTH, (y + height / 2) * SLIDE_HEIGHT]
  const [halfX, halfY] = [(width * SLIDE_WIDTH) / 2, (height * SLIDE_HEIGHT) / 2]
  const angle = (rotation * Math.PI) / 180
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  return [
    [-halfX, -halfY],
    [halfX, -halfY],
    [halfX, halfY],
    [-halfX, halfY],
  ].map(([dx, dy]) => [centerX + cos * dx! - sin * dy!, centerY + sin * dx! + cos * dy!])
}

/** Two turned rectangles are apart when a line along one of their edges parts them. */
function overlap(one: Point[], other: Point[]): boolean {
  const axes = [one, other].flatMap(([a, b, c]) => [
    [b![0] - a![0], b![1] - a![1]],
    [c![0] - b![0], c![1] - b![1]],
  ])
  return axes.every(([axisX, axisY]) => {
    const reach = (corners: Point[]) => corners.map(([x, y]) => x * axisX! + y * axisY!)
    const [a, b] = [reach(one), reach(other)]
    const tolerance = 1e-6 * Math.hypot(axisX!, axisY!)
    return Math.max(...a) > Math.min(...b) + tolerance && Math.max(...b) > Math.min(...a) + tolerance
  })
}

/** What a rectangle drawn over the slide touches; elements count as they are turned. */
export function marqueeHits(
  rect: Frame | null | undefined,
  boxes: readonly (Frame & { id: string; rotation?: number })[],
): string[] {
  if (!rect || !(rect.width > 0) || !(rect.height > 0)) return []
  const area = cornersOf(rect)
  return boxes.filter((box) => overlap(area, cornersOf(box))).map((box) => box.id)
}
