/*
 * Turns keys, mouse side buttons and horizontal wheel movement into steps through the history.
 * Small functions without side effects on the page decide on a direction or undefined, and
 * `installHistoryInput` binds them to window listeners that hand the direction to `takeStep`. The
 * swipe tracker alone keeps state between events, so one tracker has to see the whole stream of
 * wheel events.
 */
import type { HistoryDirection } from '../../clients/page-history.ts'
import { isEditable, takeStep } from './take-step.ts'

// Browsers map keys, mouse buttons and swipes to the history themselves; the desktop program's view does not.

const SWIPE_DISTANCE = 140
const SWIPE_IDLE_MS = 320

type KeyInput = Pick<
  KeyboardEvent,
  'key' | 'code' | 'metaKey' | 'ctrlKey' | 'altKey' | 'shiftKey' | 'defaultPrevented'
>

/**
 * The modifiers must match exactly: Shift rules out both layouts, and the Mac form takes Meta
 * alone, the other one Alt alone.
 */
export function historyShortcut(event: KeyInput, mac = true): HistoryDirection | undefined {
  if (event.defaultPrevented || event.shiftKey) return undefined
  if (mac) {
    if (!event.metaKey || event.ctrlKey || event.altKey) return undefined
    // The physical key counts too, for keyboard layouts where that key types something other than
    // a bracket.
    if (event.key === '[' || event.code === 'BracketLeft') return 'back'
    if (event.key === ']' || event.code === 'BracketRight') return 'forward'
    return undefined
  }
  if (!event.altKey || event.ctrlKey || event.metaKey) return undefined
  if (event.key === 'ArrowLeft') return 'back'
  if (event.key === 'ArrowRight') return 'forward'
  return undefined
}

export function mouseHistoryButton({ button }: Pick<MouseEvent, 'button'>): HistoryDirection | undefined {
  if (button === 3) return 'back'
  return button === 4 ? 'forward' : undefined
}

/**
 * Walks up from the target and stops at the first node that is no element, such as the document.
 */
export function scrollsSideways(target: EventTarget | null): boolean {
  for (let node = target; node instanceof Element; node = node.parentNode) {
    // One pixel of overflow is tolerated: a width of 801 in a box of 800 does not count as
    // scrollable.
    if (node.scrollWidth - node.clientWidth <= 1) continue
    if (/^(auto|scroll)$/.test(getComputedStyle(node).overflowX)) return true
  }
  return false
}

type WheelInput = Pick<WheelEvent, 'deltaX' | 'deltaY' | 'ctrlKey' | 'defaultPrevented' | 'target'>

interface SwipeOptions {
  now?: () => number
  sideways?: (target: EventTarget | null) => boolean
}

/** Tells a two-finger swipe across the page from scrolling; each gesture counts once. */
export function createSwipeTracker({
  now = () => performance.now(),
  sideways = scrollsSideways,
}: SwipeOptions = {}) {
  let distance = 0
  // Makes the first event count as coming after a pause.
  let lastAt = Number.NEGATIVE_INFINITY
  let gesture: 'open' | 'fired' | 'blocked' = 'open'

  return (event: WheelInput): HistoryDirection | undefined => {
    const time = now()
    // Only a pause ends a gesture. Ignored events renew `lastAt` as well, so the trailing events
    // of a fired or blocked swipe keep it from counting again.
    if (time - lastAt > SWIPE_IDLE_MS) {
      distance = 0
      gesture = 'open'
    }
    lastAt = time
    if (gesture !== 'open' || event.ctrlKey || event.defaultPrevented) return undefined
    const across = event.deltaX || 0
    const down = event.deltaY || 0
    // The movement must be clearly sideways: 30 across with 20 down is refused, 31 across passes.
    // Vertical movement of up to 4 is skipped without blocking what follows.
    if (Math.abs(across) <= 1.5 * Math.abs(down)) {
      if (Math.abs(down) > 4) gesture = 'blocked'
      return undefined
    }
    if (sideways(event.target)) {
      gesture = 'blocked'
      return undefined
    }
    // The sum is signed, so movement back and forth cancels out: 100 and then -60 leave 40.
    distance += across
    if (Math.abs(distance) < SWIPE_DISTANCE) return undefined
    gesture = 'fired'
    return distance < 0 ? 'back' : 'forward'
  }
}

interface HistoryInputOptions {
  mac?: boolean
  /** The desktop program's menu owns the keys on its own. */
  keys?: boolean
  swipeBlocked?: () => boolean
}

/** Lets keys, mouse side buttons and swipes step through the history until the returned function is called. */
export function installHistoryInput({
  mac = true,
  keys = true,
  swipeBlocked = () => false,
}: HistoryInputOptions = {}): () => void {
  const step = (direction: HistoryDirection | undefined): boolean => {
    if (!direction) return false
    takeStep(direction)
    return true
  }
  const onKey = (event: KeyboardEvent) => {
    const direction = historyShortcut(event, mac)
    // The key press keeps its usual effect in an editable field, since neither the step nor
    // `preventDefault` is reached there.
    if (direction && !isEditable(event.target) && step(direction)) event.preventDefault()
  }
  const onMouse = (event: MouseEvent) => {
    const direction = mouseHistoryButton(event)
    if (!direction) return
    event.preventDefault()
    step(direction)
  }
  const track = createSwipeTracker()
  const onWheel = (event: WheelEvent) => {
    // The tracker runs even while swipes are blocked. A gesture that fires during the block is
    // thus used up and does not step once the block is lifted.
    const direction = track(event)
    if (!swipeBlocked()) step(direction)
  }
  if (keys) window.addEventListener('keydown', onKey)
  window.addEventListener('mouseup', onMouse)
  window.addEventListener('wheel', onWheel, { passive: true })
  return () => {
    window.removeEventListener('keydown', onKey)
    window.removeEventListener('mouseup', onMouse)
    window.removeEventListener('wheel', onWheel)
  }
}
