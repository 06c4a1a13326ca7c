export interface FirstPictures {
  /** Resolves when the first pictures have had their time, and at least one is there. */
  reached: Promise<void>
  /** To be called with every finished picture. */
  look(): void
  end(): void
}

export function createFirstPictures(waitMs: number, count: () => number): FirstPictures {
  const { promise, resolve } = Promise.withResolvers<void>()
  const until = performance.now() + waitMs
  let timer: NodeJS.Timeout | undefined
  let hasEnded = false
  function look(): void {
    clearTimeout(timer)
    const left = until - performance.now()
    if (hasEnded) return
    if (left > 0) timer = setTimeout(look, left + 1).unref()
    else if (count() > 0) resolve()
  }
  look()
  return {
    reached: promise,
    look,
    end() {
      hasEnded = true
      clearTimeout(timer)
    },
  }
}
