const WINDOW_MS = 60_000
const MAX_CRASHES = 3
const FIRST_DELAY_MS = 500
const LONGEST_DELAY_MS = 8000

/** Tells after each crash how long to wait before the next try, or undefined when it keeps crashing. */
export function createCrashRule(now: () => number = Date.now): () => number | undefined {
  let crashes: number[] = []
  return () => {
    crashes = [...crashes.filter((at) => now() - at < WINDOW_MS), now()]
    if (crashes.length > MAX_CRASHES) return undefined
    return Math.min(LONGEST_DELAY_MS, FIRST_DELAY_MS * 2 ** (crashes.length - 1))
  }
}
