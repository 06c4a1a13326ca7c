import { randomBytes } from 'node:crypto'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { app } from 'electron'
import { isDiskFull } from './create-program.ts'
import type { LaunchSettings } from './launch-settings.ts'
import { startProgram } from './start-up.ts'
import { tellFailedStart } from './startup-tests.ts'
import { readSavedLocale, setLocale, t } from './ui-locale.ts'

const DISK_CACHE_BYTES = 192 * 1024 * 1024

/** One program per data directory: a second one brings the first to the front and ends. */
export function launch(settings: LaunchSettings): void {
  const { dataDir } = settings
  setLocale(readSavedLocale(dataDir, settings.uiLocale))
  try {
    // The lock belongs to the data directory, so the directory comes first. It has to exist.
    mkdirSync(dataDir, { recursive: true })
    app.setPath('userData', dataDir)
    app.setPath('sessionData', dataDir)
    app.commandLine.appendSwitch('disk-cache-size', String(DISK_CACHE_BYTES))
    if (!isFirstProgram(dataDir)) {
      app.quit()
      return
    }
    // A browser that starts without room empties its storage for good: bookmarks, typed ideas, unsaved films.
    if (isDiskFull(dataDir)) throw new Error('There is no room to start.')
  } catch (cause) {
    const text = isDiskFull(dataDir)
      ? t(
          'Auf diesem Computer ist kein Speicherplatz mehr frei. Schaffe Platz und öffne Radarez dann wieder.',
        )
      : t('Radarez kann in seinem Ordner nichts speichern: {path}', { path: dataDir })
    app.whenReady().then(() => {
      tellFailedStart(settings, new Error(text, { cause }))
      app.exit(1)
    })
    return
  }
  const nonce = randomBytes(32).toString('base64url')
  // Never awaited here: Electron is ready only once the main file has run.
  app.whenReady().then(() => startProgram(settings, nonce))
}

/** Fails where nothing can be saved: no lock can be made there, and the program must not end like a second one. */
function isFirstProgram(dataDir: string): boolean {
  if (app.requestSingleInstanceLock()) return true
  const probe = join(dataDir, `${process.pid}.tmp`)
  try {
    writeFileSync(probe, 'x')
  } finally {
    rmSync(probe, { force: true })
  }
  return false
}
