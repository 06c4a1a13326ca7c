import { rmSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { openLibraryPages } from './library-pages.ts'
import { parseDocument } from './parse-document.ts'

export interface SalvagedLibrary {
  documents: number
  missing: { kind: string; id: string }[]
}

/**
 * Writes every document that a damaged library still holds into a new one, with a note of what is missing and under
 * which name the damaged file is `kept`. Null when there is nothing to be had.
 */
export function salvageLibrary(damaged: string, salvaged: string, kept: string): SalvagedLibrary | null {
  remove(salvaged)
  const pages = openLibraryPages(damaged)
  const library = new DatabaseSync(salvaged)
  let result: SalvagedLibrary | null = null
  try {
    library.exec(`
      CREATE TABLE docs (kind TEXT NOT NULL, id TEXT NOT NULL, value TEXT NOT NULL, PRIMARY KEY (kind, id));
      BEGIN;
    `)
    const select = library.prepare('SELECT value FROM docs WHERE kind = ? AND id = ?')
    const replace = library.prepare('INSERT OR REPLACE INTO docs VALUES (?, ?, ?)')
    const found = new Set<number | null>()
    for (const { rowid, values } of pages.rows('table')) {
      const [kind, id, value] = values
      if (values.length !== 3 || typeof kind !== 'string' || typeof id !== 'string') continue
      const document = parseDocument(id, value)
      if (!document) continue
      // Where the list of given-up pages is lost, older versions turn up, too.
      const known = parseDocument(id, select.get(kind, id)?.value)
      if (known && dateOf(known) > dateOf(document)) continue
      replace.run(kind, id, String(value))
      found.add(rowid)
    }
    library.exec(`
      DELETE FROM docs WHERE kind IN ('draft', 'publication') AND EXISTS (
        SELECT 1 FROM docs AS purged WHERE purged.kind = docs.kind || '-purge-tombstone' AND purged.id = docs.id
      )
    `)
    const documents = Number(library.prepare('SELECT count(*) AS count FROM docs').get()?.count)
    if (documents === 0) return null

    const missing = new Map<number, { kind: string; id: string }>()
    for (const { values } of pages.rows('index')) {
      const [kind, id, rowid] = values
      // Of some kinds there is but one document.
      if (typeof kind !== 'string' || !/^[a-z][a-z-]*$/.test(kind)) continue
      if (typeof id !== 'string' || typeof rowid !== 'number' || found.has(rowid)) continue
      missing.set(rowid, { kind, id })
    }
    // Where parts of both are gone, as with half a file, nobody knows all that was there.
    const isCut = !pages.isWhole('table') && !pages.isWhole('index')
    const note = {
      id: new Date().toISOString(),
      kept,
      missing: [...missing.values()],
      ...(isCut && { isCut }),
    }
    replace.run('library-repair', note.id, JSON.stringify(note))
    library.exec('COMMIT')
    result = { documents, missing: note.missing }
    return result
  } finally {
    pages.close()
    library.close()
    if (!result) remove(salvaged)
  }
}

function remove(library: string): void {
  for (const end of ['', '-journal']) rmSync(library + end, { force: true })
}

function dateOf({ updatedAt, createdAt }: JsonRecord): string {
  return String(updatedAt ?? createdAt ?? '')
}
