/** What this page does that would end with it, such as making a video. */
const running = new Set<{ subject: string | undefined }>()
const listeners = new Set<() => void>()

export const pageWorks = (): boolean => running.size > 0

/** Whether photos are on their way to a collection, for example, whatever its person looks at meanwhile. */
export const isWorkedOn = (subject: string | undefined): boolean =>
  subject !== undefined && [...running].some((work) => work.subject === subject)

function tell(): void {
  for (const listener of listeners) listener()
}

/** Answers how to tell that it has ended. */
export function beginPageWork(subject?: string): () => void {
  const work = { subject }
  running.add(work)
  tell()
  return () => {
    running.delete(work)
    tell()
  }
}

const unsaved = new Set<object>()

/** Changes that the service is about to have. A program that ends at once would take them along. */
export const hasUnsavedChanges = (): boolean => unsaved.size > 0

export function noteUnsaved(owner: object, isUnsaved: boolean): void {
  if (unsaved.has(owner) === isUnsaved) return
  if (isUnsaved) unsaved.add(owner)
  else unsaved.delete(owner)
  tell()
}

export function subscribePageWork(listener: () => void): () => void {
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}
