/*
 * Installs the packages first, then starts the benchmarks with the caller's arguments.
 */
import { installPackages, startProgram } from './prepare.js'

installPackages()
startProgram(['scripts/bench/run.ts', ...process.argv.slice(2)])
