import { cardText } from '../storyboard/card-text.ts'

/** A storyboard keeps the beginning of a long idea, without doubled blanks: what is built of it is still the same one. */
export const isSameIdea = (one: unknown, other: unknown): boolean =>
  cardText(one, 300) === cardText(other, 300)
