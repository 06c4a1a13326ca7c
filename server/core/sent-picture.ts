import { AppError } from '../../src/models/core/app-error.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { ImageType } from './image-type.ts'

const maxBytes = 12_000_000

/** A picture that a page sends as a data address. Whether it is what it claims to be is not checked yet. */
export function readSentPicture(
  address: unknown,
  { tooLargeStatus }: { tooLargeStatus?: number } = {},
): { type: ImageType; bytes: Buffer } {
  const [, type, content] = /^data:image\/(png|jpeg|webp);base64,([\s\S]+)$/.exec(textForm(address)) ?? []
  if (!type || !content) throw new AppError('Nur PNG, JPEG und WebP sind erlaubt.')
  const bytes = Buffer.from(content, 'base64')
  if (bytes.length > maxBytes) throw new AppError('Bild maximal 12 MB.', { status: tooLargeStatus })
  return { type: type as ImageType, bytes }
}
