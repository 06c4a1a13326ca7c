import { expect, test } from 'vitest'
import { createMacVault } from './mac-vault.ts'

/** Answers as the system's program does, for one stored password. */
function securityProgram(stored: { output: string }) {
  const commandLines: string[] = []
  const run = async (_program: string, args: string[], input = '') => {
    commandLines.push(args.join(' '))
    const hex = / -X ([0-9a-f]+)$/m.exec(input)?.[1]
    if (hex) stored.output = `password: 0x${hex.toUpperCase()}  "..."`
    if (args[0] === 'delete-generic-password') stored.output = ''
    return { exitCode: stored.output || args[0] === '-i' ? 0 : 44, stdout: '', stderr: stored.output }
  }
  return { commandLines, run }
}

const entry = { service: 'com.radarez.customer.ai', account: 'openai' }

test('a secret goes to the keychain without standing on a command line', async () => {
  const { commandLines, run } = securityProgram({ output: '' })
  const vault = createMacVault(run)
  expect(await vault.get(entry)).toBeNull()
  await vault.set(entry, 'schlüssel')
  expect(await vault.get(entry)).toBe('schlüssel')
  await vault.remove(entry)
  expect(await vault.get(entry)).toBeNull()
  expect(commandLines.join()).not.toMatch(/schl|7363686c/i)
})

test('plain passwords and refusals are understood', async () => {
  const plain = securityProgram({ output: 'keychain: "login"\npassword: "sk-"quoted""\n' })
  expect(await createMacVault(plain.run).get(entry)).toBe('sk-"quoted"')
  const locked = async () => ({ exitCode: 36, stdout: '', stderr: '' })
  await expect(createMacVault(locked).get(entry)).rejects.toMatchObject({ status: -25308 })
})
