// The desktop program, opened on the data of an earlier start. Its own start-up test insists on an empty directory.
import { fileURLToPath } from 'node:url'
import { launch } from '../../desktop/launch.ts'
import { readLaunchSettings } from '../../desktop/launch-settings.ts'
import { parseReleaseStartupTestArgs } from '../../desktop/startup-tests.ts'

const releaseTest = parseReleaseStartupTestArgs(process.argv)
if (!releaseTest) throw new Error('This file is started by start-program.ts.')
const { dataDir, port, secondaryPort } = releaseTest
const folder = fileURLToPath(new URL('../../desktop', import.meta.url))
const localOrigin = `http://127.0.0.1:${port}`
launch({
  ...readLaunchSettings({ argv: [], folder }),
  releaseTest,
  dataDir,
  port,
  secondaryPort,
  localOrigin,
})
