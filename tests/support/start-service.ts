import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import manifest from '../../package.json' with { type: 'json' }
import serviceEnvironment from '../../scripts/service-environment.json' with { type: 'json' }
import { endWithTests } from './end-with-tests.ts'

/** Node starts as `npm start` starts it. */
const nodeOptions = manifest.scripts.service.split(' ').slice(1, -1)
const keychain = fileURLToPath(new URL('./keychain.js', import.meta.url))
const quickJpegs = fileURLToPath(new URL('./quick-jpegs.js', import.meta.url))
const loaded = ['--import', keychain, '--import', quickJpegs]
/** The end-to-end tests have a bundle of it, which starts in less than half of the time. */
export const serviceMain =
  process.env.RADAREZ_TEST_SERVICE ?? fileURLToPath(new URL('../../server/main.ts', import.meta.url))

/** The helper that we ship, which leaves no secret readable. Bundled beside the service, it starts sooner. */
export const realKeychain = process.env.RADAREZ_TEST_SERVICE
  ? join(dirname(serviceMain), 'keychain-bridge.js')
  : ''

interface RequestOptions {
  method?: string
  /** Sent as JSON; makes the request a POST unless `method` says otherwise. */
  body?: unknown
  /** The brand that the request names. */
  workspace?: string
  locale?: 'de' | 'en'
  headers?: Record<string, string>
}

export interface ServiceReply {
  status: number
  headers: Headers
  /** The parsed JSON reply, or its text. */
  // biome-ignore lint/suspicious/noExplicitAny: tests read straight into replies
  body: any
}

export interface RunningService {
  /** `http://127.0.0.1:<port>` */
  url: string
  data: string
  pid: number
  /** What the service has written to its two outputs so far. */
  output: () => string
  /** Stops reading them, as a program that has ended would. */
  closeOutput(): void
  request(path: string, options?: RequestOptions): Promise<ServiceReply>
  /** Settles when the process has ended. */
  ended: Promise<unknown>
  /** Ends the process at once, as a crash would, and keeps the data. */
  kill(): Promise<void>
  /** Ends the process and removes the data directory, unless it was handed in. */
  stop(): Promise<void>
}

interface StartOptions {
  /** Another entry file, such as a bundle. */
  main?: string
  /** An existing data directory, for a second start on the same data. */
  data?: string
  env?: Record<string, string>
  /** The user that it runs as, for a test that runs as root, whom no file refuses. */
  uid?: number
}

/** Starts the real service as a process of its own, on a free port with a data directory of its own. */
export async function startService({
  main = serviceMain,
  data,
  env = {},
  uid,
}: StartOptions = {}): Promise<RunningService> {
  const folder = data ?? (await mkdtemp(join(tmpdir(), 'radarez-service-')))
  const service = spawn(process.execPath, [...nodeOptions, ...loaded, main], {
    env: {
      ...serviceEnvironment,
      ...process.env,
      PORT: '0',
      ZEVOZUDO_DATA: folder,
      // Secrets of a test stay out of the keychain of whoever runs it.
      XDG_CONFIG_HOME: join(folder, 'config'),
      DBUS_SESSION_BUS_ADDRESS: 'unix:path=/dev/null',
      DIVIDARO_KEYCHAIN_HELPER: keychain,
      RADAREZ_AI_STUB: '1',
      ...(process.env.RADAREZ_TEST_APP ? { RADAREZ_APP_FOLDER: process.env.RADAREZ_TEST_APP } : {}),
      // No test opens a browser of whoever runs it.
      VAZUVED_RESEARCH_DISABLE_BROWSER_WAKE: '1',
      ...env,
      // What the test loads into it comes on top of what all programs of the run have.
      NODE_OPTIONS: [process.env.NODE_OPTIONS, env.NODE_OPTIONS].join(' '),
    },
    stdio: ['ignore', 'pipe', 'pipe'],
    uid,
  })
  endWithTests(service)
  const ended = once(service, 'exit')
  let output = ''
  const ready = Promise.withResolvers<string>()
  for (const stream of [service.stdout, service.stderr]) {
    stream.setEncoding('utf8').on('data', (text: string) => {
      output += text
      const address = /ready at (http:\/\/\S+)/.exec(output)?.[1]
      if (address) ready.resolve(address)
    })
  }
  ended.then(() => ready.reject(new Error(`The service ended before it was ready:\n${output}`)))
  const url = await ready.promise

  async function kill(): Promise<void> {
    service.kill('SIGKILL')
    await ended
  }

  return {
    url,
    data: folder,
    pid: service.pid ?? 0,
    output: () => output,
    closeOutput() {
      service.stdout.destroy()
      service.stderr.destroy()
    },
    async request(path, { method, body, workspace, locale, headers = {} } = {}) {
      const response = await fetch(url + path, {
        method: method ?? (body === undefined ? 'GET' : 'POST'),
        headers: {
          // One that was kept may be closed by the service just as a busy test uses it again.
          Connection: 'close',
          ...(body === undefined ? {} : { 'Content-Type': 'application/json' }),
          ...(workspace ? { 'X-Dividaro-Workspace': workspace } : {}),
          ...(locale ? { 'X-Radarez-Locale': locale } : {}),
          ...headers,
        },
        body: body === undefined ? undefined : JSON.stringify(body),
      })
      const text = await response.text()
      const isJson = text && response.headers.get('Content-Type')?.startsWith('application/json')
      return { status: response.status, headers: response.headers, body: isJson ? JSON.parse(text) : text }
    },
    ended,
    kill,
    async stop() {
      await kill()
      if (!data) await rm(folder, { recursive: true, force: true })
    },
  }
}

/** Cuts the power and starts the service again on the same data. */
export async function restarted(
  service: RunningService,
  env?: Record<string, string>,
): Promise<RunningService> {
  await service.kill()
  const next = await startService({ data: service.data, env })
  return {
    ...next,
    async stop() {
      await next.stop()
      await service.stop()
    },
  }
}
