import { readFile, realpath, stat } from 'node:fs/promises'
import { isAbsolute, relative, sep } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import { imageTypeOf } from '../core/image-type.ts'
import { loadSharp } from '../core/load-sharp.ts'

const maxFileBytes = 16_000_000

/**
 * Turns the pictures of a request into data addresses. A path counts only for a picture in the data directory:
 * requests may carry fields of a web page, and no other file of this computer may travel to a provider.
 */
export function readAnalysisImages(images: readonly string[], data: string): Promise<string[]> {
  return Promise.all(
    images.map((image) => (/^data:image\//i.test(image) ? image : readAnalysisImage(image, data))),
  )
}

async function readAnalysisImage(path: string, data: string): Promise<string> {
  const file = await realpath(path).catch(() => {
    throw invalidImage()
  })
  const within = relative(await realpath(data), file)
  if (within === '..' || within.startsWith(`..${sep}`) || isAbsolute(within)) throw invalidImage()
  if ((await stat(file)).size > maxFileBytes) throw new AppError('Das Analysebild ist zu groß.')
  const bytes = await readFile(file)
  const type = imageTypeOf(bytes)
  if (!type) throw invalidImage()
  return dataAddress(bytes, type)
}

function invalidImage(): AppError {
  return new AppError('Ungültiges Analysebild.')
}

/** A picture to draw after, as every provider takes it: captured originals can be WebP. */
export async function readReferenceImage(path: string): Promise<string> {
  try {
    const bytes = await readFile(path)
    const type = imageTypeOf(bytes)
    if (type === 'png' || type === 'jpeg') return dataAddress(bytes, type)
    const sharp = await loadSharp()
    const jpeg = sharp(bytes).flatten({ background: '#fff' }).jpeg({ quality: 92 })
    return dataAddress(await jpeg.toBuffer(), 'jpeg')
  } catch (cause) {
    throw new AppError('Das Referenzbild ist ungültig.', { cause })
  }
}

function dataAddress(bytes: Buffer, type: string): string {
  return `data:image/${type};base64,${bytes.toString('base64')}`
}
