import { deepEqual } from '../core/deep-values.ts'
import { type JsonRecord, recordOf } from '../core/json.ts'

/**
 * Whether two plans were asked for in the same way. The name of a style says no more than its choices, and comes later;
 * so does the language of a template, which somebody has to read first. That of the interface may change at any time.
 */
export function areSameChoices(...both: [JsonRecord | null, JsonRecord]): boolean {
  const [one, other] = both.map((options) => {
    const creatorOptions = { ...recordOf(options?.creatorOptions), preset: '' }
    const language = options?.sourceLanguage === true ? undefined : options?.language
    // As it is stored, without what is undefined.
    return JSON.parse(JSON.stringify({ ...options, language, uiLanguage: undefined, creatorOptions }))
  })
  return deepEqual(one, other)
}
