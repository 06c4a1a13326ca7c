// Plain JavaScript without packages: it runs on a fresh clone, under whatever Node the machine has.
import { spawn, spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import {
  accessSync,
  constants,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = fileURLToPath(new URL('..', import.meta.url))
const stamps = join(root, 'node_modules', '.cache', 'radarez')

/** Finds the project's own programs and its Node, as `npx` does, which takes a second of computing each time. */
export const projectEnvironment = () => ({
  ...process.env,
  PATH: [join(root, 'node_modules/.bin'), process.env.PATH].join(delimiter),
})

/** Runs a command in the project and returns whether it succeeded. */
export function run(command, args, options = {}) {
  const { status } = spawnSync(command, args, { cwd: root, stdio: 'inherit', ...options })
  return status === 0
}

function isStale(name, fingerprint) {
  const file = join(stamps, name)
  return !existsSync(file) || readFileSync(file, 'utf8') !== fingerprint
}

function remember(name, fingerprint) {
  mkdirSync(stamps, { recursive: true })
  writeFileSync(join(stamps, name), fingerprint)
}

function lockFingerprint() {
  return createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex')
}

/** Installs the packages of the lock file, unless they are there already. */
export function installPackages() {
  const fingerprint = lockFingerprint()
  if (!isStale('packages', fingerprint)) return
  console.log('Installing packages …')
  const install = ['ci', '--loglevel=error', '--no-fund', '--no-audit']
  // The lock file names each package exactly: asking the registry about those that are stored here took ten seconds.
  if (!run('npm', [...install, '--prefer-offline']) && !run('npm', install)) {
    console.error('npm ci failed. Check your connection to the package registry and try again.')
    process.exit(1)
  }
  remember('packages', fingerprint)
}

function newestChange(folder) {
  let newest = 0
  for (const entry of readdirSync(join(root, folder), { withFileTypes: true })) {
    const path = join(folder, entry.name)
    newest = Math.max(newest, entry.isDirectory() ? newestChange(path) : statSync(join(root, path)).mtimeMs)
  }
  return newest
}

/** Builds the interface when one of its sources is newer than the last build. */
export function buildInterface() {
  // The interface carries the English of what the service and the shell say, too.
  const sources = ['src', 'public', 'server', 'desktop', 'extension', 'resources'].filter((folder) =>
    existsSync(join(root, folder)),
  )
  const files = ['index.html', 'vite.config.ts', 'package-lock.json']
  const fingerprint = String(
    Math.max(...sources.map(newestChange), ...files.map((file) => statSync(join(root, file)).mtimeMs)),
  )
  if (existsSync(join(root, 'dist/app/index.html')) && !isStale('interface', fingerprint)) return
  console.log('Building the interface …')
  const quietly = ['--configLoader', 'native', '--logLevel', 'error']
  const next = ['--outDir', 'dist/next-app', '--emptyOutDir']
  if (!run('vite', ['build', ...quietly, ...next], { env: projectEnvironment() })) process.exit(1)
  // A service that runs meanwhile finds each file whole.
  rmSync(join(root, 'dist/app'), { recursive: true, force: true })
  renameSync(join(root, 'dist/next-app'), join(root, 'dist/app'))
  remember('interface', fingerprint)
}

/** Writes desktop program and service as plain JavaScript, which is what Electron runs. */
export function buildProgram() {
  const sources = ['src', 'server', 'desktop'].map(newestChange)
  const fingerprint = String(Math.max(...sources, statSync(join(root, 'tsconfig.built.json')).mtimeMs))
  if (existsSync(join(root, 'dist/desktop/main.js')) && !isStale('program', fingerprint)) return
  if (!run('tsc', ['-p', 'tsconfig.built.json'], { env: projectEnvironment() })) process.exit(1)
  remember('program', fingerprint)
}

/** The full path of a program, or undefined. */
export function findOnPath(program) {
  return (process.env.PATH ?? '')
    .split(delimiter)
    .map((folder) => join(folder, program))
    .find((path) => {
      try {
        accessSync(path, constants.X_OK)
        return true
      } catch {
        return false
      }
    })
}

/** The Node that the packages brought along; the machine's own may be too old for the sources. */
function nodeProgram() {
  const installed = join(root, 'node_modules/.bin/node')
  return existsSync(installed) ? installed : process.execPath
}

/** On Linux, the memory of pictures that were made smaller is given back: 80 MB after some thousand of them. */
export const serviceEnvironment = JSON.parse(
  readFileSync(join(root, 'scripts/service-environment.json'), 'utf8'),
)

/** What `npm run service` hands to Node. */
export function serviceCommand() {
  const { scripts } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'))
  return scripts.service.split(' ').slice(1)
}

/** Starts a script of the project that this process lives and ends with. */
export function startProgram(args, options = {}) {
  const program = spawn(nodeProgram(), args, { cwd: root, stdio: 'inherit', ...options })
  let asked = false
  function end(signal) {
    asked = true
    program.kill(signal)
  }
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, end)
  program.on('exit', (code, signal) => {
    if (signal && !asked) {
      console.error(`Radarez was ended by the system (${signal}). Everything saved is kept; start it again.`)
      process.exit(1)
    }
    process.exit(code ?? 0)
  })
  // A killed npm doesn't pass the signal on through its shell.
  const parent = process.ppid
  if (process.env.npm_lifecycle_event) {
    setInterval(() => process.ppid !== parent && end(), 1000).unref()
  }
  return program
}

// What the tests need from Debian → whether it is there
const debianPackages = {
  'chromium-headless-shell': () => findOnPath('chromium-headless-shell'),
  chromium: () => findOnPath('chromium'),
  ffmpeg: () => findOnPath('ffmpeg'),
  openssl: () => findOnPath('openssl'),
  'fonts-liberation': () => hasFonts('liberation') || hasFonts('liberation2'),
  // Without it the system has no sans-serif of its own, and programs choose different ones.
  'fonts-dejavu-core': () => hasFonts('dejavu'),
}

const hasFonts = (folder) => existsSync(join('/usr/share/fonts/truetype', folder))

/** Installs what the tests need from Debian where it may, else names what is missing and the command. */
export function installSystemPackages() {
  if (process.platform !== 'linux') return
  const packages = Object.keys(debianPackages).filter((name) => !debianPackages[name]())
  if (packages.length === 0) return
  const mayInstall = process.getuid?.() === 0 && findOnPath('apt-get')
  if (mayInstall) {
    console.log(`Installing ${packages.join(', ')} …`)
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
    const quiet = { env, stdio: ['ignore', 'ignore', 'inherit'] }
    run('apt-get', ['update', '-qq'], quiet)
    if (run('apt-get', ['install', '-y', '-qq', ...packages], quiet)) return
  }
  console.error(`Missing: ${packages.join(', ')}. Install with: sudo apt-get install ${packages.join(' ')}`)
  process.exit(1)
}
