import { textForm } from '../core/text.ts'

/** Most models see no schema, and tell of each person, colour or line in a record or a list of its own. */
export function inWords(value: unknown): string {
  if (typeof value !== 'object' || value === null) return textForm(value)
  return Object.values(value).map(inWords).filter(Boolean).join(', ')
}
