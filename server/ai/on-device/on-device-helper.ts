import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { AppError } from '../../../src/models/core/app-error.ts'
import { type JsonRecord, recordOf } from '../../../src/models/core/json.ts'
import { clamp } from '../../../src/models/core/numbers.ts'
import { textForm } from '../../../src/models/core/text.ts'
import { startProgram } from '../../core/outside-program.ts'

/** What the helper can be asked, and how long it usually may take. */
const defaultTimeoutMs = { probe: 8000, ocr: 30_000, classify: 60_000, transcribe: 300_000 }
export type HelperCommand = keyof typeof defaultTimeoutMs

const maxOutputLength = 16 * 1024 * 1024
/** The helper stops its own work in time; this is for one that doesn't. */
const graceMs = 2000

export interface HelperCallOptions {
  timeoutMs?: number
  signal?: AbortSignal
}

export type RunHelper = (
  helper: string,
  command: HelperCommand,
  request: JsonRecord,
  options?: HelperCallOptions,
) => Promise<JsonRecord>

/** The helper that a setting names, else the one beside the sources. Null when it is switched off. */
export function resolveOnDeviceBinary(root: string, env: NodeJS.ProcessEnv = process.env): string | null {
  const named = env.RADAREZ_ON_DEVICE_INTEL
  if (named) return named === '/usr/bin/false' ? null : named
  const tools = join(root, 'desktop/tools')
  const built = join(tools, 'OnDeviceIntel')
  return existsSync(built) ? built : join(tools, 'on-device-intel.ts')
}

/** One call, one process: the request on its standard input, the reply on the last line that it prints. */
export const runHelper: RunHelper = (helper, command, request, { signal, ...options } = {}) => {
  const timeoutMs = clamp(options.timeoutMs || defaultTimeoutMs[command], 500, 600_000)
  return new Promise((resolve, reject) => {
    const isScript = /\.[cm]?[jt]s$/.test(helper)
    const program = startProgram(
      isScript ? process.execPath : helper,
      [...(isScript ? [helper] : []), command],
      {
        env: process.env,
      },
    )
    const giveUp = (code: string, message: string) => {
      settle()
      program.process.kill('SIGKILL')
      reject(new AppError(message, { code }))
    }
    const cancel = () => giveUp('cancelled', `${command} cancelled`)
    const watchdog = setTimeout(() => giveUp('timeout', `${command} timed out`), timeoutMs + graceMs)
    function settle(): void {
      clearTimeout(watchdog)
      signal?.removeEventListener('abort', cancel)
    }
    signal?.addEventListener('abort', cancel, { once: true })
    if (signal?.aborted) cancel()

    let output = ''
    program.process.stdout.setEncoding('utf8').on('data', (text: string) => {
      output += text
      if (output.length > maxOutputLength) giveUp('output', 'helper output too large')
    })
    program.process.stderr.resume()
    program.process.stdin.end(JSON.stringify({ ...request, timeoutMs }))
    void program.ended.then(({ startError }) => {
      settle()
      if (startError) return reject(new AppError('helper-spawn', { code: 'spawn' }))
      const reply = lastReply(output)
      if (!reply) return reject(new AppError('helper reply is not JSON', { code: 'protocol' }))
      if (reply.ok === true) return resolve(reply)
      const code = textForm(reply.code)
      reject(new AppError(textForm(reply.message) || code || 'helper failed', { code: code || 'failed' }))
    })
  })
}

function lastReply(output: string): JsonRecord | null {
  try {
    const reply: unknown = JSON.parse(output.trim().split(/\r?\n/).at(-1) ?? '')
    return recordOf(reply)
  } catch {
    return null
  }
}
