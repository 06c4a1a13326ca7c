import { setTimeout as wait } from 'node:timers/promises'
import { storageProblem } from '../../src/models/core/storage-problem.ts'

const secondLookMs = 5000

/** For what must not get lost: repeats a write until the disk takes it. */
export async function untilStored(write: () => void, waitMs = secondLookMs): Promise<void> {
  while (true) {
    try {
      return write()
    } catch (error) {
      if (!storageProblem(error)) throw error
      await wait(waitMs, undefined, { ref: false })
    }
  }
}
