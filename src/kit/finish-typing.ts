const FIELD = 'input, textarea, [contenteditable="true"]'

/**
 * Some fields hand over what was typed, or the word that an input method still holds, once they are left, and one that
 * goes with its page is never left.
 */
export function finishTyping(): void {
  const { activeElement } = document
  if (activeElement instanceof HTMLElement && activeElement.matches(FIELD)) activeElement.blur()
}

/** Enter is done with a field. Whoever then presses Backspace means what they typed there, not what it belongs to. */
export function leaveByEnter(field: HTMLInputElement): void {
  field.blur()
  const used = new AbortController()
  const pressed = (event: Event) => {
    used.abort()
    if (!(event instanceof KeyboardEvent) || event.key !== 'Backspace' || !field.isConnected) return
    event.stopImmediatePropagation()
    // Its text is selected then, and the key takes that.
    field.focus()
  }
  for (const type of ['keydown', 'pointerdown'])
    window.addEventListener(type, pressed, { capture: true, signal: used.signal })
}
