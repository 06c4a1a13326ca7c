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

/** Whether somebody wrote on an idea. One that lacks some of its words may be the next of a series, and not the same. */
export function isGrownFrom(earlier: string, idea: string): boolean {
  const wordsOf = (text: string) => new Set(text.toLowerCase().match(/[\p{L}\p{N}]+/gu))
  const now = wordsOf(idea)
  return [...wordsOf(earlier)].every((word) => now.has(word))
}
