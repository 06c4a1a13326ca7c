/** What this page does that would end with it, such as making a video. */
let running = 0
const listeners = new Set<() => void>()

export const pageWorks = (): boolean => running > 0

function count(by: 1 | -1): void {
  running += by
  for (const listener of listeners) listener()
}

/** Answers how to tell that it has ended. */
export function beginPageWork(): () => void {
  count(1)
  return () => count(-1)
}

export function subscribePageWork(listener: () => void): () => void {
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}
