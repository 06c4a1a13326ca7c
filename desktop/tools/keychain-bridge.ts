import { createFileVault } from './file-vault.ts'
import { createMacVault } from './mac-vault.ts'
import { createSecretServiceVault } from './secret-service-vault.ts'
import { readRequest, type SecretRequest, type SecretVault, VaultError } from './secret-vault.ts'

// Runs for one operation: a JSON request on standard input, a JSON reply on standard output.

async function answer(request: SecretRequest, vault: SecretVault): Promise<object> {
  switch (request.action) {
    case 'get': {
      const secret = await vault.get(request)
      return secret === null ? { found: false } : { secret }
    }
    case 'set':
      await vault.set(request, request.secret)
      return { ok: true }
    case 'remove':
      await vault.remove(request)
      return { ok: true }
  }
}

/** The system's own keychain where there is one, else an encrypted file of the user's. */
async function openVault(): Promise<SecretVault> {
  if (process.platform === 'darwin') return createMacVault()
  return (await createSecretServiceVault()) ?? createFileVault()
}

try {
  console.log(JSON.stringify(await answer(await readRequest(process.stdin), await openVault())))
} catch (error) {
  const status = error instanceof VaultError ? error.status : undefined
  console.log(JSON.stringify({ error: 'failed', status }))
}
