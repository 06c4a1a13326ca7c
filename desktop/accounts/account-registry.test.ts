import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { accountOrigin } from './account-platforms.ts'
import { createAccountRegistry } from './account-registry.ts'

/** As after a power cut: a file is empty when nobody waited until the disk had it. */
vi.mock('node:fs/promises', async (original) => {
  const files = await original<typeof import('node:fs/promises')>()
  const writeFile: typeof files.writeFile = (file, content, options) => {
    const isOnDisk = typeof options === 'object' && options?.flush
    return files.writeFile(file, isOnDisk ? content : '', options)
  }
  return { ...files, writeFile }
})

function aRegistry(content?: string, isActive = false) {
  const folder = mkdtempSync(join(tmpdir(), 'radarez-accounts-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const filePath = join(folder, 'account-profiles.json')
  if (content !== undefined) writeFileSync(filePath, content)
  const open = () => createAccountRegistry({ filePath, active: () => isActive })
  return { ...open(), open, folder, filePath }
}

const early = JSON.stringify({
  version: 1,
  profiles: [
    {
      id: 'old',
      platform: 'tiktok',
      expectedHandle: null,
      partition: 'persist:dividaro-2-account-tiktok',
      legacy: true,
      createdAt: '2025-01-01T00:00:00.000Z',
      warmup: { startedAt: 'never' },
    },
  ],
})

test('each profile gets a login store of its own, and all come back after a power cut', async () => {
  const registry = aRegistry()
  const added = await Promise.all([
    registry.add({ platform: 'tiktok', expectedHandle: '@Loma.Tea', label: 'x'.repeat(100) }),
    registry.add({ platform: 'tiktok', workspaceId: 'kiln' }),
    registry.add({ platform: 'instagram', workspaceId: 'kiln', expectedHandle: 'kiln_' }),
  ])
  expect(added[0]).toMatchObject({
    workspaceId: 'main',
    expectedHandle: 'loma.tea',
    partition: `persist:dividaro-2-account-tiktok-${added[0].id}`,
    legacy: false,
    label: 'x'.repeat(80),
  })
  expect(new Set(added.map(({ partition }) => partition)).size).toBe(3)
  const reopened = registry.open()
  expect(await reopened.list()).toEqual(added)
  expect(await reopened.list({ workspaceId: 'kiln' })).toEqual(added.slice(1))
  expect(statSync(registry.filePath).mode & 0o777).toBe(0o600)
})

const refusals: { request: JsonRecord; says: string }[] = [
  { request: { platform: 'youtube' }, says: 'Nicht unterstützte Plattform.' },
  { request: { platform: 'tiktok', expectedHandle: 'x'.repeat(51) }, says: 'Ungültiger Konto-Handle.' },
  { request: { platform: 'tiktok', expectedHandle: 'loma-tea' }, says: 'Ungültiger Konto-Handle.' },
  { request: { platform: 'tiktok', workspaceId: 'a/b' }, says: 'Ungültige Marke.' },
]
for (const { request, says } of refusals) {
  test(`${JSON.stringify(request).slice(0, 60)} is refused`, () =>
    expect(aRegistry().add(request)).rejects.toThrow(says))
}

test('an id that could lead to another login store is refused', async () => {
  const { filePath } = aRegistry()
  const registry = createAccountRegistry({ filePath, idFactory: () => '../tiktok' })
  await expect(registry.add({ platform: 'tiktok' })).rejects.toThrow('Ungültiges Kontoprofil.')
  expect(await registry.list()).toEqual([])
})

test('profiles of early versions belong to the first brand and stay', async () => {
  const registry = aRegistry(early)
  expect(await registry.list({ workspaceId: 'main' })).toMatchObject([
    { id: 'old', workspaceId: 'main', expectedHandle: '', warmup: null },
  ])
  await expect(registry.remove('old')).rejects.toThrow(
    'Das ursprüngliche Kontoprofil kann nicht entfernt werden.',
  )
})

test('a profile changes its account and its warm-up, and nothing removes it while it is used', async () => {
  const registry = aRegistry(undefined, true)
  const { id } = await registry.add({ platform: 'tiktok' })
  expect(await registry.adopt(id, '@Loma')).toMatchObject({ expectedHandle: 'loma' })
  await expect(registry.adopt(id, ' ')).rejects.toThrow('Ungültiger Konto-Handle.')
  expect(await registry.updateWarmup(id, { start: true })).toMatchObject({ warmup: { day: 1, total: 17 } })
  expect(await registry.updateWarmup(id, { reset: true })).not.toHaveProperty('warmup')
  await expect(registry.remove(id)).rejects.toThrow('Das Kontoprofil wird gerade verwendet.')
  const other = await registry.add({ platform: 'instagram' })
  await expect(registry.updateWarmup(other.id, { start: true })).rejects.toThrow(
    'Das Aufwärmen gibt es nur für TikTok.',
  )
})

test('a login that an early version left without a profile gets one', async () => {
  const { filePath } = aRegistry()
  const registry = createAccountRegistry({ filePath, hasLegacySession: (platform) => platform === 'tiktok' })
  expect(await registry.list()).toMatchObject([
    { platform: 'tiktok', partition: 'persist:dividaro-2-account-tiktok', legacy: true },
  ])
})

for (const content of ['{"version":1,"profi', '{"version":1,"profiles":{}}']) {
  test(`${content} never counts as empty, and is kept when new profiles are saved`, async () => {
    const registry = aRegistry(content)
    await expect(registry.list()).rejects.toThrow('Konten konnten nicht geladen werden.')
    await Promise.all([registry.add({ platform: 'tiktok' }), registry.add({ platform: 'instagram' })])
    const kept = readdirSync(registry.folder).find((name) => name.includes('unreadable')) ?? ''
    expect(readFileSync(join(registry.folder, kept), 'utf8')).toBe(content)
    expect(await registry.open().list()).toHaveLength(2)
  })
}

test('a file that can not be read for now stays as it is, and is read later', async () => {
  const registry = aRegistry()
  mkdirSync(registry.filePath)
  await expect(registry.add({ platform: 'tiktok' })).rejects.toThrow('Konten konnten')
  rmSync(registry.filePath, { recursive: true })
  writeFileSync(registry.filePath, early)
  expect(await registry.list()).toHaveLength(1)
})

const addresses = {
  'https://www.tiktok.com/foryou': true,
  'https://tiktok.com/foryou': false,
  'http://www.tiktok.com/': false,
  'https://me@www.tiktok.com/': false,
  'https://www.tiktok.com:8443/': false,
  'https://www.instagram.com/': false,
}
for (const [address, isOurs] of Object.entries(addresses)) {
  test(`${address} is ${isOurs ? 'a' : 'no'} page of the platform`, () =>
    expect(accountOrigin('tiktok', address)).toBe(isOurs))
}
