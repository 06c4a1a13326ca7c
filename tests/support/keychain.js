// Loaded into a service: the keychain of tests, in its own configuration folder. It answers within the service,
// which asks for secrets very often. For a helper of its own, the system would copy the service each time.
import programs from 'node:child_process'
import { EventEmitter } from 'node:events'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { PassThrough } from 'node:stream'

const folder = join(process.env.XDG_CONFIG_HOME ?? '', 'keychain')

function answer({ action, service, account, secret }) {
  const entry = join(folder, `${service}:${account}`)
  if (action === 'set') {
    mkdirSync(folder, { recursive: true })
    writeFileSync(entry, JSON.stringify(secret))
  } else if (action === 'remove') {
    rmSync(entry, { force: true })
  } else {
    try {
      return { secret: JSON.parse(readFileSync(entry, 'utf8')) }
    } catch {
      return { found: false }
    }
  }
  return { ok: true }
}

/** What the service knows of a helper that it has started. */
function startHelper() {
  const [stdin, stdout, stderr] = [new PassThrough(), new PassThrough(), new PassThrough()]
  const helper = Object.assign(new EventEmitter(), { stdin, stdout, stderr, kill: () => true })
  let request = ''
  stdin.setEncoding('utf8').on('data', (text) => {
    request += text
  })
  stdin.on('end', () => stdout.end(JSON.stringify(answer(JSON.parse(request)))))
  stdout.on('end', () => helper.emit('close', 0))
  return helper
}

const { spawn } = programs
programs.spawn = (program, args, options) =>
  args?.[0] === import.meta.filename ? startHelper() : spawn(program, args, options)
syncBuiltinESMExports()
