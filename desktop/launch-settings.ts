import { existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { type JsonRecord, recordOf } from '../src/models/core/json.ts'
import { type ReleaseAddresses, releaseConfiguration } from './release-info.ts'
import {
  assertEmptyDataDir,
  parseReleaseStartupTestArgs,
  type ReleaseTest,
  SECONDARY_PORT,
  SERVICE_PORT,
} from './startup-tests.ts'

/** What is settled before anything starts. */
export interface LaunchSettings {
  /** The folder with the program's `package.json`. */
  root: string
  dataDir: string
  port: number
  secondaryPort: number
  localOrigin: string
  smokeTest: boolean
  releaseTest: ReleaseTest | undefined
  buildTimestamp: string | undefined
  /** The language of this installation. */
  uiLocale: unknown
  release: ReleaseAddresses
  supportEmail: string | undefined
}

interface Surroundings {
  argv: readonly string[]
  /** Of this very file, as it runs. */
  folder: string
  environment?: NodeJS.ProcessEnv
}

/** Fails when the switches of the release start-up test make no sense. */
export function readLaunchSettings({
  argv,
  folder,
  environment = process.env,
}: Surroundings): LaunchSettings {
  const releaseTest = parseReleaseStartupTestArgs(argv)
  if (releaseTest) assertEmptyDataDir(releaseTest.dataDir)
  const root = findApplicationRoot(folder)
  const runtime = readJson(join(root, 'desktop', 'runtime.json'))
  const releaseFile = readJson(join(root, 'desktop', 'release.json'))
  const release = { ...recordOf(runtime.release), ...recordOf(releaseFile.release ?? releaseFile) }
  const port = releaseTest?.port ?? SERVICE_PORT
  return {
    root,
    dataDir: releaseTest?.dataDir ?? userDataDir(environment),
    port,
    secondaryPort: releaseTest?.secondaryPort ?? SECONDARY_PORT,
    localOrigin: `http://127.0.0.1:${port}`,
    smokeTest: argv.includes('--smoke-test'),
    releaseTest,
    buildTimestamp: typeof runtime.buildTimestamp === 'string' ? runtime.buildTimestamp : undefined,
    uiLocale: runtime.uiLocale,
    release: releaseConfiguration(release),
    supportEmail: typeof release.supportEmail === 'string' ? release.supportEmail.trim() : undefined,
  }
}

/** The same folder whether the program runs from its sources or from the built tree. */
function findApplicationRoot(folder: string): string {
  const parent = dirname(folder)
  return existsSync(join(parent, 'package.json')) || parent === folder ? parent : findApplicationRoot(parent)
}

function userDataDir({ XDG_DATA_HOME }: NodeJS.ProcessEnv): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library/Application Support/Radarez')
  return join(XDG_DATA_HOME || join(homedir(), '.local/share'), 'Radarez')
}

/** Both files are optional. */
function readJson(file: string): JsonRecord {
  try {
    return recordOf(JSON.parse(readFileSync(file, 'utf8')))
  } catch {
    return {}
  }
}
