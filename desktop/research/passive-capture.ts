import type { WebContents } from 'electron'
import { isRecord, type JsonRecord, recordOf, recordsOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { parseWebAddress } from '../../src/models/core/web-address.ts'
import type { SearchDataState } from '../../src/models/research/worker-host.ts'
import { TIKTOK_ORIGIN } from '../window/addresses.ts'
import { type ApiItem, itemsFrom } from './api-items.ts'

// What the platform answers to its own page is read along: nothing is asked for that the page didn't ask for itself.

const MAX_ITEMS = 4000
const MAX_KEYWORDS = 40
const MAX_IDS_OF_KEYWORD = 600
const MAX_GRID_ROWS = 60
/** The platform signs its pictures' addresses for some hours. Then only the page of their post has new ones. */
const SLIDES_LAST_MS = 60 * 60_000

const API_PATH =
  /^https:\/\/(?:www\.)?tiktok\.com\/api\/(?:post\/item_list|creator\/item_list|recommend\/item_list|user\/post|search(?:\/[a-z_]+){1,2})\//i

type StoredItem = ApiItem & { observedAt: string }

interface SearchEntry {
  ids: string[]
  hasMore: boolean
  version: number
  at: string
}

interface GridRow {
  id: string
  views: number
  createTime: number | null
  pinned?: true
}

export interface ResearchApiStore {
  /** Returns the number of posts in the answer. */
  ingest(body: unknown, address: string, pageHandle?: string): number
  /** Completes what was read off a page. */
  enrich(reading: unknown, address: string): unknown
  searchState(keyword: string): SearchDataState | null
  /** A page that is loaded anew lists its search, or its creator's posts, from the beginning. */
  beginPage(address: string): void
  size(): number
  /** A creator's latest posts, in the order of their profile. */
  latest(handle: string): GridRow[]
}

/** Whether a profile's posts came in their own order; null for any other answer. */
export function profileOrder(address: string): 'latest' | 'sorted' | null {
  const url = parseWebAddress(address)
  if (!url || !/\/api\/(?:post|creator)\/item_list\//.test(url.pathname)) return null
  const query = new URLSearchParams(url.search)
  const orders = ['post_item_list_request_type', 'sortType', 'sort_type'].map((name) => query.get(name))
  return (orders.find(Boolean) ?? '0') === '0' ? 'latest' : 'sorted'
}

const profileOf = ({ pathname }: URL): string | undefined =>
  /^\/@([\w.]+)\/?$/.exec(pathname)?.[1]?.toLowerCase()

const keyOf = (keyword: unknown): string => textForm(keyword).trim().toLowerCase()

/** Puts the entry in the newest place and drops the oldest ones. */
function keepNewest<Value>(map: Map<string, Value>, key: string, value: Value, most: number): void {
  map.delete(key)
  map.set(key, value)
  for (const oldest of map.keys()) {
    if (map.size <= most) break
    map.delete(oldest)
  }
}

export function createResearchApiStore({
  now = () => new Date().toISOString(),
}: {
  now?: () => string
} = {}): ResearchApiStore {
  const items = new Map<string, StoredItem>()
  const searches = new Map<string, SearchEntry>()
  const grids = new Map<string, GridRow[]>()
  let version = 0

  function noteSearch(keyword: string, found: readonly ApiItem[], body: JsonRecord, at: string): void {
    const known = searches.get(keyword)?.ids ?? []
    const ids = [...new Set([...known, ...found.map(({ id }) => id)])].slice(-MAX_IDS_OF_KEYWORD)
    // An empty list may be a refusal. It then names the check that it wants, as `verify_check`.
    const isRefused = /_check$/.test(textForm(recordOf(body.search_nil_info).search_nil_type))
    const isLast = body.has_more === 0 || body.has_more === false || body.hasMore === false
    const hasMore = isRefused || !isLast
    keepNewest(searches, keyword, { ids, hasMore, version: ++version, at }, MAX_KEYWORDS)
  }

  function noteGrid(found: readonly ApiItem[], pageHandle: string): void {
    const creator = found.find(({ handle }) => handle)?.handle ?? pageHandle.toLowerCase()
    if (!creator) return
    const rows = new Map((grids.get(creator) ?? []).map((row) => [row.id, row]))
    for (const { id, handle, views, createTime, pinned } of found) {
      if (rows.has(id) || (handle && handle !== creator)) continue
      rows.set(id, { id, views, createTime, ...(pinned ? { pinned } : {}) })
    }
    grids.set(creator, [...rows.values()].slice(0, MAX_GRID_ROWS))
  }

  function itemOf(post: JsonRecord): StoredItem | undefined {
    const item = items.get(postIdOf(post))
    if (!item || Date.parse(now()) - Date.parse(item.observedAt) < SLIDES_LAST_MS) return item
    const { slides, ...lasting } = item
    return lasting
  }

  /** Posts that the search has named but that the page hasn't drawn yet. */
  function missingPosts(address: URL, posts: readonly JsonRecord[]): JsonRecord[] {
    if (!/^\/search(?:\/|$)/.test(address.pathname)) return []
    const shown = new Set(posts.map(postIdOf))
    const ids = searches.get(keyOf(address.searchParams.get('q')))?.ids ?? []
    return ids.flatMap((id) => {
      const item = items.get(id)
      // Some names fit into no address that can be read here, and one such post would have all others refused.
      if (!item?.photo || !/^[\w.]+$/.test(item.handle) || shown.has(id)) return []
      return {
        url: `${TIKTOK_ORIGIN}/@${item.handle}/photo/${id}`,
        caption: item.caption,
        ...(item.hashtags ? { hashtags: item.hashtags } : {}),
        type: 'photo',
        slides: [],
        raw: { foundIn: 'search-data' },
      }
    })
  }

  return {
    ingest(body, address, pageHandle = '') {
      const found = itemsFrom(body)
      const at = now()
      for (const item of found) keepNewest(items, item.id, { ...item, observedAt: at }, MAX_ITEMS)
      const url = parseWebAddress(address)
      if (url?.pathname.includes('/api/search/')) {
        const keyword = keyOf(new URLSearchParams(url.search).get('keyword'))
        if (keyword) noteSearch(keyword, found, recordOf(body), at)
      }
      if (profileOrder(address) === 'latest' && found.length > 0) noteGrid(found, pageHandle)
      return found.length
    },

    enrich(reading, address) {
      if (!isRecord(reading) || !Array.isArray(reading.posts) || !URL.canParse(address)) return reading
      const url = new URL(address)
      const read = recordsOf(reading.posts)
      const posts = reading.blocked ? read : [...read, ...missingPosts(url, read)]
      const handle = profileOf(url)
      const rows = handle && url.origin === TIKTOK_ORIGIN ? grids.get(handle) : undefined
      return {
        ...reading,
        posts: posts.map((post) => completePost(post, itemOf(post))),
        ...(rows
          ? {
              apiBaseline: rows.map(({ id, views, pinned }) => ({
                id,
                views,
                ...(pinned ? { pinned } : {}),
              })),
            }
          : {}),
      }
    },

    searchState(keyword) {
      const entry = searches.get(keyOf(keyword))
      return entry ? { version: entry.version, hasMore: entry.hasMore, count: entry.ids.length } : null
    },
    beginPage(address) {
      const url = new URL(address)
      searches.delete(keyOf(url.searchParams.get('q')))
      grids.delete(profileOf(url) ?? '')
    },
    size: () => items.size,
    latest: (handle) => grids.get(handle.toLowerCase()) ?? [],
  }
}

const postIdOf = ({ url }: JsonRecord): string =>
  /\/(?:photo|video)\/(\d{8,25})(?!\d)/.exec(textForm(url))?.[1] ?? ''

function completePost(post: JsonRecord, item: StoredItem | undefined): JsonRecord {
  if (!item) return post
  const { observedAt, createTime, slides, cover, views, caption } = item
  const raw: JsonRecord = { ...recordOf(post.raw) }
  const completed: JsonRecord = { ...post, raw }
  for (const name of ['views', 'likes', 'comments', 'shares', 'saves'] as const) {
    if (item[name] === null) continue
    completed[name] = String(item[name])
    raw[`${name}MetricKind`] = 'tiktok-data'
    raw[`${name}ObservedAt`] = observedAt
  }
  Object.assign(raw, { viewMetricKind: 'tiktok-data', viewObservedAt: observedAt, views: String(views) })
  if (createTime) {
    raw.createTime = createTime
    completed.postedAt ||= new Date(createTime * 1000).toISOString()
  }
  if (caption) completed.caption = caption
  if (item.pinned) raw.pinned = true
  if (slides) {
    raw.slideCount = slides.length
    if (!Array.isArray(post.slides) || post.slides.length === 0) {
      completed.slides = slides
      Object.assign(raw, { slidesSource: 'tiktok-data', orderVerified: true })
    }
  }
  if (cover) raw.previewImageURL ||= cover
  if (item.photo && (!post.type || post.type === 'unknown')) completed.type = 'photo'
  return completed
}

/**
 * Reads along from now on, and returns what ends that. Where a page can't be listened to, its own counters have to do.
 */
export function attachResearchApiCapture(
  page: Pick<WebContents, 'debugger'>,
  store: Pick<ResearchApiStore, 'ingest'>,
  pageHandle: () => string,
): () => void {
  const channel = page.debugger as WebContents['debugger'] | undefined
  const awaited = new Map<string, string>()

  async function take(requestId: string, address: string): Promise<void> {
    const { body, base64Encoded } = recordOf(
      await channel?.sendCommand('Network.getResponseBody', { requestId }),
    )
    const text = base64Encoded ? Buffer.from(textForm(body), 'base64').toString() : textForm(body)
    store.ingest(JSON.parse(text), address, pageHandle())
  }

  function hear(_event: unknown, method: string, params: JsonRecord): void {
    const requestId = textForm(params.requestId)
    if (method === 'Network.responseReceived') {
      const { url, mimeType } = recordOf(params.response)
      const isJson = !mimeType || textForm(mimeType).toLowerCase().includes('json')
      if (API_PATH.test(textForm(url)) && isJson) awaited.set(requestId, textForm(url))
      return
    }
    if (method !== 'Network.loadingFinished' && method !== 'Network.loadingFailed') return
    const address = awaited.get(requestId)
    awaited.delete(requestId)
    if (address && method === 'Network.loadingFinished') take(requestId, address).catch(() => {})
  }

  try {
    if (!channel) return () => {}
    if (!channel.isAttached()) channel.attach('1.3')
    channel.on('message', hear)
    channel
      .sendCommand('Network.enable', { maxResourceBufferSize: 4_194_304, maxTotalBufferSize: 16_777_216 })
      .catch(() => {})
    return () => channel.off('message', hear)
  } catch {
    return () => {}
  }
}
