import { appendFile, mkdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'

export type BackendLog = (stream: 'stdout' | 'stderr' | 'start-error' | 'exit', text: string) => void

/** Keeps what the local service says, in its order. */
export function createBackendLog(dataDir: string): BackendLog {
  const file = join(dataDir, 'logs', 'backend.log')
  let last: Promise<unknown> = mkdir(dirname(file), { recursive: true }).catch(() => {})
  return (stream, text) => {
    const entry = `[${new Date().toISOString()}] ${stream} ${text}`
    last = last.then(() => appendFile(file, entry, { mode: 0o600 })).catch(() => {})
  }
}
