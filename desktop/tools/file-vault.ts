import { createCipheriv, createDecipheriv, createHash, randomBytes, scryptSync } from 'node:crypto'
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { type SecretEntry, type SecretVault, VaultError } from './secret-vault.ts'

const cipher = 'aes-256-gcm'

/**
 * One file per secret, readable by its owner only. The key comes from this machine and this user, so that
 * a copy of the files, in a backup for example, gives nothing away elsewhere.
 */
export function createFileVault(
  folder = join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'radarez/secrets'),
): SecretVault {
  const nameOf = ({ service, account }: SecretEntry) => JSON.stringify([service, account])
  const fileOf = (entry: SecretEntry) =>
    join(folder, createHash('sha256').update(nameOf(entry)).digest('hex').slice(0, 32))

  return {
    async get(entry) {
      const stored = await readFile(fileOf(entry)).catch((error) => {
        if (error.code === 'ENOENT') return null
        throw error
      })
      return stored && decrypt(stored, await machineKey(stored.subarray(0, 16)), nameOf(entry))
    },
    async set(entry, secret) {
      await mkdir(folder, { recursive: true, mode: 0o700 })
      const salt = randomBytes(16)
      const temporary = `${fileOf(entry)}.${randomBytes(6).toString('hex')}`
      const content = encrypt(secret, salt, await machineKey(salt), nameOf(entry))
      await writeFile(temporary, content, { flag: 'wx', mode: 0o600, flush: true })
      await rename(temporary, fileOf(entry))
    },
    remove: (entry) => rm(fileOf(entry), { force: true }),
  }
}

async function machineKey(salt: Buffer): Promise<Buffer> {
  const machine = await readFile('/etc/machine-id', 'utf8').catch(() => '')
  return scryptSync(`${machine.trim()}:${process.getuid?.() ?? ''}:${homedir()}`, salt, 32)
}

/** Salt, nonce, tag, text. The entry's name is sealed in, so that files can't be swapped. */
function encrypt(secret: string, salt: Buffer, key: Buffer, name: string): Buffer {
  const nonce = randomBytes(12)
  const seal = createCipheriv(cipher, key, nonce).setAAD(Buffer.from(name))
  const sealed = Buffer.concat([seal.update(secret, 'utf8'), seal.final()])
  return Buffer.concat([salt, nonce, seal.getAuthTag(), sealed])
}

function decrypt(stored: Buffer, key: Buffer, name: string): string {
  try {
    const open = createDecipheriv(cipher, key, stored.subarray(16, 28)).setAAD(Buffer.from(name))
    open.setAuthTag(stored.subarray(28, 44))
    return Buffer.concat([open.update(stored.subarray(44)), open.final()]).toString('utf8')
  } catch {
    throw new VaultError('The stored secret can not be read on this machine')
  }
}
