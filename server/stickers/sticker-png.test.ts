import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { trimStickerPNG } from './sticker-cutout.ts'
import { validateCutoutPNG, validateStickerPNG } from './sticker-png.ts'

let folder: string
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'sticker-png-'))
})
afterAll(() => rm(folder, { recursive: true }))

const draw = (shapes: string, size = 100) =>
  sharp(Buffer.from(`<svg width="${size}" height="${size}">${shapes}</svg>`)).png()
const circle = (x: number, r: number) => `<circle cx="${x}" cy="50" r="${r}"/>`

async function store(bytes: Uint8Array): Promise<string> {
  const path = join(folder, 'sticker.png')
  await writeFile(path, bytes)
  return path
}

/** A PNG whose header claims another size. */
function claiming(png: Buffer, width: number, height: number): Buffer {
  const bytes = Buffer.from(png)
  bytes.writeUInt32BE(width, 16)
  bytes.writeUInt32BE(height, 20)
  return bytes
}

const refused = [
  { what: 'a JPEG', bytes: () => draw(circle(50, 30)).flatten().jpeg().toBuffer(), says: 'als PNG' },
  { what: 'a filled frame', bytes: () => draw(circle(50, 90)).toBuffer(), says: 'isolierte Form' },
  {
    what: 'two shapes',
    bytes: () => draw(circle(25, 15) + circle(75, 15)).toBuffer(),
    says: 'isolierte Form',
  },
  { what: 'nothing', bytes: () => draw('').toBuffer(), says: 'isolierte Form' },
  {
    what: 'a header of 20 megapixels',
    bytes: async () => claiming(await draw(circle(50, 30)).toBuffer(), 5000, 4000),
    says: '16 Megapixel',
  },
  {
    what: 'a damaged picture',
    bytes: async () => (await draw(circle(50, 30)).toBuffer()).fill(7, 60, 64),
    says: 'nicht dekodiert',
  },
  {
    what: 'half a picture',
    bytes: async () => (await draw(circle(50, 30)).toBuffer()).subarray(0, 90),
    says: 'nicht dekodiert',
  },
]
for (const { what, bytes, says } of refused) {
  test(`${what} is no sticker`, async () => {
    await expect(validateStickerPNG(await store(await bytes()))).rejects.toThrow(says)
  })
}

test('one shape on a transparent ground is a sticker, whatever kind of PNG it is', async () => {
  const shape = circle(50, 30) + circle(90, 3)
  for (const png of [draw(shape), draw(shape).png({ palette: true }), draw(shape).toColourspace('rgb16')]) {
    const sticker = await validateStickerPNG(await store(await png.toBuffer()))
    expect(sticker).toMatchObject({ width: 100, height: 100, borderTransparentRatio: 1 })
    expect(sticker.opaqueRatio).toBeCloseTo(0.28, 1)
  }
})

const trims = [
  { subject: { width: 100, height: 60 }, gives: { width: 108, height: 68 } },
  { subject: { width: 3000, height: 2000 }, gives: { width: 1600, height: 1102 } },
  { subject: { width: 10, height: 10 }, gives: { width: 14, height: 14 } },
]
for (const { subject, gives } of trims) {
  test(`a subject of ${subject.width} pixels is trimmed to ${gives.width} with its margin`, async () => {
    const box = `<rect x="40" y="40" width="${subject.width}" height="${subject.height}" fill="#a33"/>`
    const path = await store(await draw(box, subject.width + 100).toBuffer())
    const trimmed = await trimStickerPNG(path, join(folder, 'trimmed.png'))
    expect(await validateCutoutPNG(trimmed)).toMatchObject(gives)
  })
}

test('a cut-out on which nothing is left is refused', async () => {
  const path = await store(await draw('').toBuffer())
  const trimmed = await trimStickerPNG(path, join(folder, 'trimmed.png'))
  await expect(validateCutoutPNG(trimmed)).rejects.toThrow('kein Motiv')
})
