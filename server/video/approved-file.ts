import { readFile } from 'node:fs/promises'
import { AppError } from '../../src/models/core/app-error.ts'
import { recordOf } from '../../src/models/core/json.ts'
import { PICTURES_GONE } from '../../src/models/publishing/publication-issues.ts'

/** A file of an approved post. Without it, only its slideshow can be posted anew. */
export function readApproved(path: string): Promise<Buffer> {
  return readFile(path).catch((cause) => {
    throw recordOf(cause).code === 'ENOENT' ? new AppError(PICTURES_GONE, { cause }) : cause
  })
}
