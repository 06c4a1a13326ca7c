import type { JsonRecord } from '../core/json.ts'
import { textForm } from '../core/text.ts'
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

/** All that was written for a storyboard, unless its person has changed the beginning that its brief shows. */
export function wholeIdea(brief: { topic: string }, options: JsonRecord | null): string {
  return isSameIdea(options?.idea, brief.topic) ? textForm(options?.idea) : brief.topic
}
