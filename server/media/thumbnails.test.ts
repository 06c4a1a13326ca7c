import { mkdtemp, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createThumbnailer, type Thumbnailer, thumbnailWidth } from './thumbnails.ts'

let folder: string
let thumbnailer: Thumbnailer

async function aPhoto(name: string, width = 1080, height = 1350): Promise<string> {
  const file = join(folder, name)
  await sharp({ create: { width, height, channels: 3, background: '#246' } })
    .jpeg()
    .toFile(file)
  return file
}

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'radarez-thumbs-'))
  thumbnailer = createThumbnailer({ cacheDir: join(folder, 'cache'), concurrency: 1 })
})

afterEach(() => rm(folder, { recursive: true, force: true }))

test('only the two served widths are asked for', () => {
  const width = (query: string) => thumbnailWidth(new URL(`http://localhost/media/a.png${query}`))
  expect(width('?w=360')).toBe(360)
  expect(width('?w=720')).toBe(720)
  for (const query of ['', '?w=', '?w=500', '?w=360px', '?w=0360']) expect(width(query)).toBeNull()
})

test('a thumbnail is a smaller WebP in the same shape, never an enlargement', async () => {
  const sizeOf = async (file: string) => {
    const { bytes } = await thumbnailer.thumbnail(file, await stat(file), 720)
    const { format, width, height } = await sharp(bytes).metadata()
    return { format, width, height }
  }
  expect(await sizeOf(await aPhoto('large.jpg'))).toEqual({ format: 'webp', width: 720, height: 900 })
  expect(await sizeOf(await aPhoto('small.jpg', 300, 200))).toEqual({
    format: 'webp',
    width: 300,
    height: 200,
  })
})

test('a poster that unpacks to hundreds of megabytes gets one, too, instead of stalling its page', async () => {
  const file = join(folder, 'poster.png')
  const poster = sharp({ create: { width: 12_000, height: 9_000, channels: 3, background: '#246' } })
  await poster.png({ compressionLevel: 1 }).toFile(file)
  const { bytes } = await thumbnailer.thumbnail(file, await stat(file), 360)
  expect(await sharp(bytes).metadata()).toMatchObject({ width: 360, height: 270 })
})

test('ten requests share one piece of work, and a replaced picture gets a new one', async () => {
  const file = await aPhoto('a.jpg')
  const before = await stat(file)
  const requests = Array.from({ length: 10 }, () => thumbnailer.thumbnail(file, before, 360))
  while (thumbnailer.pending === 0) await new Promise(setImmediate)
  expect(thumbnailer.pending).toBe(1)
  expect(new Set((await Promise.all(requests)).map(({ etag }) => etag))).toEqual(
    new Set([thumbnailer.etagFor(file, before, 360)]),
  )
  await aPhoto('a.jpg', 800, 800)
  expect(thumbnailer.etagFor(file, await stat(file), 360)).not.toBe(thumbnailer.etagFor(file, before, 360))
})

test('pictures on screen go ahead of warm-up', async () => {
  const finished: string[] = []
  const ask = async (name: string, { background = false, width = 400 } = {}) => {
    const file = await aPhoto(name, width, width)
    const info = await stat(file)
    return () => thumbnailer.thumbnail(file, info, 360, { background }).then(() => finished.push(name))
  }
  const first = await ask('first', { width: 6000 })
  const warmUp = [await ask('warm', { background: true }), await ask('warm too', { background: true })]
  const onScreen = [await ask('seen'), await ask('seen too')]

  const work = [first()]
  while (thumbnailer.pending < 1) await new Promise(setImmediate)
  work.push(...[...warmUp, ...onScreen].map((start) => start()))
  await Promise.all(work)
  expect(finished[0]).toBe('first')
  expect(finished.slice(1, 3).sort()).toEqual(['seen', 'seen too'])
})

test('a broken picture fails alone and is tried again', async () => {
  const file = join(folder, 'broken.jpg')
  await writeFile(file, Buffer.concat([Buffer.from([0xff, 0xd8, 0xff]), Buffer.alloc(500)]))
  const info = await stat(file)
  await expect(thumbnailer.thumbnail(file, info, 360)).rejects.toThrow()
  await aPhoto('broken.jpg')
  expect((await thumbnailer.thumbnail(file, info, 360)).bytes.length).toBeGreaterThan(0)
})
