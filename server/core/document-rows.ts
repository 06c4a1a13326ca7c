import type { JsonRecord } from '../../src/models/core/json.ts'

/** The documents of one kind, parsed once and ordered by id. Readers share them and must not change them. */
export interface DocumentRows {
  /** Takes the stored text, so that no writer keeps a hand on what readers see. */
  upsert(id: string, text: string): void
  remove(id: string): void
  invalidate(): void
  snapshot(): JsonRecord[]
}

export function createDocumentRows(load: () => Iterable<{ id: string; document: JsonRecord }>): DocumentRows {
  let documents: Map<string, JsonRecord> | undefined
  /** Years of numbers may be written or removed at once, so their order waits for the next reader. */
  let isOrdered = false

  return {
    upsert(id, text) {
      if (!documents) return
      isOrdered &&= documents.has(id)
      documents.set(id, JSON.parse(text))
    },
    remove(id) {
      documents?.delete(id)
    },
    invalidate() {
      documents = undefined
      isOrdered = false
    },
    snapshot() {
      if (!documents || !isOrdered) {
        const rows = documents ?? Array.from(load(), ({ id, document }) => [id, document] as const)
        documents = new Map([...rows].sort(([a], [b]) => (a < b ? -1 : 1)))
        isOrdered = true
      }
      return [...documents.values()]
    },
  }
}
