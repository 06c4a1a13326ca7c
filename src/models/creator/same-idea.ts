import { cardText } from '../storyboard/card-text.ts'

/**
 * A storyboard keeps the beginning of a long idea, without doubled blanks: what is built of it is still the same one. Two
 * whole ideas that only begin alike are not.
 */
export function isSameIdea(one: unknown, other: unknown): boolean {
  const whole = (idea: unknown) => cardText(idea, Number.POSITIVE_INFINITY)
  const isFrom = (card: unknown, idea: unknown) => whole(card) === cardText(idea, 300).trimEnd()
  return whole(one) === whole(other) || isFrom(one, other) || isFrom(other, one)
}

/** Whether somebody corrected an idea or wrote on it: another one has few of its words. */
export function isGrownFrom(earlier: string, idea: string): boolean {
  const wordsOf = (text: string) => new Set(text.toLowerCase().match(/[\p{L}\p{N}]+/gu))
  const [words, now] = [[...wordsOf(earlier)], wordsOf(idea)]
  return words.filter((word) => now.has(word)).length * 2 >= words.length
}
