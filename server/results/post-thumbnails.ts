import { parseWebAddress } from '../../src/models/core/web-address.ts'
import { belongsToWorkspace } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { readUpTo } from '../core/read-up-to.ts'
import type { MetricObservation } from './result-records.ts'

// The interface shows pictures of its own address only, so the covers of imported posts come through here.

const KEEP_MS = 21_600_000
const MAX_PICTURES = 150
const MAX_BYTES = 2_097_152
const TYPES: readonly string[] = ['image/jpeg', 'image/png', 'image/webp', 'image/gif']
/** Where the platforms keep their pictures; each name stands for its subdomains, too. */
const HOSTS = [
  'ytimg.com',
  'googleusercontent.com',
  'cdninstagram.com',
  'fbcdn.net',
  'tiktokcdn(?:-[a-z]+)?.com',
  'ibyteimg.com',
].map((host) => new RegExp(`(?:^|\\.)${host.replaceAll('.', '\\.')}$`))

export interface Thumbnail {
  contentType: string
  body: Buffer
  at: number
}

interface ThumbnailOptions {
  store: DocumentStore
  now: () => number
  fetchImpl?: typeof fetch
  timeoutMs?: number
}

function safeThumbnailUrl(value: unknown): string | null {
  const url = parseWebAddress(value)
  if (url?.protocol !== 'https:' || url.username || url.password || url.port) return null
  return HOSTS.some((host) => host.test(url.hostname)) ? url.href : null
}

export function createPostThumbnails({ store, now, fetchImpl = fetch, timeoutMs = 8000 }: ThumbnailOptions) {
  const pictures = new Map<string, Thumbnail>()

  async function fetchPicture(url: string): Promise<Thumbnail | null> {
    const response = await fetchImpl(url, {
      redirect: 'error',
      headers: { Accept: TYPES.toReversed().join(',') },
      signal: AbortSignal.timeout(timeoutMs),
    })
    const contentType = (response.headers.get('content-type') ?? '').split(';', 1)[0]!.trim().toLowerCase()
    const isTooLong = Number(response.headers.get('content-length')) > MAX_BYTES
    if (!response.ok || !TYPES.includes(contentType) || isTooLong) {
      await response.body?.cancel()
      return null
    }
    const body = await readUpTo(response.body, MAX_BYTES)
    return body?.length ? { contentType, body, at: now() } : null
  }

  /** Null when there is no picture, whatever the reason. */
  return async (workspaceId: string, id: string): Promise<Thumbnail | null> => {
    const observation = id ? store.get<MetricObservation>('metric-observation', id) : null
    if (!observation || observation.archived || !belongsToWorkspace(observation, workspaceId)) return null
    const url = safeThumbnailUrl(observation.thumbnailUrl)
    if (!url) return null
    const key = `${id}\n${url}`
    const known = pictures.get(key)
    if (known && now() - known.at < KEEP_MS) return known
    const picture = await fetchPicture(url).catch(() => null)
    if (!picture) return null
    pictures.set(key, picture)
    for (const oldest of pictures.keys()) {
      if (pictures.size <= MAX_PICTURES) break
      pictures.delete(oldest)
    }
    return picture
  }
}
