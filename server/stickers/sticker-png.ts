import { readFile, stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import { crc32 } from 'node:zlib'
import { AppError } from '../../src/models/core/app-error.ts'
import { imageTypeOf } from '../core/image-type.ts'
import { loadSharp } from '../core/load-sharp.ts'

export const stickerLimits = Object.freeze({
  maxFileBytes: 12 * 1024 * 1024,
  /** Width times height. */
  maxPixels: 16 * 1024 * 1024,
})

/** From here on a pixel belongs to what people see. */
const visibleAlpha = 32

export interface RgbaPicture {
  data: Uint8Array
  width: number
  height: number
}

/** Ratios are shares of all pixels unless they say otherwise. */
export interface AlphaMetrics {
  width: number
  height: number
  /** Alpha 0. */
  transparentRatio: number
  /** Alpha 255. */
  opaqueRatio: number
  maxAlpha: number
  /** The largest connected shape's share of everything visible. */
  largestComponentRatio: number
  /** The share of the outermost pixels with alpha 0. */
  borderTransparentRatio: number
}

/** A checked picture that may be imported as a sticker. */
export interface StickerPng
  extends Pick<
    AlphaMetrics,
    'width' | 'height' | 'transparentRatio' | 'opaqueRatio' | 'borderTransparentRatio'
  > {
  path: string
}

export function alphaMetrics({ data, width, height }: RgbaPicture): AlphaMetrics {
  const count = width * height
  const seen = new Uint8Array(count)
  let transparent = 0
  let opaque = 0
  let maxAlpha = 0
  let border = 0
  let borderTransparent = 0
  for (let pixel = 0; pixel < count; pixel++) {
    const alpha = data[pixel * 4 + 3]!
    if (alpha === 0) transparent++
    if (alpha === 255) opaque++
    if (alpha > maxAlpha) maxAlpha = alpha
    if (alpha < visibleAlpha) seen[pixel] = 1
    const x = pixel % width
    if (x === 0 || x === width - 1 || pixel < width || pixel >= count - width) {
      border++
      if (alpha === 0) borderTransparent++
    }
  }
  const shapes = shapeSizes(seen, width)
  const visible = shapes.reduce((sum, size) => sum + size, 0)
  return {
    width,
    height,
    transparentRatio: transparent / count,
    opaqueRatio: opaque / count,
    maxAlpha,
    largestComponentRatio: visible ? shapes.reduce((a, b) => Math.max(a, b), 0) / visible : 0,
    borderTransparentRatio: borderTransparent / border,
  }
}

/** Pixels of every connected shape. `seen` marks what belongs to none, and everything in the end. */
function shapeSizes(seen: Uint8Array, width: number): number[] {
  const sizes: number[] = []
  const waiting: number[] = []
  const visit = (pixel: number) => {
    if (seen[pixel] !== 0) return
    seen[pixel] = 1
    waiting.push(pixel)
  }
  for (let start = seen.indexOf(0); start >= 0; start = seen.indexOf(0, start)) {
    let size = 0
    visit(start)
    while (waiting.length > 0) {
      const pixel = waiting.pop()!
      const x = pixel % width
      size++
      if (x > 0) visit(pixel - 1)
      if (x < width - 1) visit(pixel + 1)
      visit(pixel - width)
      visit(pixel + width)
    }
    sizes.push(size)
  }
  return sizes
}

/** Lets only one cut-out shape pass. Size and format are known before anything is decoded. */
export async function validateStickerPNG(path: string): Promise<StickerPng> {
  const bytes = await readSmallFile(
    path,
    'Der Sticker ist keine zulässige PNG-Datei oder überschreitet 12 MB.',
  )
  if (imageTypeOf(bytes) !== 'png') {
    throw new AppError('Sticker müssen als PNG mit echtem Alpha-Kanal vorliegen.')
  }
  if (bytes.length < 24) throw new AppError('Die Sticker-PNG ist unvollständig.')
  const pixels = bytes.readUInt32BE(16) * bytes.readUInt32BE(20)
  if (pixels === 0 || pixels > stickerLimits.maxPixels) {
    throw new AppError('Der Sticker überschreitet 16 Megapixel.')
  }
  const picture = await decodePng(bytes, 'Die Sticker-PNG konnte nicht dekodiert werden.')
  const metrics = alphaMetrics(picture)
  const isIsolated =
    metrics.transparentRatio >= 0.05 &&
    metrics.maxAlpha >= 128 &&
    metrics.borderTransparentRatio >= 0.8 &&
    metrics.largestComponentRatio >= 0.85
  if (!isIsolated) {
    throw new AppError(
      'Der Sticker braucht eine zusammenhängende isolierte Form mit transparentem Alpha-Rand.',
    )
  }
  const { width, height, transparentRatio, opaqueRatio, borderTransparentRatio } = metrics
  return { path: resolve(path), width, height, transparentRatio, opaqueRatio, borderTransparentRatio }
}

/** Lets every cut-out photo pass on which something is left to see, in one piece or several. */
export async function validateCutoutPNG(path: string): Promise<StickerPng> {
  const bytes = await readSmallFile(path, 'Der freigestellte Sticker ist zu groß.')
  if (imageTypeOf(bytes) !== 'png') {
    throw new AppError('Der freigestellte Sticker ist keine PNG-Datei.')
  }
  const { data, width, height } = await decodePng(
    bytes,
    'Der freigestellte Sticker konnte nicht gelesen werden.',
  )
  let transparent = 0
  let visible = 0
  let maxAlpha = 0
  for (let index = 3; index < data.length; index += 4) {
    const alpha = data[index]!
    if (alpha === 0) transparent++
    if (alpha >= visibleAlpha) visible++
    if (alpha > maxAlpha) maxAlpha = alpha
  }
  const count = width * height
  if (maxAlpha < 128 || visible / count < 0.02) {
    throw new AppError('Auf dem Bild wurde kein Motiv zum Freistellen gefunden.')
  }
  return {
    path: resolve(path),
    width,
    height,
    transparentRatio: transparent / count,
    opaqueRatio: visible / count,
    // Trimming leaves a transparent margin all around.
    borderTransparentRatio: 1,
  }
}

async function readSmallFile(path: string, refusal: string): Promise<Buffer> {
  const info = await stat(path).catch(() => null)
  if (!info?.isFile() || info.size > stickerLimits.maxFileBytes) throw new AppError(refusal)
  return readFile(path)
}

async function decodePng(bytes: Buffer, refusal: string): Promise<RgbaPicture> {
  if (!hasIntactChunks(bytes)) throw new AppError(refusal)
  const sharp = await loadSharp()
  try {
    const { data, info } = await sharp(bytes, { limitInputPixels: stickerLimits.maxPixels })
      .toColourspace('srgb')
      .ensureAlpha()
      .raw({ depth: 'uchar' })
      .toBuffer({ resolveWithObject: true })
    return { data, width: info.width, height: info.height }
  } catch (cause) {
    throw new AppError(refusal, { cause })
  }
}

/** Every chunk of a PNG file ends with its checksum; the last one is `IEND`. */
function hasIntactChunks(bytes: Buffer): boolean {
  let start = 8
  while (start + 12 <= bytes.length) {
    const end = start + 8 + bytes.readUInt32BE(start)
    if (end + 4 > bytes.length || crc32(bytes.subarray(start + 4, end)) !== bytes.readUInt32BE(end)) {
      return false
    }
    if (bytes.toString('latin1', start + 4, start + 8) === 'IEND') return true
    start = end + 4
  }
  return false
}
