const LONGEST_WAIT_MS = 4000

/** Runs once nothing else is going on. The returned function calls it off. */
export function whenIdle(run: () => void): () => void {
  if (typeof requestIdleCallback === 'function') {
    const request = requestIdleCallback(run, { timeout: LONGEST_WAIT_MS })
    return () => cancelIdleCallback(request)
  }
  const timer = setTimeout(run, LONGEST_WAIT_MS / 2)
  return () => clearTimeout(timer)
}

const SPARE_MS = 10
const LONGEST_DELAY_MS = 160

/** Runs in the next frame that has most of its time left, so that the page goes on scrolling. The returned function calls it off. */
export function whenCalm(run: () => void): () => void {
  if (typeof requestIdleCallback !== 'function') {
    const timer = setTimeout(run)
    return () => clearTimeout(timer)
  }
  const latest = performance.now() + LONGEST_DELAY_MS
  let request = requestIdleCallback(look, { timeout: LONGEST_DELAY_MS })
  function look(deadline: IdleDeadline): void {
    if (deadline.timeRemaining() >= SPARE_MS || performance.now() >= latest) run()
    else request = requestIdleCallback(look, { timeout: LONGEST_DELAY_MS })
  }
  return () => cancelIdleCallback(request)
}
