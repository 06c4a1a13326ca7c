import { messageOf } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord, listOf } from '../../src/models/core/json.ts'
import { clamp } from '../../src/models/core/numbers.ts'
import { MAX_SLIDES } from '../../src/models/drafts/slide-mapping.ts'
import { type ReferenceFile, slideImageKey } from '../../src/models/references/reference-files.ts'
import type { DocumentStore } from '../core/document-store.ts'
import type { ImageDownload } from './image-download.ts'
import { isSafeMediaName, type MediaStore } from './media-store.ts'

const downloadsAtOnce = 3
const storedExtensions = ['.jpg', '.webp', '.png', '.jpeg']

type CapturedPost = JsonRecord & { id: string }

export interface StoredPostImages {
  files: ReferenceFile[]
  errors: { index: number; error: string }[]
}

/** Saves the slides of a captured post, at most `limit` of them, and notes on the post what was saved. */
export type StorePostImages = (post: CapturedPost, limit?: number) => Promise<StoredPostImages>

interface PostImagesOptions {
  store: DocumentStore
  media: MediaStore
  imageDownload: ImageDownload
  now?: () => string
}

export function createPostImages({
  store,
  media,
  imageDownload,
  now = () => new Date().toISOString(),
}: PostImagesOptions): StorePostImages {
  const isStored = async (name: string) => isSafeMediaName(name) && (await media.has(name))

  async function saveSlide(postId: string, index: number, address: unknown): Promise<string> {
    for (const extension of storedExtensions) {
      const name = `${postId}-${index}${extension}`
      if (await isStored(name)) return name
    }
    const { bytes, ext } = await imageDownload(String(address))
    const name = `${postId}-${index}${ext}`
    await media.write(name, bytes)
    return name
  }

  return async (post, limit = MAX_SLIDES) => {
    const before = store.get<CapturedPost>('post', post.id)
    const known = filesByIndex(before ?? post)
    const count = clamp(Math.trunc(limit) || 0, 0, MAX_SLIDES)
    const addresses = listOf(post.slides).slice(0, count)
    const saved: ReferenceFile[] = []
    const errors: StoredPostImages['errors'] = []

    const waiting = addresses.entries()
    async function work(): Promise<void> {
      for (const [position, address] of waiting) {
        const index = position + 1
        try {
          const file = known.get(index)
          if (file && (await isStored(file.url.split('/').at(-1) ?? ''))) continue
          saved.push({ index, url: `/media/${await saveSlide(post.id, index, address)}` })
        } catch (error) {
          errors.push({ index, error: messageOf(error) })
        }
      }
    }
    await Promise.all(Array.from({ length: Math.min(downloadsAtOnce, addresses.length) }, work))
    errors.sort((a, b) => a.index - b.index)

    // The post may have been captured again while its pictures arrived: that capture is kept, and a
    // picture counts only where it still shows the same slide.
    const current = store.get<CapturedPost>('post', post.id)
    const wasRemoved = before !== null && current === null
    const target = current ?? post
    const files = filesByIndex(target)
    const currentAddresses = listOf(target.slides)
    for (const file of saved) {
      const address = currentAddresses[file.index - 1]
      if (slideImageKey(address) === slideImageKey(addresses[file.index - 1])) files.set(file.index, file)
    }
    const ordered = [...files.values()].sort((a, b) => a.index - b.index)
    if (!wasRemoved) {
      store.put('post', { ...target, files: ordered, downloadErrors: errors, imagesCapturedAt: now() })
    }
    return { files: ordered, errors }
  }
}

function filesByIndex(post: JsonRecord): Map<number, ReferenceFile> {
  const files = listOf(post.files).filter(
    (file): file is ReferenceFile => isRecord(file) && typeof file.url === 'string',
  )
  return new Map(files.map((file) => [Number(file.index), file]))
}
