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

const unsaved = new Set<object>()

/** Changes that the service is about to have. A program that ends at once would take them along. */
export const hasUnsavedChanges = (): boolean => unsaved.size > 0

export function noteUnsaved(owner: object, isUnsaved: boolean): void {
  if (unsaved.has(owner) === isUnsaved) return
  if (isUnsaved) unsaved.add(owner)
  else unsaved.delete(owner)
  for (const listener of listeners) listener()
}

export function subscribePageWork(listener: () => void): () => void {
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}
