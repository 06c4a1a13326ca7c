import { isRecord, type JsonRecord, listOf, recordOf } from '../core/json.ts'
import { roundTo } from '../core/numbers.ts'
import { INNER_POINT } from '../core/sentence-ends.ts'
import { markupFromModel, modelFromMarkup, sliceModel } from '../slide/rich-text.ts'
import { moveIntoSafeZone } from '../slide/safe-zones.ts'
import type { Frame, SlideDesign, TextRole } from '../slide/slide-types.ts'
import { hasTextSpans, plainText } from '../slide/text-spans.ts'
import type { TextItem } from './text-items.ts'

/** Ready changes of a slide. A design field set to `null` is taken away when the slide is stored. */
export interface SlidePatch {
  text?: Partial<Record<TextRole, string>>
  design?: { [Key in keyof SlideDesign]?: SlideDesign[Key] | null }
  layer?: { id: string; changes: JsonRecord }
}

/** What a person can do about a finding: a German label and one action. */
export type LintFix = { label: string } & (
  | { patch: SlidePatch }
  /** Leads to a text and changes nothing. */
  | { select: string }
  | { ai: 'shorter'; target: TextRole }
  /** Moves half of the body to a new slide. */
  | { split: true }
  | { hookLab: true }
)

export interface FrameLimits {
  xMin: number
  yMin: number
  xMax: number
  yMax: number
  minWidth: number
  minHeight: number
  maxWidth: number
  maxHeight: number
}

const BASE_EDGES = {
  xMin: 0.03,
  yMin: 0.05,
  xMax: 0.97,
  yMax: 0.95,
  minWidth: 0.1,
  minHeight: 0.035,
  maxWidth: 0.92,
}

export const BASE_LIMITS: Readonly<Record<TextRole, Readonly<FrameLimits>>> = Object.freeze({
  title: Object.freeze({ ...BASE_EDGES, maxHeight: 0.58 }),
  body: Object.freeze({ ...BASE_EDGES, maxHeight: 0.68 }),
})

export const LAYER_LIMITS: Readonly<FrameLimits> = Object.freeze({
  xMin: 0,
  yMin: 0,
  xMax: 1,
  yMax: 1,
  minWidth: 0.02,
  minHeight: 0.02,
  maxWidth: 1,
  maxHeight: 1,
})

export function limitsFor(item: TextItem): Readonly<FrameLimits> {
  return item.base ? BASE_LIMITS[item.kind] : LAYER_LIMITS
}

/** Gives back the very same slide when the fix changes nothing by itself. */
export function applyLintFix<Slide>(
  slide: Slide,
  issue: { fix?: LintFix | null } | null | undefined,
  fix: LintFix | null | undefined = issue?.fix,
): Slide {
  if (!isRecord(slide) || !fix || !('patch' in fix)) return slide
  const { text, design, layer } = fix.patch
  const repaired: JsonRecord = { ...slide }
  for (const role of ['title', 'body'] as const) {
    if (typeof text?.[role] === 'string') repaired[role] = text[role]
  }
  if (design) repaired.design = { ...recordOf(slide.design), ...design }
  if (layer?.id) {
    const layers = listOf(slide.layers)
    repaired.layers = layers.map((other) =>
      isRecord(other) && other.id === layer.id ? { ...other, ...layer.changes } : other,
    )
  }
  return repaired as Slide
}

/** The patch that gives a text another frame. */
export function framePatch(item: TextItem, frame: Frame): SlidePatch {
  const { x, y, width, height } = frame
  const [left, top, wide, high] = [x, y, width, height].map((value) => roundTo(value, 4))
  if (!item.base) return { layer: { id: item.id, changes: { x: left, y: top, width: wide, height: high } } }
  const { kind } = item
  return {
    design: { [`${kind}X`]: left, [`${kind}Y`]: top, [`${kind}Width`]: wide, [`${kind}Height`]: high },
  }
}

/** A frame grown downwards first, then upwards, and to the right; `null` when there is no room. */
export function grownFrame(box: Frame, limits: FrameLimits): Frame | null {
  const wanted = Math.min(limits.maxHeight, Math.max(box.height * 1.45, box.height + 0.08))
  let { y } = box
  let height = Math.min(wanted, limits.yMax - y)
  if (height < wanted) {
    y = Math.max(limits.yMin, limits.yMax - wanted)
    height = Math.min(wanted, limits.yMax - y)
  }
  const width = Math.min(limits.maxWidth, Math.max(box.width, limits.xMax - box.x))
  const hasGrown = Math.abs(height - box.height) > 0.004 || Math.abs(width - box.width) > 0.004
  return hasGrown ? { x: box.x, y, width, height } : null
}

/** Room to grow that the platform doesn't cover, so that the text isn't sent back again. */
export function frameFix(item: TextItem, platform?: unknown): LintFix | null {
  const limits = limitsFor(item)
  const grown = item.box && grownFrame(item.box, limits)
  if (!grown) return null
  const frame = moveIntoSafeZone(grown, platform, limits) ?? grown
  const gain = (frame.width * frame.height) / (item.box!.width * item.box!.height)
  return gain > 1.01 ? { label: 'Rahmen vergrößern', patch: framePatch(item, frame) } : null
}

/*
 * Splitting a body
 */

const SENTENCE = new RegExp(String.raw`(?:[^.!?…]|${INNER_POINT})+[.!?…]*["“”»«')]*\s*`, 'gu')

export function splitSentences(text: unknown): string[] {
  return (plainText(text).match(SENTENCE) ?? []).map((sentence) => sentence.trim()).filter(Boolean)
}

/** The number of a list's line ends no sentence. */
const LIST_NUMBER = /(^|\n)\s*\d+\.\s*$/

/** Cuts a body between two sentences; colours and lines go on in both parts. */
export function splitBodyInTwo(body: unknown): [kept: string, moved: string] | null {
  const visible = plainText(body)
  const sentences = splitSentences(visible)
  if (sentences.length < 2) return null
  const half = Math.ceil(sentences.length / 2)
  let cut = 0
  for (const sentence of sentences.slice(0, half + 1)) cut = visible.indexOf(sentence, cut) + sentence.length
  cut -= sentences[half]!.length
  cut = LIST_NUMBER.exec(visible.slice(0, cut))?.index ?? cut
  if (!visible.slice(0, cut).trim()) return null
  if (!hasTextSpans(body)) {
    const part = (text: string) => text.trim().replace(/[^\S\n]+/g, ' ')
    return [part(visible.slice(0, cut)), part(visible.slice(cut))]
  }
  const model = modelFromMarkup(body)
  const part = (start: number, end: number) => markupFromModel(sliceModel(model, start, end)).trim()
  return [part(0, cut), part(cut, visible.length)]
}
