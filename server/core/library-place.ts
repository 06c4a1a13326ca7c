import { accessSync, constants, existsSync, statSync } from 'node:fs'
import { access, mkdir } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { logFits } from './library-log.ts'

/** The files of all libraries that are open here, each with what its disk knows it by, and when it was last written to. */
const libraries = new Map<string, { ino: number; mtimeMs: number }>()

/** Of a read-only disk and of a locked file. */
const refusals: ReadonlySet<string | undefined> = new Set(['EROFS', 'EPERM'])

/** From now on, its folder is known to hold this library as it is. */
export function rememberLibrary(file: string): void {
  if (existsSync(file)) libraries.set(resolve(file), statSync(file))
}

/** Whether another library was put in the place of an open one: the log of one would ruin the other. */
export function isReplaced(library: string): boolean {
  const opened = libraries.get(resolve(library))
  if (!opened || !existsSync(library)) return false
  const { ino, mtimeMs } = statSync(library)
  if (ino !== opened.ino) return true
  if (mtimeMs === opened.mtimeMs) return false
  // Somebody wrote into the very file: another program that works with it, or a copy.
  if (logFits(library) === false) return true
  rememberLibrary(library)
  return false
}

export function forgetLibrary(file: string): void {
  libraries.delete(resolve(file))
}

/**
 * Fails, as an unplugged disk does, once the data folder that `path` lies in was moved or deleted. Its library went with
 * it: what is written to the old place would be lost to it, and what isn't found there may exist.
 */
export function requireLibrary(path: string): void {
  for (const library of libraries.keys()) {
    if (path.startsWith(join(dirname(library), '/')) && !existsSync(library)) {
      throw Object.assign(new Error(`The library is no longer in its place: ${library}`), { code: 'EIO' })
    }
  }
}

/**
 * For writes. A disk may turn read-only and a file be locked at any time. SQLite speaks of that as of a disk that is
 * unplugged, and a write to its locked index would end the whole process.
 */
export function requireWritableLibrary(library: string): void {
  requireLibrary(library)
  if (!libraries.has(resolve(library))) return
  if (isReplaced(library)) {
    // What is open goes with this process.
    throw Object.assign(new Error(`Another library lies in its place: ${library}`), { code: 'ESTALE' })
  }
  for (const file of [library, `${library}-wal`, `${library}-shm`]) {
    try {
      accessSync(file, constants.W_OK)
    } catch (error) {
      if (refusals.has((error as NodeJS.ErrnoException).code)) throw error
    }
  }
}

/** A folder for files that stored records name. */
export async function makeFolder(path: string): Promise<void> {
  requireLibrary(path)
  try {
    await mkdir(path, { recursive: true })
  } catch (error) {
    // Of a disk that can only be read, Node says that the folder above is missing.
    const { code, path: missing } = error as NodeJS.ErrnoException
    if (code === 'ENOENT' && missing) await access(dirname(missing), constants.W_OK)
    throw error
  }
}
