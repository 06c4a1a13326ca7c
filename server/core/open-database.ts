import { existsSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { storageProblem } from '../../src/models/core/storage-problem.ts'
import { logFits, takeLogOver } from './library-log.ts'
import { parseDocument } from './parse-document.ts'
import { salvageLibrary } from './salvage-library.ts'
import { StartRefusal } from './start-refusal.ts'

/** SQLite's codes for a malformed file and for one that is no database. */
const damagedFile: readonly unknown[] = [11, 26]

/** Everything but the tables. */
class DamagedLibrary extends Error {}

/**
 * The library's file, ready for documents. One that is damaged makes room for a new one with all that can still be read,
 * and is kept beside it.
 */
export function openDatabase(file: string, log: (line: string) => void): DatabaseSync {
  // A repair that was cut off had come this far.
  if (!existsSync(file) && existsSync(salvagedFile(file))) renameSync(salvagedFile(file), file)
  const isGone = !existsSync(file) && hasPictures(file)
  try {
    if (logFits(file) === false) setLogAside(file, log)
    if (wasEmptied(file)) throw new DamagedLibrary('file is empty')
    const database = openSound(file)
    if (isGone) noteBeginning(database, file)
    return database
  } catch (cause) {
    if (storageProblem(cause)) throw cause
    if (!isDamaged(cause)) throw refusal(file, cause)
    return openWithoutLog(file, log) ?? openSalvaged(file, cause, log)
  }
}

/** To SQLite, an empty file is a new library, whose log it removes. A first start may have left one, but no media. */
function wasEmptied(file: string): boolean {
  return sizeOf(file) === 0 && (Boolean(sizeOf(`${file}-wal`)) || hasPictures(file))
}

function hasPictures(file: string): boolean {
  const media = join(dirname(file), 'media')
  return existsSync(media) && readdirSync(media).length > 0
}

/** Whoever finds nothing of their work learns where its library belongs. */
function noteBeginning(database: DatabaseSync, file: string): void {
  const note = { id: new Date().toISOString(), begunAt: file }
  database
    .prepare("INSERT INTO docs (kind, id, value) VALUES ('library-repair', ?, ?)")
    .run(note.id, JSON.stringify(note))
}

const sizeOf = (file: string) => statSync(file, { throwIfNoEntry: false })?.size

/** On a network drive, a Mac's SQLite has no index that programs share, and opens no library that came there with one. */
const lacksIndex = (error: unknown) => (error as { errcode?: number }).errcode === 14

function openSound(file: string): DatabaseSync {
  try {
    return openLocking(file, 'NORMAL')
  } catch (cause) {
    const problem = storageProblem(cause)
    if (!problem && !lacksIndex(cause)) throw cause
    // A library that no other program may open meanwhile needs no further file, so what is stored still shows on a full disk.
    try {
      return openLocking(file, 'EXCLUSIVE')
    } catch (found) {
      throw problem ? cause : found
    }
  }
}

function openLocking(file: string, locking: 'NORMAL' | 'EXCLUSIVE'): DatabaseSync {
  const database = new DatabaseSync(file)
  try {
    database.exec(`PRAGMA busy_timeout = 5000; PRAGMA locking_mode = ${locking}; PRAGMA journal_mode = WAL`)
    const found = database.prepare('PRAGMA integrity_check(1)').get()?.integrity_check
    if (found !== 'ok') throw new DamagedLibrary(String(found))
    // A Mac's disk may hold changes back for a while and lose them with the power, unless it is told not to.
    database.exec(`
      PRAGMA fullfsync = ON;
      PRAGMA synchronous = NORMAL;
      PRAGMA wal_autocheckpoint = 0;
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
  } catch (error) {
    database.close()
    throw error
  }
  try {
    takeLogOver(database)
  } catch {
    // On a full disk, what is stored still shows.
  }
  return database
}

function isDamaged(error: unknown): boolean {
  return error instanceof DamagedLibrary || damagedFile.includes((error as { errcode?: number }).errcode)
}

/** A log from before they had marks may belong to another copy, and the library be sound without it. */
function openWithoutLog(file: string, log: (line: string) => void): DatabaseSync | null {
  if (!existsSync(`${file}-wal`) || logFits(file) || wasEmptied(file)) return null
  const aside = setLogAside(file, log)
  try {
    return openSound(file)
  } catch {
    rmSync(`${file}-wal`, { force: true })
    renameSync(aside, `${file}-wal`)
    return null
  }
}

function setLogAside(file: string, log: (line: string) => void): string {
  const aside = datedName(`${file}-wal`, 'of another copy')
  renameSync(`${file}-wal`, aside)
  rmSync(`${file}-shm`, { force: true })
  log(`A log that doesn't belong to this copy of the library was set aside: ${aside}`)
  return aside
}

function openSalvaged(file: string, cause: unknown, log: (line: string) => void): DatabaseSync {
  const kept = datedName(file, 'damaged')
  const found = salvageLibrary(file, salvagedFile(file), basename(kept))
  if (!found) throw refusal(file, cause)
  renameSync(file, kept)
  if (existsSync(`${file}-wal`)) renameSync(`${file}-wal`, `${kept}-wal`)
  rmSync(`${file}-shm`, { force: true })
  renameSync(salvagedFile(file), file)
  log(
    `The library was damaged. ${found.documents} documents could be read; the damaged file was kept: ${kept}`,
  )
  for (const { kind, id } of found.missing) log(`Lost with the damage: ${kind} ${id}`)
  return openSound(file)
}

const salvagedFile = (file: string) => `${file}-salvaged`

function datedName(file: string, what: string): string {
  return `${file} ${what} ${new Date().toISOString().replaceAll(':', '.')}`
}

function refusal(file: string, cause: unknown): StartRefusal {
  const name = basename(file)
  const log = `${name}-wal`
  const damage = wasEmptied(file) ? 'sie ist leer' : 'sie ist beschädigt'
  return new StartRefusal(
    isDamaged(cause)
      ? `Die Bibliothek ${file} lässt sich nicht öffnen: ${damage}. Die Datei bleibt, wie sie ist. Lege ${name} aus einer Sicherung an ihre Stelle, dazu ${log}, wenn es in derselben Sicherung liegt. Hast du keine, benenne die Datei um. Radarez beginnt dann mit einer leeren Bibliothek.`
      : `Die Bibliothek ${file} lässt sich nicht öffnen: ${(cause as Error).message}.`,
    { cause },
  )
}

/** Of each, one document stands before a whole page or all work of a brand, and none says what was sent or paid. */
const basicKinds = [
  'workspace',
  'workspace-ai',
  'workspace-plan',
  'mobile-access',
  'on-device-settings',
  'autopilot',
  'posting-rhythm',
  'scheduler-heartbeat',
  'metric-connection',
  'api-channel-connection',
  'metric-refresh',
  'metric-studio',
  'performance-config',
  'performance-plan',
  'publish-preferences',
  'publish-copy-state',
]

/**
 * Damaged basics get another id, under which they are kept, and are made anew where they are needed. Returns their
 * names.
 */
export function setDamagedBasicsAside(database: DatabaseSync): string[] {
  const basics = database.prepare(`
    SELECT kind, id, value FROM docs
    WHERE id NOT LIKE '% damaged %' AND (
      kind IN (${basicKinds.map(() => '?').join(', ')})
      OR kind = 'settings' AND id IN ('main', 'bridge')
    )
  `)
  const rename = database.prepare('UPDATE docs SET id = ? WHERE kind = ? AND id = ?')
  const startOver = database.prepare('INSERT INTO docs (kind, id, value) VALUES (?, ?, ?)')
  const damaged = basics.all(...basicKinds).filter(({ id, value }) => !parseDocument(id, value))
  for (const { kind, id } of damaged) {
    rename.run(`${id} damaged ${new Date().toISOString()}`, kind!, id!)
    if (id !== 'main' && kind === 'workspace') startOver.run(kind, id!, JSON.stringify({ id }))
  }
  return damaged.map(({ kind, id }) => `${kind} ${id}`)
}
