import { execFile, fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import type { atDesk } from '../../desktop/standin/remote.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { endWithTests } from './end-with-tests.ts'
import { freePort } from './free-port.ts'
import { drawNothing, drawOnlyEnds, stillOrnaments } from './still-windows.ts'

const inProject = (path: string) => fileURLToPath(new URL(`../../${path}`, import.meta.url))

const onStandin = {
  cwd: inProject(''),
  execArgv: ['register.js', 'remote.ts'].flatMap((file) => [
    '--import',
    inProject(`desktop/standin/${file}`),
  ]),
}

/** What happens when the user of a running program opens it once more. */
export async function openAgain({ home }: RunningProgram): Promise<number | null> {
  const env = { ...process.env, HOME: home, XDG_DATA_HOME: home }
  const [code] = await once(
    fork(inProject('desktop/main.ts'), [], { ...onStandin, env, silent: true }),
    'exit',
  )
  return code as number | null
}

/** While nobody looks at them, the program's own pages draw no motion. Those of the platforms are left as they are. */
const unseen = `if (location.protocol === 'http:') for (const still of [${stillOrnaments}, ${drawOnlyEnds}, ${drawNothing}]) still()`

const REFUSAL_MS = 60_000
const OPENS_WITHIN_MS = 45_000

interface StartOptions {
  /** An earlier start that has been quit: the program finds its data again. */
  after?: RunningProgram
  /** Another entry file of the project, such as the built one. */
  main?: string
  /** For Chromium, such as those of `startPlatformPages`. */
  switches?: readonly string[]
  env?: Readonly<Record<string, string>>
  /** Free unless it is given. */
  port?: number
  /** Prints its report and ends, instead of staying open. */
  endsByItself?: boolean
}

export interface RunningProgram {
  pid: number
  port: number
  /** Also the home of its user, for whom the program's data lies where it belongs. */
  home: string
  dataDir: string
  output(): string
  /** The line of JSON that the program prints once the interface shows. */
  report: Promise<JsonRecord>
  /** Until the interface shows a brand. Before that, it takes a lost service for a failed start. */
  opened(): Promise<void>
  /** Changes the language of the interface, which loads anew. */
  speak(locale: 'de' | 'en'): Promise<void>
  ended: Promise<number | null>
  /** Runs the function inside the program, at the desk of its user. */
  atDesk<Values extends unknown[], Result>(
    work: (desk: typeof atDesk, ...values: Values) => Result,
    ...values: Values
  ): Promise<Awaited<Result>>
  /** What runs below the program: its service, guards and browsers. */
  descendants(): Promise<number[]>
  /** Ends the program and keeps its data. */
  quit(signal?: NodeJS.Signals): Promise<void>
  /** Ends the program and removes its data. */
  end(signal?: NodeJS.Signals): Promise<void>
}

/** Starts the real desktop program on the stand-in, with a data directory and ports of its own. */
export async function startProgram(options: StartOptions = {}): Promise<RunningProgram> {
  const { after, endsByItself = false, switches = [] } = options
  const { main = after ? 'tests/support/reopen-program.ts' : 'desktop/main.ts' } = options
  const home = after?.home ?? (await mkdtemp(join(tmpdir(), 'radarez-program-')))
  const dataDir = join(
    home,
    process.platform === 'darwin' ? 'Library/Application Support/Radarez' : 'Radarez',
  )
  const [port, secondaryPort] = [options.port ?? (await freePort()), await freePort()]
  const args = [
    '--release-startup-test',
    `--release-startup-test-data-dir=${dataDir}`,
    `--release-startup-test-port=${port}`,
    `--release-startup-test-secondary-port=${secondaryPort}`,
    ...(endsByItself ? [] : ['--release-startup-test-keep-open']),
  ]
  const env = {
    ...process.env,
    ...options.env,
    RADAREZ_STANDIN_SWITCHES: JSON.stringify(switches),
    ...(process.env.VITEST ? { RADAREZ_STANDIN_SCRIPT: unseen } : {}),
  }
  const program = fork(inProject(main), args, { ...onStandin, env, silent: true })
  endWithTests(program)
  const ended = once(program, 'exit').then(([code]) => code as number | null)
  let output = ''
  const report = Promise.withResolvers<JsonRecord>()
  for (const stream of [program.stdout, program.stderr]) {
    stream?.setEncoding('utf8').on('data', (text: string) => {
      output += text
      const line = output.split('\n').find((part) => part.startsWith('{"') && part.endsWith('}'))
      if (line) report.resolve(JSON.parse(line))
    })
  }
  ended.then(() => report.reject(new Error(`The program ended without a report:\n${output}`)))
  report.promise.catch(() => {})

  async function quit(signal: NodeJS.Signals = 'SIGTERM'): Promise<void> {
    program.kill(signal)
    if (await Promise.race([ended.then(() => true), wait(REFUSAL_MS, false, { ref: false })])) return
    // It asks its user something, or still publishes.
    const asked = atDesk(({ desk }) => desk.dialogs.at(-1)?.message).catch(() => '')
    const reason = await Promise.race([asked, wait(5000, 'It says nothing.', { ref: false })])
    program.kill('SIGKILL')
    await ended
    throw new Error(`The program didn't quit: ${reason}`)
  }
  let nextId = 1
  const atDesk: RunningProgram['atDesk'] = (work, ...values) => {
    const id = nextId++
    program.send({ id, code: work.toString(), values })
    return new Promise((resolve, reject) => {
      ended.then(() => reject(new Error('The program has ended.')))
      program.on('message', function hear(answer: { id: number; value?: unknown; error?: string }) {
        if (answer.id !== id) return
        program.off('message', hear)
        if (answer.error === undefined) resolve(answer.value as never)
        else reject(new Error(answer.error))
      })
    })
  }
  const inApp = (code: string) =>
    atDesk(
      ({ pageAt }, text) => pageAt((address) => address.startsWith('http:'))?.executeJavaScript(text),
      code,
    )
  async function showsBrand(code = 'true'): Promise<void> {
    const isShown = `${code} && document.querySelector('nav button') !== null`
    for (const until = Date.now() + OPENS_WITHIN_MS; (await inApp(isShown).catch(() => false)) !== true; ) {
      if (Date.now() > until) throw new Error(`The interface doesn't show a brand:\n${output}`)
      await wait(50)
    }
  }
  return {
    pid: program.pid ?? 0,
    port,
    home,
    dataDir,
    output: () => output,
    report: report.promise,
    ended,
    atDesk,
    async opened() {
      const { startupError } = await report.promise
      if (startupError) throw new Error(String(startupError))
      await showsBrand()
    },
    async speak(locale) {
      const before = await inApp('performance.timeOrigin')
      await inApp(`localStorage.setItem('radarez:locale', '${locale}'); location.reload()`)
      // The page that is about to go still answers for a while.
      await showsBrand(`performance.timeOrigin !== ${before}`)
    },
    descendants: () => descendantsOf(program.pid ?? 0),
    quit,
    async end(signal) {
      await quit(signal)
      await rm(home, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

async function listProcesses(): Promise<{ pid: number; parent: number }[]> {
  const { stdout } = await promisify(execFile)('ps', ['-axo', 'pid=,ppid=,stat='])
  return stdout.split('\n').flatMap((line) => {
    const [pid, parent, state] = line.trim().split(/\s+/)
    // One that has ended may still wait for somebody to ask for its result.
    return pid && !state?.startsWith('Z') ? [{ pid: Number(pid), parent: Number(parent) }] : []
  })
}

export async function isAnyRunning(pids: readonly number[]): Promise<boolean> {
  return (await listProcesses()).some(({ pid }) => pids.includes(pid))
}

async function descendantsOf(root: number): Promise<number[]> {
  const processes = await listProcesses()
  const found = [root]
  for (const ancestor of found) {
    found.push(...processes.filter(({ parent }) => parent === ancestor).map(({ pid }) => pid))
  }
  return found.slice(1)
}
