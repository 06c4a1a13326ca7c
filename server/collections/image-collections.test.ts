import { afterAll, beforeAll, expect, test } from 'vitest'
import { type RunningService, startService } from '../../tests/support/start-service.ts'
import { createPinDownload } from './pin-download.ts'

let service: RunningService
beforeAll(async () => {
  service = await startService()
  await service.request('/api/workspaces', { body: { id: 'acme', name: 'Acme' } })
})
afterAll(() => service.stop())

const ask = (path: string, body?: object, workspace = 'main') =>
  service.request(`/api/collections${path}`, { body, workspace, locale: 'de' })
const photos = (count: number, from = 0) =>
  Array.from({ length: count }, (_, index) => ({ url: `/media/p${from + index}.png` }))

test('a collection holds each photo once and never more than it may', async () => {
  const { id } = (await ask('', { name: '  Warmes   Licht ' })).body
  expect((await ask('')).body.collections).toMatchObject([{ id, name: 'Warmes Licht' }])
  for (let from = 0; from < 540; from += 60) await ask(`/${id}/add`, { items: photos(60, from) })
  await ask(`/${id}/add`, { items: photos(55, 540) })
  expect((await ask(`/${id}/add`, { items: photos(10, 595) })).body.error).toMatch(/höchstens 600 Bilder/)
  // Six of these ten are there already.
  expect((await ask(`/${id}/add`, { items: photos(10, 589) })).body.items).toHaveLength(599)
  for (const url of ['/media/a.gif', 'https://example.com/a.png', '/media/../a.png']) {
    expect((await ask(`/${id}/add`, { items: [{ url }] })).status).toBe(400)
  }
  for (const [path, body] of [
    ['rename', { name: 'Meins' }],
    ['delete', {}],
    ['add', { items: photos(1) }],
  ] as const) {
    expect((await ask(`/${id}/${path}`, body, 'acme')).body.error).toBe('Sammlung nicht gefunden.')
  }
  await ask(`/${id}/delete`, {})
  expect((await ask('')).body.collections).toEqual([])
  // Another window had it open still.
  expect((await ask(`/${id}/delete`, {})).status).toBe(200)
})

test('removed photos that are taken back stand where they were: the first is on the cover', async () => {
  const { id } = (await ask('', { name: 'Zurück' })).body
  const { items } = (await ask(`/${id}/add`, { items: photos(4) })).body
  const remove = (place: number, takeBack = false) =>
    ask(`/${id}/remove`, { itemIds: [items[place].id], takeBack })
  await remove(0)
  await remove(1)
  await ask(`/${id}/add`, { items: photos(1, 4) })
  await remove(1, true)
  await remove(0, true)
  const { body } = await remove(0, true)
  expect(body.items.slice(0, 4)).toEqual(items)
  expect(body.items).toHaveLength(5)
})

test('own photos make slideshows, however many collections there are already', async () => {
  await service.request('/api/workspaces', { body: { id: 'photographer', name: 'Photographer' } })
  const create = async (body: object) => (await ask('', body, 'photographer')).status
  for (let n = 1; n <= 60; n++) expect(await create({ name: `Spaziergang ${n}`, forPhotos: true })).toBe(201)
  for (let n = 1; n <= 60; n++) expect(await create({ name: `Sammlung ${n}` })).toBe(201)
  expect(await create({ name: 'Sammlung 61' })).toBe(400)
  expect(await create({ name: 'Spaziergang 61', forPhotos: true })).toBe(201)
})

test('new slideshows take the photos that were used longest ago', async () => {
  const { id } = (await ask('', { name: 'Reihum' })).body
  await ask(`/${id}/add`, { items: photos(3) })
  const write = async () => {
    const creatorOptions = { photos: { source: 'collection', collectionId: id } }
    const body = { topic: 'Morgenroutine', ai: false, slideCount: 5, creatorOptions }
    const { slides } = (await service.request('/api/studio/generate', { body })).body
    return slides
      .map(({ image }: { image: string }) => image.slice('/media/p'.length, -'.png'.length))
      .join('')
  }
  expect(await write()).toBe('01201')
  expect(await write()).toBe('20120')
})

test('a pin is fetched from the picture host alone, in the size that works', async () => {
  const asked: string[] = []
  const answers: Record<string, () => Response> = {
    '/originals/a.png': () => new Response('<html>'),
    '/736x/a.png': () => new Response(null, { status: 302, headers: { location: '/b.png' } }),
    '/b.png': () => new Response(Buffer.from([0xff, 0xd8, 0xff, ...Array(9).fill(0)])),
    '/away.png': () =>
      new Response(null, { status: 302, headers: { location: 'https://127.0.0.1/secret.png' } }),
  }
  const download = createPinDownload(async (address) => {
    const { pathname } = new URL(String(address))
    asked.push(pathname)
    return answers[pathname]!()
  })
  const at = (path: string) => `https://i.pinimg.com${path}`
  expect(await download([at('/originals/a.png'), at('/736x/a.png')])).toMatchObject({ type: 'jpg' })
  await expect(download([at('/away.png')])).rejects.toMatchObject({ code: 'download-failed' })
  await expect(download(['https://pinimg.com.evil.test/a.png', at('/b.png')])).rejects.toMatchObject({
    code: 'bad-source',
  })
  expect(asked).toEqual(['/originals/a.png', '/736x/a.png', '/b.png', '/away.png'])
})
