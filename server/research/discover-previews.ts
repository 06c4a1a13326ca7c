import { type JsonRecord, listOf, recordOf } from '../../src/models/core/json.ts'
import { isFiniteNumber } from '../../src/models/core/numbers.ts'
import { textForm } from '../../src/models/core/text.ts'
import { type ReferenceFile, referenceFiles } from '../../src/models/references/reference-files.ts'
import type { DocumentStore } from '../core/document-store.ts'
import type { FileVersion } from '../core/http-cache.ts'
import type { SlideFiles, SlideMedia } from './slide-files.ts'

const workersAtOnce = 4
const queueLength = 100

type StoredPost = JsonRecord & { id: string }

export interface PreviewMedia extends SlideMedia {
  thumbnailer: {
    thumbnail(source: string, info: FileVersion, width: 720, options: { background: true }): Promise<unknown>
  }
}

export interface DiscoverPreviews {
  /** Fetches the first picture of new posts before anybody looks at them, those with most views first. */
  queue(posts: readonly StoredPost[]): void
  /** The first picture of a post that is on this computer. */
  existing(post: JsonRecord): Promise<ReferenceFile | null>
}

interface DiscoverPreviewsOptions {
  store: DocumentStore
  slides: SlideFiles
  media: () => PreviewMedia
}

/** Cards paint at once, without the worker having opened a single post. */
export function createDiscoverPreviews({ store, slides, media }: DiscoverPreviewsOptions): DiscoverPreviews {
  const waiting: StoredPost[] = []
  // For good: a picture that can't be had is not asked for again and again.
  const tried = new Set<string>()
  let running = 0

  function isWanted(post: StoredPost): boolean {
    const stored = store.get('post', post.id) ?? post
    const hasPicture = referenceFiles(stored).length > 0 || Boolean(stored.discoveryPreview)
    const source = listOf(stored.slides)[0] || recordOf(post.raw).previewImageURL
    return post.type === 'photo' && !hasPicture && Boolean(source) && !tried.has(keyOf(post))
  }

  async function prepare(post: StoredPost): Promise<void> {
    const stored = store.get<StoredPost>('post', post.id) ?? post
    if (listOf(stored.slides).length > 0) {
      const file = await slides.file(stored, 1, { background: true })
      if (file) await media().thumbnailer.thumbnail(file.path, file.info, 720, { background: true })
      return
    }
    const { bytes, ext } = await media().download(textForm(recordOf(post.raw).previewImageURL))
    const name = `${post.id}-discovery-preview${ext}`
    await media().store.write(name, bytes)
    const current = store.get<StoredPost>('post', post.id)
    if (!current) return
    const discoveryPreview = { index: 1, url: `/media/${name}`, source: 'search-card' }
    store.put('post', { ...current, discoveryPreview })
  }

  function startNext(): void {
    while (running < workersAtOnce) {
      const post = waiting.shift()
      if (!post) return
      running++
      prepare(post)
        // A card without a picture says so itself.
        .catch(() => {})
        .finally(() => {
          running--
          startNext()
        })
    }
  }

  return {
    queue(posts) {
      const views = (post: StoredPost) => (isFiniteNumber(post.views) ? post.views : 0)
      for (const post of posts.toSorted((a, b) => views(b) - views(a))) {
        if (waiting.length >= queueLength) break
        if (!isWanted(post)) continue
        tried.add(keyOf(post))
        waiting.push(post)
      }
      startNext()
    },
    async existing(post) {
      const files = [...referenceFiles(post), recordOf(post.discoveryPreview) as ReferenceFile]
      for (const file of files) if (file.url && (await slides.stored(file.url))) return file
      return null
    },
  }
}

/** Another search may bring another address, so it tries once more. */
function keyOf(post: StoredPost): string {
  return `${textForm(recordOf(post.raw).researchJobId)}:${post.id}`
}
