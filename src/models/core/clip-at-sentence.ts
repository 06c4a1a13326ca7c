import { clipText } from './clip-text.ts'
import { oneLine } from './text.ts'

/** Shortens a text for display: to whole sentences where that keeps at least half, else to whole words and "…". */
export function clipAtSentence(text: string, max = 120): string {
  const plain = oneLine(text)
  if (plain.length <= max) return plain
  const start = plain.slice(0, max + 1)
  const sentences = /^.*[.!?](?=\s)/.exec(start)?.[0]
  if (sentences && sentences.length >= max / 2) return sentences
  const lastBlank = start.lastIndexOf(' ')
  const words = clipText(start, lastBlank > max / 2 ? lastBlank : max)
  return `${words.replace(/[\s,;:–—-]+$/, '')}…`
}
