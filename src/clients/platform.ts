import { runsInDesktop } from './desktop-bridge.ts'

/** Whether shortcuts are written with ⌘; the desktop program runs on a Mac. */
const isMac = runsInDesktop() || /mac/i.test(navigator.platform)
export const modifierKey: string = isMac ? '⌘' : 'Ctrl'
/** As assistive technology knows the key. */
export const modifierName: string = isMac ? 'Meta' : 'Control'

/** A shortcut as it is written here: ⌘K or Ctrl+K. */
export function shortcut(key: string): string {
  return isMac ? `⌘${key}` : `Ctrl+${key}`
}
