import { isRecord, type JsonRecord } from '../core/json.ts'

/** A saved original of a captured post; `index` is the one-based slide number. */
export type ReferenceFile = JsonRecord & { index: number; url: string }

/** The post's saved originals in slide order, without entries that don't name a local file. */
export function referenceFiles(post: JsonRecord | null | undefined): ReferenceFile[] {
  const files = Array.isArray(post?.files) ? post.files : []
  return files.filter(isSavedOriginal).sort((a, b) => a.index - b.index)
}

function isSavedOriginal(file: unknown): file is ReferenceFile {
  return isRecord(file) && typeof file.url === 'string' && /^\/media\/[\w.-]+$/.test(file.url)
}
