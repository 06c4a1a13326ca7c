import { rename, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { makeFolder } from './library-place.ts'

interface AtomicWrite {
  /** Waits for the disk: for what a person made. */
  flush?: boolean
  /** Called when the content is on the disk, right before it gets its name. */
  record?: () => void
}

/** Stands between a file's name and what tells one unfinished writing from another. */
const unfinished = '.tmp-'

/** The name that an unfinished file was to get; null for every other file. */
export function nameOfUnfinished(file: string): string | null {
  const at = file.lastIndexOf(unfinished)
  return at > 0 ? file.slice(0, at) : null
}

/** Readers see the old file or the whole new one. */
export async function writeFileAtomically(
  path: string,
  content: Uint8Array | string,
  { flush = false, record }: AtomicWrite = {},
): Promise<void> {
  await replaceFile(path, async (temporary) => {
    await writeFile(temporary, content, { flag: 'wx', mode: 0o600, flush })
    record?.()
  })
}

/** Gives a file its name once `write` has finished it under another one. */
export async function replaceFile(path: string, write: (temporary: string) => Promise<void>): Promise<void> {
  await makeFolder(dirname(path))
  const suffix = `${process.pid}-${Date.now()}-${Math.random().toString(36).slice(2)}`
  const temporary = path + unfinished + suffix
  try {
    await write(temporary)
    await rename(temporary, path)
  } catch (error) {
    // On a full disk, half a file would take the last room.
    await rm(temporary, { force: true })
    throw error
  }
}
