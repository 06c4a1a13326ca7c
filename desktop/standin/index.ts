// The used subset of Electron's API over headless Chromium. `register.js` answers the name `electron` with it.
export { app } from './app.ts'
export { dialog, powerMonitor, powerSaveBlocker, screen, shell } from './desktop-services.ts'
export { ipcMain } from './ipc.ts'
export { Menu } from './menu.ts'
export { session } from './session.ts'
export { BaseWindow, BrowserWindow, View, WebContentsView } from './views.ts'
