import { messageOf } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { MetricKey, PostMetrics, ResultPlatform } from '../../src/models/results/result-types.ts'
import { type MetricConnection, YOUTUBE_ANALYTICS_SCOPE } from './metric-connections.ts'
import {
  instagramMedia,
  type ListedPost,
  type MetricsById,
  parseInstagramInsights,
  parseInstagramMediaList,
  parseTikTokList,
  parseTikTokVideos,
  parseYoutubeReport,
  parseYoutubeStatistics,
  parseYoutubeVideos,
  youtubeItems,
} from './platform-answers.ts'
import { classifyProviderError, ProviderError, providerError } from './provider-errors.ts'
import { countOf, dayOf, instagramCodeFromUrl, metricsOf } from './result-records.ts'

// The numbers of the brand's own posts, read through each platform's own interface.

const MAX_SYNC_POSTS = 100
/** Each post costs Instagram a request of its own, so only the newest are asked for in detail. */
const INSTAGRAM_INSIGHTS_NEWEST = 30
const INSIGHTS_AT_ONCE = 3
const REQUEST_LIMIT_MS = 20_000
const MAX_REPORT_IDS = 500

const TIKTOK = 'https://open.tiktokapis.com/v2'
const INSTAGRAM = 'https://graph.instagram.com'
const YOUTUBE = 'https://www.googleapis.com/youtube/v3'
const YOUTUBE_ANALYTICS = 'https://youtubeanalytics.googleapis.com/v2'

const TIKTOK_NUMBERS = 'id,view_count,like_count,comment_count,share_count,create_time'
const INSIGHTS = 'views,likes,comments,shares,saved'

const PROVIDES: Record<ResultPlatform, MetricKey[]> = {
  tiktok: ['views', 'likes', 'comments', 'shares'],
  instagram: ['views', 'likes', 'comments', 'shares', 'saves'],
  youtube: ['views', 'likes', 'comments'],
}

function hasYoutubeAnalyticsScope(connection: MetricConnection | null): boolean {
  return connection?.grantedScopes?.includes(YOUTUBE_ANALYTICS_SCOPE) ?? false
}

/** The numbers that a platform gives through this connection. */
export function providedMetrics(platform: ResultPlatform, connection: MetricConnection | null): MetricKey[] {
  const hasReport = platform === 'youtube' && hasYoutubeAnalyticsScope(connection)
  return hasReport ? [...PROVIDES.youtube, 'shares'] : PROVIDES[platform]
}

/** A post whose numbers are asked for. */
interface AskedPost {
  platformId: string
  publishedAt: string | null
}

/** By the platform's id of a post. Those that it doesn't know are absent. */
export type Measured = Map<string, { metrics: PostMetrics; source: string }>

export interface AccountList {
  rows: ListedPost[]
  /** Whether these are all posts of the account. */
  complete: boolean
  limit: number
  insights?: { requested: number; received: number; stoppedBy: 'rate-limited' | null }
  /** What the account is called now, where its platform says so. */
  handle?: string
}

interface ProvidersOptions {
  token: (connection: MetricConnection) => Promise<string>
  fetchImpl?: typeof fetch
  timeoutMs?: number
  instagramInsightsNewest?: number
  maxPosts?: number
}

interface MetricProvider {
  measure(posts: readonly AskedPost[], connection: MetricConnection): Promise<Measured>
  list(connection: MetricConnection): Promise<AccountList>
}

export type MetricProviders = Record<ResultPlatform, MetricProvider>

function groupsOf<T>(items: readonly T[], size: number): T[][] {
  return Array.from({ length: Math.ceil(items.length / size) }, (_, index) =>
    items.slice(index * size, (index + 1) * size),
  )
}

function distinctPosts(rows: readonly ListedPost[]): ListedPost[] {
  const seen = new Set<string>()
  return rows.filter(({ platformId }) => {
    if (!platformId || seen.has(platformId)) return false
    seen.add(platformId)
    return true
  })
}

/** A channel names the list of its uploads even when it has none, and then YouTube doesn't find it. */
const hasNoUploads = (error: unknown) => error instanceof ProviderError && error.reason === 'playlistNotFound'

