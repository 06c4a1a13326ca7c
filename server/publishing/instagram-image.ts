import { crc32 } from 'node:zlib'
import { zlibSync } from 'fflate'
import { AppError } from '../../src/models/core/app-error.ts'
import { loadSharp } from '../core/load-sharp.ts'

// Instagram takes 4:5. A reviewed 9:16 slide is fitted whole into it, on the colour of its own corners.

const source = { width: 1080, height: 1920 }
const target = { width: 1080, height: 1350 }

interface Box {
  width: number
  height: number
  x: number
  y: number
}

/** Where a picture lies when it is fitted whole into a frame. */
export function containGeometry(
  width: number,
  height: number,
  targetWidth: number,
  targetHeight: number,
): Box {
  if (![width, height, targetWidth, targetHeight].every((side) => Number.isInteger(side) && side > 0)) {
    throw new AppError('Ungültiges Bildformat.')
  }
  const scale = Math.min(targetWidth / width, targetHeight / height)
  const box = { width: Math.round(width * scale), height: Math.round(height * scale) }
  return {
    ...box,
    x: Math.floor((targetWidth - box.width) / 2),
    y: Math.floor((targetHeight - box.height) / 2),
  }
}

const box = containGeometry(source.width, source.height, target.width, target.height)

/** The pixels of a reviewed slide: red, green, blue and alpha, row by row. */
async function readSlide(bytes: Uint8Array): Promise<Buffer> {
  const sharp = await loadSharp()
  const picture = sharp(bytes)
  const metadata = await picture.metadata().catch(() => null)
  if (metadata?.format !== 'png') {
    throw new AppError('Das freigegebene Quellbild muss eine PNG-Datei sein.')
  }
  if (metadata.width !== source.width || metadata.height !== source.height) {
    throw new AppError('Das freigegebene Quellformat muss 1080 × 1920 sein.')
  }
  return picture.toColourspace('srgb').ensureAlpha().raw({ depth: 'uchar' }).toBuffer()
}

/** The mean of the four corners. */
function cornerColor(pixels: Uint8Array): [red: number, green: number, blue: number] {
  const last = source.width - 1
  const bottom = (source.height - 1) * source.width
  const corners = [0, last, bottom, bottom + last]
  const mean = (channel: number) =>
    Math.round(corners.reduce((sum, pixel) => sum + Number(pixels[pixel * 4 + channel]), 0) / 4)
  return [mean(0), mean(1), mean(2)]
}

/** The 4:5 picture of a new publication. It is stored, so its bytes need not come out the same again. */
export async function renderInstagramImage(bytes: Uint8Array): Promise<Buffer> {
  const sharp = await loadSharp()
  const pixels = await readSlide(bytes)
  const [r, g, b] = cornerColor(pixels)
  return sharp(pixels, { raw: { ...source, channels: 4 } })
    .resize(box.width, box.height, { fit: 'fill', kernel: 'lanczos3' })
    .extend({
      left: box.x,
      right: target.width - box.width - box.x,
      background: { r, g, b, alpha: 1 },
    })
    .png()
    .toBuffer()
}

/**
 * The 4:5 picture of a publication that was prepared before such pictures were stored: the same slide always gives
 * the same bytes, on every computer and with every version of the image library.
 */
export async function instagramImage(bytes: Uint8Array): Promise<Buffer> {
  const pixels = await readSlide(bytes)
  const background = [...cornerColor(pixels), 255]
  const picture = new Uint8Array(target.width * target.height * 4)
  for (let at = 0; at < picture.length; at += 4) picture.set(background, at)
  for (let y = 0; y < box.height; y += 1) {
    const sy = (y * (source.height - 1)) / (box.height - 1)
    const y0 = Math.floor(sy)
    const y1 = Math.min(y0 + 1, source.height - 1)
    const fy = sy - y0
    for (let x = 0; x < box.width; x += 1) {
      const sx = (x * (source.width - 1)) / (box.width - 1)
      const x0 = Math.floor(sx)
      const x1 = Math.min(x0 + 1, source.width - 1)
      const fx = sx - x0
      const corners = [
        y0 * source.width + x0,
        y0 * source.width + x1,
        y1 * source.width + x0,
        y1 * source.width + x1,
      ]
      const [p00, p10, p01, p11] = corners.map((pixel) => pixel * 4) as [number, number, number, number]
      const to = ((y + box.y) * target.width + x + box.x) * 4
      for (let channel = 0; channel < 4; channel += 1) {
        const sample = (at: number) => Number(pixels[at + channel])
        // The order of these products is part of the result.
        const value =
          sample(p00) * (1 - fx) * (1 - fy) +
          sample(p10) * fx * (1 - fy) +
          sample(p01) * (1 - fx) * fy +
          sample(p11) * fx * fy
        picture[to + channel] = Math.floor(value + 0.5)
      }
    }
  }
  return encodePng(picture)
}

/** Stored hashes were made over this very form: unfiltered rows and a compression that is the same everywhere. */
function encodePng(pixels: Uint8Array): Buffer {
  const rowBytes = target.width * 4
  const rows = new Uint8Array((rowBytes + 1) * target.height)
  for (let y = 0; y < target.height; y += 1) {
    rows.set(pixels.subarray(y * rowBytes, (y + 1) * rowBytes), y * (rowBytes + 1) + 1)
  }
  const header = Buffer.alloc(13)
  header.writeUInt32BE(target.width, 0)
  header.writeUInt32BE(target.height, 4)
  header.set([8, 6], 8)
  return Buffer.concat([
    Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]),
    chunk('IHDR', header),
    chunk('IDAT', zlibSync(rows, { level: 6 })),
    chunk('IEND', new Uint8Array()),
  ])
}

function chunk(name: string, data: Uint8Array): Buffer {
  const body = Buffer.concat([Buffer.from(name, 'latin1'), data])
  const framed = Buffer.alloc(body.length + 8)
  framed.writeUInt32BE(data.length, 0)
  framed.set(body, 4)
  framed.writeUInt32BE(crc32(body), body.length + 4)
  return framed
}
