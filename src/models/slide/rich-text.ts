import { clipText } from '../core/clip-text.ts'
import { clamp } from '../core/numbers.ts'
import { lowerCaseColor } from './colors.ts'
import { type ParsedText, parseTextSpans, serializeTextSpans, type TextRun } from './text-spans.ts'

/*
 * How the editor changes a text with coloured words: markup is read into a model, the model is changed
 * and written back. A model's runs are sorted, never empty, never overlap, and neighbours of one colour
 * are one run. Every edit gives a new model, or the very same one when there is nothing to do.
 */

export type RichText = ParsedText

/** Colours of a character; `null` stands for the text's own colour. */
export type ColorStyle = Pick<TextRun, 'color' | 'stroke'> | null

const SWATCH_PRESETS = ['#ffffff', '#111111', '#ff3b30', '#ffcc00', '#34c759', '#0a84ff', '#af52de']
const SWATCH_COUNT = 9

export function modelFromMarkup(markup: unknown): RichText {
  return parseTextSpans(markup)
}

export function markupFromModel(model: RichText): string {
  return serializeTextSpans(model)
}

function validStyle(color: unknown, stroke?: unknown): ColorStyle {
  const fill = lowerCaseColor(color)
  const outline = lowerCaseColor(stroke)
  return fill ? { color: fill, ...(outline && { stroke: outline }) } : null
}

function isSameStyle(a: ColorStyle, b: ColorStyle): boolean {
  return a?.color === b?.color && a?.stroke === b?.stroke
}

/** Where two runs overlap, the earlier one wins. */
export function normalizeRuns(runs: readonly TextRun[], length: number): TextRun[] {
  const normalized: TextRun[] = []
  for (const run of runs.toSorted((a, b) => clamp(a.start, 0, length) - clamp(b.start, 0, length))) {
    const last = normalized.at(-1)
    const style = validStyle(run.color, run.stroke)
    const start = Math.max(clamp(run.start, 0, length), last?.end ?? 0)
    const end = clamp(run.end, 0, length)
    if (!style || start >= end) continue
    if (last && last.end === start && isSameStyle(last, style)) last.end = end
    else normalized.push({ start, end, ...style })
  }
  return normalized
}

function orderedRange({ text }: RichText, start: number, end: number): [from: number, to: number] {
  const [from, to] = start > end ? [end, start] : [start, end]
  return [clamp(from, 0, text.length), clamp(to, 0, text.length)]
}

/** The run that colours the character at an offset. */
export function runAt({ runs }: RichText, offset: number): TextRun | null {
  return runs.find((run) => run.start <= offset && offset < run.end) ?? null
}

function styleAt(model: RichText, offset: number): ColorStyle {
  const run = runAt(model, offset)
  return run && validStyle(run.color, run.stroke)
}

/** What text typed at a caret looks like: it goes on like the character before it. */
export function caretStyle(model: RichText, offset: number): ColorStyle {
  return styleAt(model, offset > 0 ? offset - 1 : 0)
}

export function deleteRange(model: RichText, start: number, end: number): RichText {
  const [from, to] = orderedRange(model, start, end)
  if (from === to) return model
  const move = (offset: number) => (offset <= from ? offset : Math.max(from, offset - (to - from)))
  const text = model.text.slice(0, from) + model.text.slice(to)
  const runs = model.runs.map((run) => ({ ...run, start: move(run.start), end: move(run.end) }))
  return { text, runs: normalizeRuns(runs, text.length) }
}

/** Without a style, the text takes the caret's; `null` leaves it uncoloured. */
export function insertText(model: RichText, offset: number, inserted: string, style?: ColorStyle): RichText {
  if (!inserted) return model
  const at = clamp(offset, 0, model.text.length)
  const given = style === undefined ? caretStyle(model, at) : validStyle(style?.color, style?.stroke)
  const after = at + inserted.length
  const runs = model.runs.flatMap((run): TextRun[] => {
    if (run.end <= at) return [run]
    const moved = { ...run, start: run.start + inserted.length, end: run.end + inserted.length }
    return run.start >= at
      ? [moved]
      : [
          { ...run, end: at },
          { ...moved, start: after },
        ]
  })
  const text = model.text.slice(0, at) + inserted + model.text.slice(at)
  if (given) runs.push({ start: at, end: after, ...given })
  return { text, runs: normalizeRuns(runs, text.length) }
}

