import { type HistoryDirection, stepHistory } from '../../clients/page-history.ts'
import { closeTopLayer, isLayerOpen } from '../../kit/floating/layer-stack.ts'
import { isModalOpen } from '../../kit/modal-stack.ts'

/** Whether the user is typing there, so that a shortcut must not leave the page. */
export function isEditable(target: EventTarget | null): boolean {
  if (!(target instanceof Element)) return false
  return target.closest('input, textarea, select, [contenteditable="true"], [contenteditable=""]') !== null
}

/** A step that a person makes: "Back" first closes what lies over the page, as in a browser. */
export function takeStep(direction: HistoryDirection): void {
  stepHistory(direction, () => {
    if (direction === 'forward') return isModalOpen()
    const isOpen = isLayerOpen()
    void closeTopLayer()
    return isOpen
  })
}
