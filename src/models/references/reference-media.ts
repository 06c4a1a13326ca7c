import { isRecord, type JsonRecord } from '../core/json.ts'
import { isImageSource } from '../slide/image-source.ts'
import { type ReferenceFile, referenceFiles } from './reference-files.ts'

const MOST_SLIDES = 35

/** The pictures at hand for a captured post: its saved originals, else the small ones taken from a search. */
export function previewFiles(post: JsonRecord | null | undefined): ReferenceFile[] {
  const originals = referenceFiles(post)
  if (originals.length > 0) return originals
  const given = Array.isArray(post?.previewFiles) ? post.previewFiles : []
  return [...given, post?.discoveryPreview].filter(isPreview).sort((a, b) => a.index - b.index)
}

/** How many slides the post has, as far as known. */
export function previewSlideCount(post: JsonRecord | null | undefined): number {
  const count = Number(post?.slideCount)
  if (Number.isInteger(count) && count >= 1 && count <= MOST_SLIDES) return count
  const captured = Array.isArray(post?.slides) ? post.slides.length : 0
  return Math.max(referenceFiles(post).length, captured)
}

/** One picture for every slide that can be shown; the service fetches those that aren't at hand. */
export function slidePreviews(post: JsonRecord | null | undefined): ReferenceFile[] {
  const local = previewFiles(post)
  const count = previewSlideCount(post)
  const id = String(post?.id ?? '')
  if (!/^\d{8,25}$/.test(id) || count <= local.length) return local
  return Array.from({ length: count }, (_, position) => {
    const index = position + 1
    const stored = local.find((file) => file.index === index && file.url.startsWith('/media/'))
    return stored ?? { index, url: `/discover-slide/${id}/${index}` }
  })
}

function isPreview(file: unknown): file is ReferenceFile {
  return isRecord(file) && Number.isInteger(file.index) && Number(file.index) > 0 && isImageSource(file.url)
}
