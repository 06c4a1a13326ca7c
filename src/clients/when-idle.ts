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
