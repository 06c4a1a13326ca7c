import { runsInDesktop } from '../../clients/desktop-bridge.ts'

/** Whether shortcuts are written with ⌘; the desktop program runs on a Mac. */
const isMac = runsInDesktop() || /mac/i.test(navigator.platform)
export const modifierKey: string = isMac ? '⌘' : 'Ctrl'
/** As assistive technology knows the key. */
export const modifierName: string = isMac ? 'Meta' : 'Control'
