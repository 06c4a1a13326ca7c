import { clipText } from './clip-text.ts'
import { SENTENCE_END } from './sentence-ends.ts'
import { oneLine } from './text.ts'

/** Shortens a text for display: to whole sentences where that keeps at least half, else to whole words and "…". */
export function clipAtSentence(text: string, max = 120): string {
  const plain = oneLine(text)
  if (plain.length <= max) return plain
  const start = plain.slice(0, max + 1)
  const ends = Array.from(plain.matchAll(SENTENCE_END), ({ index, 0: marks }) => index + marks.length)
  const lastEnd = ends.findLast((end) => end <= max) ?? 0
  if (lastEnd >= max / 2) return plain.slice(0, lastEnd)
  const lastBlank = start.lastIndexOf(' ')
  const words = clipText(start, lastBlank > max / 2 ? lastBlank : max)
  return `${words.replace(/[\s,;:–—-]+$/, '')}…`
}
