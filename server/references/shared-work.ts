export interface SharedWork<Result> {
  /** Starts the work for a key, or joins it. Whoever gives up hears so at once. */
  join(key: string, start: (signal: AbortSignal) => Promise<Result>, signal?: AbortSignal): Promise<Result>
  isRunning(key: string): boolean
}

/** Does paid work once for everyone who asks for it meanwhile, and ends it early only when nobody waits any more. */
export function createSharedWork<Result>(givenUp: () => Error): SharedWork<Result> {
  const running = new Map<string, { result: Promise<Result>; waiting: number; stop: () => void }>()

  function begin(key: string, start: (signal: AbortSignal) => Promise<Result>) {
    const controller = new AbortController()
    const leave = () => {
      if (running.get(key) === work) running.delete(key)
    }
    const work = {
      waiting: 0,
      result: start(controller.signal).finally(leave),
      stop() {
        // The next one to ask must not join what is about to end.
        leave()
        controller.abort()
      },
    }
    running.set(key, work)
    return work
  }

  return {
    isRunning: (key) => running.has(key),
    async join(key, start, signal) {
      if (signal?.aborted) throw givenUp()
      const work = running.get(key) ?? begin(key, start)
      work.waiting++
      const gaveUp = Promise.withResolvers<never>()
      const giveUp = () => {
        gaveUp.reject(givenUp())
        if (--work.waiting === 0) work.stop()
      }
      signal?.addEventListener('abort', giveUp, { once: true })
      try {
        return await Promise.race([work.result, gaveUp.promise])
      } finally {
        signal?.removeEventListener('abort', giveUp)
      }
    },
  }
}
