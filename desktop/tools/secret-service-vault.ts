import { runTool, type SecretEntry, type SecretVault, VaultError } from './secret-vault.ts'

const program = 'secret-tool'

/** The secret service of the desktop, or null where there is none. */
export async function createSecretServiceVault(run = runTool): Promise<SecretVault | null> {
  const attributes = ({ service, account }: SecretEntry) => ['service', service, 'account', account]

  async function lookUp(entry: SecretEntry): Promise<string | null> {
    const { exitCode, stdout, stderr } = await run(program, ['lookup', ...attributes(entry)])
    if (exitCode === 0) return stdout
    // It fails alike for "not there" and for "can't look", but only the second has a reason.
    if (stderr.trim() === '') return null
    throw new VaultError('The secret service did not answer')
  }

  try {
    await lookUp({ service: 'com.radarez.customer', account: 'probe' })
  } catch {
    return null
  }
  return {
    get: lookUp,
    async set(entry, secret) {
      const label = `Radarez (${entry.account})`
      const { exitCode } = await run(program, ['store', `--label=${label}`, ...attributes(entry)], secret)
      if (exitCode !== 0) throw new VaultError('The secret service did not keep the secret')
    },
    async remove(entry) {
      await run(program, ['clear', ...attributes(entry)])
      if ((await lookUp(entry)) !== null) throw new VaultError('The secret service kept the secret')
    },
  }
}
