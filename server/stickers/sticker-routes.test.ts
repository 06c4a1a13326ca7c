import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type RunningService, restarted, startService } from '../../tests/support/start-service.ts'

let service: RunningService
beforeAll(async () => {
  service = await startService()
  await service.request('/api/workspaces', { body: { id: 'acme', name: 'Acme' } })
})
afterAll(() => service.stop())

const ask = (path = '', body?: object, workspace = 'main') =>
  service.request(`/api/stickers${path}`, { body, workspace, locale: 'de' })

async function photo(shapes: string): Promise<string> {
  const svg = `<svg width="400" height="500"><rect width="400" height="500" fill="#cfc4b2"/>${shapes}</svg>`
  const bytes = await sharp(Buffer.from(svg)).jpeg().toBuffer()
  return `data:image/jpeg;base64,${bytes.toString('base64')}`
}

test('a described sticker is drawn with real transparency and outlives a power cut', async () => {
  const { status, body } = await ask('', { prompt: ' Ein Stern ', draftId: 'morning' })
  expect({ status, body }).toMatchObject({
    status: 202,
    body: { job: { prompt: 'Ein Stern', name: 'Ein Stern' } },
  })
  expect(body.job).not.toHaveProperty('token')
  const done = await vi.waitFor(async () => {
    const reply = await ask(`?jobId=${body.job.id}`)
    expect(reply.body.job.status).toBe('completed')
    return reply
  }, 10_000)
  const [sticker] = done.body.assets
  expect(sticker).toMatchObject({ kind: 'sticker', name: 'Ein Stern', width: 512, generator: 'qa-stub' })

  service = await restarted(service)
  expect((await ask('?draftId=morning')).body).toEqual(done.body)
  expect((await ask('?draftId=evening')).body.job).toBeNull()
  const picture = await fetch(service.url + sticker.url)
  const stats = await sharp(await picture.arrayBuffer()).stats()
  expect(stats.isOpaque).toBe(false)
  expect((await ask('', undefined, 'acme')).body.assets).toEqual([])
})

test('the subject of a photo becomes a sticker, from a file and from the media of the brand', async () => {
  const data = await photo('<path d="M130 180 h140 l-20 180 h-100 z" fill="#b3372c"/>')
  const sent = await ask('/cutout', { data, name: 'Tasse.JPG' })
  expect(sent).toMatchObject({ status: 201, body: { asset: { name: 'Tasse', generator: 'vision-cutout' } } })
  const { width, height } = sent.body.asset
  expect(Math.abs(width - 153)).toBeLessThan(8)
  expect(Math.abs(height - 193)).toBeLessThan(8)

  const { body: asset } = await service.request('/api/vault', { body: { data } })
  expect((await ask('/cutout', { mediaUrl: asset.url })).body.asset.name).toBe('Freigestellt')
  expect(await ask('/cutout', { mediaUrl: asset.url }, 'acme')).toMatchObject({ status: 404 })
  // What they were made from is ten times as large.
  const left = await readdir(join(service.data, 'sticker-cutouts'), { recursive: true })
  expect(left).toEqual(['input'])
}, 30_000)

test('what can not become a sticker is refused in plain words', async () => {
  const job = (await ask('', { prompt: 'Meins' })).body.job
  const nothing = 'Auf dem Bild wurde kein Motiv zum Freistellen gefunden.'
  const foreignPath = 'Dieses Bild kann nicht freigestellt werden.'
  const cases = [
    { body: { prompt: ' ' }, status: 400, says: 'Beschreibe deinen Sticker mit 1–800 Zeichen.' },
    { body: { prompt: 'x'.repeat(801) }, status: 400, says: 'Beschreibe deinen Sticker mit 1–800 Zeichen.' },
    { body: { action: 'delete' }, status: 400, says: 'Unbekannte Sticker-Aktion.' },
    { body: { action: 'cancel', jobId: '../x' }, status: 400, says: 'Ungültiger Sticker-Auftrag.' },
    {
      body: { action: 'cancel', jobId: job.id },
      workspace: 'acme',
      status: 404,
      says: 'Sticker-Auftrag nicht gefunden.',
    },
    { path: `?jobId=${job.id}`, workspace: 'acme', status: 404, says: 'Sticker-Auftrag nicht gefunden.' },
    { path: '/cutout', body: { mediaUrl: '/media/../library.png' }, status: 400, says: foreignPath },
    { path: '/cutout', body: { mediaUrl: '/media/film.mp4' }, status: 400, says: foreignPath },
    { path: '/cutout', body: { mediaUrl: '/media/..png' }, status: 404, says: 'Bild nicht gefunden.' },
    {
      path: '/cutout',
      body: { data: 'data:image/gif;base64,AA' },
      status: 400,
      says: 'Nur PNG, JPEG und WebP sind erlaubt.',
    },
    { path: '/cutout', body: { data: await photo('') }, status: 422, says: nothing },
    {
      path: '/cutout',
      body: { data: (await photo('')).slice(0, 400) },
      status: 422,
      says: 'Ungültige Bilddatei.',
    },
  ]
  for (const { path, body, workspace, status, says } of cases) {
    expect(await ask(path, body, workspace)).toMatchObject({ status, body: { error: says } })
  }
}, 30_000)

test('a sticker waits for a running creation, and is made after it', async () => {
  const { DatabaseSync } = await import('node:sqlite')
  const database = new DatabaseSync(`${service.data}/library.sqlite`)
  const job = { id: 'creation', status: 'pending', createdAt: new Date().toISOString() }
  database.prepare("INSERT INTO docs VALUES ('adaptation-job', 'creation', ?)").run(JSON.stringify(job))
  const ordered = async (prompt: string) => (await ask('', { prompt })).body.job.id
  const [waiting, unwanted] = [await ordered('Mond'), await ordered('Sonne')]
  const statusOf = async (id: string) => (await ask(`?jobId=${id}`)).body.job.status
  expect(await ask('', { action: 'cancel', jobId: unwanted })).toMatchObject({ status: 200 })
  expect((await ask(`?jobId=${waiting}`)).body.job).toMatchObject({
    status: 'pending',
    waitsForCreation: true,
  })
  database.exec("DELETE FROM docs WHERE kind = 'adaptation-job'")
  database.close()
  await expect.poll(() => statusOf(waiting), { timeout: 15_000 }).toBe('completed')
  expect(await statusOf(unwanted)).toBe('cancelled')
})
