import { clipText } from '../../../src/models/core/clip-text.ts'

/** Whole words up to the limit, without a loose comma or dash at the end. */
export function clipWords(text: string, limit: number): string {
  if (text.length <= limit) return text
  const space = text.slice(0, limit + 1).lastIndexOf(' ')
  const clipped = space > limit * 0.6 ? text.slice(0, space) : clipText(text, limit)
  return clipped.replace(/[\s,;:–—-]+$/, '')
}
