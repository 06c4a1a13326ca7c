import { buildInterface, installPackages, startProgram } from './prepare.js'

installPackages()
buildInterface()
startProgram(['scripts/crawl/run.ts', ...process.argv.slice(2)])
