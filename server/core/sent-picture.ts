import type { IncomingMessage } from 'node:http'
import { setImmediate as others } from 'node:timers/promises'
import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { ImageType } from './image-type.ts'
import { parseBody, readBody } from './reply.ts'

const maxBytes = 12_000_000
/** Decoded at once; whole groups of four characters. */
const pieceCharacters = 256 * 1024

export interface SentPicture {
  type: ImageType
  bytes: Buffer
}

interface PictureRequest {
  input: JsonRecord
  picture: SentPicture
}

/** A picture that a page sends as a data address. Whether it is what it claims to be is not checked yet. */
export function readSentPicture(
  address: unknown,
  { tooLargeStatus }: { tooLargeStatus?: number } = {},
): SentPicture {
  const [, type, content] = /^data:image\/(png|jpeg|webp);base64,([\s\S]+)$/.exec(textForm(address)) ?? []
  if (!type || !content) throw new AppError('Nur PNG, JPEG und WebP sind erlaubt.')
  return checkSize({ type: type as ImageType, bytes: Buffer.from(content, 'base64') }, tooLargeStatus)
}

function checkSize(picture: SentPicture, status?: number): SentPicture {
  if (picture.bytes.length > maxBytes) throw new AppError('Bild maximal 12 MB.', { status })
  return picture
}

let lastPicture: Promise<unknown> = Promise.resolve()

/**
 * Reads a request with a picture in `data`: one after another and piece by piece, so that whoever saves a slideshow
 * needn't wait until a dozen photos are taken in.
 */
export async function readPictureRequest(request: IncomingMessage): Promise<PictureRequest> {
  const sent = await readBody(request)
  const reading = lastPicture.then(() => takeIn(sent))
  lastPicture = reading.catch(() => {})
  return reading
}

async function takeIn(sent: Buffer): Promise<PictureRequest> {
  const address = sent.indexOf('"data:image/')
  const start = address < 0 ? 0 : sent.indexOf(',', address) + 1
  const end = start > 0 ? sent.indexOf('"', start) : 0
  if (end > start) {
    const input = parseBody(Buffer.concat([sent.subarray(0, start), sent.subarray(end)]))
    const [, type] = /^data:image\/(png|jpeg|webp);base64,$/.exec(textForm(input.data)) ?? []
    const bytes = type && (await decode(sent.subarray(start, end)))
    if (bytes) return { input, picture: checkSize({ type: type as ImageType, bytes }) }
  }
  const input = parseBody(sent)
  return { input, picture: readSentPicture(input.data) }
}

/** Null when there is more in it than plain Base64, which only the whole text can tell apart. */
async function decode(text: Buffer): Promise<Buffer | null> {
  const bytes = Buffer.allocUnsafe(Math.ceil((text.length * 3) / 4))
  let length = 0
  for (let at = 0; at < text.length; at += pieceCharacters) {
    const isLast = at + pieceCharacters >= text.length
    const piece = text.toString('latin1', at, Math.min(at + pieceCharacters, text.length))
    const written = bytes.write(piece, length, 'base64')
    if (!isLast && written !== (pieceCharacters * 3) / 4) return null
    length += written
    await others()
  }
  return text.includes('\\') ? null : bytes.subarray(0, length)
}
