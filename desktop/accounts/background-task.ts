/** Work that has to end at once when something else needs its place. */
export interface BackgroundTask {
  /** The first reason counts. */
  stop(reason: string): void
  stoppedBy(): string | undefined
  isAllowed(): boolean
  /** Waits for the work, at most until the task is stopped. Fails when the task may not go on. */
  step<Result>(work: () => Promise<Result>): Promise<Result>
}

/** `mayRun` is asked before every step. */
export function createBackgroundTask(mayRun: () => boolean): BackgroundTask {
  const stopped = Promise.withResolvers<never>()
  // Nobody may be waiting when the task is stopped.
  stopped.promise.catch(() => {})
  let reason: string | undefined
  const isAllowed = () => reason === undefined && mayRun()
  return {
    isAllowed,
    stoppedBy: () => reason,
    stop(why) {
      reason ??= why
      stopped.reject(new Error(reason))
    },
    async step(work) {
      const goOn = () => {
        if (!isAllowed()) throw new Error(reason ?? 'Something else came first.')
      }
      goOn()
      const result = await Promise.race([work(), stopped.promise])
      goOn()
      return result
    },
  }
}
