import { randomBytes } from 'node:crypto'
import { accessSync, constants, mkdirSync } from 'node:fs'
import { app } from 'electron'
import type { LaunchSettings } from './launch-settings.ts'
import { startProgram } from './start-up.ts'
import { tellFailedStart } from './startup-tests.ts'
import { readSavedLocale, setLocale, t } from './ui-locale.ts'

const DISK_CACHE_BYTES = 192 * 1024 * 1024

/** One program per data directory: a second one brings the first to the front and ends. */
export function launch(settings: LaunchSettings): void {
  setLocale(readSavedLocale(settings.dataDir, settings.uiLocale))
  // The lock belongs to the data directory, so the directory comes first. Where no lock can be made, the program
  // would take itself for a second one and end without a word.
  try {
    mkdirSync(settings.dataDir, { recursive: true })
    accessSync(settings.dataDir, constants.W_OK)
  } catch (cause) {
    const path = settings.dataDir
    const error = new Error(t('Radarez kann in seinem Ordner nichts speichern: {path}', { path }), { cause })
    app.whenReady().then(() => {
      tellFailedStart(settings, error)
      app.exit(1)
    })
    return
  }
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
