// Builds Radarez.app, ready to be installed. Plain JavaScript, as all commands.
import { buildInterface, buildProgram, installPackages, startProgram } from './prepare.js'

if (process.platform !== 'darwin') {
  console.error('Radarez.app can only be built on a Mac.')
  process.exit(1)
}
installPackages()
buildInterface()
buildProgram()
startProgram(['scripts/package/run.ts'])
