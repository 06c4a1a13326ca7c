import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { openDocumentStore } from '../core/document-store.ts'
import type { CutoutSticker } from './cutout-program.ts'
import type { StickerAsset, StickerSource } from './sticker-import.ts'
import { createStickerJobs, type GeneratedSticker, type StickerJob } from './sticker-jobs.ts'

let folder: string
const file = (name: string) => join(folder, `${name}.png`)
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'stickers-'))
  const circle = '<svg width="200" height="200"><circle cx="100" cy="100" r="70"/></svg>'
  await sharp(Buffer.from(circle)).png().toFile(file('cut'))
  await sharp(file('cut')).flatten({ background: '#fff' }).png().toFile(file('opaque'))
})
afterAll(() => rm(folder, { recursive: true }))

function setUp(cutout: CutoutSticker = async () => Promise.reject(new Error('kein Programm'))) {
  const store = openDocumentStore({ file: ':memory:' })
  const pictures: { prompt: string; orderId: string; give(name: string): void; signal: AbortSignal }[] = []
  const saving = { until: Promise.resolve() }
  const imported: StickerSource[] = []
  let time = 0
  const jobs = createStickerJobs({
    store,
    now: () => new Date(time++).toISOString(),
    cutout,
    mustWait: () => false,
    generateImage: ({ prompt, orderId, signal }) =>
      new Promise<GeneratedSticker>((resolve, reject) => {
        const give = (name: string) =>
          resolve({ path: file(name), generator: 'test', provider: null, model: null })
        pictures.push({ prompt, orderId, give, signal })
        signal.addEventListener('abort', () => reject(new Error('aborted')))
      }),
    async importAsset(sticker, alongside) {
      imported.push(sticker)
      await saving.until
      const asset = { ...sticker, id: 'asset', url: '/media/asset.png' } as unknown as StickerAsset
      alongside?.(asset)
      return asset
    },
  })
  const job = (id: string) => store.get<StickerJob>('sticker-job', id)
  const becomes = (id: string, expected: Partial<StickerJob>) =>
    vi.waitFor(() => expect(job(id)).toMatchObject(expected))
  return { store, jobs, pictures, imported, saving, job, becomes }
}

test('wishes are drawn one after another, and the same wish of a brand only once', async () => {
  const { jobs, pictures, becomes } = setUp()
  const cat = jobs.start(' Katze ', 'main')
  await vi.waitFor(() => expect(pictures).toHaveLength(1))
  expect(jobs.start('Katze', 'main').id).toBe(cat.id)
  const other = jobs.start('Katze', 'acme')
  await nextTurn()
  expect(pictures).toHaveLength(1)
  pictures[0]?.give('cut')
  await becomes(cat.id, {
    status: 'completed',
    cutoutPath: null,
    asset: expect.objectContaining({ id: 'asset' }),
  })
  await becomes(other.id, { status: 'running' })
})

test('an opaque picture is cut out here, and without a subject the job says why it failed', async () => {
  const able = setUp(async (sourcePath) => ({ path: file('cut'), sourcePath }))
  const made = able.jobs.start('Hund', 'main')
  await vi.waitFor(() => able.pictures[0]!.give('opaque'))
  await able.becomes(made.id, { status: 'completed', cutoutPath: file('cut'), generatedPath: file('opaque') })

  const unable = setUp()
  const failed = unable.jobs.start('Hund', 'main')
  await vi.waitFor(() => unable.pictures[0]!.give('opaque'))
  await unable.becomes(failed.id, {
    status: 'failed',
    error: 'invalid-sticker-alpha',
    errorDetail: expect.stringMatching(/isolierte Form.*fehlgeschlagen: kein Programm/),
  })
  expect(unable.imported).toEqual([])
})

