export interface RunSlots {
  /** Waits in order of arrival. Call the returned function when done; calling it again changes nothing. */
  acquire(signal?: AbortSignal): Promise<() => void>
}

/** Bounds how many runs go on at once. `limit` may change meanwhile: runs under way are never stopped. */
export function createRunSlots(limit: () => number, cancelled: () => Error): RunSlots {
  const waiting: (() => void)[] = []
  let used = 0

  function admit(): void {
    while (used < limit()) {
      const enter = waiting.shift()
      if (!enter) return
      used += 1
      enter()
    }
  }

  return {
    async acquire(signal) {
      if (signal?.aborted) throw cancelled()
      const turn = Promise.withResolvers<void>()
      const leave = () => {
        waiting.splice(waiting.indexOf(turn.resolve), 1)
        turn.reject(cancelled())
      }
      waiting.push(turn.resolve)
      admit()
      if (waiting.includes(turn.resolve)) signal?.addEventListener('abort', leave, { once: true })
      await turn.promise
      signal?.removeEventListener('abort', leave)
      let held = true
      return () => {
        if (!held) return
        held = false
        used -= 1
        admit()
      }
    },
  }
}
