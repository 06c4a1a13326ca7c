import { useEffect, useSyncExternalStore } from 'react'
import { desktopBridge } from '../../clients/desktop-bridge.ts'

let openGuides = 0
const listeners = new Set<() => void>()

function count(change: 1 | -1): void {
  openGuides += change
  document.documentElement.classList.toggle('has-account-guide', openGuides > 0)
  for (const listener of listeners) listener()
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/** Whether an account guide takes room from the page. */
export function useGuideOpen(): boolean {
  return useSyncExternalStore(subscribe, () => openGuides > 0)
}

/** The guide keeps the right edge of the window, beside the pages that the desktop program shows. */
export function useGuidePlace(): void {
  useEffect(() => {
    const desktop = desktopBridge()
    const takeRoom = () => void desktop?.setAccountGuide?.({ open: true }).catch(() => {})
    count(1)
    takeRoom()
    // Enlarged with ⌘+, it needs more room.
    window.addEventListener('resize', takeRoom)
    return () => {
      window.removeEventListener('resize', takeRoom)
      count(-1)
      if (openGuides > 0) return
      const closed = desktop?.closeBrowser?.() ?? Promise.resolve()
      void closed
        .catch(() => {})
        .then(() => (openGuides === 0 ? desktop?.setAccountGuide?.({ open: false }) : undefined))
        .catch(() => {})
    }
  }, [])
}
