import { DatabaseSync } from 'node:sqlite'
import { isRecord, type JsonRecord } from '../../src/models/core/json.ts'
import { StartRefusal } from './start-refusal.ts'
import { storageProblem } from './storage-problems.ts'

/** SQLite's codes for a malformed file and for one that is no database. */
const damagedFile: readonly unknown[] = [11, 26]

/** The library's file, ready for documents. */
export function openDatabase(file: string): DatabaseSync {
  try {
    const database = new DatabaseSync(file)
    database.exec(`
      PRAGMA busy_timeout = 5000;
      PRAGMA journal_mode = WAL;
      PRAGMA synchronous = NORMAL;
      PRAGMA cache_size = -65536;
      PRAGMA mmap_size = 268435456;
      PRAGMA temp_store = MEMORY;
      CREATE TABLE IF NOT EXISTS docs (
        kind TEXT NOT NULL,
        id TEXT NOT NULL,
        value TEXT NOT NULL,
        PRIMARY KEY (kind, id)
      );
    `)
    return database
  } catch (cause) {
    if (storageProblem(cause)) throw cause
    const { errcode, message } = cause as Error & { errcode?: number }
    const advice = damagedFile.includes(errcode)
      ? ' Die Datei bleibt, wie sie ist; lege eine Sicherung an ihre Stelle.'
      : ''
    throw new StartRefusal(`Die Bibliothek ${file} lässt sich nicht öffnen: ${message}.${advice}`, { cause })
  }
}

/** Null for a row that doesn't hold the document it is named after. */
export function parseDocument(id: unknown, value: unknown): JsonRecord | null {
  try {
    const document: unknown = JSON.parse(String(value))
    return isRecord(document) && String(document.id) === String(id) ? document : null
  } catch {
    return null
  }
}

/**
 * Without these no start succeeds, or all work of a brand is out of reach. Damaged ones get another id, under which
 * they are kept, and are made anew. Returns their names.
 */
export function setDamagedBasicsAside(database: DatabaseSync): string[] {
  const basics = database.prepare(`
    SELECT kind, id, value FROM docs
    WHERE id NOT LIKE '% damaged %' AND (
      kind IN ('workspace', 'workspace-ai', 'mobile-access', 'on-device-settings')
      OR kind = 'settings' AND id IN ('main', 'bridge')
    )
  `)
  const rename = database.prepare('UPDATE docs SET id = ? WHERE kind = ? AND id = ?')
  const startOver = database.prepare('INSERT INTO docs (kind, id, value) VALUES (?, ?, ?)')
  const damaged = basics.all().filter(({ id, value }) => !parseDocument(id, value))
  for (const { kind, id } of damaged) {
    rename.run(`${id} damaged ${new Date().toISOString()}`, kind!, id!)
    if (id !== 'main' && kind === 'workspace') startOver.run(kind, id!, JSON.stringify({ id }))
  }
  return damaged.map(({ kind, id }) => `${kind} ${id}`)
}
