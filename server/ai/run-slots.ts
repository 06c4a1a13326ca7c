export interface RunSlots {
  /** Waits in order of arrival. Call the returned function when done; calling it again changes nothing. */
  acquire(signal?: AbortSignal): Promise<() => void>
  /** Looks at the line again, which is only needed after the limit has risen. */
  admit(): void
  readonly used: number
}

/** Bounds how many runs go on at once. `limit` may change meanwhile: runs under way are never stopped. */
export function createRunSlots(
  limit: () => number,
  cancelled: () => Error,
  onAdmitted: () => void = () => {},
): RunSlots {
  const waiting: (() => void)[] = []
  let used = 0

  function admit(): void {
    while (used < limit()) {
      const enter = waiting.shift()
      if (!enter) return
      used += 1
      onAdmitted()
      enter()
    }
  }

  return {
    admit,
    get used() {
      return used
    },
    async acquire(signal) {
      if (signal?.aborted) throw cancelled()
      const turn = Promise.withResolvers<void>()
      const leave = () => {
        const place = waiting.indexOf(turn.resolve)
        if (place === -1) return // It has just been admitted.
        waiting.splice(place, 1)
        turn.reject(cancelled())
      }
      signal?.addEventListener('abort', leave)
      waiting.push(turn.resolve)
      admit()
      try {
        await turn.promise
      } finally {
        signal?.removeEventListener('abort', leave)
      }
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
