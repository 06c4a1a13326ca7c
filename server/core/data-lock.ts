import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { StartRefusal } from './start-refusal.ts'

/** A service that is just ending gets this long to let go. */
const waitMs = 2000
const sqliteBusy = 5

/**
 * Lets one service at a time work in a data folder: a second one would "repair" what the first is still doing.
 * The lock is the system's own and ends with its process in whatever way, so none is ever left behind.
 */
export function lockDataFolder(data: string): void {
  try {
    const lock = new DatabaseSync(join(data, 'service.lock'), { timeout: waitMs })
    // Without a journal file, so that a full disk hinders no start.
    lock.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE')
    // Held until then: a connection that nobody refers to is closed.
    process.once('exit', () => lock.close())
  } catch (cause) {
    // Where no lock can be made, a second service could change nothing either; what is stored still shows.
    if ((cause as { errcode?: number }).errcode !== sqliteBusy) return
    throw new StartRefusal(`Radarez läuft schon mit den Daten in ${data}.`, { cause })
  }
}