export interface ReplaceOptions {
  /** Inserted with exactly its own colours, in place of the plain text. */
  insertModel?: RichText | null
  /** Of the whole visible text. */
  maxLength?: number
}

export function replaceRange(
  model: RichText,
  start: number,
  end: number,
  text: string,
  { insertModel = null, maxLength = Number.POSITIVE_INFINITY }: ReplaceOptions = {},
): RichText {
  const [from, to] = orderedRange(model, start, end)
  const room = Math.max(0, maxLength - (model.text.length - (to - from)))
  const style = from < to ? styleAt(model, from) : caretStyle(model, from)
  const rest = deleteRange(model, from, to)
  if (!insertModel) return insertText(rest, from, clipText(text, room), style)

  const inserted = clipText(insertModel.text, room)
  const plain = insertText(rest, from, inserted, null)
  const pasted = normalizeRuns(insertModel.runs, inserted.length).map((run) => ({
    ...run,
    start: run.start + from,
    end: run.end + from,
  }))
  return { text: plain.text, runs: normalizeRuns([...plain.runs, ...pasted], plain.text.length) }
}

/** Without a valid colour, the range loses its colours. */
export function setRangeColor(
  model: RichText,
  start: number,
  end: number,
  color?: string | null,
  stroke?: string | null,
): RichText {
  const [from, to] = orderedRange(model, start, end)
  if (from === to) return model
  const outside = model.runs.flatMap((run) => [
    { ...run, end: Math.min(run.end, from) },
    { ...run, start: Math.max(run.start, to) },
  ])
  const style = validStyle(color, stroke)
  const runs = style ? [...outside, { start: from, end: to, ...style }] : outside
  return { text: model.text, runs: normalizeRuns(runs, model.text.length) }
}

/** The one fill colour of a range, `null` when it has none of its own, or "mixed". Blanks don't count. */
export function rangeColor(model: RichText, start: number, end: number): string | null {
  const [from, to] = start > end ? [end, start] : [start, end]
  if (from === to) return caretStyle(model, from)?.color ?? null
  let color: string | null | undefined
  for (let offset = Math.max(0, from); offset < Math.min(to, model.text.length); offset++) {
    if (/\s/.test(model.text[offset]!)) continue
    const own = styleAt(model, offset)?.color ?? null
    if (color === undefined) color = own
    else if (color !== own) return 'mixed'
  }
  return color ?? null
}

export function sliceModel(model: RichText, start: number, end: number): RichText {
  const [from, to] = orderedRange(model, start, end)
  const runs = model.runs.map((run) => ({ ...run, start: run.start - from, end: run.end - from }))
  return { text: model.text.slice(from, to), runs: normalizeRuns(runs, to - from) }
}

/** Colours the phrases of a rewritten text that survived word for word. Gives markup. */
export function carryColors(previousMarkup: unknown, text: string): string {
  const previous = parseTextSpans(previousMarkup)
  let model: RichText = { text, runs: [] }
  let searchFrom = 0
  for (const run of previous.runs) {
    const words = previous.text.slice(run.start, run.end).trim()
    if (!words) continue
    const next = text.indexOf(words, searchFrom)
    const found = next >= 0 ? next : text.indexOf(words)
    if (found < 0) continue
    searchFrom = found + words.length
    model = setRangeColor(model, found, searchFrom, run.color, run.stroke)
  }
  return previous.runs.length > 0 ? markupFromModel(model) : text
}

/** The colours offered for coloured words, the brand's first. */
export function spanSwatches({
  brand = [],
  text,
  extra = [],
}: {
  brand?: readonly unknown[]
  text?: unknown
  extra?: readonly unknown[]
} = {}): string[] {
  const colors = [...brand, text, ...extra, ...SWATCH_PRESETS]
    .map(lowerCaseColor)
    .filter((color) => color !== null)
  return [...new Set(colors)].slice(0, SWATCH_COUNT)
}
