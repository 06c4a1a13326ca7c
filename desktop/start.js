// Starts the desktop program: Electron with the built tree on a Mac, elsewhere Node with the stand-in.
import { buildInterface, buildProgram, startProgram } from '../scripts/prepare.js'

const electron = ['node_modules/electron/cli.js', '.']
const standin = [
  '--disable-warning=ExperimentalWarning',
  '--import',
  './desktop/standin/register.js',
  'desktop/main.ts',
]

const runsElectron = process.platform === 'darwin'
buildInterface()
if (runsElectron) buildProgram()
startProgram([...(runsElectron ? electron : standin), ...process.argv.slice(2)])
