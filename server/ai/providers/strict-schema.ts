import type { JsonRecord } from '../../../src/models/core/json.ts'

/**
 * The schema as OpenAI takes it for strict answers: one that bounds the length of a text is refused as a whole. The
 * tasks look at lengths themselves.
 */
export function strictSchema(schema: JsonRecord): JsonRecord {
  // A field of that name is described by a record, not by a number.
  const isBound = (key: string, value: unknown) => /^m(?:ax|in)Length$/.test(key) && typeof value === 'number'
  return JSON.parse(JSON.stringify(schema, (key, value) => (isBound(key, value) ? undefined : value)))
}
