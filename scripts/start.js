// Plain JavaScript without packages: it runs on a fresh clone, under whatever Node the machine has.
import { spawn } from 'node:child_process'
import {
  buildInterface,
  findOnPath,
  installPackages,
  serviceCommand,
  serviceEnvironment,
  startProgram,
} from './prepare.js'

installPackages()

// Electron runs on a Mac; elsewhere the interface opens in the browser.
if (process.platform === 'darwin') startProgram(['desktop/start.js', ...process.argv.slice(2)])
else await startService()

async function startService() {
  buildInterface()
  const port = process.env.PORT || 4318
  const address = `http://127.0.0.1:${port}`
  if (await isRunning(address)) {
    console.log(`Radarez is already running at ${address}`)
    openBrowser(address)
    return
  }
  const service = startProgram(serviceCommand(), {
    env: { ...process.env, ...serviceEnvironment },
    stdio: ['inherit', 'pipe', 'inherit'],
  })
  let output = ''
  service.stdout.on('data', function findAddress(text) {
    output += text
    const ready = /ready at (http:\/\/\S+)/.exec(output)?.[1]
    if (!ready) return
    service.stdout.off('data', findAddress)
    console.log(`\nRadarez is open at ${ready}\nCtrl+C closes it. Everything you save is kept.\n`)
    openBrowser(ready)
    service.stdout.pipe(process.stdout)
  })
}

async function isRunning(address) {
  try {
    const reply = await fetch(`${address}/api/health`, { signal: AbortSignal.timeout(1500) })
    const { ok, edition } = await reply.json()
    return ok === true && edition === 'v2'
  } catch {
    return false
  }
}

/** Where there is a screen with a browser behind it. */
function openBrowser(address) {
  const hasScreen = process.env.DISPLAY || process.env.WAYLAND_DISPLAY
  const opener = findOnPath('xdg-open')
  if (!hasScreen || !opener) return
  spawn(opener, [address], { stdio: 'ignore', detached: true })
    .on('error', () => {})
    .unref()
}
