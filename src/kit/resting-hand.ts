import { isMenuOpen } from './floating/layer-stack.ts'

/** Whoever moves towards something, or has scrolled to it, presses it within this time. */
const AIM_MS = 1000
/** Some scroll on and on. */
const LONGEST_WAIT_MS = 5000
const STIRS = ['pointermove', 'pointerdown', 'scroll'] as const
let stirredAt = Number.NEGATIVE_INFINITY
/** Newer news calls the earlier ones off, and waits no longer for that. */
let waitsSince: number | null = null

/** The returned function ends it. */
export function watchHand(): () => void {
  const stir = () => {
    stirredAt = performance.now()
  }
  const options = { capture: true, passive: true }
  for (const type of STIRS) window.addEventListener(type, stir, options)
  return () => {
    for (const type of STIRS) window.removeEventListener(type, stir, options)
  }
}

/**
 * Settles once nobody aims at what is shown, nor has its menu open. Whatever moves by itself waits for that: else a
 * press meets what has just taken the place of the thing that was meant.
 */
export async function untilHandRests(signal: AbortSignal): Promise<void> {
  waitsSince ??= performance.now()
  const latest = waitsSince + LONGEST_WAIT_MS
  while (!signal.aborted) {
    const restsIn = isMenuOpen() ? AIM_MS : Math.min(stirredAt + AIM_MS, latest) - performance.now()
    if (restsIn <= 0) {
      waitsSince = null
      return
    }
    await new Promise((resolve) => setTimeout(resolve, restsIn))
  }
}
