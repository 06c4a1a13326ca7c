import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type CoreStore, openDocumentStore } from '../core/document-store.ts'
import type { ImageExtension } from './image-download.ts'
import { createMediaStore, type MediaStore } from './media-store.ts'
import { createPostImages } from './post-images.ts'
import { createReadableMedia } from './readable-media.ts'

const id = '7123456789'
const address = (slide: number, picture = `p${slide}`) =>
  `https://cdn.example/${picture}~tplv.jpeg?n=${slide}`
const jpeg = (text: string) => Buffer.concat([Buffer.from([0xff, 0xd8, 0xff]), Buffer.from(text)])

let folder: string
let store: CoreStore
let media: MediaStore
let downloaded: string[]
/** What the CDN does for an address beyond answering with a JPEG. */
let onDownload: (address: string) => void
let servedAs: ImageExtension

async function imageDownload(from: string) {
  downloaded.push(from)
  await new Promise(setImmediate)
  onDownload(from)
  return { bytes: jpeg(from), ext: servedAs }
}

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'radarez-captured-'))
  store = openDocumentStore({ file: join(folder, 'library.sqlite') })
  media = createMediaStore({ mediaDir: join(folder, 'media'), cacheDir: join(folder, 'cache') })
  downloaded = []
  onDownload = () => {}
  servedAs = '.jpg'
})

afterEach(async () => {
  store.close()
  await rm(folder, { recursive: true, force: true })
})

function aPost(slides: number, more: object = {}) {
  return { id, slides: Array.from({ length: slides }, (_, n) => address(n + 1)), ...more }
}

test('one slide that fails does not stop the others', async () => {
  const storePostImages = createPostImages({ store, media, imageDownload, now: () => 'now' })
  onDownload = (from) => {
    if (from === address(3)) throw new Error('Bild nicht verfügbar (403). Bitte neu erfassen.')
  }
  const { files, errors } = await storePostImages(aPost(5))
  expect(files.map((file) => file.url)).toEqual([1, 2, 4, 5].map((n) => `/media/${id}-${n}.jpg`))
  expect(errors).toEqual([{ index: 3, error: 'Bild nicht verfügbar (403). Bitte neu erfassen.' }])
  expect(store.get('post', id)).toMatchObject({ files, downloadErrors: errors, imagesCapturedAt: 'now' })
})

test('what is already stored is not fetched again', async () => {
  const storePostImages = createPostImages({ store, media, imageDownload })
  await media.write(`${id}-2.webp`, jpeg('from the preview'))
  store.put('post', aPost(3, { files: [{ index: 3, url: `/media/${id}-3.jpg` }] }))
  const first = await storePostImages(aPost(3), 1)
  expect(first.files.map((file) => file.index)).toEqual([1, 3])
  const all = await storePostImages(aPost(3))
  expect(all.files.map((file) => file.url)).toEqual([
    `/media/${id}-1.jpg`,
    `/media/${id}-2.webp`,
    `/media/${id}-3.jpg`,
  ])
  expect(downloaded).toEqual([address(1), address(3)])
})

test('a capture that arrives during the download is kept, and old pictures never stand for new slides', async () => {
  const storePostImages = createPostImages({ store, media, imageDownload })
  store.put('post', aPost(2))
  onDownload = () => store.put('post', { id, likes: 7, slides: [address(1), address(2, 'another')] })
  const { files } = await storePostImages(aPost(2))
  expect(files).toEqual([{ index: 1, url: `/media/${id}-1.jpg` }])
  expect(store.get('post', id)).toMatchObject({ likes: 7, files })

  onDownload = () => store.removeDoc('post', id)
  await storePostImages(aPost(2, { slides: [address(1), address(2, 'third'), address(3)] }))
  expect(store.get('post', id)).toBeNull()
})

test('a lost captured slide is fetched once from its own address', async () => {
  const read = createReadableMedia({ store, media, imageDownload })
  const path = join(folder, 'media', `${id}-1.jpg`)
  await expect(read(path)).rejects.toMatchObject({ code: 'LOCAL_MEDIA_UNAVAILABLE' })
  expect(downloaded).toEqual([])

  store.put('post', aPost(1, { files: [{ index: 1, url: `/media/${id}-1.jpg` }] }))
  const both = await Promise.all([read(path), read(path)])
  expect(both).toEqual([jpeg(address(1)), jpeg(address(1))])
  expect(downloaded).toEqual([address(1)])
  await vi.waitFor(async () => expect(await readdir(join(folder, 'media'))).toEqual([`${id}-1.jpg`]))
})

test('a repair that does not fit leaves the first reason standing', async () => {
  const read = createReadableMedia({ store, media, imageDownload })
  store.put('post', aPost(1, { files: [{ index: 1, url: `/media/${id}-1.jpg` }] }))
  servedAs = '.webp'
  const path = join(folder, 'media', `${id}-1.jpg`)
  await expect(read(path)).rejects.toMatchObject({ code: 'LOCAL_MEDIA_UNAVAILABLE' })
  expect(downloaded).toHaveLength(1)
})

test('files of other kinds are read as they are, uploads are never replaced', async () => {
  const read = createReadableMedia({ store, media, imageDownload })
  await media.write('logo.png', jpeg('logo'))
  await writeFile(join(folder, 'media', 'odd.png'), 'no picture')
  expect(String(await read(join(folder, 'media', 'odd.png')))).toBe('no picture')
  await expect(read(join(folder, 'media', 'lost.png'))).rejects.toThrow('nicht lesbar')
  await expect(read(join(folder, 'media', 'logo.gif'))).rejects.toThrow('Ungültiger Medienname.')
  expect(downloaded).toEqual([])
})
