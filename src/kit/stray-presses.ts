import { isStandIn } from './floating/lost-focus.ts'

// Many people click twice, hold a key a little longer, or press it twice because their hand shakes. By then the page has
// often moved on: the next row of a list lies under the pointer, or a menu has the focus. What was meant for one control
// presses no other.

/** In a text field, a second press only places the cursor. */
const CONTROLS = `button, a[href], select, summary, label, [role="button"], [role="option"], [role="menuitem"],
  input:is([type="checkbox"], [type="radio"], [type="range"])`
const FIELDS = 'input, textarea, [contenteditable]'
/** Some phones count each tap as the first. */
const NEXT_TAP_MS = 400
/** A finger seldom lands twice on the same spot. A mouse that has moved as far means something else. */
const NEXT_TAP_PX = 24
const NEXT_CLICK_PX = 10
/** A key has no place on the page: each press lies by itself, however fast they come. */
const NOWHERE = -9999
/** What the first press opens, the second would close again, as if nothing had happened. */
const OPENERS = 'summary, [aria-expanded]'
/** Nobody means more by one press. */
const KEPT = 6
const PRESSING = ['Enter', ' ']
/** Several slides are deleted by as many quick presses, and all come back at once. Only a key that is held takes one alone. */
const KEYS = [...PRESSING, 'Delete', 'Backspace']
/** A hand that shakes presses a key again before anyone could see what the first press did. */
const NEXT_KEY_MS = 300

export interface Press {
  control: Element | null
  at: number
  /** A window that stood still hears of it late. */
  heardAt: number
  x: number
  y: number
  /** How far away the next one may be, and still lie at the same place. */
  reach: number
}

/** The newest first. */
export const presses: Press[] = []
let taps = 1
/** Quick presses of one key, and what the first of them met. */
const keyed = { key: '', target: null as EventTarget | null, at: 0, heardAt: 0, count: 0 }

/** How many quick presses at one place, or of one key, this is, as far as they can be told apart. */
export function pressCount({ detail }: Pick<MouseEvent, 'detail'>): number {
  if (detail) return Math.max(detail, taps)
  // A screen reader presses without any key: what was typed before it doesn't count.
  return performance.now() - keyed.heardAt < NEXT_TAP_MS ? keyed.count : 0
}

/**
 * Quick presses on one and the same control all count, unless it opens something; a second one that meets another control
 * than the first does not. Whoever goes on after that means it, as to clear a list. Once per page.
 */
export function ignoreStrayPresses(): void {
  window.addEventListener('pointerdown', notePress, true)
  // A finger that scrolls has pressed nothing, and may tap where it began.
  window.addEventListener('pointercancel', () => presses.shift(), true)
  window.addEventListener('mousedown', stopStray, true)
  window.addEventListener('click', stopStray, true)
  window.addEventListener('dblclick', stopStray, true)
  window.addEventListener('keydown', stopStrayKey, true)
}

function notePress({ target, timeStamp: at, clientX: x, clientY: y, pointerType }: PointerEvent): void {
  keyed.count = 0
  const [last] = presses
  const follows = last && at - last.at < NEXT_TAP_MS && Math.hypot(x - last.x, y - last.y) < NEXT_TAP_PX
  taps = pointerType === 'touch' && follows ? taps + 1 : 1
  const reach = pointerType === 'mouse' ? NEXT_CLICK_PX : NEXT_TAP_PX
  keepPress({ control: controlAt(target), at, x, y, reach })
}

function keepPress(press: Omit<Press, 'heardAt'>): void {
  presses.unshift({ ...press, heardAt: performance.now() })
  presses.length = Math.min(presses.length, KEPT)
}

/** What the focus came to by itself lies under the same finger as what was pressed before; all else lies elsewhere. */
function noteKey(target: EventTarget | null, at: number): void {
  const { x, y } = (isStandIn(target) && presses[0]) || { x: at * NEXT_TAP_PX, y: NOWHERE }
  // Enter in a field presses the button of its form.
  keepPress({ control: target as Element | null, at, x, y, reach: NEXT_TAP_PX })
}

function controlAt(target: EventTarget | null): Element | null {
  const control = target instanceof Element ? target.closest(CONTROLS) : null
  return control instanceof HTMLLabelElement ? control.control : control
}

/** An input method's, to choose, confirm or drop a word. Safari tells only by its number. */
const isComposing = (event: KeyboardEvent) => event.isComposing || event.keyCode === 229

function stopStrayKey(event: KeyboardEvent): void {
  // Enter sends nothing yet, and Escape closes nothing: no other place has to ask.
  if (isComposing(event)) {
    event.stopImmediatePropagation()
    return
  }
  const { key, target, timeStamp: at, repeat } = event
  const isSoon = PRESSING.includes(key) && at - keyed.at < NEXT_KEY_MS
  const follows = keyed.count > 0 && key === keyed.key && (repeat || isSoon)
  if (!follows) Object.assign(keyed, { key, target, count: 0 })
  if (KEYS.includes(key) && !repeat) keyed.count++
  const isPress = PRESSING.includes(key)
  // A letter may open a dialog, which then came up under no finger.
  if (!repeat && (isPress || key.length === 1)) noteKey(isPress ? target : null, at)
  Object.assign(keyed, { at, heardAt: performance.now() })
  const control = target instanceof Element ? target.closest(CONTROLS) : null
  // Hands that let go slowly mean one press, also when it began in another window.
  const isHeldOn = repeat && control !== null && PRESSING.includes(key)
  if (isHeldOn || (follows && (target !== keyed.target || control?.matches(OPENERS)))) stop(event)
}

function stopStray(event: MouseEvent): void {
  // Pressed with a key.
  if (!event.detail) return
  const count = Math.min(pressCount(event), presses.length)
  if (count < 2) return
  const control = presses[0]?.control
  const first = presses[count - 1]?.control
  if (!control && event.type === 'dblclick') {
    // On the slide that a card has just opened, it would add a text.
    if (first) stop(event)
  } else if (!control) {
    // It would mark a word of the dialog that the first press opened.
    const isText = event.target instanceof Element && !event.target.closest(FIELDS)
    if (first && isText && event.type === 'mousedown') event.preventDefault()
  } else if ((count === 2 && control !== first) || control.matches(OPENERS)) stop(event)
}

function stop(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}
