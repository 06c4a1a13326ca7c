import { accessSync, chmodSync, constants, existsSync, mkdirSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { StartRefusal } from './start-refusal.ts'

/** The folder with the program's `package.json`, whether the service runs from its sources or from a bundle. */
export function findApplicationRoot(folder: string): string {
  const parent = dirname(folder)
  if (existsSync(join(parent, 'package.json')) || parent === folder) return parent
  return findApplicationRoot(parent)
}

/** The read-only package of the desktop program. Nothing may ever be stored in it. */
const archiveName = 'app.asar'

function liesInArchive(path: string): boolean {
  return path.split(/[/\\]/).some((component) => component.toLowerCase() === archiveName)
}

interface Surroundings {
  root: string
  environment: NodeJS.ProcessEnv
  platform?: NodeJS.Platform
  home?: string
}

/** Where the user's data lies. */
export function resolveRuntimeDataRoot({
  root,
  environment,
  platform = process.platform,
  home = homedir(),
}: Surroundings): string {
  const configured = (environment.ZEVOZUDO_DATA || join(root, 'data')).trim()
  if (!liesInArchive(configured)) return configured ? resolve(configured) : join(tmpdir(), 'radarez-data')
  const runtime = environment.RADAREZ_RUNTIME_DATA?.trim()
  if (runtime && !liesInArchive(runtime)) return resolve(runtime)
  if (platform === 'darwin') return join(home, 'Library/Application Support/Radarez')
  const base = environment.XDG_STATE_HOME || environment.XDG_DATA_HOME || join(home, '.local/state')
  return join(base, 'Radarez')
}

/** Other accounts of this computer get nowhere into it. */
function keepPrivate(path: string, mode: number): void {
  try {
    chmodSync(path, mode)
  } catch {
    // Some disks know no owners.
  }
}

function allows(path: string, mode: number): boolean {
  try {
    accessSync(path, mode)
    return true
  } catch {
    return false
  }
}

/** Opened while it is write-protected, as backups often are, a library would stay so until the next start. */
function requireWritable(library: string): void {
  if (!allows(library, constants.R_OK) || allows(library, constants.W_OK)) return
  keepPrivate(library, 0o600)
  accessSync(library, constants.W_OK)
}

export function createDataFolders(data: string): void {
  try {
    for (const folder of ['media', 'ai']) mkdirSync(join(data, folder), { recursive: true })
    keepPrivate(data, 0o700)
    accessSync(data, constants.W_OK)
    requireWritable(join(data, 'library.sqlite'))
  } catch (cause) {
    // Node says ENOENT for a disk that is read-only, too.
    throw new StartRefusal(
      `In ${data} lässt sich nichts speichern. Gibt es den Ordner, und darf Radarez darin schreiben?`,
      { cause },
    )
  }
}
