import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { SERVICE_NOTE } from '../../src/models/core/service-note.ts'

/** Whether the desktop program has ended and left this service to finish what is being sent. */
export function isLeftBehind(data: string): boolean {
  try {
    const { pid, nonce } = JSON.parse(readFileSync(join(data, SERVICE_NOTE), 'utf8'))
    return pid === process.pid && Boolean(nonce)
  } catch {
    return false
  }
}
