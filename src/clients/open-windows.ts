import { randomUuid } from '../models/core/random-uuid.ts'

export const THIS_WINDOW: string = randomUuid()

// The browser lets go of it when the window ends, in whatever way. Phones have no locks.
navigator.locks?.request(THIS_WINDOW, () => new Promise(() => {})).catch(() => {})

/** The names of all windows that are open in this browser. */
export async function openWindows(): Promise<Set<string | undefined>> {
  const locks = await navigator.locks?.query().catch(() => undefined)
  return new Set(locks?.held?.map(({ name }) => name))
}
