import { existsSync } from 'node:fs'
import { readdir, rename, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'

/**
 * The second copies of all pictures lie in a folder named after the place of their library. When it was moved, they
 * come along: what didn't survive the way is still there.
 */
export async function takeCopiesAlong(folder: string): Promise<void> {
  if (existsSync(folder)) return
  const all = dirname(folder)
  const entries = await readdir(all, { withFileTypes: true }).catch(() => [])
  const folders = entries.filter((entry) => entry.isDirectory())
  const earlier = await Promise.all(
    folders.map(async ({ name }) => ({ name, at: (await stat(join(all, name))).mtimeMs })),
  )
  const [latest] = earlier.sort((a, b) => b.at - a.at)
  // Without them, every picture gets a new copy when it is read.
  if (latest) await rename(join(all, latest.name), folder).catch(() => {})
}
