import { deepCopy } from '../../models/core/deep-values.ts'
import type { JsonRecord } from '../../models/core/json.ts'
import { clamp, isFiniteNumber, roundTo } from '../../models/core/numbers.ts'
import {
  ELEMENT_CLIPBOARD_MARKER,
  type ElementPayload,
  parseElementsPayload,
} from '../../models/editor/copied-elements.ts'
import { elementBox, isBaseId, layerOf } from '../../models/editor/slide-elements.ts'
import { createLayerId, LAYER_RANGES, MAX_LAYERS, normalizeClientLayers } from '../../models/slide/layers.ts'
import type { Frame, Slide, SlideLayer } from '../../models/slide/slide-types.ts'
import { referenceTextBoxes } from '../../models/slide/text-sizing.ts'
import { plainText } from '../../models/slide/text-spans.ts'
import { applyTextTransform } from '../../models/slide/typography.ts'
import { baseTextStyle, type ElementStyle } from './style-copy.ts'

/** What was copied last, in whichever slideshow. It lasts until the page is loaded again. */
export const elementClipboard: { elements: ElementPayload | null; style: ElementStyle | null } = {
  elements: null,
  style: null,
}

/** What this page has copied to the system's clipboard, or found there. */
let knownText = ''

/** Answers with the text for the system's clipboard, which other windows read. */
export function copyElements(payload: ElementPayload): string {
  elementClipboard.elements = payload
  knownText = JSON.stringify(payload)
  return knownText
}

/** What was copied last, wherever that was: elements that this page doesn't know yet were copied after its own. */
export function copiedElements(systemText: string): ElementPayload | null {
  const payload = systemText === knownText ? null : parseElementsPayload(systemText)
  if (payload) {
    elementClipboard.elements = payload
    knownText = systemText
  }
  return elementClipboard.elements
}

const ADDRESS = /^(https?|data|blob|file):\S+$/i

/**
 * Words and tables may bring a picture of themselves; copied pictures only bring their names or address, or a blank in
 * their place. The Mac may hide the ending of a name, and writes its umlauts in two ways.
 */
export function isCopiedPicture(text: string, files: readonly Pick<File, 'name'>[]): boolean {
  if (!text.trim() || ADDRESS.test(text)) return files.length > 0
  const names = text.normalize().split(/[\r\n]+/)
  return files.some(({ name }) =>
    [name, name.replace(/\.\w+$/, '')].some((one) => names.includes(one.normalize())),
  )
}

/** A title or body is copied as a text layer that looks the same. */
function clipboardItem(slide: Slide, id: string): JsonRecord | null {
  if (isBaseId(id)) {
    const box = elementBox(slide, id)
    if (!box || !slide.design || plainText(slide[id]).trim() === '') return null
    const { x, y, width, height, rotation } = box
    const style = baseTextStyle(slide.design, id)
    const { font, weight, size, color, align, shadow, look, boxColor, lookAmount, lineHeight, opacity } =
      style
    const { strokeWidth, strokeColor } = style
    return {
      type: 'text',
      // Layers have no case of their own.
      text: applyTextTransform(slide[id], slide.design[`${id}TextTransform`]),
      ...{ x, y, width, height, rotation },
      visible: true,
      opacity: opacity ?? 1,
      ...{ font, weight, size, color, align, shadow },
      ...(look ? { look, ...(boxColor ? { boxColor } : {}), ...(lookAmount ? { lookAmount } : {}) } : {}),
      ...(lineHeight ? { lineHeight } : {}),
      ...(strokeWidth ? { strokeWidth, strokeColor } : {}),
    }
  }
  const layer = layerOf(slide, id)
  if (!layer) return null
  const { id: _, ...item } = deepCopy(layer)
  return item
}

export function elementsPayload(slide: Slide, ids: readonly string[], slideIndex = 0): ElementPayload | null {
  const items = ids.map((id) => clipboardItem(slide, id)).filter((item) => item !== null)
  return items.length > 0 ? { marker: ELEMENT_CLIPBOARD_MARKER, slideIndex, items } : null
}

const STEP = 0.03
const SAME_PLACE = 0.005

function freePlace(item: JsonRecord, occupied: readonly Frame[]): { x: number; y: number } {
  const read = (key: 'x' | 'y' | 'width' | 'height') =>
    isFiniteNumber(item[key]) ? item[key] : LAYER_RANGES[key].fallback
  let [x, y] = [read('x'), read('y')]
  const isTaken = (frame: Frame) => Math.abs(frame.x - x) <= SAME_PLACE && Math.abs(frame.y - y) <= SAME_PLACE
  for (let steps = 0; steps < 12 && occupied.some(isTaken); steps++) {
    x += STEP
    y += STEP
  }
  return {
    x: roundTo(clamp(x, 0, Math.max(0, 1 - read('width'))), 4),
    y: roundTo(clamp(y, 0, Math.max(0, 1 - read('height'))), 4),
  }
}

/** Adds the elements in front, each a step aside from what lies at its place. */
export function pasteElements(
  slide: Slide,
  payload: ElementPayload | null,
  { createId = createLayerId, maxLayers = MAX_LAYERS }: { createId?: () => string; maxLayers?: number } = {},
): { slide: Slide; ids: string[] } {
  const boxes = referenceTextBoxes(slide.design)
  const texts = (['title', 'body'] as const).filter((role) => slide.design && plainText(slide[role]).trim())
  const occupied: Frame[] = [...slide.layers, ...texts.map((role) => boxes[role])]
  const added: SlideLayer[] = []
  for (const item of payload?.items ?? []) {
    if (slide.layers.length + added.length >= maxLayers) break
    const { locked, groupId, purpose, ...rest } = item
    // A payload from the system's clipboard can hold anything.
    const [layer] = normalizeClientLayers([{ ...rest, id: createId(), ...freePlace(item, occupied) }])
    if (!layer) continue
    added.push(layer)
    occupied.push(layer)
  }
  if (added.length === 0) return { slide, ids: [] }
  return { slide: { ...slide, layers: [...slide.layers, ...added] }, ids: added.map((layer) => layer.id) }
}
