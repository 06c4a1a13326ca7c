import { mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createMediaStore, MAX_MEDIA_BYTES, type MediaStore } from './media-store.ts'

const jpeg = (size = 64) => Buffer.concat([Buffer.from([0xff, 0xd8, 0xff]), Buffer.alloc(size - 3, 1)])
const gif = Buffer.from('GIF89a........')

let folder: string
let media: MediaStore
let canRestoreSnapshot: (name: string) => boolean
const file = (...names: string[]) => join(folder, ...names)

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'radarez-media-'))
  canRestoreSnapshot = () => false
  media = createMediaStore({
    mediaDir: file('media'),
    cacheDir: file('cache'),
    snapshotDir: file('snapshot'),
    canRestoreSnapshot: (name) => canRestoreSnapshot(name),
  })
})

afterEach(() => rm(folder, { recursive: true, force: true }))

test('a written image is in both folders, readable by its owner only', async () => {
  await media.write('a.jpg', jpeg())
  expect(await media.read('a.jpg')).toEqual(jpeg())
  expect(await readFile(file('cache', 'a.jpg'))).toEqual(jpeg())
  expect((await stat(file('media', 'a.jpg'))).mode & 0o777).toBe(0o600)
  expect(await readdir(file('media'))).toEqual(['a.jpg'])
})

test('only images of at most 12 MiB are stored', async () => {
  await media.write('big.jpg', jpeg(MAX_MEDIA_BYTES))
  for (const bytes of [jpeg(MAX_MEDIA_BYTES + 1), gif, Buffer.alloc(0)]) {
    await expect(media.write('no.png', bytes)).rejects.toThrow('Ungültige Bilddatei.')
  }
  expect(await media.has('no.png')).toBe(false)
})

test('a picture that could not be stored leaves no copy behind', async () => {
  await writeFile(file('media'), 'no folder')
  await expect(media.write('a.jpg', jpeg())).rejects.toThrow()
  expect(await readdir(folder)).toEqual(['media'])
})

test('names that could leave the folder are refused by every operation', async () => {
  for (const name of ['../x.png', 'a/b.png', '.x.png', 'logo.gif', 'x.png\n', '', 'a.png/..']) {
    await expect(media.read(name)).rejects.toThrow('Ungültiger Medienname.')
    await expect(media.has(name)).rejects.toThrow('Ungültiger Medienname.')
    await expect(media.write(name, jpeg())).rejects.toThrow('Ungültiger Medienname.')
  }
})

test('a damaged file is answered from its second copy', async () => {
  await media.write('a.jpg', jpeg())
  await writeFile(file('media', 'a.jpg'), 'not an image')
  expect(await media.read('a.jpg')).toEqual(jpeg())
  expect(await media.has('a.jpg')).toBe(true)
})

test('reading an older image makes its missing second copy', async () => {
  await media.write('a.jpg', jpeg())
  await writeFile(file('media', 'b.jpg'), jpeg(80))
  await media.read('b.jpg')
  await vi.waitFor(async () => expect(await readFile(file('cache', 'b.jpg'))).toEqual(jpeg(80)))
})

test('a captured slide comes back from the shipped copy only when its post lists it', async () => {
  const shipped = createMediaStore({ mediaDir: file('snapshot'), cacheDir: file('unused') })
  await shipped.write('7123456789-1.jpg', jpeg())
  await shipped.write('logo.jpg', jpeg())
  expect(await media.read('7123456789-1.jpg')).toBeNull()
  canRestoreSnapshot = () => true
  expect(await media.read('logo.jpg')).toBeNull()
  expect(await media.read('7123456789-1.jpg')).toEqual(jpeg())
  expect(await readFile(file('media', '7123456789-1.jpg'))).toEqual(jpeg())
})