/**
 * Instagram gives no numbers of a post from before the account was a professional one, nor of one that hardly anybody
 * has seen. The latter has the code of a missing permission.
 */
const hasNoInsights = (error: unknown) =>
  error instanceof ProviderError && (error.reason === '2108006' || /not enough viewers/i.test(error.message))

const withSource = (
  metrics: MetricsById,
  source: string,
): [string, { metrics: PostMetrics; source: string }][] =>
  [...metrics].map(([id, values]) => [id, { metrics: values, source }])

export function createMetricProviders({
  token,
  fetchImpl = fetch,
  timeoutMs = REQUEST_LIMIT_MS,
  instagramInsightsNewest = INSTAGRAM_INSIGHTS_NEWEST,
  maxPosts = MAX_SYNC_POSTS,
}: ProvidersOptions): MetricProviders {
  async function callOnce(
    address: string,
    query: Record<string, string>,
    init: RequestInit = {},
  ): Promise<JsonRecord> {
    const signal = AbortSignal.timeout(timeoutMs)
    let response: Response
    let answer: unknown
    try {
      const limits = { redirect: 'error', signal } as const
      response = await fetchImpl(`${address}?${new URLSearchParams(query)}`, { ...init, ...limits })
      answer = await response.json().catch(() => null)
      signal.throwIfAborted()
    } catch (error) {
      if (signal.aborted) throw new ProviderError('Platform request timed out', { code: 'timeout' })
      throw error
    }
    const { status: httpStatus } = response
    if (httpStatus === 401) throw new ProviderError('reauth', { code: 'reauth', httpStatus })
    if (httpStatus === 429) throw new ProviderError('rate-limited', { code: 'rate-limited', httpStatus })
    // A success that can't be read is none: an empty list would put every known post away.
    if (response.ok && isRecord(answer)) return answer
    const { error } = recordOf(answer)
    if (error) throw providerError(recordOf(error), httpStatus)
    throw new ProviderError(`HTTP ${httpStatus}`, { code: 'http', httpStatus })
  }

  /** After a year of posts it takes hundreds of requests, and one that a platform stumbled over would fail them all. */
  const call: typeof callOnce = (...request) =>
    callOnce(...request).catch((error) => {
      const hasStumbled = error instanceof ProviderError && Number(error.httpStatus) >= 500
      if (!hasStumbled) throw error
      return callOnce(...request)
    })

  const bearer = (access: string) => ({ Authorization: `Bearer ${access}` })

  const askTiktok = (access: string, path: string, query: Record<string, string>, body: object) =>
    call(`${TIKTOK}/video/${path}/`, query, {
      method: 'POST',
      headers: { ...bearer(access), 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    })

  const tiktok: MetricProvider = {
    async measure(posts, connection) {
      const access = await token(connection)
      const measured: Measured = new Map()
      for (const group of groupsOf(posts, 20)) {
        const filters = { video_ids: group.map(({ platformId }) => platformId) }
        const answer = await askTiktok(access, 'query', { fields: TIKTOK_NUMBERS }, { filters })
        for (const [id, entry] of withSource(parseTikTokVideos(answer), 'tiktok-display-api')) {
          measured.set(id, entry)
        }
      }
      return measured
    },

    async list(connection) {
      const access = await token(connection)
      const fields = `${TIKTOK_NUMBERS},title,video_description,share_url,cover_image_url`
      const rows: ListedPost[] = []
      let cursor: number | undefined
      let complete = true
      for (let page = 0; page < Math.ceil(maxPosts / 20) && rows.length < maxPosts; page++) {
        const from = cursor === undefined ? {} : { cursor }
        const query = { fields, max_count: '20', ...(cursor === undefined ? {} : { cursor: String(cursor) }) }
        const answer = await askTiktok(access, 'list', query, { max_count: 20, ...from })
        rows.push(...parseTikTokList(answer))
        const { has_more, cursor: next } = recordOf(answer.data)
        complete = has_more !== true || next === undefined || next === null
        if (complete) break
        cursor = Number(next)
      }
      const distinct = distinctPosts(rows)
      return {
        rows: distinct.slice(0, maxPosts),
        complete: complete && distinct.length <= maxPosts,
        limit: maxPosts,
      }
    },
  }

  const askInstagram = (access_token: string, path: string, query: Record<string, string>) =>
    call(`${INSTAGRAM}/${path}`, { ...query, access_token })

  /** A number that Instagram lacks of one kind of post costs it all others. It says which one that is. */
  async function insightsOf(
    access: string,
    mediaId: string,
    metric: string,
  ): Promise<ReturnType<typeof parseInstagramInsights>> {
    try {
      return parseInstagramInsights(await askInstagram(access, `${mediaId}/insights`, { metric }))
    } catch (error) {
      const [, lacking] = /\bsupport the (\w+) metric\b/.exec(messageOf(error)) ?? []
      const all = metric.split(',')
      const others = all.filter((name) => name !== lacking)
      if (others.length === 0 || others.length === all.length) throw error
      return insightsOf(access, mediaId, others.join())
    }
  }

  /** Some posts have no reach, and then refuse every other number, too. */
  async function insightsWithReach(access: string, mediaId: string) {
    try {
      return await insightsOf(access, mediaId, 'views,reach,likes,comments,shares,saved')
    } catch (error) {
      if (classifyProviderError(error).status !== 'error') throw error
      return insightsOf(access, mediaId, INSIGHTS)
    }
  }

  /** Fills in what the list alone doesn't tell. */
  async function addInsights(access: string, rows: ListedPost[]): Promise<AccountList['insights']> {
    const newest = [...rows]
      .sort((a, b) => ((a.publishedAt ?? '') < (b.publishedAt ?? '') ? 1 : -1))
      .slice(0, instagramInsightsNewest)
    const waiting = [...newest]
    let received = 0
    let stoppedBy: 'rate-limited' | null = null
    let failure: unknown

    async function work(): Promise<void> {
      for (let row = waiting.shift(); row; row = waiting.shift()) {
        try {
          const { reach, ...values } = await insightsWithReach(access, row.mediaId ?? '')
          const { likes, comments } = row.metrics
          row.metrics = { ...values, likes: values.likes ?? likes, comments: values.comments ?? comments }
          row.reach = reach
          row.insights = 'ok'
          received++
        } catch (error) {
          const { status, code } = classifyProviderError(error)
          const isOfAccount = status !== 'error' || code === 'personal-account'
          if (!isOfAccount || hasNoInsights(error)) {
            row.insights = 'unavailable'
            continue
          }
          waiting.length = 0
          if (status === 'rate-limited') stoppedBy = status
          else failure ??= error
        }
      }
    }
    await Promise.all(Array.from({ length: INSIGHTS_AT_ONCE }, work))
    if (failure) throw failure
    return { requested: newest.length, received, stoppedBy }
  }

  const instagram: MetricProvider = {
    async measure(posts, connection) {
      const access = await token(connection)
      const answer = await askInstagram(access, 'me/media', {
        fields: 'id,permalink,timestamp',
        limit: '100',
      })
      const mediaIds = new Map(
        instagramMedia(answer).map(({ id, permalink }) => [instagramCodeFromUrl(permalink), textForm(id)]),
      )
      const measured: Measured = new Map()
      for (const { platformId } of posts) {
        const mediaId = mediaIds.get(platformId)
        if (!mediaId) continue
        try {
          const metrics = metricsOf(await insightsOf(access, mediaId, INSIGHTS))
          measured.set(platformId, { metrics, source: 'instagram-graph-insights' })
        } catch (error) {
          if (!hasNoInsights(error)) throw error
        }
      }
      return measured
    },

    async list(connection) {
      const access = await token(connection)
      const fields =
        'id,caption,media_type,media_product_type,permalink,timestamp,like_count,comments_count,thumbnail_url,media_url'
      const found: ListedPost[] = []
      let after = ''
      let complete = true
      for (let page = 0; page < Math.ceil(maxPosts / 25) + 1 && found.length < maxPosts; page++) {
        const query = { fields, limit: '50', ...(after ? { after } : {}) }
        const answer = await askInstagram(access, 'me/media', query)
        found.push(...parseInstagramMediaList(answer))
        const { next, cursors } = recordOf(answer.paging)
        after = textForm(recordOf(cursors).after)
        complete = !next || !after
        if (complete) break
      }
      const distinct = distinctPosts(found)
      const rows = distinct.slice(0, maxPosts)
      return {
        rows,
        complete: complete && distinct.length <= maxPosts,
        limit: maxPosts,
        insights: await addInsights(access, rows),
        handle: await askInstagram(access, 'me', { fields: 'username' }).then(
          ({ username }) => textForm(username),
          () => '',
        ),
      }
    },
  }

  const askYoutube = (access: string, path: string, query: Record<string, string>) =>
    call(`${YOUTUBE}/${path}`, query, { headers: bearer(access) })

  const youtube: MetricProvider = {
    async measure(posts, connection) {
      const access = await token(connection)
      const measured: Measured = new Map()
      for (const group of groupsOf(posts, 50)) {
        const id = group.map(({ platformId }) => platformId).join(',')
        const statistics = parseYoutubeStatistics(
          await askYoutube(access, 'videos', { part: 'statistics', id }),
        )
        for (const [video, entry] of withSource(statistics, 'youtube-data-api')) measured.set(video, entry)
      }
      if (!hasYoutubeAnalyticsScope(connection) || posts.length === 0) return measured

      const times = posts.map(({ publishedAt }) => publishedAt).filter((time) => time !== null)
      const ids = posts.slice(0, MAX_REPORT_IDS).map(({ platformId }) => platformId)
      const report = await call(
        `${YOUTUBE_ANALYTICS}/reports`,
        {
          ids: 'channel==MINE',
          startDate: times.sort()[0]?.slice(0, 10) ?? '2020-01-01',
          endDate: dayOf(Date.now()),
          metrics: 'views,likes,comments,shares',
          dimensions: 'video',
          filters: `video==${ids.join(',')}`,
        },
        { headers: bearer(access) },
      )
      for (const [video, { shares }] of parseYoutubeReport(report)) {
        const metrics = { ...(measured.get(video)?.metrics ?? metricsOf({})), shares: countOf(shares) }
        measured.set(video, { metrics, source: 'youtube-data-api+analytics' })
      }
      return measured
    },

    async list(connection) {
      const access = await token(connection)
      const empty = { rows: [], complete: true, limit: maxPosts }
      const channels = await askYoutube(access, 'channels', { part: 'contentDetails', mine: 'true' })
      const items = youtubeItems(channels)
      // A Google account may have several.
      const channel = items.find(({ id }) => id === connection.accountId) ?? items[0]
      if (!channel) return empty
      if (connection.accountId && connection.accountId !== channel.id) {
        throw new ProviderError('account-mismatch', { code: 'account-mismatch' })
      }
      const playlistId = textForm(recordOf(recordOf(channel.contentDetails).relatedPlaylists).uploads)
      if (!playlistId) return empty

      const ids = new Set<string>()
      let pageToken = ''
      let complete = true
      for (let page = 0; page < Math.ceil(maxPosts / 50) + 1 && ids.size < maxPosts; page++) {
        const query = {
          part: 'contentDetails',
          playlistId,
          maxResults: '50',
          ...(pageToken ? { pageToken } : {}),
        }
        const answer: JsonRecord = await askYoutube(access, 'playlistItems', query).catch((error) => {
          if (ids.size === 0 && hasNoUploads(error)) return { items: [] }
          throw error
        })
        for (const { contentDetails } of youtubeItems(answer)) {
          const id = textForm(recordOf(contentDetails).videoId)
          if (id) ids.add(id)
        }
        pageToken = textForm(answer.nextPageToken)
        complete = !pageToken
        if (complete) break
      }

      const newest = [...ids].slice(0, maxPosts)
      const videos = new Map<string, ListedPost>()
      for (const group of groupsOf(newest, 50)) {
        const query = {
          part: 'statistics,contentDetails,snippet,status',
          id: group.join(','),
          maxResults: '50',
        }
        for (const row of parseYoutubeVideos(await askYoutube(access, 'videos', query))) {
          videos.set(row.platformId, row)
        }
      }
      return {
        // A deleted video is still in the playlist for a while.
        rows: newest.flatMap((id) => videos.get(id) ?? []),
        complete: complete && ids.size <= maxPosts,
        limit: maxPosts,
      }
    },
  }

  return { tiktok, instagram, youtube }
}
