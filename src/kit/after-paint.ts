const LONGEST_WAIT_MS = 1000

/**
 * Runs once what was just drawn is on the screen, so that it never waits for it. Nothing is drawn in a window that is
 * minimized or covered: there it runs all the same. The returned function calls it off.
 */
export function afterPaint(run: () => void): () => void {
  let timer = setTimeout(() => {
    cancelAnimationFrame(frame)
    run()
  }, LONGEST_WAIT_MS)
  const frame = requestAnimationFrame(() => {
    clearTimeout(timer)
    timer = setTimeout(run)
  })
  return () => {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
  }
}
