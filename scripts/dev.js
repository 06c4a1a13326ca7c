import { installPackages, startProgram } from './prepare.js'

installPackages()
startProgram(['scripts/dev/run.ts'])
