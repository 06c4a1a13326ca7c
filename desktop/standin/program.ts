import { mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

const paths = new Map<string, string>([['userData', join(homedir(), '.config', 'Radarez')]])

/** What the whole program shares: its paths and the switches that every browser gets. */
export const program = {
  switches: [] as string[],
  isReady: false,
  /** Electron has no windows, pages, sessions and dialogs before. */
  requireReady(): void {
    if (!program.isReady) throw new Error('This can only be used after app is ready')
  },
  path(name: string): string {
    const path = paths.get(name)
    if (!path) throw new Error(`Unknown path: ${name}`)
    mkdirSync(path, { recursive: true })
    return path
  },
  setPath(name: string, path: string): void {
    paths.set(name, path)
  },
}
