import { randomUUID } from 'node:crypto'
import { closeSync, fstatSync, openSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import { type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { CoreStore } from './document-store.ts'
import { thisComputer } from './this-computer.ts'

/** What decides on the posts that go out by themselves. */
const COUNTED: ReadonlySet<string> = new Set(['schedule-job', 'publication', 'automation'])

const KIND = 'library-age'

export interface LibraryAge {
  /**
   * Whether somebody put an older copy of this library back, or one from another computer. Posts may have gone out
   * since, or been called off.
   */
  isOlderCopy(): boolean
  /** All its plans wait for their owner. Before that it doesn't count on, so that the next start knows it as a copy, too. */
  accept(): void
  /** For every stored change. */
  note(kind: string): void
  /** Counts what isn't counted yet. */
  keep(): void
}

/**
 * The libraries that were open there, by their ids; the computer; the file's own number on its disk, its place, and when
 * it was written.
 */
function known(file: string): JsonRecord {
  try {
    return recordOf(JSON.parse(readFileSync(file, 'utf8')))
  } catch {
    return {}
  }
}

/** Far longer than from the last word in a file to its place on the slowest disk. */
const COPIED_AFTER_MS = 60_000

/**
 * A copy comes to its disk later than it was written. Many external disks number their files anew each time they are
 * plugged in, so another number alone would hold back everything planned, again and again.
 */
function wasCopied(file: string, writtenAt: unknown): boolean {
  const { ctimeMs, mtimeMs } = statSync(file)
  // Earlier versions didn't note it. Some ways to copy take over when a file was changed last, others don't.
  return Math.max(ctimeMs, mtimeMs) - (Number(writtenAt) || mtimeMs) > COPIED_AFTER_MS
}

/**
 * Counts the changes of the plan in the library, and in a file that isn't copied with it. A library that counts less
 * than its file is an older copy.
 */
export function createLibraryAge(store: CoreStore, file: string, computer = thisComputer()): LibraryAge {
  let isNoted = false

  /** With the computer that counted last. Earlier versions noted that beside the library alone. */
  const own = () => store.list<{ id: string; age: number; computer?: string }>(KIND)[0]

  function looksOlder(): boolean {
    const library = own()
    const { computer: noted, number, place, writtenAt, ...libraries } = known(file)
    // Whoever moves to a new computer, or copies their work to and fro, may still send from the other one.
    const last = library?.computer ?? noted
    if (computer && last && last !== computer) return true
    // Copies from before they were counted have no id.
    if (!library) return Object.keys(libraries).length > 0
    // Put back with everything else, the file tells nothing of what went out since. Earlier versions count on without it.
    const written = recordOf(number)[String(libraries[library.id])]
    if (written !== undefined && written !== statSync(file).ino && wasCopied(file, writtenAt)) {
      // Whoever takes their data to another folder, as with a new version, may have left the old one where it was.
      const isNewest = place !== file && Number(known(textForm(place))[library.id]) <= library.age
      if (!isNewest) return true
    }
    // One that isn't known here comes from another computer, which may still send what is planned.
    return !(Number(libraries[library.id]) <= library.age)
  }
  let isOlderCopy = looksOlder()

  function keep(): void {
    if (!isNoted || isOlderCopy) return
    isNoted = false
    try {
      const libraries = known(file)
      const { id, age } = own() ?? { id: randomUUID(), age: 0 }
      const next = Math.max(age, Number(libraries[id]) || 0) + 1
      // The library first: after a power cut it must not look older than it is.
      store.putRow(KIND, { id, age: next, ...(computer && { computer }) })
      // Emptied by a power cut, it would know no library any more.
      const fresh = openSync(`${file}.new`, 'w', 0o600)
      try {
        const { ino, mtimeMs: writtenAt } = fstatSync(fresh)
        const mark = { number: { [next]: ino }, place: file, writtenAt }
        const content = { ...libraries, ...(computer && { computer }), ...mark, [id]: next }
        writeFileSync(fresh, JSON.stringify(content), { flush: true })
      } finally {
        closeSync(fresh)
      }
      renameSync(`${file}.new`, file)
    } catch {
      // The disk is full or read-only. The next change counts for both.
    }
  }

  return {
    isOlderCopy: () => isOlderCopy,
    accept() {
      isOlderCopy = false
      isNoted = true
      keep()
    },
    note(kind) {
      if (!COUNTED.has(kind) || isNoted) return
      isNoted = true
      // Not before the change is committed.
      setImmediate(keep)
    },
    keep,
  }
}
