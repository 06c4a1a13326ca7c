import { runsInDesktop } from './desktop-bridge.ts'

/** Whether shortcuts are written with ⌘; the desktop program runs on a Mac. */
export const isMac: boolean = runsInDesktop() || /mac/i.test(navigator.platform)
export const modifierKey: string = isMac ? '⌘' : 'Ctrl'
/** As assistive technology knows the key. */
export const modifierName: string = isMac ? 'Meta' : 'Control'

/** Keys as they are written here: ⇧⌘Z or Ctrl+Shift+Z. */
export function writtenKeys(keys: string): string {
  if (isMac) return keys
  const names = { '⌘': 'Ctrl', '⌥': 'Alt', '⇧': 'Shift' }
  const held = Object.entries(names).flatMap(([sign, name]) => (keys.includes(sign) ? [name] : []))
  return [...held, keys.replace(/[⌘⌥⇧]/g, '')].filter(Boolean).join('+')
}

/** A shortcut with the command key: ⌘K or Ctrl+K. */
export function shortcut(key: string): string {
  return writtenKeys(key.replace(/^[⌥⇧]*/, '$&⌘'))
}
