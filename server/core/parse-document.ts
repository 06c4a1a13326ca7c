import { isRecord, type JsonRecord } from '../../src/models/core/json.ts'

/** Null for a row that doesn't hold the document it is named after. */
export function parseDocument(id: unknown, value: unknown): JsonRecord | null {
  try {
    const document: unknown = JSON.parse(String(value))
    return isRecord(document) && String(document.id) === String(id) ? document : null
  } catch {
    return null
  }
}
