import { execFileSync } from 'node:child_process'

/** Only root may, and only here. */
export const canMount = process.getuid?.() === 0 && process.platform === 'linux'

/** The folder lies on a disk that can only be read, until the work is done. */
export async function whileReadOnly(folder: string, work: () => Promise<void>): Promise<void> {
  execFileSync('mount', ['--bind', folder, folder])
  try {
    execFileSync('mount', ['-o', 'remount,bind,ro', folder])
    await work()
  } finally {
    execFileSync('umount', ['--lazy', folder])
  }
}

/** The file is locked, also for programs that have it open, until the work is done. */
export async function whileLocked(file: string, work: () => Promise<void>): Promise<void> {
  execFileSync('chattr', ['+i', file])
  try {
    await work()
  } finally {
    execFileSync('chattr', ['-i', file])
  }
}
