/** What arrives from outside: requests, files, stored documents, AI answers. */
export type JsonRecord = Record<string, unknown>

export function isRecord(value: unknown): value is JsonRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** Anything else counts as an empty record. */
export function recordOf(value: unknown): JsonRecord {
  return isRecord(value) ? value : {}
}

/** Anything else counts as an empty list. */
export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

/** The records of a list; whatever else stands in it is left out. */
export function recordsOf(value: unknown): JsonRecord[] {
  return listOf(value).filter(isRecord)
}
