import { execFile } from 'node:child_process'
import { chmod, constants, copyFile, rm, stat } from 'node:fs/promises'
import { promisify } from 'node:util'
import { replaceFile } from './atomic-file.ts'

const run = promisify(execFile)
/** For less, starting a program costs more than the room is worth. */
const largeBytes = 128 * 1024

/**
 * Where the disk can do that, a copy takes no room of its own until one of both is written to. Readers see the whole copy
 * or none.
 */
export async function copyLargeFile(source: string, target: string): Promise<void> {
  await replaceFile(target, async (temporary) => {
    if (!(await cloneOnMac(source, temporary))) {
      await copyFile(source, temporary, constants.COPYFILE_FICLONE)
    }
    await chmod(temporary, 0o600)
  })
}

/** On a Mac, Node copies every byte, whatever it is asked for. The system's own program doesn't. */
async function cloneOnMac(source: string, target: string): Promise<boolean> {
  if (process.platform !== 'darwin' || (await stat(source)).size < largeBytes) return false
  try {
    await run('/bin/cp', ['-c', source, target], { timeout: 10_000 })
    return true
  } catch {
    await rm(target, { force: true })
    return false
  }
}
