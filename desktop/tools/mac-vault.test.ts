import { expect, test } from 'vitest'
import { createMacVault } from './mac-vault.ts'

/** Answers as the system's program does. Its command lines are cut after 4,096 bytes, and the rest is a command. */
function securityProgram() {
  const stored = new Map<string, string>()
  const commandLines: string[] = []
  const run = async (_program: string, args: string[], input = '') => {
    commandLines.push(args.join(' '))
    const refused = { exitCode: 44, stdout: '', stderr: '' }
    if (args[0] === '-i') {
      for (const [line] of input.matchAll(/[^\n]{1,4095}\n?/g)) {
        const [, account = '', hex] = / -a "([^"]*)" -X ([0-9a-f]+)$/m.exec(line) ?? []
        if (!hex) return { ...refused, exitCode: 2 }
        stored.set(account, `password: 0x${hex.toUpperCase()}  "..."`)
      }
      return { exitCode: 0, stdout: '', stderr: '' }
    }
    const account = args[args.indexOf('-a') + 1] ?? ''
    const output = stored.get(account)
    if (output === undefined) return refused
    if (args[0] === 'delete-generic-password') stored.delete(account)
    return { exitCode: 0, stdout: '', stderr: output }
  }
  return { stored, commandLines, run }
}

const entry = { service: 'com.radarez.customer.ai', account: 'openai' }

test('secrets of any length come back whole, never stand on a command line and leave nothing behind', async () => {
  const { stored, commandLines, run } = securityProgram()
  const vault = createMacVault(run)
  expect(await vault.get(entry)).toBeNull()
  const long = `schlüssel ${'🔑é'.repeat(2000)}`
  for (const secret of ['schlüssel', long, `${long}!`, 'schlüssel']) {
    await vault.set(entry, secret)
    expect(await vault.get(entry)).toBe(secret)
  }
  expect(stored.size).toBe(1)
  await vault.set(entry, long)
  await vault.remove(entry)
  expect(stored.size).toBe(0)
  expect(commandLines.join()).not.toMatch(/schl|7363686c/i)
})

test('passwords of earlier versions and refusals are understood', async () => {
  const plain = securityProgram()
  plain.stored.set('openai', 'keychain: "login"\npassword: "sk-"quoted""\n')
  expect(await createMacVault(plain.run).get(entry)).toBe('sk-"quoted"')
  const locked = async () => ({ exitCode: 36, stdout: '', stderr: '' })
  await expect(createMacVault(locked).get(entry)).rejects.toMatchObject({ status: -25308 })
})
