/*
 * Tests the picture routes on a running service with real files on disk. Two pictures are laid
 * down once for all tests: one named like an upload, one like a captured slide, since the name
 * decides how long a browser may keep it. Tests about damaged files store their own picture
 * through the API, because that is how it gets a second copy. The last ones ask for paths that
 * must end in 404.
 */
import { mkdtemp, readdir, rename, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type RunningService, startService } from '../../tests/support/start-service.ts'

/**
 * The UUID form matters: it marks a file that is written once and may be cached as immutable.
 */
const upload = '0b5b7a3e-0000-4000-8000-000000000001.png'
let service: RunningService
beforeAll(async () => {
  service = await startService()
  const picture = sharp({ create: { width: 900, height: 600, channels: 3, background: '#2a6f4e' } })
  await writeFile(`${service.data}/media/${upload}`, await picture.png().toBuffer())
  await writeFile(`${service.data}/media/7000000001-1.jpg`, await picture.jpeg().toBuffer())
})
afterAll(() => service.stop())

async function load(path: string, headers?: Record<string, string>) {
  const response = await fetch(service.url + path, { headers })
  return { response, bytes: Buffer.from(await response.arrayBuffer()) }
}

test('a picture comes whole, or small when a small one is asked for', async () => {
  const whole = await load(`/media/${upload}`)
  expect(await sharp(whole.bytes).metadata()).toMatchObject({ width: 900, format: 'png' })
  const small = await load(`/media/${upload}?w=360`)
  expect(await sharp(small.bytes).metadata()).toMatchObject({ width: 360, format: 'webp' })
})

test('only a picture that is written once may be kept for good', async () => {
  const [once, captured] = await Promise.all([load(`/media/${upload}`), load('/media/7000000001-1.jpg')])
  expect(once.response.headers.get('Cache-Control')).toContain('immutable')
  // A captured slide can be replaced under the same name, so it is kept for an hour at most.
  expect(captured.response.headers.get('Cache-Control')).toBe('private, max-age=3600')
  const etag = once.response.headers.get('ETag') ?? ''
  expect((await load(`/media/${upload}`, { 'If-None-Match': etag })).response.status).toBe(304)
})

test('a picture that a failing disk cut short or lost is shown whole, for as long as it has its copy', async () => {
  // Noise keeps the JPEG from shrinking to almost nothing, so that half of it really lacks picture
  // data.
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const
  const picture = sharp({ create: { width: 300, height: 300, channels: 3, background: '#fff', noise } })
  const data = `data:image/jpeg;base64,${(await picture.jpeg().toBuffer()).toString('base64')}`
  const { url } = (await service.request('/api/vault', { body: { data, name: 'Choir' } })).body
  const { bytes: whole } = await load(url)
  const half = whole.subarray(0, whole.length / 2)
  // Keeps the full length but ends in zeros, so comparing sizes alone would not notice the damage.
  const zeroed = Buffer.concat([half, Buffer.alloc(whole.length - half.length)])
  // The three states are cut in half, zeroed at the end, and deleted, which `null` stands for.
  for (const left of [half, zeroed, null]) {
    if (left) await writeFile(service.data + url, left)
    else await rm(service.data + url)
    // What shows it first must not spoil the copy for the next one.
    for (let time = 0; time < 2; time++) expect((await load(url)).bytes.equals(whole)).toBe(true)
  }

  // Without one, whoever would send it unseen hears so.
  await writeFile(service.data + url, half)
  const statusOf = async (query: string) => (await load(url + query)).response.status
  // The file is still half here, but its copy exists, so even the strict request succeeds.
  expect(await statusOf('?whole')).toBe(200)
  const cache = join(service.data, 'cache')
  const copies = await readdir(cache, { recursive: true })
  await Promise.all(
    copies.filter((path) => basename(path) === basename(url)).map((path) => rm(join(cache, path))),
  )
  // With no copy left, `?whole` refuses the half picture, while a plain request still shows what
  // there is.
  expect([await statusOf('?whole'), await statusOf('')]).toEqual([404, 200])
})

test('a picture that was ruined on the way to a new computer comes back from its copy', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'radarez-moved-'))
  // Spaces, an umlaut and a dash make sure that the move also works with paths that are not plain
  // ASCII.
  const [before, after] = [join(folder, 'Alter Rechner'), join(folder, 'Neuer Rechner – Übungen')]
  const earlier = await startService({ data: before })
  const { bytes } = await load(`/media/${upload}`)
  const data = `data:image/png;base64,${bytes.toString('base64')}`
  const { url } = (await earlier.request('/api/vault', { body: { data, name: 'Choir' } })).body
  // The service must have stopped before its data folder is renamed.
  await earlier.stop()
  await rename(before, after)
  // The original is now empty, so the right bytes can come only from the copy that moved along.
  await writeFile(after + url, '')
  // Whoever looks into a folder on a Mac leaves this there.
  await writeFile(join(after, 'cache', 'media', '.DS_Store'), '')
  const moved = await startService({ data: after })
  const shown = await fetch(moved.url + url)
  expect(Buffer.from(await shown.arrayBuffer()).equals(bytes)).toBe(true)
  await moved.stop()
  await rm(folder, { recursive: true, force: true })
})

/**
 * The encoded slash keeps `..%2flibrary.sqlite` a single name inside the media folder. The last
 * two paths fit their route patterns, but no publication or post with that id is stored.
 */
const refused = [
  '/media/missing.png',
  '/media/',
  '/media/..%2flibrary.sqlite',
  '/publication-media/0b5b7a3e-0000-4000-8000-000000000001/1.png',
  '/discover-slide/7000000001/1',
]
for (const path of refused) {
  test(`${path} is not there`, async () => {
    expect((await load(path)).response.status).toBe(404)
  })
}
