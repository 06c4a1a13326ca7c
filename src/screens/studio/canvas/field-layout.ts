import { type RichText, runAt } from '../../../models/slide/rich-text.ts'

/*
 * How a text field breaks its lines. The slide's renderer has its own rules; a field over the painted text must
 * break at the same letters, or the caret stands beside them.
 */

export type FieldPiece =
  | { kind: 'text'; text: string; color?: string; stroke?: string }
  /** Characters that take no room on the slide, such as a second space. */
  | { kind: 'hidden'; text: string }
  /** Blanks behind the last word: there is room for the caret, but the line isn't moved by them. */
  | { kind: 'hanging'; text: string }
  /** A hyphen that only the slide shows. */
  | { kind: 'mark'; mark: string }
  /** The character that the break stands for; empty inside a word. */
  | { kind: 'break'; text: string }

function isBlank(character: string | undefined): boolean {
  return character !== undefined && character !== '\n' && /\s/.test(character)
}

function colored(model: RichText, start: number, end: number): FieldPiece[] {
  const pieces: FieldPiece[] = []
  for (let offset = start; offset < end; ) {
    const run = runAt(model, offset)
    const next = model.runs.find((other) => other.start > offset)?.start ?? end
    const until = Math.min(end, run ? run.end : next)
    pieces.push({
      kind: 'text',
      text: model.text.slice(offset, until),
      ...(run && { color: run.color, ...(run.stroke && { stroke: run.stroke }) }),
    })
    offset = until
  }
  return pieces
}

/** A field that wraps by itself: only its line breaks are given. */
export function flowingPieces(model: RichText): FieldPiece[] {
  const pieces: FieldPiece[] = []
  let start = 0
  for (const line of model.text.split('\n')) {
    if (start > 0) pieces.push({ kind: 'break', text: '\n' })
    pieces.push(...colored(model, start, start + line.length))
    start += line.length + 1
  }
  return pieces
}

/** How many characters of the text a stretch of a drawn line stands for: capitals can be longer. */
function drawnAs(character: string, line: string, at: number): number {
  if (line.startsWith(character, at)) return character.length
  const capitals = ['de', 'tr'].map((language) => character.toLocaleUpperCase(language))
  return capitals.find((capital) => line.startsWith(capital, at))?.length ?? 0
}

/** Breaks the text where the drawn lines do. */
export function brokenPieces(model: RichText, lines: readonly string[]): FieldPiece[] {
  const { text } = model
  const pieces: FieldPiece[] = []
  let cursor = 0
  const hideBlanks = () => {
    const start = cursor
    while (isBlank(text[cursor])) cursor++
    if (cursor > start) pieces.push({ kind: 'hidden', text: text.slice(start, cursor) })
  }
  for (const [index, line] of lines.entries()) {
    if (index > 0) {
      const isInWord = !/\s/.test(text[cursor] ?? 'x')
      pieces.push({ kind: 'break', text: isInWord ? '' : text[cursor]! })
      if (!isInWord) cursor++
    }
    hideBlanks()
    let start = cursor
    for (let at = 0; at < line.length; ) {
      const drawn = isBlank(text[cursor]) && line[at] === ' ' ? 1 : drawnAs(text[cursor] ?? '', line, at)
      if (drawn === 0 || cursor >= text.length) {
        pieces.push(...colored(model, start, cursor))
        start = cursor
        if (isBlank(text[cursor])) {
          hideBlanks()
          start = cursor
          continue
        }
        pieces.push({ kind: 'mark', mark: line.slice(at) })
        break
      }
      at += drawn
      cursor++
      if (isBlank(text[cursor - 1]) && isBlank(text[cursor])) {
        pieces.push(...colored(model, start, cursor))
        hideBlanks()
        start = cursor
      }
    }
    pieces.push(...colored(model, start, cursor))
    // Blanks before a line break, or at the end.
    const isLast = index === lines.length - 1
    const end = cursor + (text.slice(cursor).match(/^[^\S\n]*/)?.[0].length ?? 0)
    if (end > cursor && (isLast || text[end] === '\n')) {
      pieces.push({ kind: 'hanging', text: text.slice(cursor, end) })
      cursor = end
    }
  }
  // What the slide has no room for.
  if (cursor < text.length) pieces.push({ kind: 'hidden', text: text.slice(cursor) })
  return pieces
}
