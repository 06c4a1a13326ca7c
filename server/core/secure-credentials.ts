import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord } from '../../src/models/core/json.ts'
import { findApplicationRoot } from './runtime-data-root.ts'

// Secrets live in the keychain of the system and nowhere else. A small helper program reaches it: one run
// per operation, the request on its standard input, so that no secret ever stands on a command line.

export const CUSTOMER_AI_SERVICE = 'com.radarez.customer.ai'
export const CUSTOMER_YOUTUBE_SERVICE = 'com.radarez.customer.youtube'
export const CUSTOMER_METRICS_SERVICE = 'com.radarez.customer.metrics'
export const CHANNELS_KEYCHAIN_SERVICE = 'com.radarez.customer.channels'

const services: readonly string[] = [
  CUSTOMER_AI_SERVICE,
  CUSTOMER_YOUTUBE_SERVICE,
  CUSTOMER_METRICS_SERVICE,
  CHANNELS_KEYCHAIN_SERVICE,
]
const maxSecretBytes = 4096
const maxOutputLength = 16_384
/** The keychain would have to ask the person at the screen. */
const interactionStatuses = [-25308, -25293]

export interface Keychain {
  /** Empty when there is no such entry. */
  get(): Promise<string>
  set(secret: string): Promise<true>
  remove(): Promise<true>
}

interface KeychainOptions {
  service: string
  /** Names the entry: a provider or the credential id of a connection. */
  account: string
  start?: () => ChildProcessWithoutNullStreams
  timeoutMs?: number
}

export class KeychainError extends AppError {
  readonly keychainStatus: number | undefined

  constructor(status?: unknown, cause?: unknown) {
    const keychainStatus = Number.isInteger(status) ? Number(status) : undefined
    const needsPerson = keychainStatus !== undefined && interactionStatuses.includes(keychainStatus)
    super(
      needsPerson
        ? 'Verbinde dein Konto erneut, um den sicheren Zugriff wiederherzustellen.'
        : 'Der macOS-Schlüsselbund ist nicht verfügbar. Entsperre ihn und versuche es erneut.',
      {
        code: needsPerson ? 'keychain-interaction-required' : 'keychain-unavailable',
        cause,
        details: { recovery: 'unlock' },
      },
    )
    this.keychainStatus = keychainStatus
  }
}

/** One entry of the system's keychain. */
export function createKeychain({
  service,
  account,
  start = startHelper,
  timeoutMs = 10_000,
}: KeychainOptions): Keychain {
  if (!services.includes(service) || typeof account !== 'string' || !account) {
    throw new AppError('Schlüsselbund-Dienst und Konto sind erforderlich.')
  }

  async function ask(action: 'get' | 'set' | 'remove', secret?: string): Promise<JsonRecord> {
    const reply = await runHelper({ action, service, account, secret }, start, timeoutMs)
    if (reply.error || (action !== 'get' && reply.ok !== true)) throw new KeychainError(reply.status)
    return reply
  }

  return {
    async get() {
      const { found, secret } = await ask('get')
      if (found === false) return ''
      if (typeof secret !== 'string') throw new KeychainError()
      return secret
    },
    async set(secret) {
      const isValid =
        typeof secret === 'string' &&
        secret !== '' &&
        Buffer.byteLength(secret) <= maxSecretBytes &&
        !/[\r\n]/.test(secret)
      if (!isValid) throw new AppError('Schlüsselbund-Wert fehlt oder ist ungültig.')
      await ask('set', secret)
      return true
    },
    async remove() {
      await ask('remove')
      return true
    },
  }
}

function startHelper(): ChildProcessWithoutNullStreams {
  const helper = process.env.DIVIDARO_KEYCHAIN_HELPER || shippedHelper()
  const isScript = /\.[cm]?[jt]s$/.test(helper)
  return isScript ? spawn(process.execPath, [helper]) : spawn(helper)
}

/** Beside the sources while developing, built in the packaged program. */
function shippedHelper(): string {
  const tools = join(findApplicationRoot(import.meta.dirname), 'desktop/tools')
  const built = join(tools, 'KeychainBridge')
  return existsSync(built) ? built : join(tools, 'keychain-bridge.ts')
}

function runHelper(
  request: JsonRecord,
  start: () => ChildProcessWithoutNullStreams,
  timeoutMs: number,
): Promise<JsonRecord> {
  return new Promise((resolve, reject) => {
    let helper: ChildProcessWithoutNullStreams
    try {
      helper = start()
    } catch (cause) {
      reject(new KeychainError(undefined, cause))
      return
    }
    const timer = setTimeout(fail, timeoutMs)
    function fail(cause?: unknown): void {
      clearTimeout(timer)
      helper.kill('SIGKILL')
      reject(new KeychainError(undefined, cause))
    }

    let output = ''
    helper.stdout.setEncoding('utf8').on('data', (text: string) => {
      output += text
      if (output.length > maxOutputLength) fail()
    })
    // Read so that the helper never waits, and forgotten: it could name more than it should.
    helper.stderr.resume()
    helper.once('error', fail)
    helper.stdin.once('error', fail)
    helper.once('close', (exitCode) => {
      clearTimeout(timer)
      const reply = parseReply(output)
      if (exitCode === 0 && reply) resolve(reply)
      else reject(new KeychainError(reply?.status))
    })
    helper.stdin.end(JSON.stringify(request))
  })
}

function parseReply(output: string): JsonRecord | null {
  try {
    const reply: unknown = JSON.parse(output)
    return isRecord(reply) ? reply : null
  } catch {
    return null
  }
}
