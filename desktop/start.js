// Starts the desktop program: Electron with the built tree on a Mac, elsewhere Node with the stand-in.
import { spawn } from 'node:child_process'
import { fileURLToPath } from 'node:url'

const root = fileURLToPath(new URL('..', import.meta.url))
const standin = [
  '--disable-warning=ExperimentalWarning',
  '--import',
  './desktop/standin/register.js',
  'desktop/main.ts',
]
const [command, args] =
  process.platform === 'darwin' ? ['npx', ['electron', 'dist/desktop/main.js']] : [process.execPath, standin]

const program = spawn(command, [...args, ...process.argv.slice(2)], { cwd: root, stdio: 'inherit' })
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => program.kill(signal))
program.on('exit', (code) => process.exit(code ?? 1))
