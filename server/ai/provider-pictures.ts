import { randomUUID } from 'node:crypto'
import { mkdir, readdir, rm, stat, statfs, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import { textForm } from '../../src/models/core/text.ts'

const folderOf = (data: string) => join(data, 'ai/provider-images')
const unusedAfterMs = 600_000
/** Eight pictures may arrive at once, and each is written three times until it is a slide's. */
const neededBytes = 100 * 1024 * 1024

/** Nobody pays for a picture that can't be kept. */
export async function requireRoom(data: string): Promise<void> {
  const { bavail, bsize } = await statfs(data)
  if (bavail * bsize >= neededBytes) return
  throw new AppError(
    'Auf diesem Computer ist kaum noch Speicherplatz frei. Schaffe Platz und versuche es dann noch einmal.',
    { status: 507, code: 'DISK_FULL' },
  )
}

/** Saves what a provider drew until somebody imports it, and gives its path. */
export async function savePicture(data: string, bytes: Buffer, mime: string): Promise<string> {
  const path = join(folderOf(data), `${randomUUID()}.${mime === 'image/png' ? 'png' : 'jpg'}`)
  await mkdir(folderOf(data), { recursive: true })
  await writeFile(path, bytes, { mode: 0o600 })
  return path
}

/** Removes pictures that were imported or given up. `sources` are the paths that records still name. */
export async function removeUnusedPictures(data: string, sources: readonly unknown[]): Promise<void> {
  // By name: the data directory may have moved since.
  const kept = new Set(sources.map((path) => basename(textForm(path))))
  for (const name of await readdir(folderOf(data)).catch(() => [])) {
    const path = join(folderOf(data), name)
    if (kept.has(name) || Date.now() - (await stat(path)).mtimeMs < unusedAfterMs) continue
    await rm(path, { force: true })
  }
}
