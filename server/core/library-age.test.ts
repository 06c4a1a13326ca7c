import { cp, mkdtemp, readFile, rename, rm, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { openDocumentStore } from './document-store.ts'
import { createLibraryAge, type LibraryAge } from './library-age.ts'

test('an older copy stays one until all its plans wait for their owner, whatever a nearly full disk takes before', async () => {
  const home = await mkdtemp(join(tmpdir(), 'radarez-age-'))
  onTestFinished(() => rm(home, { recursive: true, force: true }))
  const [file, backup] = [join(home, 'library.sqlite'), join(home, 'backup.sqlite')]
  function whileOpen(work: (age: LibraryAge) => void, computer = 'first', place = computer): boolean {
    const store = openDocumentStore({ file })
    const age = createLibraryAge(store, join(home, `${place}.json`), computer)
    const isOlderCopy = age.isOlderCopy()
    work(age)
    age.keep()
    store.close()
    return isOlderCopy
  }
  const change = (age: LibraryAge) => age.note('schedule-job')
  whileOpen(change)
  await cp(file, backup)
  expect(whileOpen(change)).toBe(false)
  await cp(backup, file)
  expect(whileOpen(change)).toBe(true)
  expect(whileOpen((age) => age.accept())).toBe(true)
  expect(whileOpen(change)).toBe(false)
  // An external disk that is plugged in again has other numbers for its files.
  await writeFile(join(home, 'first.fresh'), await readFile(join(home, 'first.json')))
  await rename(join(home, 'first.fresh'), join(home, 'first.json'))
  expect(whileOpen(change)).toBe(false)
  const copyTomorrow = async (copy: string) => {
    const tomorrow = new Date(Date.now() + 86_400_000)
    await cp(join(home, 'first.json'), join(home, copy))
    await utimes(join(home, copy), tomorrow, tomorrow)
  }
  // Copied to another folder, as with a new version. Nothing has changed in the old one since.
  await copyTomorrow('folder.json')
  expect(whileOpen(() => {}, 'first', 'folder')).toBe(false)
  // Everything on the disk is put back, the other file with it.
  await cp(file, backup)
  await copyTomorrow('first.backup')
  expect(whileOpen(change)).toBe(false)
  await cp(backup, file)
  await rename(join(home, 'first.backup'), join(home, 'first.json'))
  expect(whileOpen((age) => age.accept())).toBe(true)
  expect(whileOpen(change)).toBe(false)
  // The first computer may still send what is planned.
  expect(whileOpen((age) => age.accept(), 'second')).toBe(true)
  expect(whileOpen(change, 'second')).toBe(false)
  // So may the second, however often the same work goes to and fro.
  expect(whileOpen((age) => age.accept())).toBe(true)
  expect(whileOpen((age) => age.accept(), 'second')).toBe(true)
  // Whoever moves to a new computer takes the file along, too.
  expect(whileOpen((age) => age.accept(), 'third', 'second')).toBe(true)
  expect(whileOpen(change, 'third', 'second')).toBe(false)
})
