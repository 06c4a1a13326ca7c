import { existsSync } from 'node:fs'
import { readdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { nameOfUnfinished } from '../core/atomic-file.ts'

/**
 * Ends what a kill has cut off: a picture that its record names already gets its name, everything else that was half
 * written goes.
 */
export async function endCutOffWrites(
  folders: readonly string[],
  isRecorded: (name: string) => boolean,
): Promise<void> {
  for (const folder of folders) {
    const files = await readdir(folder).catch(() => [])
    for (const file of files) {
      const name = nameOfUnfinished(file)
      if (name === null) continue
      const target = join(folder, name)
      if (isRecorded(name) && !existsSync(target)) await rename(join(folder, file), target)
      else await rm(join(folder, file), { force: true })
    }
  }
}
