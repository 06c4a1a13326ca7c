// Many people click twice, or hold a key a little longer. By then the page has often moved on: the next row of a list
// lies under the pointer, or a dialog's main button has the focus. What was meant for one control presses no other.

/** In a text field, a second press only places the cursor. */
const CONTROLS = `button, a[href], select, summary, label, [role="button"], [role="option"], [role="menuitem"],
  input:is([type="checkbox"], [type="radio"], [type="range"])`
/** Some phones count each tap as the first. */
const NEXT_TAP_MS = 400
export const NEXT_TAP_PX = 24
/** What the first press opens, the second would close again, as if nothing had happened. */
const OPENERS = 'summary, [aria-expanded]'
/** Nobody means more by one press. */
const KEPT = 6

export interface Press {
  control: Element | null
  label: string | undefined
  at: number
  x: number
  y: number
}

/** The newest first. */
export const presses: Press[] = []
let taps = 1

/** How many quick presses at one place this is, as far as they can be told apart. Keys count as none. */
export const pressCount = ({ detail }: Pick<MouseEvent, 'detail'>): number => detail && Math.max(detail, taps)

/**
 * Quick presses on one and the same control all count, unless it opens something; those that meet another one than the
 * first do not. Once per page.
 */
export function ignoreStrayPresses(): void {
  window.addEventListener('pointerdown', notePress, true)
  // A finger that scrolls has pressed nothing, and may tap where it began.
  window.addEventListener('pointercancel', () => presses.shift(), true)
  window.addEventListener('mousedown', stopStray, true)
  window.addEventListener('click', stopStray, true)

  let held: EventTarget | null = null
  window.addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Enter' && event.key !== ' ') return
      if (!event.repeat) held = event.target
      else if (event.target !== held) stop(event)
    },
    true,
  )
}

function notePress({ target, timeStamp: at, clientX: x, clientY: y, pointerType }: PointerEvent): void {
  const [last] = presses
  const follows = last && at - last.at < NEXT_TAP_MS && Math.hypot(x - last.x, y - last.y) < NEXT_TAP_PX
  taps = pointerType === 'touch' && follows ? taps + 1 : 1
  const control = target instanceof Element ? target.closest(CONTROLS) : null
  presses.unshift({
    control: control instanceof HTMLLabelElement ? control.control : control,
    label: control?.textContent,
    at,
    x,
    y,
  })
  presses.length = Math.min(presses.length, KEPT)
}

function stopStray(event: MouseEvent): void {
  const count = Math.min(pressCount(event), presses.length)
  const control = presses[0]?.control
  if (count < 2 || !control) return
  if (control !== presses[count - 1]?.control || control.matches(OPENERS)) stop(event)
}

function stop(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}
