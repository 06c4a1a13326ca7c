import { deepEqual } from '../core/deep-values.ts'
import { type JsonRecord, recordOf } from '../core/json.ts'

/**
 * In which way a plan was asked for. The name of a style says no more than its choices, and comes later; so does the
 * language of a template, which somebody has to read first. That of the interface may change at any time.
 */
export function choicesOf(options: JsonRecord | null): JsonRecord {
  const creatorOptions = { ...recordOf(options?.creatorOptions), preset: '' }
  const language = options?.sourceLanguage === true ? undefined : options?.language
  // As it is stored, without what is undefined.
  return JSON.parse(JSON.stringify({ ...options, language, uiLanguage: undefined, creatorOptions }))
}

/** Whether two plans were asked for in the same way. */
export const areSameChoices = (one: JsonRecord | null, other: JsonRecord): boolean =>
  deepEqual(choicesOf(one), choicesOf(other))
