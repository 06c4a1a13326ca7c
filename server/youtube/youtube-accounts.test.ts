/*
 * Runs the channel registry against real files, with a fresh temporary directory for each test, so
 * no state carries over. The tests cover sharing one channel between brands, channels without a
 * sign-in, data without brand lists, and a damaged file. Calls without a workspace act for the
 * first brand, stored as "main"; `tee` stands for a second one.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createYoutubeAccounts } from './youtube-accounts.ts'

const kaffee = { channelId: 'UCkaffee1234', title: 'Kaffee' }
const tee = { workspaceId: 'tee' }
let data: string
beforeEach(async () => {
  data = await mkdtemp(join(tmpdir(), 'youtube-accounts-'))
})
afterEach(() => rm(data, { recursive: true, force: true }))

test('two brands share a channel, and each lets go of it by itself', () => {
  const accounts = createYoutubeAccounts({ data })
  accounts.connectVerified({ ...kaffee, credentialId: 'youtube-1' })
  accounts.select(kaffee.channelId)
  expect(() => accounts.select(kaffee.channelId, tee)).toThrow('für diese Marke nicht registriert')
  // The spaces are trimmed before the lookup, so this finds the existing account and adds the
  // brand to it, keeping title and connection.
  expect(accounts.add({ channelId: ` ${kaffee.channelId} `, ...tee })).toMatchObject({
    title: 'Kaffee',
    connectionState: 'connected',
  })
  accounts.select(kaffee.channelId, tee)
  expect(accounts.unlink(kaffee.channelId)).toEqual({ selectedChannelId: null, accounts: [] })
  expect(accounts.resolve('', tee)).toMatchObject({ credentialId: 'youtube-1' })
  expect(() => accounts.resolve()).toThrow('nicht registriert')

  accounts.unlink(kaffee.channelId, tee)
  // Unlinking the last brand leaves the account with an empty brand list, so adding it again finds
  // the old credential.
  expect(accounts.add(kaffee)).toMatchObject({ credentialId: 'youtube-1' })
})

test('a channel that was only named is not connected', () => {
  const accounts = createYoutubeAccounts({ data })
  // Nine characters, one fewer than the pattern accepts.
  expect(() => accounts.add({ channelId: 'too-short' })).toThrow('gültige YouTube-Kanal-ID')
  expect(accounts.add(kaffee)).toMatchObject({
    connectionState: 'pending-oauth',
    credentialConfigured: false,
  })
})

test('the channel of an early installation belongs to its first brand', async () => {
  const file = join(data, 'youtube-accounts.json')
  const legacy = { id: 'youtube-old', channelId: 'UClegacy1234', connectionState: 'legacy' }
  await writeFile(file, JSON.stringify({ selectedChannelId: legacy.channelId, accounts: [legacy] }))
  const accounts = createYoutubeAccounts({ data })
  expect(accounts.list()).toMatchObject({ selectedChannelId: legacy.channelId })
  expect(accounts.list(tee).accounts).toEqual([])
  accounts.add({ channelId: legacy.channelId, ...tee })
  // An account without a brand list counts as the first brand's; adding `tee` must write both
  // down, or "main" would lose the channel.
  expect(JSON.parse(await readFile(file, 'utf8')).accounts[0].workspaceIds).toEqual(['main', 'tee'])
})

test('a damaged file is left as it is until the next start, which keeps it beside the new one', async () => {
  const file = join(data, 'youtube-accounts.json')
  await writeFile(file, '{"accounts": [')
  const accounts = createYoutubeAccounts({ data })
  // A change reads the file first, so the parse error comes before anything is written.
  expect(() => accounts.add(kaffee)).toThrow()
  expect(await readFile(file, 'utf8')).toBe('{"accounts": [')

  accounts.setAsideDamaged()
  accounts.add(kaffee)
  // The file is readable by now, so this second call must leave the new account alone.
  accounts.setAsideDamaged()
  expect(accounts.list().accounts).toMatchObject([kaffee])
  const [damaged = ''] = (await readdir(data)).filter((name) => name.includes('unreadable'))
  expect(await readFile(join(data, damaged), 'utf8')).toBe('{"accounts": [')
})
