import { mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'

/** Readers see the old file or the whole new one. `flush` waits for the disk: for what a person made. */
export async function writeFileAtomically(
  path: string,
  content: Uint8Array | string,
  { flush = false }: { flush?: boolean } = {},
): Promise<void> {
  await mkdir(dirname(path), { recursive: true })
  const suffix = `${process.pid}-${Date.now()}-${Math.random().toString(36).slice(2)}`
  const temporary = `${path}.tmp-${suffix}`
  try {
    await writeFile(temporary, content, { flag: 'wx', mode: 0o600, flush })
    await rename(temporary, path)
  } catch (error) {
    // On a full disk, half a file would take the last room.
    await rm(temporary, { force: true })
    throw error
  }
}
