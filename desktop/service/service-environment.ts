import { existsSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { UiLocale } from '../ui-locale.ts'

const toolVariables = {
  'media-tools/ffmpeg': 'DIVIDARO_FFMPEG',
  'media-tools/ffprobe': 'DIVIDARO_FFPROBE',
  'codex-runtime': 'RADAREZ_CODEX_RUNTIME',
  StickerCutout: 'DIVIDARO_STICKER_CUTOUT',
  OnDeviceIntel: 'RADAREZ_ON_DEVICE_INTEL',
} as const

/** Nothing else of the user's surroundings reaches the service: no keys, no runtime options. */
const inheritedVariables = [
  'HOME',
  'PATH',
  'TMPDIR',
  'LANG',
  'LC_ALL',
  'USER',
  'LOGNAME',
  'SHELL',
  'TZ',
  ...Object.values(toolVariables),
  'RADAREZ_PUBLISH_DRY_RUN',
]

interface ServiceSurroundings {
  inherited: NodeJS.ProcessEnv
  /** Where the shipped tools lie. */
  toolsDir: string
  /** Stand in for tools that aren't shipped as programs. */
  scripts: Readonly<Record<string, string>>
  keychainHelper: string
  port: number
  secondaryPort: number
  dataDir: string
  locale: UiLocale
  nonce: string
}

/** What the local service gets to see. */
export function backendEnvironment(surroundings: ServiceSurroundings): NodeJS.ProcessEnv {
  const { inherited, toolsDir, scripts, keychainHelper, port, secondaryPort, dataDir, locale, nonce } =
    surroundings
  const environment: NodeJS.ProcessEnv = {}
  for (const [file, variable] of Object.entries(toolVariables)) {
    const path = findTool(toolsDir, file, scripts[file])
    if (path) environment[variable] = path
  }
  for (const name of inheritedVariables) {
    if (inherited[name] !== undefined) environment[name] = inherited[name]
  }
  return {
    ...environment,
    // Never one from an inherited variable: it is handed every key that the user saves.
    DIVIDARO_KEYCHAIN_HELPER: keychainHelper,
    // Electron's executable is then plain Node; Node itself ignores it.
    ELECTRON_RUN_AS_NODE: '1',
    PORT: String(port),
    DIVIDARO_SECONDARY_PORT: String(secondaryPort),
    ZEVOZUDO_DATA: dataDir,
    DIVIDARO_DESKTOP_EDITION: 'v2',
    RADAREZ_UI_LOCALE: locale,
    RADAREZ_DESKTOP_NONCE: nonce,
    // Beside the data folder: a copy of it that is put back tells its age by it.
    RADAREZ_LIBRARY_AGE: `${dataDir} age.json`,
  }
}

/** The shipped program, else the script that stands in for it. */
export function findTool<Script extends string | undefined>(
  toolsDir: string,
  file: string,
  script: Script,
): string | Script {
  const shipped = join(toolsDir, file)
  return existsSync(shipped) ? shipped : script
}

/** A Mac would give the program's own executable a second icon in the Dock; Electron's helper gets none. */
export function scriptRuntime(executable: string): string {
  const helper = `${basename(executable)} Helper`
  const path = join(dirname(executable), '../Frameworks', `${helper}.app`, 'Contents/MacOS', helper)
  return existsSync(path) ? path : executable
}
