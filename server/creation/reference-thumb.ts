/*
 * Keeps a downscaled JPEG of a template's slide on disk and returns its path, or the source path
 * when a step throws.
 */
import { createHash } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { writeFileAtomically } from '../core/atomic-file.ts'
import { loadSharp } from '../core/load-sharp.ts'

const REFERENCE_MAX_SIDE = 768
const quality = 82

/** A small copy of a template's slide, to be drawn after. When none can be made, the original serves. */
export async function referenceThumb(sourcePath: string, data: string): Promise<string> {
  try {
    const { size, mtimeMs } = await stat(sourcePath)
    // The source's size and modification time and the output settings are in the key, so an edited
    // source gets a new file instead of the old copy.
    const key = createHash('sha256')
      .update([sourcePath, size, mtimeMs, REFERENCE_MAX_SIDE, quality].join(':'))
      .digest('hex')
      .slice(0, 32)
    const path = join(data, 'ai/reference-thumbs', `${key}.jpg`)
    const known = await stat(path).catch(() => null)
    // An empty file doesn't count as a copy and is made again.
    if (known && known.size > 0) return path
    const sharp = await loadSharp()
    // rotate without an angle applies the EXIF orientation; flatten fills transparency, which JPEG
    // can't hold.
    const bytes = await sharp(sourcePath)
      .rotate()
      .resize(REFERENCE_MAX_SIDE, REFERENCE_MAX_SIDE, { fit: 'inside', withoutEnlargement: true })
      .flatten({ background: '#ffffff' })
      .jpeg({ quality, mozjpeg: true })
      .toBuffer()
    await writeFileAtomically(path, bytes)
    return path
  } catch {
    return sourcePath
  }
}
