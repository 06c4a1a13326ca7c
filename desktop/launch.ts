import { randomBytes } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { app } from 'electron'
import type { LaunchSettings } from './launch-settings.ts'
import { startProgram } from './start-up.ts'
import { readSavedLocale, setLocale } from './ui-locale.ts'

const DISK_CACHE_BYTES = 192 * 1024 * 1024

/** One program per data directory: a second one brings the first to the front and ends. */
export function launch(settings: LaunchSettings): void {
  setLocale(readSavedLocale(settings.dataDir, settings.uiLocale))
  // The lock belongs to the data directory, so the directory comes first. It has to exist.
  mkdirSync(settings.dataDir, { recursive: true })
  app.setPath('userData', settings.dataDir)
  app.setPath('sessionData', settings.dataDir)
  app.commandLine.appendSwitch('disk-cache-size', String(DISK_CACHE_BYTES))
  if (!app.requestSingleInstanceLock()) {
    app.quit()
    return
  }
  const nonce = randomBytes(32).toString('base64url')
  // Never awaited here: Electron is ready only once the main file has run.
  app.whenReady().then(() => startProgram(settings, nonce))
}
