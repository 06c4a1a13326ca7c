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
  let valid = false
  let ids: string[] = []
  let documents: JsonRecord[] = []

  function position(id: string): number {
    let low = 0
    let high = ids.length
    while (low < high) {
      const middle = (low + high) >>> 1
      if (ids[middle]! < id) low = middle + 1
      else high = middle
    }
    return low
  }

  return {
    upsert(id, text) {
      if (!valid) return
      const at = position(id)
      const replaced = ids[at] === id ? 1 : 0
      ids.splice(at, replaced, id)
      documents.splice(at, replaced, JSON.parse(text))
    },
    remove(id) {
      if (!valid) return
      const at = position(id)
      if (ids[at] !== id) return
      ids.splice(at, 1)
      documents.splice(at, 1)
    },
    invalidate() {
      valid = false
      ids = []
      documents = []
    },
    snapshot() {
      if (!valid) {
        const rows = [...load()].sort((a, b) => (a.id < b.id ? -1 : a.id > b.id ? 1 : 0))
        ids = rows.map((row) => row.id)
        documents = rows.map((row) => row.document)
        valid = true
      }
      return [...documents]
    },
  }
}
