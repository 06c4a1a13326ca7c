import { randomUUID } from 'node:crypto'
import { mkdir, readdir, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

const folderOf = (data: string) => join(data, 'ai/provider-images')
const unusedAfterMs = 600_000

/** Saves what a provider drew until somebody imports it, and gives its path. */
export async function savePicture(data: string, bytes: Buffer, mime: string): Promise<string> {
  const path = join(folderOf(data), `${randomUUID()}.${mime === 'image/png' ? 'png' : 'jpg'}`)
  await mkdir(folderOf(data), { recursive: true })
  await writeFile(path, bytes, { mode: 0o600 })
  return path
}

/** Removes pictures that were imported or given up, but none that a record still names as its source. */
export async function removeUnusedPictures(data: string, named: ReadonlySet<unknown>): Promise<void> {
  for (const name of await readdir(folderOf(data)).catch(() => [])) {
    const path = join(folderOf(data), name)
    if (named.has(path) || Date.now() - (await stat(path)).mtimeMs < unusedAfterMs) continue
    await rm(path, { force: true })
  }
}
