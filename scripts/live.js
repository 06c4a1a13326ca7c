import { request } from 'node:http'
import { buildInterface, installPackages, root, startProgram } from './prepare.js'

// `npm run live` starts the program among fake platforms; `npm run live 'return await words()'` does something there.
const code = process.argv.slice(2).join(' ')
if (code) {
  const socketPath = `${root}node_modules/.cache/live.sock`
  const asked = request({ socketPath, method: 'POST' }, (answer) => answer.pipe(process.stdout))
  asked.on('error', () => {
    console.error('Nothing runs yet: start it with `npm run live`.')
    process.exitCode = 1
  })
  asked.end(code)
} else {
  installPackages()
  buildInterface()
  startProgram(['scripts/live/run.ts'])
}
