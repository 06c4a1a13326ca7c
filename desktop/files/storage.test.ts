import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createStorage } from './storage.ts'

function aFile(content?: string) {
  const folder = mkdtempSync(join(tmpdir(), 'radarez-storage-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'store.json')
  if (content !== undefined) writeFileSync(file, content)
  return { folder, file }
}

test('what is stored survives, secrets stay in memory', async () => {
  const { file } = aFile()
  const storage = createStorage(file)
  await Promise.all([storage.set({ token: 'secret', a: 1 }), storage.set({ b: [2] }), storage.remove('a')])
  expect(await storage.get(['token', 'b'])).toEqual({ token: 'secret', b: [2] })
  expect(readFileSync(file, 'utf8')).toBe('{"b":[2]}')
  expect(await createStorage(file).get()).toEqual({ b: [2] })
})

test('what can not even be read is set aside as well', async () => {
  const { folder, file } = aFile()
  mkdirSync(file)
  await createStorage(file).set({ a: 1 })
  expect(await createStorage(file).get()).toEqual({ a: 1 })
  expect(readdirSync(folder)).toHaveLength(2)
})

test('a file that can not be understood is set aside, not overwritten', async () => {
  for (const content of ['{"broken', '[1]']) {
    const { folder, file } = aFile(content)
    await createStorage(file).set({ a: 1 })
    const aside = readdirSync(folder).find((name) => name.includes('unreadable')) ?? ''
    expect(readFileSync(join(folder, aside), 'utf8')).toBe(content)
  }
})
