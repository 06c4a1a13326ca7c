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

/**
 * Keeps what was paid for while the disk took nothing: whoever wishes for the same again gets it, and `store` tries once
 * more.
 */
export function createPaidWork<Made>() {
  const unstored = new Map<string, Made>()
  return async <Stored>(
    wish: unknown,
    make: () => Promise<Made>,
    store: (made: Made) => Stored,
  ): Promise<Stored> => {
    const name = JSON.stringify(wish)
    const made = unstored.get(name) ?? (await make())
    unstored.delete(name)
    try {
      return store(made)
    } catch (error) {
      if (storageProblem(error)) unstored.set(name, made)
      throw error
    }
  }
}
