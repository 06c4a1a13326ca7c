import { isRecord, type JsonRecord } from '../../src/models/core/json.ts'
import type { DocumentStore } from '../core/document-store.ts'

/** A file name made of post id, slide number and extension, and the post that lists exactly this file. */
export interface CapturedSlide {
  post: JsonRecord
  /** One-based. */
  index: number
  extension: string
}

/** Only a file that its post lists may come back from the shipped copy or from its own old address. */
export function findCapturedSlide(store: Pick<DocumentStore, 'get'>, name: string): CapturedSlide | null {
  const [, postId, number, extension] = /^(\d{8,30})-(\d{1,2})(\.(?:jpe?g|png|webp))$/.exec(name) ?? []
  if (!postId || !extension) return null
  const post = store.get('post', postId)
  const index = Number(number)
  const files = Array.isArray(post?.files) ? post.files : []
  const isListed = files.some(
    (file) => isRecord(file) && file.index === index && file.url === `/media/${name}`,
  )
  return post && isListed ? { post, index, extension } : null
}
