// Starts the desktop program: Electron with the built tree on a Mac, elsewhere Node with the stand-in.
import { spawn } from 'node:child_process'
import { buildInterface, buildProgram, root } from '../scripts/prepare.js'

const standin = [
  '--disable-warning=ExperimentalWarning',
  '--import',
  './desktop/standin/register.js',
  'desktop/main.ts',
]

buildInterface()
const runsElectron = process.platform === 'darwin'
if (runsElectron) buildProgram()
const [command, args] = runsElectron ? ['npx', ['electron', '.']] : [process.execPath, standin]

const program = spawn(command, [...args, ...process.argv.slice(2)], { cwd: root, stdio: 'inherit' })
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => program.kill(signal))
program.on('exit', (code) => process.exit(code ?? 1))
