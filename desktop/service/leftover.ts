import { execFile } from 'node:child_process'
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { isRecord } from '../../src/models/core/json.ts'
import { SERVICE_NOTE } from '../../src/models/core/service-note.ts'
import { saveJsonNow } from '../files/saved-json.ts'

/** The service that this data directory last had, for the next start of the program. */
export interface ServiceNote {
  pid: number
  version: string
  /** Only while a service stays behind on purpose: the next start needs it to be trusted by that service. */
  nonce?: string
}

const noteFile = (dataDir: string) => join(dataDir, SERVICE_NOTE)

export function readServiceNote(dataDir: string): ServiceNote | undefined {
  try {
    const note: unknown = JSON.parse(readFileSync(noteFile(dataDir), 'utf8'))
    if (!isRecord(note) || !Number.isSafeInteger(note.pid) || Number(note.pid) < 2) return undefined
    const nonce = typeof note.nonce === 'string' ? note.nonce : undefined
    return { pid: Number(note.pid), version: String(note.version), nonce }
  } catch {
    return undefined
  }
}

/** Written at once: the program may be about to end. Without the note, a leftover is only harder to replace. */
export function writeServiceNote(dataDir: string, note: ServiceNote | undefined): void {
  const file = noteFile(dataDir)
  try {
    if (note) saveJsonNow(file, note)
    else rmSync(file, { force: true })
  } catch {
    // The disk is full or read-only.
  }
}

/** Whether the process still is our service, and not one that got its number since. */
export async function isServiceProcess(pid: number): Promise<boolean> {
  // A Mac cuts long lines off unless it is told otherwise, twice.
  const question = ['-ww', '-o', 'command=', '-p', String(pid)]
  const command = await promisify(execFile)('ps', question).catch(() => undefined)
  return command !== undefined && /server[/\\]main\.[jt]s/.test(command.stdout)
}
