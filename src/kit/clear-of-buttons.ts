import { useLayoutEffect } from 'react'

const GAP_PX = 8
/** Dialogs and sheets. */
const SURFACES = '.dividaro-modal-host .modal, .ds3-sheet-layer[data-state="open"] .sheet'
const HEAD = ':is(.modal-head, .sheet-head)'

/**
 * Moves notices that would cover the buttons of what lies below them. Beside its title, nobody presses anything; where
 * that is too narrow, they stand where its content begins.
 */
export function useClearOfButtons(host: HTMLElement | null, isShown: boolean, isOverDialog: boolean): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: another dialog lies below them
  useLayoutEffect(() => {
    if (!host || !isShown) return
    const watched = new Set<Element>()
    const place = () => {
      host.style.removeProperty('inset-block')
      const surface = [...document.querySelectorAll(SURFACES)].at(-1)
      // One dialog may take the place of another, and get its buttons later.
      for (const part of [surface, surface?.querySelector('.modal-actions')]) {
        if (!part || watched.has(part)) continue
        watched.add(part)
        observer.observe(part)
      }
      const head = surface?.querySelector(HEAD)
      if (!surface || !head) return
      const covers = (parts: string) => {
        const own = host.getBoundingClientRect()
        return [...surface.querySelectorAll(parts)].some((part) => {
          const { left, right, top, bottom } = part.getBoundingClientRect()
          return left < own.right && right > own.left && top < own.bottom && bottom > own.top
        })
      }
      // The whole row: another button may join it later.
      if (!covers(`${HEAD} button, .modal-actions`)) return
      const { bottom } = head.getBoundingClientRect()
      host.style.insetBlock = `${Math.max(GAP_PX, bottom - host.offsetHeight)}px auto`
      if (covers(`${HEAD} :is(h2, p, button)`)) host.style.insetBlock = `${bottom + GAP_PX}px auto`
    }
    const observer = new ResizeObserver(place)
    place()
    observer.observe(host)
    // A sheet has its place once it has slid there.
    document.addEventListener('transitionend', place)
    return () => {
      observer.disconnect()
      document.removeEventListener('transitionend', place)
      host.style.removeProperty('inset-block')
    }
  }, [host, isShown, isOverDialog])
}
