import { cp, mkdtemp, readFile, rename, rm, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { aReviewedRequest, aSlidePicture } from '../../tests/support/publishing.ts'
import { type RunningService, startService } from '../../tests/support/start-service.ts'
import { openDocumentStore } from './document-store.ts'
import { createLibraryAge, type LibraryAge } from './library-age.ts'

test('whoever puts an older copy of all their data back is told so once, also when nothing was planned', async () => {
  const home = await mkdtemp(join(tmpdir(), 'radarez-age-'))
  onTestFinished(() => rm(home, { recursive: true, force: true }))
  const [data, backup] = [join(home, 'data'), join(home, 'backup')]
  async function whileRunning<T>(work: (service: RunningService) => Promise<T>): Promise<T> {
    const service = await startService({ data, env: { RADAREZ_LIBRARY_AGE: join(home, 'age.json') } })
    const result = await work(service)
    process.kill(service.pid, 'SIGTERM')
    await service.ended
    return result
  }
  async function preparePost(service: RunningService, tiktokTitle: string, first: number): Promise<void> {
    const slides = [{ title: tiktokTitle }, { title: 'Try it' }]
    const { body: draft } = await service.request('/api/drafts', {
      body: { title: 'Tides', brand: 'Loma', slides },
    })
    const images = [await aSlidePicture(first), await aSlidePicture(first + 1)]
    const body = await aReviewedRequest({ draftId: draft.id, tiktokTitle, images })
    expect(await service.request('/api/publications', { body })).toMatchObject({ body: { status: 'ready' } })
  }
  const notice = async (service: RunningService) =>
    (await service.request('/api/state?parts=')).body.fields.repair
  const phones = async (service: RunningService) =>
    (await service.request('/api/mobile-access')).body.connectedDevices
  await whileRunning((service) => preparePost(service, 'What low tide leaves', 1))
  const store = openDocumentStore({ file: join(data, 'library.sqlite') })
  store.put('mobile-session', { id: 'phone', hash: 'x', status: 'active', expiresAt: Date.now() + 3_600_000 })
  store.close()
  await cp(data, backup, { recursive: true })
  await whileRunning(async (service) => {
    expect(await phones(service)).toBe(1)
    await preparePost(service, 'What high tide takes', 3)
  })
  expect(await whileRunning(notice)).toBeNull()

  await rm(data, { recursive: true })
  await cp(backup, data, { recursive: true })
  const told = await whileRunning(notice)
  expect(told).toMatchObject({ isOlderCopy: true })
  await whileRunning(async (service) => {
    expect(await notice(service)).toEqual(told)
    // It may have been shut out since.
    expect(await phones(service)).toBe(0)
  })

  // A new library in the place of another one is none.
  await rm(data, { recursive: true })
  const body = { title: 'Tides', brand: 'Loma', slides: [{ title: 'Tides' }, { title: 'Try it' }] }
  await whileRunning((service) => service.request('/api/drafts', { body }))
  expect(await whileRunning(notice)).toBeNull()
})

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
  // Whoever moves to a new computer takes the file along, too.
  expect(whileOpen((age) => age.accept(), 'third', 'second')).toBe(true)
  expect(whileOpen(change, 'third', 'second')).toBe(false)
})
