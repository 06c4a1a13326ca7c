/** Work that has to end at once when something else needs its place. */
export interface BackgroundTask {
  /** The first reason counts. */
  stop(reason: string): void
  stoppedBy(): string | undefined
  isAllowed(): boolean
  /** Waits for the work, at most until the task is stopped. Fails when the task may not go on. */
  step<Result>(work: () => Promise<Result>): Promise<Result>
}

/** `mayRun` is asked before and after every step. A task that was refused once never goes on. */
export function createBackgroundTask(mayRun: () => boolean): BackgroundTask {
  const stopped = Promise.withResolvers<never>()
  // Nobody may be waiting when the task is stopped.
  stopped.promise.catch(() => {})
  let reason: string | undefined

  function stop(why: string): void {
    reason ??= why
    stopped.reject(new Error(reason))
  }

  function goOn(): void {
    if (!mayRun()) stop('Something else came first.')
    if (reason !== undefined) throw new Error(reason)
  }

  return {
    stop,
    stoppedBy: () => reason,
    isAllowed: () => reason === undefined && mayRun(),
    async step(work) {
      goOn()
      const result = await Promise.race([work(), stopped.promise])
      goOn()
      return result
    },
  }
}