test('another try takes the picture that could not be cut out, and a new one is ordered where that is no use', async () => {
  let complaint = 'Vision-Helfer fehlt'
  const { jobs, pictures, becomes } = setUp(async () => Promise.reject(new Error(complaint)))
  const fail = async () => {
    const { id } = jobs.start('Hund', 'main')
    const tries = pictures.length
    await vi.waitFor(() => pictures[tries]!.give('opaque'))
    await becomes(id, { status: 'failed' })
    return pictures[tries]!.orderId
  }
  const first = await fail()
  expect(await fail()).toBe(first)
  const second = await fail()
  expect(second).not.toBe(first)
  complaint = 'Vision found no foreground in this picture.'
  expect(await fail()).toBe(second)
  expect(await fail()).not.toBe(second)
})

test('a cancel stops the picture, but never tears a sticker that is being saved', async () => {
  const { jobs, pictures, saving, imported, becomes, job } = setUp()
  const early = jobs.start('Früh', 'main')
  await vi.waitFor(() => expect(pictures).toHaveLength(1))
  expect(jobs.cancel(early.id)).toMatchObject({ status: 'cancelled' })
  expect(pictures[0]?.signal.aborted).toBe(true)

  const late = jobs.start('Spät', 'main')
  const { promise, resolve } = Promise.withResolvers<void>()
  saving.until = promise
  await vi.waitFor(() => pictures[1]!.give('cut'))
  await vi.waitFor(() => expect(imported).toHaveLength(1))
  expect(jobs.cancel(late.id)).toMatchObject({ status: 'running' })
  resolve()
  await becomes(late.id, { status: 'completed' })
  expect(job(early.id)).toMatchObject({ status: 'cancelled', error: 'cancelled' })
})

test('a sticker that the disk refuses says so once it can, and the next one is drawn', async () => {
  const { store, jobs, pictures, becomes } = setUp()
  const refused = jobs.start('Katze', 'main')
  const next = jobs.start('Hund', 'main')
  await vi.waitFor(() => expect(pictures).toHaveLength(1))
  store.database.exec('PRAGMA query_only = ON')
  pictures[0]?.give('cut')
  await new Promise((go) => setTimeout(go, 300))
  store.database.exec('PRAGMA query_only = OFF')
  const errorDetail = expect.stringContaining('schreibgeschützt')
  await vi.waitFor(
    () => expect(store.get('sticker-job', refused.id)).toMatchObject({ status: 'failed', errorDetail }),
    10_000,
  )
  await becomes(next.id, { status: 'running' })
})

test('after a restart a running job has failed and the waiting ones go on', async () => {
  const { store, jobs, pictures, becomes } = setUp()
  const stored = { workspaceId: 'main', name: 'x', createdAt: '1', updatedAt: '1' }
  store.put('sticker-job', { ...stored, id: 'cut-off', prompt: 'A', status: 'running', token: 'old' })
  store.put('sticker-job', { ...stored, id: 'waiting', prompt: 'B', status: 'pending' })
  jobs.recover()
  await becomes('cut-off', { status: 'failed', error: 'worker-restarted', token: null })
  await vi.waitFor(() => expect(pictures.map(({ prompt }) => prompt)).toEqual(['B']))
})

test('at most eight wishes wait at once', () => {
  const { jobs } = setUp()
  for (let count = 0; count < 8; count++) jobs.start(`Sticker ${count}`, 'main')
  expect(() => jobs.start('Noch einer', 'acme')).toThrow('Zu viele Sticker-Aufträge warten bereits.')
  expect(jobs.start('Sticker 3', 'main')).toMatchObject({ status: 'pending' })
})

test('how the last sticker of a slideshow ended is news for a day', async () => {
  const { store, jobs, job } = setUp()
  const { id } = jobs.start('Katze', 'main', 'morning')
  jobs.cancel(id)
  expect(jobs.lastOf('morning', 'main')).toBe(id)
  const earlier = new Date(-25 * 60 * 60 * 1000).toISOString()
  store.put('sticker-job', { ...job(id)!, updatedAt: earlier })
  expect(jobs.lastOf('morning', 'main')).toBeNull()
})
