import { spawn } from 'node:child_process'
import { text } from 'node:stream/consumers'

/** Names one secret. */
export interface SecretEntry {
  service: string
  account: string
}

export type SecretRequest = SecretEntry &
  ({ action: 'get' } | { action: 'set'; secret: string } | { action: 'remove' })

export interface SecretVault {
  /** Null when there is no such secret. */
  get(entry: SecretEntry): Promise<string | null>
  set(entry: SecretEntry, secret: string): Promise<void>
  /** Removing what isn't there is no error. */
  remove(entry: SecretEntry): Promise<void>
}

export class VaultError extends Error {
  /** The keychain's own number for what went wrong. */
  readonly status: number | undefined

  constructor(message: string, status?: number) {
    super(message)
    this.status = status
  }
}

export async function readRequest(input: NodeJS.ReadableStream): Promise<SecretRequest> {
  const { action, service, account, secret } = JSON.parse(await text(input))
  const named = [service, account].every((name) => typeof name === 'string' && name !== '')
  const known = action === 'get' || action === 'remove' || (action === 'set' && typeof secret === 'string')
  if (!named || !known) throw new VaultError('Unknown request')
  return { action, service, account, secret }
}

export interface ToolResult {
  exitCode: number | null
  stdout: string
  stderr: string
}

/** Runs a program of the system. Secrets go to its standard input, never among its arguments. */
export async function runTool(program: string, args: string[], input = ''): Promise<ToolResult> {
  const child = spawn(program, args)
  const ended = new Promise<number | null>((resolve, reject) => {
    child.once('error', reject)
    child.once('close', resolve)
  })
  // A program that ends without reading its input says why with its exit code.
  child.stdin.on('error', () => {})
  child.stdin.end(input)
  const [exitCode, stdout, stderr] = await Promise.all([ended, text(child.stdout), text(child.stderr)])
  return { exitCode, stdout, stderr }
}
