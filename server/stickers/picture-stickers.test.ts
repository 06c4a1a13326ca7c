import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { crc32 } from 'node:zlib'
import sharp from 'sharp'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type CoreStore, openDocumentStore } from '../core/document-store.ts'
import { createCutoutProgram } from './cutout-program.ts'
import { createPictureStickers, type PictureStickers } from './picture-stickers.ts'
import { createStickerImport } from './sticker-import.ts'

const root = fileURLToPath(new URL('../..', import.meta.url))
const origin = { name: 'Star', workspaceId: 'main', generator: 'test', provider: null, model: null }

let data: string
let store: CoreStore
let stickers: PictureStickers
const saved = new Map<string, Buffer>()

beforeEach(async () => {
  data = await mkdtemp(join(tmpdir(), 'radarez-pictures-'))
  store = openDocumentStore({ file: ':memory:' })
  const media = {
    async write(name: string, bytes: Buffer, record: () => void) {
      record()
      saved.set(name, bytes)
    },
  }
  stickers = createPictureStickers({
    cutout: createCutoutProgram({ root, data }),
    importAsset: createStickerImport({ data, store, media, now: () => '2026-12-01T10:00:00.000Z' }),
  })
})
afterEach(async () => {
  store.close()
  await rm(data, { recursive: true })
})

async function draw(background: string): Promise<string> {
  const path = join(data, 'art.png')
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="600" height="600">
    <rect width="600" height="600" fill="${background}"/><rect x="200" y="250" width="200" height="100" fill="#d22"/></svg>`
  await writeFile(path, await sharp(Buffer.from(svg)).png().toBuffer())
  return path
}

for (const [name, background] of [
  ['an object on a plain ground', '#cde'],
  ['an object that was cut out before', 'none'],
]) {
  test(`${name} becomes a sticker as large as the object, and its files go`, async () => {
    const asset = await stickers.fromPicture(await draw(background!), origin)
    expect(asset.width / asset.height).toBeCloseTo(2, 0)
    const { data: pixels } = await sharp(saved.get(asset.url.slice('/media/'.length)))
      .raw()
      .toBuffer({ resolveWithObject: true })
    expect(pixels[3]).toBe(0)
    expect(store.get('asset', asset.id)).toMatchObject({ kind: 'sticker', name: 'Star' })
    const left = await readdir(data, { recursive: true })
    expect(left.filter((file) => file.endsWith('.png'))).toEqual([])
  })
}

test('a drawing that is named like a photo and a small file that unpacks to gigabytes are refused', async () => {
  const huge = await sharp({ create: { width: 1, height: 1, channels: 3, background: '#d22' } })
    .png()
    .toBuffer()
  // Width and height, and the checksum of the part that they stand in.
  huge.writeUInt32BE(20_000, 16)
  huge.writeUInt32BE(20_000, 20)
  huge.writeUInt32BE(crc32(huge.subarray(12, 29)), 29)
  const path = join(data, 'photo.png')
  for (const bytes of [huge, '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>']) {
    await writeFile(path, bytes)
    await expect(createCutoutProgram({ root, data })(path)).rejects.toThrow('Ungültige Bilddatei.')
  }
})

test('a picture that can’t be cut out stays for another try', async () => {
  const path = join(data, 'art.png')
  await writeFile(path, 'no picture')
  await expect(stickers.fromPicture(path, origin)).rejects.toThrow()
  expect(await readdir(data)).toContain('art.png')
})
