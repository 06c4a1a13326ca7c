import { normalizeRuns, type RichText } from '../../../models/slide/rich-text.ts'
import type { TextRun } from '../../../models/slide/text-spans.ts'
import type { FieldPiece } from './field-layout.ts'

/*
 * A text field's content as elements of the page, and back. Line breaks say which character they stand for, so
 * positions in the text and on the page match one to one.
 */

export interface TextSelection {
  start: number
  end: number
}

function elementFor(piece: FieldPiece): Node {
  switch (piece.kind) {
    case 'text': {
      if (!piece.color) return document.createTextNode(piece.text)
      const span = document.createElement('span')
      span.dataset.color = piece.color
      span.style.color = piece.color
      if (piece.stroke) span.dataset.stroke = piece.stroke
      span.textContent = piece.text
      return span
    }
    case 'break': {
      const lineBreak = document.createElement('br')
      lineBreak.dataset.text = piece.text
      return lineBreak
    }
    case 'mark': {
      const mark = document.createElement('span')
      mark.dataset.mark = piece.mark
      return mark
    }
    default: {
      const span = document.createElement('span')
      span.dataset.blank = piece.kind
      span.textContent = piece.text
      return span
    }
  }
}

export function renderField(field: HTMLElement, pieces: readonly FieldPiece[]): void {
  const nodes = pieces.map(elementFor)
  const last = pieces.at(-1)
  if (!last || last.kind === 'break') {
    // Gives the empty last line a place for the caret.
    const tail = document.createElement('br')
    tail.dataset.tail = ''
    nodes.push(tail)
  }
  field.replaceChildren(...nodes)
  for (const blank of field.querySelectorAll<HTMLElement>('[data-blank="hanging"]')) {
    blank.style.marginInlineEnd = `${-blank.offsetWidth}px`
  }
}

/** What a node stands for in the text; breaks that the browser has put in are new lines. */
function ownText(node: Node): string {
  if (node instanceof Text) return node.data
  if (!(node instanceof HTMLBRElement) || node.dataset.tail !== undefined) return ''
  return node.dataset.text ?? '\n'
}

function contentNodes(field: HTMLElement): Node[] {
  const walker = document.createTreeWalker(field, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT)
  const nodes: Node[] = []
  while (walker.nextNode()) {
    if (walker.currentNode instanceof Text || walker.currentNode instanceof HTMLBRElement) {
      nodes.push(walker.currentNode)
    }
  }
  return nodes
}

export function readField(field: HTMLElement): RichText {
  let text = ''
  const runs: TextRun[] = []
  const nodes = contentNodes(field)
  for (const [index, node] of nodes.entries()) {
    const own = ownText(node)
    // A browser ends a field with a break that is no line of its own.
    if (index === nodes.length - 1 && node instanceof HTMLBRElement && node.dataset.text === undefined) break
    const marked = node.parentElement?.closest<HTMLElement>('[data-color]')
    if (marked && field.contains(marked) && node instanceof Text) {
      const { color, stroke } = marked.dataset
      runs.push({
        start: text.length,
        end: text.length + own.length,
        color: color!,
        ...(stroke && { stroke }),
      })
    }
    text += own
  }
  return { text, runs: normalizeRuns(runs, text.length) }
}

/** Where a place on the page lies in the text. */
export function offsetOf(field: HTMLElement, container: Node, offset: number): number {
  const range = document.createRange()
  range.selectNodeContents(field)
  try {
    range.setEnd(container, offset)
  } catch {
    return 0
  }
  let length = 0
  for (const node of contentNodes(field)) {
    if (node === container) return length + offset
    if (!range.intersectsNode(node) || range.comparePoint(node, 0) > 0) break
    const isBefore = node instanceof Text || range.comparePoint(node.parentNode!, indexOf(node) + 1) <= 0
    if (isBefore) length += ownText(node).length
  }
  return length
}

function indexOf(node: Node): number {
  return Array.prototype.indexOf.call(node.parentNode!.childNodes, node)
}

function placeOf(field: HTMLElement, offset: number): [node: Node, offset: number] {
  let left = offset
  let last: [Node, number] = [field, 0]
  for (const node of contentNodes(field)) {
    const { length } = ownText(node)
    if (node instanceof Text) {
      if (left <= length) return [node, left]
      last = [node, length]
    } else {
      if (left === 0) return [node.parentNode!, indexOf(node)]
      last = [node.parentNode!, indexOf(node) + 1]
    }
    left -= length
  }
  return last
}

export function readSelection(field: HTMLElement): TextSelection | null {
  const selection = document.getSelection()
  if (
    !selection?.rangeCount ||
    !field.contains(selection.anchorNode) ||
    !field.contains(selection.focusNode)
  ) {
    return null
  }
  const range = selection.getRangeAt(0)
  return {
    start: offsetOf(field, range.startContainer, range.startOffset),
    end: offsetOf(field, range.endContainer, range.endOffset),
  }
}

export function showSelection(field: HTMLElement, { start, end }: TextSelection): void {
  try {
    const [from, to] = [placeOf(field, start), placeOf(field, end)]
    document.getSelection()?.setBaseAndExtent(...from, ...to)
  } catch {
    // The content can't hold this place; the caret stays where it is.
  }
}
