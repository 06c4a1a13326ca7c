import { canTakeFocus, focusableIn, focusQuietly } from './focus.ts'

// A control that goes while it is in use takes the focus with it: a deleted row, a button that has done its work.
// Whoever goes by keyboard then goes on beside it, instead of at the start of the page.

/** Screens that know a better place have put the focus there by then. */
const SETTLED_AFTER_MS = 120
/** Nothing outside of them is nearer than they are themselves. */
const BOUNDS = 'main, [role="dialog"], body'

let goesByKeyboard = false
/** Where the focus was put, until the user moves it on. */
let standIn: Element | undefined
let reached: EventTarget | null = null
/** Tells when a disabled control can have the focus again, or is gone. */
let changes: MutationObserver | undefined
/** How often somebody has clicked: that puts the focus where they want it, however much went just before. */
let clicks = 0

/** Once per page. */
export function keepFocusInPlace(): void {
  window.addEventListener('keydown', () => (goesByKeyboard = true), true)
  window.addEventListener(
    'pointerdown',
    () => {
      goesByKeyboard = false
      clicks++
      changes?.disconnect()
    },
    true,
  )
  document.addEventListener('focusin', ({ target }) => {
    reached = goesByKeyboard ? target : null
  })
  document.addEventListener('focusout', ({ target, relatedTarget }) => {
    if (relatedTarget) standIn = undefined
    if (relatedTarget || !goesByKeyboard || !(target instanceof HTMLElement)) return
    const edited = target.closest('[data-edited]')
    const places = placesAround(target)
    const isDisabled = target.matches(':disabled')
    const clicksBefore = clicks
    setTimeout(() => {
      if (clicks !== clicksBefore) return
      // There the keys mean what is edited: no button beside it takes them over, until another screen covers it all.
      if (edited && (!edited.isConnected || edited.checkVisibility())) return
      // What it set was saved at once. All others were left on purpose.
      if (canTakeFocus(target) && !isDisabled) return
      if (goOn(target, places)) return
      changes?.disconnect()
      changes = new MutationObserver((_, self) => goOn(target, places) && self.disconnect())
      changes.observe(document.body, { subtree: true, childList: true, attributeFilter: ['disabled'] })
    }, SETTLED_AFTER_MS)
  })
}

/** Gives the focus back to what was used, or to what stands beside it. False while that has yet to turn out. */
function goOn(used: HTMLElement, places: Element[]): boolean {
  if (document.activeElement !== document.body) return true
  // A switch, say, is disabled only while what it set is being saved. Whoever presses again meanwhile means no neighbour.
  if (used.matches(':disabled') && used.checkVisibility()) return false
  const next = canTakeFocus(used) ? used : firstOpen(places)
  if (next !== used) standIn = next
  focusQuietly(next ?? null)
  return true
}

/** Whether the focus came there by itself, when what was used before went. */
export const isStandIn = (target: EventTarget | null): boolean => target !== null && target === standIn

/** Whether somebody went there by keyboard: they clicked nothing, and it didn't get the focus by itself. */
export const isReachedByKeyboard = (target: EventTarget): boolean => target === reached && target !== standIn

/** Whether a screen may lead the focus on: it is nowhere, or only where it was put for want of a better place. */
export function isFocusFree(): boolean {
  const { activeElement } = document
  return activeElement === document.body || (activeElement !== null && activeElement === standIn)
}

/** What stands around an element that is about to go, the nearest first. */
function placesAround(element: Element): Element[] {
  const places: Element[] = []
  for (let at: Element | null = element; at; at = at.parentElement) {
    if (at.matches(BOUNDS)) return [...places, at]
    for (const sibling of [at.nextElementSibling, at.previousElementSibling])
      if (sibling) places.push(sibling)
  }
  return places
}

function firstOpen(places: Element[]): Element | undefined {
  for (const place of places) {
    if (!place.isConnected || place === document.body) continue
    if (place.matches(BOUNDS)) return place
    const stop = canTakeFocus(place) ? place : focusableIn(place)[0]
    if (stop) return stop
  }
  // Its dialog went with it.
  return [...document.querySelectorAll(BOUNDS)].findLast((bound) => !bound.closest('[inert]'))
}
