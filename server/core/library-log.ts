import { randomInt } from 'node:crypto'
import { closeSync, existsSync, openSync, readSync } from 'node:fs'
import type { DatabaseSync } from 'node:sqlite'
import { committedFrames, isLibraryHeader } from './library-pages.ts'

// SQLite writes changes into a log beside the library and takes them over from time to time. It plays whatever log it
// finds over whatever library lies there: an older copy put back under a newer log is ruined. So every round of the
// log begins with a mark that the library carries, too.

/** Where a library's header and its copy in the log hold the mark. */
const markAt = 60

/** Takes the log's changes over into the library and begins the next round. The log stays when somebody still reads it. */
export function takeLogOver(database: DatabaseSync): void {
  const mark = randomInt(1, 2 ** 31)
  // Nobody waits for this: while another program writes, it is left for later.
  database.exec('PRAGMA busy_timeout = 0')
  try {
    // Where another program has begun this round, it lacks the library's mark, which stays while somebody still reads.
    const present = Number(database.prepare('PRAGMA user_version').get()?.user_version)
    database.exec(`PRAGMA user_version = ${present}`)
    database.exec(`PRAGMA user_version = ${mark}`)
    database.exec('PRAGMA wal_checkpoint(PASSIVE)')
    // The next round starts with this write, so with the mark.
    database.exec(`PRAGMA user_version = ${mark}`)
  } finally {
    database.exec('PRAGMA busy_timeout = 5000')
  }
}

/**
 * Whether the log beside a library goes on from it; null where either has no mark to tell by. A program that still has
 * them open, such as a service that is ending, may change both between two looks; only a foreign log never fits.
 */
export function logFits(file: string): boolean | null {
  const moment = new Int32Array(new SharedArrayBuffer(4))
  for (let looks = 0; looks < 20; looks++) {
    const fits = fitsNow(file)
    if (fits !== false) return fits
    Atomics.wait(moment, 0, 0, 10)
  }
  return false
}

function fitsNow(file: string): boolean | null {
  const marks = new Set(
    committedFrames(file)
      .filter(({ page }) => page === 1)
      .map(({ content }) => content.readUInt32BE(markAt)),
  )
  // Earlier versions left none.
  if ([...marks].every((mark) => mark === 0) || !existsSync(file)) return null
  const header = Buffer.alloc(100)
  const handle = openSync(file, 'r')
  readSync(handle, header, 0, header.length, 0)
  closeSync(handle)
  return isLibraryHeader(header) ? marks.has(header.readUInt32BE(markAt)) : null
}
