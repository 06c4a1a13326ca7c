import { NEXT_TAP_PX, presses } from './stray-presses.ts'

/** Whoever saw nothing happen presses again after a moment. */
const AGAIN_MS = 1500

/**
 * Whether another control got a press at this place a moment ago. Then this one came in under the finger, as the next
 * row of a list or what takes a stop back, and was not what its person meant. With a `label`, only another button of
 * that name counts, as the one in the row before.
 */
export function isUnseen(label?: string): boolean {
  const [press, ...earlier] = presses
  if (!press || performance.now() - press.at > AGAIN_MS) return false
  return earlier.some(
    ({ control, at, x, y }) =>
      control !== press.control &&
      (!label || control?.ariaLabel === label) &&
      press.at - at < AGAIN_MS &&
      Math.hypot(press.x - x, press.y - y) < NEXT_TAP_PX,
  )
}
