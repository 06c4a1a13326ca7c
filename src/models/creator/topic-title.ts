import { clipText } from '../core/clip-text.ts'

/** How much of its idea names a slideshow that was given no title. */
export const SAVED_TITLE_LENGTH = 70

/** A title from the first line of a longer text, cut at a word where one ends late enough. */
export function topicTitle(text: unknown, maxLength = 72): string {
  const line = String(text ?? '')
    .split('\n')
    .map((part) => part.trim())
    .find(Boolean)
  if (!line || line.length <= maxLength) return line ?? ''
  const cut = clipText(line, maxLength)
  const space = cut.lastIndexOf(' ')
  return `${(space > maxLength * 0.6 ? cut.slice(0, space) : cut).replace(/[\s,.;:–-]+$/, '')}…`
}
