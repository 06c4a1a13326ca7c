import { randomBytes } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { storageProblem } from '../../src/models/core/storage-problem.ts'
import { documentWorkspaces } from './change-events.ts'
import { createDocumentRows, type DocumentRows } from './document-rows.ts'
import { takeLogOver } from './library-log.ts'
import { forgetLibrary, isReplaced, rememberLibrary, requireWritableLibrary } from './library-place.ts'
import { openDatabase, setDamagedBasicsAside } from './open-database.ts'
import { parseDocument } from './parse-document.ts'
import { soundDocument } from './sound-document.ts'

/** Kinds whose loss would repeat a post, a payment or a wait: they reach the disk before the write returns. */
const DURABLE_KINDS: ReadonlySet<string> = new Set([
  'publication',
  'publication-purge-tombstone',
  'channel-post',
  'mobile-command',
  'mobile-command-request',
  'named-request',
  'autopilot-run',
  'posting-slot',
  'adaptation-job',
  'settings',
  'creator-ideas',
  'waiting-idea',
  'social-copy',
  'copy-job',
  'schedule-job',
  'posting-rhythm',
  'metric-connection',
  'metric-observation',
  'library-age',
])

/** How long the newest changes may lie in the log alone, and how much of it there may be. */
const LOG_REST_MS = 5000
const LOG_CHARACTERS = 4_000_000

export const STATE_PROJECTION_KINDS = ['post', 'account', 'draft', 'job', 'asset', 'settings'] as const
export type StateProjectionKind = (typeof STATE_PROJECTION_KINDS)[number]
type StateRowKind = Exclude<StateProjectionKind, 'settings'>

const STATE_BODY_KINDS: ReadonlySet<string> = new Set([
  ...STATE_PROJECTION_KINDS,
  'workspace',
  'workspace-ai',
])

/**
 * What every component of the service receives: JSON documents by kind and id.
 * All operations are synchronous, so reading, checking and writing without an `await` in between is atomic.
 * Name the document's type where you read it: `store.get<Draft>('draft', id)`.
 */
export interface DocumentStore {
  /** Null when there is none. Every call reads the database and gives a fresh object. */
  get<T extends object = JsonRecord>(kind: string, id: string): T | null
  /** Fresh objects in no particular order. */
  list<T extends object = JsonRecord>(kind: string): T[]
  /** Returns what was stored, which for a draft may carry its earlier publish copy. */
  put<T extends { id: string }>(kind: string, document: T): T
  removeDoc(kind: string, id: string): void
  /** A shared list for readers that poll: never change what is in it. */
  cachedList<T extends object = JsonRecord>(kind: string): readonly T[]
  /** All or nothing. `work` must not wait for anything; `durable` reaches the disk before it returns. */
  transaction<T>(work: () => T, options?: { durable?: boolean }): T
}

/** The publish copy service follows every write. Neither hook may throw. */
export interface PublishCopyHooks {
  beforeDraftPut<T extends { id: string }>(draft: T): T
  afterPut(kind: string, document: object): void
}

export interface Revisions {
  bootId: string
  stateRevision: number
  publicationRevision: number
}

/** The whole store, for the service core. Domains receive the part of it that is `DocumentStore`. */
export interface CoreStore extends DocumentStore {
  /** Writes or deletes a row without raising counters; follow it with `noteWrite`. */
  putRow<T extends { id: string }>(kind: string, document: T): void
  removeRow(kind: string, id: string): void
  noteWrite(kind: string, document: object | null): void
  /** From now on a publication with this id can never be written again. */
  rememberPurgedPublication(id: string): void
  /** Looks for writes of other processes; true when there were some. */
  syncExternalWrites(): boolean
  /** Changes with every write of the kind. */
  kindRevision(kind: string): string
  revisions(): Revisions
  raisePublicationRevision(): void
  attachPublishCopy(hooks: PublishCopyHooks): void
  /** Parts of the state projection that must be rebuilt. */
  readonly staleProjections: Set<StateProjectionKind>
  /** A shared list in the order of ids that costs no reading after a write. */
  rows(kind: StateRowKind): JsonRecord[]
  readonly database: DatabaseSync
  /** Leaves the whole library in its one file. */
  close(): void
}

interface DocumentStoreOptions {
  file: string
  recordChange?: (kind: string, workspaces: string[] | null) => void
  log?: (line: string) => void
}

