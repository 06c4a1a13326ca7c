import { useLayoutEffect } from 'react'

const GAP_PX = 8

/** Moves notices that would cover the buttons of the dialog below them to where its content begins. */
export function useClearOfButtons(host: HTMLElement | null, isOverDialog: boolean): void {
  useLayoutEffect(() => {
    const dialog = [...document.querySelectorAll('.dividaro-modal-host .modal')].at(-1)
    const head = dialog?.querySelector('.modal-head')
    if (!host || !isOverDialog || !dialog || !head) return
    const place = () => {
      host.style.removeProperty('inset-block')
      const own = host.getBoundingClientRect()
      const covers = (button: Element) => {
        const { left, right, top, bottom } = button.getBoundingClientRect()
        return left < own.right && right > own.left && top < own.bottom && bottom > own.top
      }
      const buttons = [...dialog.querySelectorAll('.modal-head button, .modal-actions button')]
      if (!buttons.some(covers)) return
      host.style.insetBlock = `${head.getBoundingClientRect().bottom + GAP_PX}px auto`
    }
    place()
    const observer = new ResizeObserver(place)
    for (const element of [host, dialog]) observer.observe(element)
    return () => {
      observer.disconnect()
      host.style.removeProperty('inset-block')
    }
  }, [host, isOverDialog])
}
