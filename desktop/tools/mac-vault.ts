import { createHash } from 'node:crypto'
import { runTool, type SecretEntry, type SecretVault, VaultError } from './secret-vault.ts'

const program = '/usr/bin/security'
const notFound = -25300
/** The program cuts a longer line, and takes the rest for a command of its own. */
const LONGEST_COMMAND = 4000
/** Stands where a secret lies in parts: their number, then the digest of the whole. */
const partsNote = /^radarez-parts:(\d{1,4}):([0-9a-f]{64})$/

/** Generic passwords in the login keychain. A long one lies there in parts. */
export function createMacVault(run = runTool): SecretVault {
  async function find({ service, account }: SecretEntry): Promise<string | null> {
    const names = ['-s', service, '-a', account]
    const { exitCode, stderr } = await run(program, ['find-generic-password', ...names, '-g'])
    if (exitCode === 0) return readPassword(stderr)
    if (keychainStatus(exitCode) === notFound) return null
    throw new VaultError('The keychain did not answer', keychainStatus(exitCode))
  }

  async function keep(entry: SecretEntry, secret: string): Promise<void> {
    const { exitCode } = await run(program, ['-i'], keepCommand(entry, secret))
    if ((await find(entry)) !== secret) {
      throw new VaultError('The keychain did not keep the secret', keychainStatus(exitCode))
    }
  }

  async function drop({ service, account }: SecretEntry): Promise<void> {
    const { exitCode } = await run(program, ['delete-generic-password', '-s', service, '-a', account])
    if (exitCode !== 0 && keychainStatus(exitCode) !== notFound) {
      throw new VaultError('The keychain did not remove the secret', keychainStatus(exitCode))
    }
  }

  async function dropParts(entry: SecretEntry, stored: string | null): Promise<void> {
    for (const part of partsOf(entry, stored)) await drop(part)
  }

  return {
    async get(entry) {
      const stored = await find(entry)
      const parts = partsOf(entry, stored)
      if (parts.length === 0) return stored
      const texts: string[] = []
      for (const part of parts) texts.push((await find(part)) ?? '')
      const secret = texts.join('')
      if (noteFor(secret, parts.length) !== stored) throw new VaultError('A part of the secret is missing')
      return secret
    },

    async set(entry, secret) {
      const before = await find(entry)
      const isShort = !partsNote.test(secret) && keepCommand(entry, secret).length <= LONGEST_COMMAND
      const texts = isShort ? [] : splitForCommands(entry, secret)
      const stored = isShort ? secret : noteFor(secret, texts.length)
      // Parts are named after the whole, so the old secret stays readable until the note changes.
      for (const [index, part] of partsOf(entry, isShort ? null : stored).entries()) {
        await keep(part, texts[index] ?? '')
      }
      await keep(entry, stored)
      if (before !== stored) await dropParts(entry, before)
    },

    async remove(entry) {
      const stored = await find(entry)
      await drop(entry)
      await dropParts(entry, stored)
    },
  }
}

/** `-i` reads the command from standard input, `-X` takes the secret in hexadecimal digits: nothing to quote. */
function keepCommand({ service, account }: SecretEntry, secret: string): string {
  const hex = Buffer.from(secret).toString('hex')
  return `add-generic-password -U -s ${quote(service)} -a ${quote(account)} -X ${hex}\n`
}

function noteFor(secret: string, parts: number): string {
  return `radarez-parts:${parts}:${createHash('sha256').update(secret).digest('hex')}`
}

function partsOf({ service, account }: SecretEntry, stored: string | null): SecretEntry[] {
  const [, count = '0', digest = ''] = partsNote.exec(stored ?? '') ?? []
  return Array.from({ length: Number(count) }, (_, index) => ({
    service,
    account: `${account} ${digest.slice(0, 16)} ${index + 1}`,
  }))
}

function splitForCommands({ service, account }: SecretEntry, secret: string): string[] {
  const longestName = { service, account: `${account} ${'0'.repeat(16)} 9999` }
  const bytes = Math.floor((LONGEST_COMMAND - keepCommand(longestName, '').length) / 2)
  const texts: string[] = []
  let text = ''
  let length = 0
  // By whole characters: half of one could not be read back.
  for (const character of secret) {
    const size = Buffer.byteLength(character)
    if (length + size > bytes) {
      texts.push(text)
      text = ''
      length = 0
    }
    text += character
    length += size
  }
  return [...texts, text]
}

/** The program ends with the lowest eight bits of the keychain's status. */
function keychainStatus(exitCode: number | null): number | undefined {
  return [notFound, -25308, -25293].find((status) => (status & 0xff) === exitCode)
}

/** Plain text stands in quotes; anything else comes in hexadecimal digits first. */
function readPassword(output: string): string {
  const [, hex, plain] = /^password: (?:0x([0-9A-F]+)|"(.*)"$)/m.exec(output) ?? []
  return hex ? Buffer.from(hex, 'hex').toString('utf8') : (plain ?? '')
}

function quote(name: string): string {
  return `"${name.replace(/["\\]/g, '\\$&').replace(/[\r\n]/g, '')}"`
}
