import { app } from 'electron'
import { launch } from './launch.ts'
import { type LaunchSettings, readLaunchSettings } from './launch-settings.ts'

function readSettings(): LaunchSettings | undefined {
  try {
    return readLaunchSettings({ argv: process.argv, folder: import.meta.dirname })
  } catch (error) {
    console.error(`[radarez-release-startup-test] ${error instanceof Error ? error.message : error}`)
    return undefined
  }
}

const settings = readSettings()
if (settings) launch(settings)
else app.exit(2)
