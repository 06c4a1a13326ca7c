import { createHash } from 'node:crypto'
import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { AppError } from '../../../src/models/core/app-error.ts'
import {
  type ApiChannelId,
  CHANNEL_CAPABILITIES,
} from '../../../src/models/publishing/channel-capabilities.ts'
import { makeFolder } from '../../core/library-place.ts'
import { loadSharp } from '../../core/load-sharp.ts'
import { slidesToPdf } from './pdf.ts'

const MAX_SOURCE_BYTES = 8_000_000
const MIN_SOURCE_BYTES = 100
const JPEG_QUALITIES = [90, 84, 76, 68, 60]
const slideUrl = /^data:image\/(?:png|jpeg);base64,([A-Za-z0-9+/]+={0,2})$/

const invalid = (message: string) => new AppError(message, { code: 'invalid' })

const sha256Hex = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex')

interface SourceSlide {
  bytes: Buffer
  hash: string
}

/** The rendered slides of a request, checked before anything is written. */
export async function readSlides(images: readonly unknown[], channel: ApiChannelId): Promise<SourceSlide[]> {
  const { width, height } = CHANNEL_CAPABILITIES[channel].images
  const sources = images.map(decodeImage)
  const sharp = await loadSharp()
  for (const bytes of sources) {
    const size = await sharp(bytes).metadata()
    if (size.width !== width || size.height !== height) {
      throw invalid('Jede Slide muss 1080 × 1920 Pixel haben.')
    }
  }
  const slides = sources.map((bytes) => ({ bytes, hash: sha256Hex(bytes) }))
  if (new Set(slides.map(({ hash }) => hash)).size < slides.length) {
    throw invalid('Doppelte Slides erkannt. Bitte jedes Motiv prüfen.')
  }
  return slides
}

function decodeImage(value: unknown): Buffer {
  const [, base64] = (typeof value === 'string' && slideUrl.exec(value)) || []
  if (!base64) throw invalid('Eine Slide ist kein gerendertes PNG/JPEG.')
  const bytes = Buffer.from(base64, 'base64')
  if (bytes.length < MIN_SOURCE_BYTES || bytes.length > MAX_SOURCE_BYTES) {
    throw invalid('Eine Slide ist zu groß oder leer.')
  }
  return bytes
}

interface WrittenFile {
  name: string
  sha256: string
  bytes: number
  type?: string
}

/** Writes what the channel takes into a folder of this attempt's own. */
export async function writeMedia(
  folder: string,
  sources: readonly Buffer[],
  { channel, format }: { channel: ApiChannelId; format: string },
): Promise<{ jpegs: Buffer[]; pdf: Buffer | null; files: WrittenFile[] }> {
  const isDocument = format === 'document'
  const sent = channel === 'pinterest' && format === 'pin' ? sources.slice(0, 1) : sources
  const maxBytes = isDocument ? Number.POSITIVE_INFINITY : CHANNEL_CAPABILITIES[channel].images.maxBytes
  const jpegs: Buffer[] = []
  for (const source of sent) jpegs.push(await channelJpeg(source, maxBytes))
  const pdf = isDocument ? slidesToPdf(jpegs, { title: 'Radarez' }) : null

  await makeFolder(dirname(folder))
  await mkdir(folder, { mode: 0o700 })
  const files: WrittenFile[] = []
  const write = async (name: string, bytes: Buffer, type?: string) => {
    await writeFile(join(folder, name), bytes, { flag: 'wx', mode: 0o600 })
    files.push({ name, sha256: sha256Hex(bytes), bytes: bytes.length, ...(type ? { type } : {}) })
  }
  for (const [index, jpeg] of jpegs.entries()) await write(`slide-${index + 1}.jpg`, jpeg)
  if (pdf) await write('slides.pdf', pdf, 'application/pdf')
  return { jpegs, pdf, files }
}

/** The best quality that the channel has room for. */
async function channelJpeg(source: Buffer, maxBytes: number): Promise<Buffer> {
  const sharp = await loadSharp()
  for (const quality of JPEG_QUALITIES) {
    const jpeg = await sharp(source)
      .flatten({ background: '#ffffff' })
      .jpeg({ quality, chromaSubsampling: '4:4:4', progressive: false })
      .toBuffer()
    if (jpeg.length <= maxBytes) return jpeg
  }
  throw new AppError('Ein Bild bleibt auch komprimiert über dem Limit des Kanals.', {
    code: 'image-too-large',
  })
}
