import { NEXT_TAP_PX, presses } from './stray-presses.ts'
import { showToast } from './toast-stack.ts'

/** Whoever saw nothing happen presses again after a moment. */
const AGAIN_MS = 1500

/**
 * Whether another control got a press at this place a moment ago. Then this one came in under the finger, as the next
 * row of a list or what takes a stop back, and was not what its person meant. Whoever pressed elsewhere in between did
 * mean it. Quick hands may have meant it, too: they read that it did nothing.
 */
export function isUnseen(): boolean {
  const isIgnored = cameUnderFinger()
  if (isIgnored) {
    showToast({
      id: 'unseen',
      message: 'Der zweite Klick zählte nicht. Klick noch einmal, wenn du ihn meinst.',
    })
  }
  return isIgnored
}

function cameUnderFinger(): boolean {
  const [press, ...earlier] = presses
  if (!press || performance.now() - press.at > AGAIN_MS) return false
  for (const { control, at, x, y } of earlier) {
    if (press.at - at >= AGAIN_MS || Math.hypot(press.x - x, press.y - y) >= NEXT_TAP_PX) return false
    if (control && control !== press.control) return true
  }
  return false
}
