const BUTTON_INPUTS = ['checkbox', 'radio', 'button', 'submit', 'reset']

/** Whether an element takes typed text, so that keys belong to it. */
export function isTextEntry(element: EventTarget | null): boolean {
  if (!(element instanceof HTMLElement)) return false
  if (element.isContentEditable || element instanceof HTMLSelectElement) return true
  if (element instanceof HTMLTextAreaElement) return !element.readOnly
  return element instanceof HTMLInputElement && !BUTTON_INPUTS.includes(element.type)
}

/** The assistant stays while pages come and go, and so does whoever writes to it. */
export const isWritingToAssistant = (): boolean =>
  isTextEntry(document.activeElement) && Boolean(document.activeElement?.closest('.assistant'))
