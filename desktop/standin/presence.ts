/** What a page can tell of its own view. Headless Chromium takes every page for seen and focused. */
export interface Presence {
  /** False for a view that is hidden or in no window. */
  visible: boolean
  focused: boolean
  /** A debugger has the page believe that somebody sits in front of it. */
  emulated?: boolean
}

export function isSamePresence(before: Presence, after: Presence): boolean {
  return (
    before.visible === after.visible && before.focused === after.focused && before.emulated === after.emulated
  )
}

/** Runs in the page, first when it begins and then with every change. */
export function presenceScript({ visible, focused, emulated = false }: Presence): string {
  return `(${setPresence})(${visible || emulated}, ${focused || emulated})`
}

function setPresence(visible: boolean, focused: boolean): void {
  interface PresenceState {
    visible: boolean
    focused: boolean
    frames: Map<number, FrameRequestCallback>
  }
  const key = Symbol.for('standin-presence')
  const holder = document as unknown as Record<symbol, PresenceState | undefined>
  const known = holder[key]
  if (known) {
    const before = { ...known }
    Object.assign(known, { visible, focused })
    if (before.visible !== visible) document.dispatchEvent(new Event('visibilitychange', { bubbles: true }))
    if (before.focused !== focused) window.dispatchEvent(new Event(focused ? 'focus' : 'blur'))
    if (!visible) return
    const waiting = [...known.frames.values()]
    known.frames.clear()
    for (const callback of waiting) requestAnimationFrame(callback)
    return
  }
  const state: PresenceState = { visible, focused, frames: new Map() }
  Object.defineProperty(document, key, { value: state })
  Object.defineProperties(document, {
    visibilityState: { get: () => (state.visible ? 'visible' : 'hidden'), configurable: true },
    hidden: { get: () => !state.visible, configurable: true },
    hasFocus: { value: () => state.focused, configurable: true },
  })
  // A page that nobody can see gets no frames until somebody can.
  const [request, cancel] = [window.requestAnimationFrame, window.cancelAnimationFrame]
  let lastHeld = 0
  window.requestAnimationFrame = (callback) => {
    if (state.visible) return request.call(window, callback)
    state.frames.set(--lastHeld, callback)
    return lastHeld
  }
  window.cancelAnimationFrame = (id) => {
    if (!state.frames.delete(id)) cancel.call(window, id)
  }
}
