import { installPackages, run } from './prepare.js'

installPackages()
if (!run('npx', ['node', 'scripts/bench/run.ts', ...process.argv.slice(2)])) process.exitCode = 1
