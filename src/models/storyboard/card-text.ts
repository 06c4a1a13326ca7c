import { clipText } from '../core/clip-text.ts'
import { textForm } from '../core/text.ts'
import { clipTextSpans } from '../slide/text-spans.ts'

/** A text without NUL characters and runs of blanks; line breaks stay. */
function tidyText(value: unknown): string {
  return textForm(value)
    .replaceAll('\0', '')
    .replace(/[ \t]+/g, ' ')
    .trim()
}

export function cardText(value: unknown, length: number): string {
  return clipText(tidyText(value), length)
}

/** For titles and bodies: cutting never leaves half a colour mark that would show as text. */
export function cardSlideText(value: unknown, length: number): string {
  return clipTextSpans(tidyText(value), length, length)
}
