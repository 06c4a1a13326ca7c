import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { containGeometry, instagramImage, renderInstagramImage } from './instagram-image.ts'
import { optimizeImageSet, sha256, verifyOptimizedImage } from './media-optimization.ts'
import { resolveNativeMediaProvenance } from './native-provenance.ts'

let folder: string
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'publication-images-'))
})
afterAll(() => rm(folder, { recursive: true, force: true }))

const flat = (height = 1920) =>
  sharp({ create: { width: 1080, height, channels: 4, background: '#3366cc' } })
    .png()
    .toBuffer()
const photo = () =>
  sharp({
    create: {
      width: 1080,
      height: 1920,
      channels: 3,
      background: '#000',
      noise: { type: 'gaussian', mean: 120, sigma: 40 },
    },
  })
    .blur(2)
    .png()
    .toBuffer()

async function optimize(name: string, bytes: Buffer, hash = sha256(bytes)) {
  const path = join(folder, `${name}.png`)
  await writeFile(path, bytes)
  const outputDir = join(folder, name)
  const [image] = await optimizeImageSet({
    sourcePaths: [path],
    sourceHashes: [hash],
    outputDir,
    width: 1080,
    height: 1920,
  })
  return { image: image!, path, outputDir }
}

test('a photo is uploaded as a smaller JPEG, which is checked before every use', async () => {
  const bytes = await photo()
  const { image, outputDir } = await optimize('photo', bytes, sha256(bytes).toUpperCase())
  expect(image).toMatchObject({ optimized: true, format: 'jpeg', sourceSha256: sha256(bytes) })
  const file = await sharp(image.path).metadata()
  expect(file).toMatchObject({ width: 1080, height: 1920, chromaSubsampling: '4:4:4' })
  expect(await verifyOptimizedImage(image)).toMatchObject({ format: 'jpeg' })
  // A repetition keeps the file; a changed one is never taken.
  expect((await optimize('photo', bytes)).image.sha256).toBe(image.sha256)
  await writeFile(join(outputDir, 'slide-1.jpg'), 'changed')
  await expect(verifyOptimizedImage(image)).rejects.toThrow('Hash-Nachweis ungültig')
  await expect(optimize('photo', bytes)).rejects.toThrow('stimmt nicht mit dem Nachweis überein')
})

test('a JPEG of an earlier version is kept', async () => {
  const bytes = await photo()
  const { image } = await optimize('earlier', bytes)
  const plain = await sharp(bytes).jpeg({ quality: 92, chromaSubsampling: '4:4:4' }).toBuffer()
  await writeFile(image.path, plain)
  expect((await optimize('earlier', bytes)).image.sha256).toBe(sha256(plain))
})

test('a slide that is smaller as it is goes out as it is', async () => {
  const bytes = await sharp(await flat())
    .png({ palette: true })
    .toBuffer()
  const { image, path, outputDir } = await optimize('flat', bytes)
  expect(image).toMatchObject({ path, optimized: false, format: 'png', sha256: sha256(bytes) })
  expect(await readdir(outputDir)).toEqual([])
})

test('a slide that was changed after its review, or has another size, stops the whole set', async () => {
  await expect(optimize('changed', await flat(), 'f'.repeat(64))).rejects.toThrow('Quelle für Slide 1')
  await expect(optimize('size', await flat(1350))).rejects.toThrow('nicht das erwartete Format')
})

test('Instagram gets the whole slide on the colour of its corners', async () => {
  expect(containGeometry(1080, 1920, 1080, 1350)).toEqual({ width: 759, height: 1350, x: 160, y: 0 })
  const slide = await sharp({ create: { width: 1080, height: 1920, channels: 4, background: '#3366cc' } })
    .composite([
      {
        input: await sharp({ create: { width: 1000, height: 1800, channels: 4, background: '#ffffff' } })
          .png()
          .toBuffer(),
      },
    ])
    .png()
    .toBuffer()
  for (const render of [renderInstagramImage, instagramImage]) {
    const bytes = await render(slide)
    const { data, info } = await sharp(bytes).raw().toBuffer({ resolveWithObject: true })
    expect(info).toMatchObject({ width: 1080, height: 1350 })
    const pixel = (x: number, y: number) => [...data.subarray((y * 1080 + x) * 4, (y * 1080 + x) * 4 + 3)]
    expect(pixel(159, 700)).toEqual([0x33, 0x66, 0xcc])
    expect(pixel(540, 700)).toEqual([255, 255, 255])
    expect(pixel(1079, 0)).toEqual([0x33, 0x66, 0xcc])
  }
  await expect(renderInstagramImage(await flat(1350))).rejects.toThrow('muss 1080 × 1920 sein')
})

test('stored hashes of earlier publications were made over exactly these bytes', async () => {
  const pixels = Buffer.alloc(1080 * 1920 * 4)
  for (let at = 0; at < pixels.length; at += 1) pixels[at] = (at * 31 + (at >> 9)) % 256
  const slide = await sharp(pixels, { raw: { width: 1080, height: 1920, channels: 4 } })
    .png()
    .toBuffer()
  expect(sha256(await instagramImage(slide))).toBe(
    'b45e0a8a02aa3377b19411271813fdf43037df2cc6ab915570f287c457f46f0a',
  )
})

test('one image of unknown origin withdraws the claim for the whole slideshow', async () => {
  const id = '11111111-2222-4333-8444-555555555555'
  const assetURL = `/media/${id}.png`
  const files = new Map([
    [join('/data', 'media', `${id}.png`), Buffer.from('picture')],
    [
      join('/data', 'ai', `native-image-${id}.json`),
      Buffer.from(
        JSON.stringify({ generator: 'provider-imagegen', assetURL, sha256: sha256(Buffer.from('picture')) }),
      ),
    ],
  ])
  const read = async (path: string) => files.get(path) ?? readFile('/missing')
  const names = new Map<string, string>()
  const store = { get: (_kind: string, asset: string) => ({ name: names.get(asset) }) as never }
  const claim = (slides: object[]) =>
    resolveNativeMediaProvenance({ draft: { slides }, data: '/data', store, read })
  expect(await claim([{ image: assetURL }])).toMatchObject([{ native: true, generator: 'provider-imagegen' }])
  expect(await claim([{ image: assetURL }, { image: '' }])).toEqual([])
  // One that was drawn in the editor before those had receipts, or a photo.
  const earlier = '22222222-2222-4333-8444-555555555555'
  files.set(join('/data', 'media', `${earlier}.png`), Buffer.from('earlier'))
  const both = [{ image: assetURL }, { image: `/media/${earlier}.png` }]
  expect(await claim(both)).toEqual([])
  names.set(earlier, 'Assistent · Slide-Bild')
  expect(await claim(both)).toMatchObject([{ native: true }, { native: true, receiptPath: null }])
  files.set(join('/data', 'media', `${id}.png`), Buffer.from('another'))
  expect(await claim([{ image: assetURL }])).toEqual([])
})
