import { createHash } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { writeFileAtomically } from '../core/atomic-file.ts'
import { loadSharp } from '../core/load-sharp.ts'

const maxEdge = 896
const jpegQuality = 80
/** Part of every file's name: a smaller copy made in another way is another file. */
const recipe = 'reference-input-896-q80-v4'

interface AnalysisInput {
  /** A saved original. */
  path: string
  bytes: Buffer
  data: string
  signal?: AbortSignal
}

/**
 * The picture that a model is shown of an original: the original itself when it is small, else a smaller copy that
 * keeps the lettering sharp. Returns its path.
 */
export async function analysisInput({ path, bytes, data, signal }: AnalysisInput): Promise<string> {
  signal?.throwIfAborted()
  const sharp = await loadSharp()
  const { width, height, hasAlpha } = await sharp(bytes).metadata()
  if (Math.max(width, height) <= maxEdge) return path

  const name = createHash('sha256').update(recipe).update(bytes).digest('hex')
  const copy = join(data, 'ai/reference-inputs', `${name}.${hasAlpha ? 'png' : 'jpg'}`)
  if (await isUsable(copy)) return copy
  const small = sharp(bytes)
    .rotate()
    .resize({ width: maxEdge, height: maxEdge, fit: 'inside', withoutEnlargement: true })
  const encoded = hasAlpha
    ? small.png({ compressionLevel: 3 })
    : small.jpeg({ quality: jpegQuality, chromaSubsampling: '4:4:4' })
  const smaller = await encoded.toBuffer()
  if (smaller.length >= bytes.length) return path
  signal?.throwIfAborted()
  await writeFileAtomically(copy, smaller)
  return copy
}

async function isUsable(copy: string): Promise<boolean> {
  if (!(await stat(copy).catch(() => null))) return false
  const sharp = await loadSharp()
  const size = await sharp(copy)
    .metadata()
    .catch(() => null)
  return size !== null && Math.max(size.width, size.height) <= maxEdge
}
