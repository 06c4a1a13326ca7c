/*
 * Tests the keychain from the outside in. First the real helper runs as a child process and writes
 * into a temporary home, then small scripts play helpers that fail, and last the provider store
 * runs over keychains made of plain functions. Each test gets a home of its own, which is deleted
 * afterwards.
 */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { createProviderCredentialStore } from './provider-credentials.ts'
import { CUSTOMER_AI_SERVICE, createKeychain } from './secure-credentials.ts'

const realHelper = fileURLToPath(new URL('../../desktop/tools/keychain-bridge.ts', import.meta.url))

let home: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'radarez-secrets-'))
})
afterEach(() => rmSync(home, { recursive: true, force: true }))

/** The helper we ship, with no desktop around it: it keeps secrets in files. */
function startRealHelper(): ChildProcessWithoutNullStreams {
  // This `env` replaces the whole environment of the child, so nothing from the account running
  // the tests reaches it, and what it stores lands below `home`.
  return spawn(process.execPath, [realHelper], { env: { PATH: '', XDG_CONFIG_HOME: home } })
}

const entry = (account: string, start = startRealHelper) =>
  createKeychain({ service: CUSTOMER_AI_SERVICE, account, start })

test('a secret is kept, replaced and removed, and never lies readable on the disk', async () => {
  const key = entry('openai')
  expect(await key.get()).toBe('')
  await key.set('sk-first')
  await key.set('sk-sécond "quoted"')
  await entry('qwen').set('other')
  expect(await key.get()).toBe('sk-sécond "quoted"')

  const folder = join(home, 'radarez/secrets')
  // Latin-1 turns each byte into one character, so encrypted bytes can be searched for plain text
  // without decoding errors.
  const stored = readdirSync(folder).map((file) => readFileSync(join(folder, file), 'latin1'))
  // One file each for openai and qwen: replacing the first secret left no second file behind.
  expect(stored).toHaveLength(2)
  expect(stored.join()).not.toMatch(/sk-|quoted|other|openai/)

  await key.remove()
  // Removing an entry that is already gone has to succeed too.
  await key.remove()
  expect(await key.get()).toBe('')
  expect(await entry('qwen').get()).toBe('other')
})

test('bad input never starts the helper', async () => {
  const start = () => {
    throw new Error('started')
  }
  // The limit counts bytes, not characters: 2049 times `ä` is 4098 bytes in UTF-8, above 4096. Had
  // the helper been started, the error would carry the keychain's message instead of this one.
  for (const secret of ['', 'two\nlines', 'x'.repeat(4097), 'ä'.repeat(2049)]) {
    await expect(entry('openai', start).set(secret)).rejects.toThrow('fehlt oder ist ungültig')
  }
  expect(() => createKeychain({ service: 'com.example', account: 'a' })).toThrow('sind erforderlich')
  expect(() => createKeychain({ service: CUSTOMER_AI_SERVICE, account: '' })).toThrow('sind erforderlich')
})

describe('a helper that fails', () => {
  const says = (script: string) => () => spawn(process.execPath, ['-e', script])
  // Exits only in the callback of the write, so the reply is out before the process ends.
  const print = (reply: object, exitCode = 0) =>
    says(`process.stdout.write('${JSON.stringify(reply)}', () => process.exit(${exitCode}))`)
  const failures = [
    { how: 'needs the person', start: print({ error: 'x', status: -25308 }), status: -25308, asks: true },
    { how: 'refuses with an exit code', start: print({ status: -25293 }, 1), status: -25293, asks: true },
    { how: 'names another status', start: print({ error: 'x', status: -1 }), status: -1 },
    { how: 'names no status', start: print({ error: 'x' }), status: undefined },
    { how: 'talks too much', start: says(`console.log('x'.repeat(20000)); setInterval(() => {}, 1000)`) },
    { how: 'says nothing', start: says('setInterval(() => {}, 1000)'), timeoutMs: 300 },
    { how: 'is not there', start: () => spawn('/nowhere/KeychainBridge') },
  ]
  for (const { how, start, status, asks, timeoutMs } of failures) {
    test(`because it ${how}`, async () => {
      const key = createKeychain({ service: CUSTOMER_AI_SERVICE, account: 'a', start, timeoutMs })
      await expect(key.get()).rejects.toMatchObject({
        code: asks ? 'keychain-interaction-required' : 'keychain-unavailable',
        keychainStatus: status,
      })
    })
  }
})

test('a look that began before a key was saved does not hide it', async () => {
  // Holds the resolver of the latest `get`, which lets the test finish that look after the key was
  // saved.
  let answer = (_secret: string) => {}
  const keychain = () => ({
    get: () => new Promise<string>((resolve) => (answer = resolve)),
    set: async (): Promise<true> => true,
    remove: async (): Promise<true> => true,
  })
  const keys = createProviderCredentialStore({ keychain })
  const look = keys.get('openai')
  await keys.set('openai', 'sk-new')
  answer('')
  expect(await look).toBe(null)
  // A further `get` here would stay pending, so the other five providers are settled first and
  // `configured` can answer without looking.
  await Promise.all(
    ['anthropic', 'gemini', 'deepseek', 'qwen', 'elevenlabs'].map((name) => keys.remove(name)),
  )
  expect((await keys.configured()).openai).toBe(true)
})

test('a key counts as tested until it is replaced', async () => {
  const secrets = new Map<string, string>()
  let looks = 0
  let isLocked = true
  const keychain = ({ account }: { account: string }) => ({
    async get() {
      // Counted before the lock is checked, so failed looks count as well.
      looks++
      if (isLocked) throw new Error('locked')
      return secrets.get(account) ?? ''
    },
    async set(secret: string): Promise<true> {
      secrets.set(account, secret)
      return true
    },
    async remove(): Promise<true> {
      secrets.delete(account)
      return true
    },
  })
  const store = createProviderCredentialStore({ keychain, now: () => 'now' })
  await expect(store.configured()).rejects.toThrow('locked')
  isLocked = false
  // Drops the looks made while locked; the failure must not be remembered, or the calls below
  // would fail too.
  looks = 0
  expect(await store.set('OpenAI', 'sk-1')).toEqual({ provider: 'openai', configured: true })
  store.markTested('openai')
  // There is no key for qwen, so marking it must leave it unvalidated.
  store.markTested('qwen')
  expect(await store.details()).toMatchObject({
    openai: { configured: true, validated: true, lastTestedAt: 'now' },
    qwen: { configured: false, validated: false, lastTestedAt: null },
  })
  await store.set('openai', 'sk-2')
  expect((await store.details()).openai).toEqual({ configured: true, validated: false, lastTestedAt: null })
  // Once for each of the others, however often anyone asks.
  expect(looks).toBe(5)
  expect(await store.get('anthropic')).toBeNull()
  await expect(store.get('chatgpt')).rejects.toThrow('Unbekannter API-Key-Provider.')
})