export function openDocumentStore({
  file,
  recordChange = () => {},
  log = console.error,
}: DocumentStoreOptions): CoreStore {
  const database = openDatabase(file, log)
  rememberLibrary(file)
  for (const name of setDamagedBasicsAside(database)) log(`Damaged document replaced and kept: ${name}`)
  const selectOne = database.prepare('SELECT value FROM docs WHERE kind = ? AND id = ?')
  const selectKind = database.prepare('SELECT id, value FROM docs WHERE kind = ?')
  const upsert = database.prepare(
    'INSERT INTO docs (kind, id, value) VALUES (?, ?, ?) ON CONFLICT (kind, id) DO UPDATE SET value = excluded.value',
  )
  const remove = database.prepare('DELETE FROM docs WHERE kind = ? AND id = ?')
  const selectDataVersion = database.prepare('PRAGMA data_version')
  // Asked with nearly every request, so even making an object of the answer counts.
  selectDataVersion.setReturnArrays(true)

  const bootId = randomBytes(6).toString('hex')
  const kindWrites = new Map<string, number>()
  const kindLists = new Map<string, { revision: string; documents: JsonRecord[] }>()
  const staleProjections = new Set<StateProjectionKind>(STATE_PROJECTION_KINDS)
  const unreadable = new Set<string>()
  let externalRevision = 0
  let stateRevision = 0
  let publicationRevision = 0
  let lastDataVersion = dataVersion()
  let publishCopy: PublishCopyHooks | undefined
  let transaction: { durable: boolean; sawDurableWrite: boolean } | undefined
  let charactersInLog = 0
  let logRest: NodeJS.Timeout | undefined

  const rows = new Map<string, DocumentRows>()
  // Their ids suffice: even a damaged one keeps its publication away.
  const purgedPublications = new Set(
    selectKind.all('publication-purge-tombstone').map(({ id }) => String(id)),
  )

  function dataVersion(): number {
    const [version] = selectDataVersion.get() as unknown as [number]
    return version
  }

  // One damaged row must not take every other document of its kind with it.
  function* readKind(kind: string): Generator<{ id: string; document: JsonRecord }> {
    try {
      for (const row of selectKind.iterate(kind)) {
        const id = String(row.id)
        const document = parseDocument(id, row.value)
        if (document) {
          yield { id, document: soundDocument(kind, document) }
          continue
        }
        const name = `${kind} ${id}`
        if (!unreadable.has(name)) log(`Unreadable document skipped and kept: ${name}`)
        unreadable.add(name)
      }
    } catch (error) {
      throw unreadableFor(error)
    }
  }

  function readRow(kind: string, id: string) {
    try {
      return selectOne.get(kind, id)
    } catch (error) {
      throw unreadableFor(error)
    }
  }

  /** Another library in its place can't be read with the log of this one, and SQLite takes that for damage. */
  function unreadableFor(error: unknown): unknown {
    requireWritableLibrary(file)
    return error
  }

  /** Read when somebody first wants the kind, and kept up to date from then on. */
  function rowsOf(kind: string): DocumentRows {
    const known = rows.get(kind) ?? createDocumentRows(() => readKind(kind))
    rows.set(kind, known)
    return known
  }

  /** Whoever catches what goes wrong may show it or store it, so it speaks to people from the start. */
  function inWords<T>(write: () => T): T {
    try {
      return write()
    } catch (error) {
      throw storageProblem(error) ?? error
    }
  }

  function withFullSync<T>(work: () => T): T {
    database.exec('PRAGMA synchronous = FULL')
    try {
      return work()
    } finally {
      database.exec('PRAGMA synchronous = NORMAL')
    }
  }

  function runWrite(kind: string, write: () => void, length = 0): void {
    if (!transaction) requireWritableLibrary(file)
    charactersInLog += length
    logRest ??= setTimeout(emptyLog, LOG_REST_MS).unref()
    if (!DURABLE_KINDS.has(kind)) write()
    else if (!transaction) withFullSync(write)
    else {
      write()
      transaction.sawDurableWrite = true
    }
    if (transaction) return
    if (charactersInLog > LOG_CHARACTERS) emptyLog()
    noteInIndex()
  }

  /** The first read after a write notes in the index how far it reads. No later one may have to: its file may be locked by then. */
  function noteInIndex(): void {
    dataVersion()
  }

  /** Brings all changes into the library itself, and onto the disk. */
  function emptyLog(): void {
    clearTimeout(logRest)
    logRest = undefined
    charactersInLog = 0
    try {
      requireWritableLibrary(file)
      takeLogOver(database)
      noteInIndex()
    } catch {
      // The data is committed; the next time takes it along.
    }
  }

  function putText(kind: string, id: string, text: string): void {
    if (!id) throw new Error(`A ${kind} document needs an id.`)
    inWords(() => runWrite(kind, () => upsert.run(kind, id, text), text.length))
    rows.get(kind)?.upsert(id, text)
  }

  function removeRow(kind: string, id: string): void {
    inWords(() => runWrite(kind, () => remove.run(kind, id)))
    rows.get(kind)?.remove(id)
  }

  function noteWrite(kind: string, document: object | null): void {
    kindWrites.set(kind, (kindWrites.get(kind) ?? 0) + 1)
    markStale(kind)
    if (STATE_BODY_KINDS.has(kind)) stateRevision++
    // The list of posts names their times, too.
    if (kind === 'publication' || kind === 'schedule-job') publicationRevision++
    recordChange(kind, documentWorkspaces(document))
  }

  function markStale(kind: string): void {
    const projection = STATE_PROJECTION_KINDS.find((known) => known === kind)
    if (projection) staleProjections.add(projection)
    // A corrected post can change what its creator's account shows.
    if (kind === 'post') staleProjections.add('account')
  }

  function invalidateRows(): void {
    for (const kindRows of rows.values()) kindRows.invalidate()
  }

  function kindRevision(kind: string): string {
    return `${externalRevision}.${kindWrites.get(kind) ?? 0}`
  }

  function syncExternalWrites(): boolean {
    const version = dataVersion()
    if (version === lastDataVersion) return false
    lastDataVersion = version
    externalRevision++
    stateRevision++
    publicationRevision++
    invalidateRows()
    for (const kind of STATE_PROJECTION_KINDS) staleProjections.add(kind)
    recordChange('external', null)
    return true
  }

  function list<T extends object = JsonRecord>(kind: string): T[] {
    return Array.from(readKind(kind), ({ document }) => document as T)
  }

  function runTransaction<T>(work: () => T, durable: boolean): T {
    const state = { durable, sawDurableWrite: false }
    let result: T
    requireWritableLibrary(file)
    // Waits for other writers now: after a first read, SQLite would refuse the first write at once.
    database.exec('BEGIN IMMEDIATE')
    transaction = state
    try {
      result = work()
      database.exec('COMMIT')
    } catch (error) {
      try {
        database.exec('ROLLBACK')
      } catch {
        // SQLite has already rolled back by itself.
      }
      // Both may have read what never came to be.
      invalidateRows()
      kindLists.clear()
      throw error
    } finally {
      transaction = undefined
    }
    if ((!durable && state.sawDurableWrite) || charactersInLog > LOG_CHARACTERS) emptyLog()
    noteInIndex()
    return result
  }

  return {
    get<T extends object = JsonRecord>(kind: string, id: string): T | null {
      // A damaged record may name anything.
      const row = readRow(kind, String(id))
      if (!row) return null
      const document = parseDocument(id, row.value)
      // Not null: whoever finds nothing may make it anew, or send a post a second time.
      if (!document) throw new AppError('Dieser Eintrag ist beschädigt und kann nicht gelesen werden.')
      return soundDocument(kind, document) as T
    },

    list,

    put<T extends { id: string }>(kind: string, document: T): T {
      if (kind === 'publication' && purgedPublications.has(String(document.id ?? ''))) {
        throw new AppError('Diese Veröffentlichung wurde dauerhaft entfernt.', { code: 'publication-purged' })
      }
      const stored = kind === 'draft' && publishCopy ? publishCopy.beforeDraftPut(document) : document
      putText(kind, stored.id, JSON.stringify(stored))
      noteWrite(kind, stored)
      publishCopy?.afterPut(kind, stored)
      return stored
    },

    removeDoc(kind, id) {
      removeRow(kind, id)
      noteWrite(kind, null)
    },

    cachedList<T extends object = JsonRecord>(kind: string): readonly T[] {
      syncExternalWrites()
      const revision = kindRevision(kind)
      let cached = kindLists.get(kind)
      if (cached?.revision !== revision) {
        cached = { revision, documents: rowsOf(kind).snapshot() }
        kindLists.set(kind, cached)
      }
      return cached.documents as object[] as T[]
    },

    transaction(work, { durable = false } = {}) {
      if (transaction) return work()
      return inWords(() =>
        durable ? withFullSync(() => runTransaction(work, true)) : runTransaction(work, false),
      )
    },

    putRow: (kind, document) => putText(kind, document.id, JSON.stringify(document)),
    removeRow,
    noteWrite,
    rememberPurgedPublication: (id) => purgedPublications.add(id),
    syncExternalWrites,
    kindRevision,
    revisions: () => ({ bootId, stateRevision, publicationRevision }),
    raisePublicationRevision: () => publicationRevision++,
    attachPublishCopy(hooks) {
      publishCopy = hooks
    },
    staleProjections,
    rows: (kind) => rowsOf(kind).snapshot(),
    database,
    close() {
      clearTimeout(logRest)
      const isOurs = !isReplaced(file)
      forgetLibrary(file)
      // Closing takes the log over. What ends with the process leaves another library as it is.
      if (isOurs) database.close()
    },
  }
}
