import { AppError } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord } from '../../src/models/core/json.ts'
import type { DocumentStore } from './document-store.ts'

/** Null for a row that doesn't hold the document it is named after. */
export function parseDocument(id: unknown, value: unknown): JsonRecord | null {
  try {
    const document: unknown = JSON.parse(String(value))
    return isRecord(document) && String(document.id) === String(id) ? document : null
  } catch {
    return null
  }
}

/** Null for a damaged document, too. Only for whoever sends and makes nothing when there is none. */
export function readableDocument<T extends object = JsonRecord>(
  store: Pick<DocumentStore, 'get'>,
  kind: string,
  id: string,
): T | null {
  try {
    return store.get<T>(kind, id)
  } catch (error) {
    if (error instanceof AppError) return null
    throw error
  }
}
