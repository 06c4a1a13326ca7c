/** Some fields hand over what was typed once they are left, and one that goes with its page is never left. */
export function finishTyping(): void {
  const { activeElement } = document
  const isField = activeElement instanceof HTMLInputElement || activeElement instanceof HTMLTextAreaElement
  if (isField) activeElement.blur()
}
