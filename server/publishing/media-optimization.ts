import { createHash } from 'node:crypto'
import { readFile, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import type { OptimizedImage } from '../../src/models/publishing/publication-record.ts'
import { makeFolder } from '../core/library-place.ts'
import { loadSharp } from '../core/load-sharp.ts'

/** Names how upload images are made. Prepared publications are checked against it, so it never changes lightly. */
export const MEDIA_OPTIMIZATION_VERSION = 'jpeg-4:4:4-q92-v1'
const optimizationConcurrency = 4

export function sha256(bytes: Uint8Array): string {
  return createHash('sha256').update(bytes).digest('hex')
}

/** Runs at most so many tasks at once, in the order in which they were asked for. */
function createPool(limit: number): <T>(task: () => Promise<T>) => Promise<T> {
  const waiting: (() => void)[] = []
  let running = 0
  return async (task) => {
    if (running >= limit) await new Promise<void>((resolve) => waiting.push(resolve))
    else running += 1
    try {
      return await task()
    } finally {
      // The place passes on to whoever waits longest.
      const next = waiting.shift()
      if (next) next()
      else running -= 1
    }
  }
}

/** Shared by all sets, so that two of them keep every core busy to the end. */
export const encode = createPool(optimizationConcurrency)

interface ImageSet {
  /** Reviewed slides in their order, and their hashes. */
  sourcePaths: readonly string[]
  sourceHashes: readonly string[]
  outputDir: string
  width: number
  height: number
}

/** Makes the images that are uploaded: a JPEG of each slide where that is smaller than the slide itself. */
export async function optimizeImageSet({
  sourcePaths,
  sourceHashes,
  ...target
}: ImageSet): Promise<OptimizedImage[]> {
  await makeFolder(target.outputDir)
  return Promise.all(
    sourcePaths.map((sourcePath, index) =>
      encode(() =>
        optimizeImage({ ...target, sourcePath, sourceHash: String(sourceHashes[index]), number: index + 1 }),
      ),
    ),
  )
}

interface ImageTask extends Pick<ImageSet, 'outputDir' | 'width' | 'height'> {
  sourcePath: string
  sourceHash: string
  /** Of the slide, from 1. */
  number: number
}

type Encoded = Promise<{ data: Buffer; info: { width: number; height: number } }>

/** By the slide's hash. Of a post that is prepared again, mostly one slide has changed, and encoding takes the time. */
const encodedLast = new Map<string, Encoded>()
const encodedLastLimit = 20

function encodeOnce(sourceHash: string, encodeSlide: () => Encoded): Encoded {
  const encoded = encodedLast.get(sourceHash) ?? encodeSlide()
  // The one that was asked for last is forgotten last.
  encodedLast.delete(sourceHash)
  encodedLast.set(sourceHash, encoded)
  encoded.catch(() => encodedLast.delete(sourceHash))
  const [oldest = ''] = encodedLast.keys()
  if (encodedLast.size > encodedLastLimit) encodedLast.delete(oldest)
  return encoded
}

async function optimizeImage(task: ImageTask): Promise<OptimizedImage> {
  const { sourcePath, sourceHash, outputDir, width, height, number } = task
  const sharp = await loadSharp()
  const source = await readFile(sourcePath)
  const sourceSha256 = sha256(source)
  if (sourceSha256 !== sourceHash.toLowerCase()) {
    throw new AppError(
      `Die unveränderliche Quelle für Slide ${number} stimmt nicht mit dem Nachweis überein.`,
    )
  }
  const { data: jpeg, info } = await encodeOnce(sourceSha256, () =>
    sharp(source)
      .jpeg({ quality: 92, chromaSubsampling: '4:4:4', mozjpeg: true })
      .toBuffer({ resolveWithObject: true }),
  )
  if (info.width !== width || info.height !== height) {
    throw new AppError(`Die Quelle für Slide ${number} hat nicht das erwartete Format.`)
  }
  const common = { sourceSha256, width, height, optimizationVersion: MEDIA_OPTIMIZATION_VERSION }
  if (jpeg.length >= source.length) {
    const { format } = await sharp(source).metadata()
    return {
      path: sourcePath,
      sha256: sourceSha256,
      ...common,
      format: format.toLowerCase(),
      optimized: false,
    }
  }
  const path = join(outputDir, `slide-${number}.jpg`)
  const kept = await writeOnce(path, jpeg, () => acceptExisting(task, path, source))
  return { path, sha256: sha256(kept ?? jpeg), ...common, format: 'jpeg', optimized: true }
}

/** A file of a publication is written once. Gives the bytes that `existing` accepts where there is one already. */
async function writeOnce(
  path: string,
  bytes: Buffer,
  existing: () => Promise<Buffer>,
): Promise<Buffer | undefined> {
  try {
    await writeFile(path, bytes, { flag: 'wx', mode: 0o600, flush: true })
    return undefined
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  }
  const found = await existing()
  return found.equals(bytes) ? bytes : found
}

/** Earlier versions encoded without the size optimisations, under the same name. */
async function acceptExisting(
  { width, height, number }: ImageTask,
  path: string,
  source: Buffer,
): Promise<Buffer> {
  const sharp = await loadSharp()
  const found = await readFile(path)
  const encodings = [true, false].map((mozjpeg) =>
    sharp(source)
      .resize(width, height, { fit: 'fill' })
      .jpeg({ quality: 92, chromaSubsampling: '4:4:4', mozjpeg })
      .toBuffer(),
  )
  if ((await Promise.all(encodings)).some((bytes) => bytes.equals(found))) return found
  throw new AppError(`Das optimierte Bild für Slide ${number} stimmt nicht mit dem Nachweis überein.`)
}

/** Makes sure, before every use, that a stored upload image is still the approved one. */
export async function verifyOptimizedImage(
  image: Pick<OptimizedImage, 'path' | 'sha256' | 'width' | 'height' | 'format'>,
): Promise<{ size: number; format: string; width: number; height: number }> {
  const bytes = await readFile(image.path).catch((cause: unknown) => {
    throw new AppError('Die gespeicherten Bilder stimmen nicht mehr mit der Freigabe überein.', { cause })
  })
  if (sha256(bytes) !== String(image.sha256).toLowerCase()) {
    throw new AppError('Das optimierte Bild stimmt nicht mit der Freigabe überein (Hash-Nachweis ungültig).')
  }
  const sharp = await loadSharp()
  const { width, height, format } = await sharp(bytes).metadata()
  const isStoredFormat = format.toLowerCase() === String(image.format).toLowerCase()
  if (width !== image.width || height !== image.height || !isStoredFormat) {
    throw new AppError('Das optimierte Bild hat nicht das gespeicherte Format.')
  }
  return { size: bytes.length, format, width, height }
}

/** Verifies it, and makes it anew where a failing disk has ruined it: the approved slide gives the very same bytes. */
export async function restoreOptimizedImage(
  image: OptimizedImage,
  sourcePath: string,
  number: number,
): Promise<void> {
  try {
    await verifyOptimizedImage(image)
  } catch (damage) {
    if (!image.optimized) throw damage
    const { path, sourceSha256: sourceHash, width, height } = image
    const outputDir = dirname(path)
    const task = { sourcePath, sourceHash, outputDir, width, height, number }
    await rm(path, { force: true })
    await makeFolder(outputDir)
    await encode(() => optimizeImage(task)).catch(() => {
      throw damage
    })
    await verifyOptimizedImage(image)
  }
}
