/** Whether this page makes a video, which would end with it. */
let isRunning = false
const listeners = new Set<() => void>()

export const exportRuns = (): boolean => isRunning

export function noteExport(runs: boolean): void {
  isRunning = runs
  for (const listener of listeners) listener()
}

export function subscribeExport(listener: () => void): () => void {
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}
