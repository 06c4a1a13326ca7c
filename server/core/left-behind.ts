import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { recordOf } from '../../src/models/core/json.ts'
import { SERVICE_NOTE } from '../../src/models/core/service-note.ts'

function readNote(data: string) {
  try {
    return recordOf(JSON.parse(readFileSync(join(data, SERVICE_NOTE), 'utf8')))
  } catch {
    return {}
  }
}

/**
 * Whether the desktop program has ended and left this service to finish what is being sent, or was killed before it
 * could watch over it.
 */
export function isLeftBehind(data: string): boolean {
  const { pid, nonce } = readNote(data)
  if (pid === process.pid) return Boolean(nonce)
  const program = process.env.RADAREZ_DESKTOP_PID
  return program !== undefined && process.ppid !== Number(program)
}
