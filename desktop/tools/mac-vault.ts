import { runTool, type SecretEntry, type SecretVault, VaultError } from './secret-vault.ts'

const program = '/usr/bin/security'
const notFound = -25300

/** Generic passwords in the login keychain. */
export function createMacVault(run = runTool): SecretVault {
  async function find({ service, account }: SecretEntry): Promise<string | null> {
    const { exitCode, stderr } = await run(program, [
      'find-generic-password',
      '-s',
      service,
      '-a',
      account,
      '-g',
    ])
    if (exitCode === 0) return readPassword(stderr)
    if (keychainStatus(exitCode) === notFound) return null
    throw new VaultError('The keychain did not answer', keychainStatus(exitCode))
  }

  return {
    get: find,

    async set(entry, secret) {
      // `-i` reads the command from standard input, `-X` takes the secret in hexadecimal digits: nothing to quote.
      const hex = Buffer.from(secret).toString('hex')
      const command = `add-generic-password -U -s ${quote(entry.service)} -a ${quote(entry.account)} -X ${hex}\n`
      const { exitCode } = await run(program, ['-i'], command)
      if ((await find(entry)) !== secret) {
        throw new VaultError('The keychain did not keep the secret', keychainStatus(exitCode))
      }
    },

    async remove({ service, account }) {
      const { exitCode } = await run(program, ['delete-generic-password', '-s', service, '-a', account])
      if (exitCode !== 0 && keychainStatus(exitCode) !== notFound) {
        throw new VaultError('The keychain did not remove the secret', keychainStatus(exitCode))
      }
    },
  }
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
