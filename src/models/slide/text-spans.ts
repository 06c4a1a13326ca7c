import { clipText } from '../core/clip-text.ts'
import { textForm } from '../core/text.ts'
import { isColor } from './colors.ts'

/*
 * Single words of a slide text carry colours as inline markup: [[#rrggbb|words]], or
 * [[#rrggbb/#rrggbb|words]] with an outline. Offsets and lengths count UTF-16 code units.
 */

export interface TextRun {
  /** Inclusive offset into the visible text. */
  start: number
  /** Exclusive. */
  end: number
  color: string
  stroke?: string
}

export interface ParsedText {
  text: string
  runs: TextRun[]
}

/** A piece of a wrapped line; `null` stands for the text's own colour and outline. */
export interface ColoredPiece {
  text: string
  color: string | null
  stroke: string | null
}

// The closing pair is optional so that openings without one are skipped in a single pass: a later
// opening before the same end could not be closed either.
const SPAN = /\[\[(#[0-9a-f]{6})(?:\/(#[0-9a-f]{6}))?\|([^\]\n]+)(\]\])?/gi

export function parseTextSpans(value: unknown): ParsedText {
  const markup = textForm(value)
  if (!markup.includes('[[')) return { text: markup, runs: [] }
  const runs: TextRun[] = []
  let text = ''
  let read = 0
  for (const match of markup.matchAll(SPAN)) {
    const [whole, color, stroke, words, closing] = match
    if (!closing) continue
    text += markup.slice(read, match.index)
    runs.push({
      start: text.length,
      end: text.length + words!.length,
      color: color!.toLowerCase(),
      ...(stroke && { stroke: stroke.toLowerCase() }),
    })
    text += words
    read = match.index + whole.length
  }
  return { text: text + markup.slice(read), runs }
}

export function hasTextSpans(value: unknown): boolean {
  return typeof value === 'string' && parseTextSpans(value).runs.length > 0
}

/** The visible text: what a person reads on the slide. */
export function plainText(value: unknown): string {
  return parseTextSpans(value).text
}

export function colorSpan(words: string | null | undefined, color: unknown, stroke?: unknown): string {
  const text = words ?? ''
  const colored = text.replace(/[\]\n]/g, '')
  if (!isColor(color) || !colored.trim()) return text
  const outline = isColor(stroke) ? `/${stroke.toLowerCase()}` : ''
  return `[[${color.toLowerCase()}${outline}|${colored}]]`
}

export function serializeTextSpans({ text = '', runs = [] }: Partial<ParsedText>): string {
  let markup = ''
  let written = 0
  for (const run of runs.toSorted((a, b) => a.start - b.start)) {
    const start = Math.min(Math.max(run.start, written), text.length)
    const end = Math.min(Math.max(run.end, start), text.length)
    // Brackets and line breaks would end the span: they stand between two spans, uncoloured.
    const pieces = text.slice(start, end).split(/([\]\n])/)
    markup += text.slice(written, start)
    markup += pieces.map((piece, i) => (i % 2 ? piece : colorSpan(piece, run.color, run.stroke))).join('')
    written = end
  }
  return markup + text.slice(written)
}

/** Cuts to a visible length. Colours are given up from the end when the markup takes too much room. */
export function clipTextSpans(value: unknown, maxVisible: number, maxTotal = maxVisible * 4): string {
  const markup = textForm(value)
  if (!markup.includes('[[')) return clipText(markup, maxVisible)
  const parsed = parseTextSpans(markup)
  if (parsed.text.length <= maxVisible && markup.length <= maxTotal) return markup
  const text = clipText(parsed.text, maxVisible)
  const runs = parsed.runs
    .filter((run) => run.start < text.length)
    .map((run) => ({ ...run, end: Math.min(run.end, text.length) }))
  let clipped = serializeTextSpans({ text, runs })
  while (clipped.length > maxTotal && runs.length > 0) {
    runs.pop()
    clipped = serializeTextSpans({ text, runs })
  }
  return clipped
}

/**
 * Colours the wrapped lines of a text's visible part. `null` when the text has no colours of its own.
 * Wrapping joins words by single spaces, so a cursor follows the lines through the visible text.
 */
export function lineRuns(markup: unknown, lines: readonly string[] = []): ColoredPiece[][] | null {
  const { text, runs } = parseTextSpans(markup)
  if (runs.length === 0) return null
  // Soft hyphens are left out of the lines; where one ends, a hyphen stands that the text doesn't have.
  const isSpace = (index: number) => index < text.length && /[\s\u00ad]/.test(text[index]!)
  let cursor = 0
  let next = 0
  const runAtCursor = () => {
    while (next < runs.length && runs[next]!.end <= cursor) next++
    const run = runs[next]
    return run && run.start <= cursor ? run : undefined
  }
  const skipSpace = () => {
    while (isSpace(cursor)) cursor++
  }
  const runOf = (character: string): TextRun | undefined => {
    if (/\s/.test(character)) {
      const before = isSpace(cursor) ? runAtCursor() : undefined
      skipSpace()
      // A space belongs to a span only between two of its words.
      return before && runAtCursor() === before ? before : undefined
    }
    skipSpace()
    if (text[cursor] !== character) return undefined
    const run = runAtCursor()
    cursor++
    return run
  }
  return lines.map((line) => {
    const pieces: ColoredPiece[] = []
    let run: TextRun | undefined
    for (let i = 0; i < line.length; i++) {
      const isAddedHyphen = i > 0 && i === line.length - 1 && line[i] === '-' && text[cursor] !== '-'
      if (!isAddedHyphen) run = runOf(line[i]!)
      const color = run?.color ?? null
      const stroke = run?.stroke ?? null
      const last = pieces.at(-1)
      if (last && last.color === color && last.stroke === stroke) last.text += line[i]
      else pieces.push({ text: line[i]!, color, stroke })
    }
    return pieces
  })
}
