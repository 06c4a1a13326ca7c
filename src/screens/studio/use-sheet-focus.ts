import { type RefObject, useEffect } from 'react'
import { CANVAS_AREA } from './editor-shortcuts.ts'
import { PHONE_EDITOR } from './editor-state.ts'

/** On phones the keyboard goes along into the sheet, and back to where it was. */
export function useSheetFocus(sheet: RefObject<HTMLElement | null>, isOpen: boolean): void {
  useEffect(() => {
    const root = sheet.current
    if (!isOpen || !root || !matchMedia(PHONE_EDITOR).matches) return
    const before = document.activeElement
    const isOnSlide = before?.closest(CANVAS_AREA) && !before.closest('[role="toolbar"]')
    if (!isOnSlide) root.focus({ preventScroll: true })
    return () => {
      const now = document.activeElement
      // On the slide, Escape has also let go of the selection.
      const isLost = root.contains(now) || (!isOnSlide && (!now || now === document.body))
      if (isLost && before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true })
    }
  }, [sheet, isOpen])
}
