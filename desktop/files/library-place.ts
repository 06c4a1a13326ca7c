import { readdirSync } from 'node:fs'
import { dirname } from 'node:path'

/** Data folders in which the service has opened a library. */
const withLibrary = new Set<string>()

function holdsLibrary(dataDir: string): boolean {
  try {
    return readdirSync(dataDir).some((name) => name.startsWith('library.sqlite'))
  } catch {
    return false
  }
}

export function rememberLibrary(dataDir: string): void {
  if (holdsLibrary(dataDir)) withLibrary.add(dataDir)
}

/** Whether the data folder was moved away since, or its disk unplugged. The browsers soon make another in its place. */
export function isLibraryGone(dataDir: string): boolean {
  return withLibrary.has(dataDir) && !holdsLibrary(dataDir)
}

/** Fails, as an unplugged disk does, for a file whose data folder is gone. */
export function requireLibrary(file: string): void {
  if (!isLibraryGone(dirname(file))) return
  throw Object.assign(new Error(`The library is no longer in its place: ${dirname(file)}`), { code: 'EIO' })
}
