import { type Press, presses } from './stray-presses.ts'
import { showToast } from './toast-stack.ts'

/** Whoever saw nothing happen presses again after a moment. */
const AGAIN_MS = 1500

/** Whoever was told that a press didn't count, and pressed again, means the ones that follow there as well. */
const IN_A_ROW_MS = 3000
let last: { press: Press; is: 'ignored' | 'meant' | 'usual' } | null = null

/**
 * Whether another control got a press at this place a moment ago. Then this one came in under the finger, as the next
 * row of a list or what takes a stop back, and was not what its person meant. Whoever pressed elsewhere in between did
 * mean it. Quick hands may have meant it, too: they read that it did nothing.
 */
export function isUnseen(): boolean {
  const [press] = presses
  const before = press && last && isNear(press, last.press, IN_A_ROW_MS) ? last.is : 'usual'
  const isIgnored = before !== 'meant' && cameUnderFinger()
  if (press) last = { press, is: isIgnored ? 'ignored' : before === 'usual' ? 'usual' : 'meant' }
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
  if (!press || performance.now() - press.heardAt > AGAIN_MS) return false
  for (const other of earlier) {
    if (!isNear(press, other, AGAIN_MS)) return false
    if (other.control && other.control !== press.control) return true
  }
  return false
}

const isNear = (press: Press, earlier: Press, withinMs: number): boolean =>
  press.at - earlier.at < withinMs && Math.hypot(press.x - earlier.x, press.y - earlier.y) < press.reach
