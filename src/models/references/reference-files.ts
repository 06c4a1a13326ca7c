import { isRecord, type JsonRecord, listOf } from '../core/json.ts'
import { textForm } from '../core/text.ts'
import { parseWebAddress } from '../core/web-address.ts'

/** A saved original of a captured post; `index` is the one-based slide number. */
export type ReferenceFile = JsonRecord & { index: number; url: string }

/** The post's saved originals in slide order, without entries that don't name a local file. */
export function referenceFiles(post: JsonRecord | null | undefined): ReferenceFile[] {
  const files = Array.isArray(post?.files) ? post.files : []
  return files.filter(isSavedOriginal).sort((a, b) => a.index - b.index)
}

/** Whether slides of the post are known of which no original is saved yet: a search or a link keeps only the first. */
export function lacksOriginals(post: JsonRecord | null | undefined): boolean {
  return referenceFiles(post).length < Math.max(1, listOf(post?.slides).length)
}

/** What stays the same when the platform serves one picture from another host or in another size. */
export function slideImageKey(url: unknown): string {
  const address = textForm(url)
  const lastSegment = parseWebAddress(address)?.pathname.split('/').at(-1)
  return lastSegment === undefined ? address : (lastSegment.split('~')[0] ?? '')
}

function isSavedOriginal(file: unknown): file is ReferenceFile {
  return isRecord(file) && typeof file.url === 'string' && /^\/media\/[\w.-]+$/.test(file.url)
}

/** A picture of a captured post, as it was saved. */
export function isOriginalImage(image: unknown): boolean {
  return typeof image === 'string' && /^\/media\/\d+-\d+\.\w+$/.test(image)
}
