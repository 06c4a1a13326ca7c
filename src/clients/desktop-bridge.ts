import type { DesktopBridge } from '../models/bridge/desktop-bridge.ts'

/** The desktop program offers every method; a paired phone gets a substitute with some of them. */
export type PageBridge = Partial<DesktopBridge> & { readonly __mobileAccessShim?: boolean }

declare global {
  interface Window {
    vazuvedDesktop?: PageBridge
  }
}

export function desktopBridge(): PageBridge | undefined {
  return typeof window === 'undefined' ? undefined : window.vazuvedDesktop
}

/** True inside the desktop program only, not on a paired phone. */
export function runsInDesktop(): boolean {
  const bridge = desktopBridge()
  return bridge !== undefined && !bridge.__mobileAccessShim
}

/** True on a phone that was paired with the computer. */
export function runsOnPhone(): boolean {
  return desktopBridge()?.__mobileAccessShim === true
}
