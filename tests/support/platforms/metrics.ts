import { createHash } from 'node:crypto'

// The parts of TikTok's, Instagram's and YouTube's own interfaces that give numbers, as their documentation
// describes them, and the relay that exchanges tokens. They refuse what the real ones refuse.

export type MetricsPlatform = 'tiktok' | 'instagram' | 'youtube'

/** One post as its platform remembers it. A number that is left out is one that the platform doesn't give. */
export interface MeasuredPost {
  id: string
  platform: MetricsPlatform
  title: string
  publishedAt: string
  views: number
  likes?: number
  comments?: number
  shares?: number
  saves?: number
  reach?: number
  /** Seconds; of YouTube videos. */
  seconds?: number
  /** On YouTube, also until the time that it was given there. */
  isPrivate?: boolean
  /** From before the account on Instagram was a professional one. */
  isEarly?: boolean
  /** Fewer than five people have seen it: Instagram keeps its numbers back. */
  isUnseen?: boolean
  /** Instagram has no numbers of it just now, and says so by leaving them out. */
  isDelayed?: boolean
}

/** What goes wrong with every request to a platform. */
export type MetricsMood =
  | 'signed-out'
  | 'busy'
  | 'silent'
  /** The computer has no network. */
  | 'unreachable'
  | 'garbled'
  | 'beside-the-point'
  /** Every other request fails, and would be answered if it were made again. */
  | 'stumbling'
  /** Its owner has made the account private, which no professional one can be: Instagram lists its posts without numbers. */
  | 'made-private'
  | undefined

export const RELAY = 'https://radarez.example/api/metrics/oauth'
export const YOUTUBE_CHANNEL = 'UCloma12345'
const TOKENS: Record<string, MetricsPlatform> = { 'tt-1': 'tiktok', 'ig-1': 'instagram', 'yt-1': 'youtube' }
const HOSTS: Record<string, MetricsPlatform> = {
  'open.tiktokapis.com': 'tiktok',
  'graph.instagram.com': 'instagram',
  'www.googleapis.com': 'youtube',
  'youtubeanalytics.googleapis.com': 'youtube',
}
const TIKTOK_FIELDS =
  'id create_time cover_image_url share_url video_description duration height width title embed_html embed_link like_count comment_count share_count view_count'

class Refusal extends Error {
  readonly status: number
  readonly body: object
  constructor(status: number, body: object) {
    super(JSON.stringify(body))
    this.status = status
    this.body = body
  }
}

interface Call {
  url: URL
  path: string
  query: URLSearchParams
  headers: Headers
  method: string
  // biome-ignore lint/suspicious/noExplicitAny: whatever was sent
  body: any
}

export function createMetricsPlatforms() {
  const posts: MeasuredPost[] = []
  /** Method, host and path of every request. */
  const calls: string[] = []
  const moods: Partial<Record<MetricsPlatform | 'relay', MetricsMood>> = {}
  /** What the account is called on Instagram. */
  const account = { username: 'loma' }
  /** Good for one renewal each. */
  let renewal = 'renew-1'
  let access = 'tt-1'

  const of = (platform: MetricsPlatform) =>
    posts
      .filter((post) => post.platform === platform)
      .sort((a, b) => (a.publishedAt < b.publishedAt ? 1 : -1))
  const need = (condition: unknown, status: number, body: object) => {
    if (!condition) throw new Refusal(status, body)
  }

  // TikTok: everything is a POST, and the fields must be named in the address.
  function tiktok({ path, query, headers, method, body }: Call): object {
    const refuse = (code: string, status = 400) => ({ error: { code, message: code, log_id: '1' }, status })
    const isSignedIn = headers.get('authorization') === `Bearer ${access}`
    need(isSignedIn, 401, refuse('access_token_invalid'))
    if (path === '/v2/user/info/') {
      const user = { open_id: 'open-1', display_name: 'Loma', avatar_url: 'https://p16.tiktokcdn.com/a.jpg' }
      return { data: { user }, error: { code: 'ok', message: '', log_id: '1' } }
    }
    need(
      method === 'POST' && headers.get('content-type') === 'application/json',
      400,
      refuse('invalid_params'),
    )
    const fields = (query.get('fields') ?? '').split(',')
    need(
      fields.every((field) => TIKTOK_FIELDS.split(' ').includes(field)),
      400,
      refuse('invalid_params'),
    )
    const video = ({ id, title, publishedAt, views, likes, comments, shares }: MeasuredPost) => {
      const all: Record<string, unknown> = {
        id,
        title,
        video_description: title,
        create_time: Date.parse(publishedAt) / 1000,
        share_url: `https://www.tiktok.com/@loma/photo/${id}?utm_campaign=client_share`,
        cover_image_url: `https://p16-sign.tiktokcdn-us.com/${id}.jpeg`,
        view_count: views,
        like_count: likes,
        comment_count: comments,
        share_count: shares,
      }
      return Object.fromEntries(fields.map((field) => [field, all[field]]))
    }
    const ok = { code: 'ok', message: '', log_id: '1' }
    if (path === '/v2/video/query/') {
      const ids: string[] = body.filters.video_ids
      need(ids.length <= 20, 400, refuse('invalid_params'))
      return {
        data: {
          videos: of('tiktok')
            .filter(({ id }) => ids.includes(id))
            .map(video),
        },
        error: ok,
      }
    }
    need(path === '/v2/video/list/' && body.max_count <= 20, 400, refuse('invalid_params'))
    const start = body.cursor ?? 0
    need(typeof start === 'number', 400, refuse('invalid_params'))
    const end = start + body.max_count
    const all = of('tiktok')
    return {
      data: { videos: all.slice(start, end).map(video), cursor: end, has_more: end < all.length },
      error: ok,
    }
  }

  // Instagram: the token travels in the address; one unknown number refuses them all.
  function instagram({ path, query, method }: Call): object {
    const refuse = (code: number, message: string) => ({ error: { message, type: 'OAuthException', code } })
    need(query.get('access_token') === 'ig-1', 400, refuse(190, 'Error validating access token'))
    need(method === 'GET', 400, refuse(100, 'Unsupported method'))
    if (path === '/me') return { user_id: '178414', ...account, profile_picture_url: '' }
    const mediaId = (post: MeasuredPost) =>
      `1784${createHash('md5').update(post.id).digest('hex').slice(0, 6)}`
    if (path === '/me/media') {
      const limit = Number(query.get('limit') ?? 25)
      const start = Number(query.get('after') ?? 0)
      const all = of('instagram')
      const fields = (query.get('fields') ?? 'id').split(',')
      const data = all.slice(start, start + limit).map((post) => {
        const media: Record<string, unknown> = {
          id: mediaId(post),
          // Only whoever runs an account's page as well gets the "@" of those that it mentions.
          caption: `${post.title.replaceAll('@', '')}\n\n#calm`,
          media_type: 'CAROUSEL_ALBUM',
          media_product_type: 'FEED',
          media_url: 'https://scontent.cdninstagram.com/a.jpg',
          permalink: `https://www.instagram.com/p/${post.id}/`,
          timestamp: post.publishedAt.replace('.000Z', '+0000'),
          like_count: post.likes,
          comments_count: post.comments,
        }
        return Object.fromEntries(fields.map((field) => [field, media[field]]))
      })
      const after = String(start + limit)
      const next =
        start + limit < all.length ? { next: `https://graph.instagram.com/me/media?after=${after}` } : {}
      return { data, paging: { cursors: { before: String(start), after }, ...next } }
    }
    const post = of('instagram').find((each) => path === `/${mediaId(each)}/insights`)
    if (!post) throw new Refusal(400, refuse(100, 'Unsupported get request.'))
    const early = refuse(100, 'Invalid parameter')
    need(!post.isEarly, 400, { error: { ...early.error, error_subcode: 2108006 } })
    need(!post.isUnseen, 400, refuse(10, '(#10) Not enough viewers for the media to show insights'))
    if (post.isDelayed) return { data: [] }
    const { views, reach, likes, comments, shares, saves } = post
    const known: Record<string, number | undefined> = { views, reach, likes, comments, shares, saved: saves }
    const names = (query.get('metric') ?? '').split(',')
    const unknown = names.find((name) => known[name] === undefined)
    const refusal = `(#100) The Media Insights API does not support the ${unknown} metric for this media product type.`
    need(unknown === undefined, 400, refuse(100, refusal))
    return { data: names.map((name) => ({ name, period: 'lifetime', values: [{ value: known[name] }] })) }
  }

  // YouTube: numbers come as text, and what somebody hides isn't there at all.
  function youtube({ path, query, headers }: Call): object {
    const refuse = (code: number, reason: string) => ({
      error: { code, message: reason, errors: [{ message: reason, domain: 'global', reason }] },
    })
    need(headers.get('authorization') === 'Bearer yt-1', 401, refuse(401, 'authError'))
    need(Number(query.get('maxResults') ?? 5) <= 50, 400, refuse(400, 'invalidValue'))
    const all = of('youtube')
    if (path === '/youtube/v3/channels') {
      // The same Google account has a second channel.
      const items = ['UCother', YOUTUBE_CHANNEL].map((id) => {
        const uploads = id.replace('UC', 'UU')
        return { id, contentDetails: { relatedPlaylists: { likes: '', uploads } } }
      })
      return { kind: 'youtube#channelListResponse', items }
    }
    if (path === '/youtube/v3/playlistItems') {
      // A channel has this list only while it has a video, and names it all the same.
      need(
        query.get('playlistId') === YOUTUBE_CHANNEL.replace('UC', 'UU') && all.length > 0,
        404,
        refuse(404, 'playlistNotFound'),
      )
      const start = Number(query.get('pageToken') ?? 0)
      const end = start + Number(query.get('maxResults') ?? 5)
      const items = all.slice(start, end).map(({ id }) => ({ contentDetails: { videoId: id } }))
      return { items, ...(end < all.length ? { nextPageToken: String(end) } : {}) }
    }
    need(path === '/youtube/v3/videos', 404, refuse(404, 'notFound'))
    const ids = (query.get('id') ?? '').split(',')
    need(ids.length <= 50, 400, refuse(400, 'invalidFilters'))
    const parts = (query.get('part') ?? '').split(',')
    const items = all
      .filter(({ id }) => ids.includes(id))
      .map(({ id, title, publishedAt, views, likes, comments, seconds = 30, isPrivate }) => {
        const text = (value: number | undefined) => (value === undefined ? {} : String(value))
        const statistics = {
          viewCount: String(views),
          ...(likes === undefined ? {} : { likeCount: text(likes) }),
          ...(comments === undefined ? {} : { commentCount: text(comments) }),
        }
        const thumbnails = { medium: { url: `https://i.ytimg.com/vi/${id}/mqdefault.jpg` } }
        const whole: Record<string, object> = {
          statistics,
          contentDetails: { duration: `PT${seconds}S` },
          snippet: { title, publishedAt, thumbnails },
          status: { privacyStatus: isPrivate ? 'private' : 'public' },
        }
        return { id, ...Object.fromEntries(parts.map((part) => [part, whole[part]])) }
      })
    return { items }
  }

  /** Has the clients' secrets; exchanges codes and renews tokens. */
  function relay({ path, body }: Call): object {
    // Instagram renews a living token with itself.
    if (path.endsWith('/instagram/token') || (path.endsWith('/instagram/refresh') && body.access_token)) {
      return {
        access_token: 'ig-1',
        expires_in: 5_184_000,
        scope: 'instagram_business_basic,instagram_business_manage_insights',
      }
    }
    need(path.startsWith('/api/metrics/oauth/tiktok/') && body.client_key === 'key-1', 400, {})
    if (path.endsWith('/refresh')) {
      need(body.refresh_token === renewal, 401, { error: 'invalid_grant' })
      renewal = `renewed-${calls.length}`
      access = `tt-renewed-${calls.length}`
    }
    return {
      access_token: access,
      refresh_token: renewal,
      expires_in: 86_400,
      scope: 'user.info.basic,video.list',
    }
  }

  const answers = { tiktok, instagram, youtube }

  async function fetchImpl(address: string | URL | Request, init: RequestInit = {}): Promise<Response> {
    const url = new URL(String(address))
    if (!HOSTS[url.hostname] && !url.href.startsWith(RELAY)) return fake.pictures(url.href)
    const platform = HOSTS[url.hostname]
    const { method = 'GET', body, signal } = init
    calls.push(`${method} ${url.hostname}${url.pathname}`)
    // A request takes its time, so that others can come in between.
    await new Promise((resolve) => setTimeout(resolve, 1))
    const mood = moods[platform ?? 'relay']
    if (mood === 'silent') {
      return new Promise((_resolve, reject) =>
        signal?.addEventListener('abort', () => reject(signal.reason), { once: true }),
      )
    }
    if (mood === 'unreachable') throw new TypeError('fetch failed')
    if (mood === 'garbled') return new Response('<html>Come back later</html>')
    if (mood === 'beside-the-point') return Response.json({ message: 'Come back later' })
    if (mood === 'stumbling' && calls.length % 2 === 1) {
      return Response.json(
        { error: { code: 2, message: 'Please retry your request later.' } },
        { status: 500 },
      )
    }
    if (mood === 'busy') {
      const error = { code: platform === 'instagram' ? 80002 : 4, message: 'Too many calls' }
      return Response.json({ error }, { status: 400 })
    }
    if (mood === 'made-private' && url.pathname.endsWith('/insights')) {
      const error = {
        code: 10,
        type: 'OAuthException',
        message: '(#10) The user is not an Instagram Business',
      }
      return Response.json({ error }, { status: 400 })
    }
    const call: Call = {
      url,
      path: url.pathname,
      query: url.searchParams,
      headers: new Headers(mood === 'signed-out' ? {} : init.headers),
      method,
      body: body ? JSON.parse(String(body)) : undefined,
    }
    if (mood === 'signed-out') call.query.delete('access_token')
    try {
      return Response.json(platform ? answers[platform](call) : relay(call))
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
      return Response.json(error.body, { status: error.status })
    }
  }

  const fake = {
    posts,
    calls,
    moods,
    account,
    /** The hosts of covers. */
    pictures: (_address: string): Response => new Response(null, { status: 404 }),
    fetchImpl: fetchImpl as typeof fetch,
    tokenOf: (platform: MetricsPlatform) =>
      platform === 'tiktok'
        ? access
        : (Object.entries(TOKENS).find(([, owner]) => owner === platform)?.[0] ?? ''),
    remove(id: string): void {
      posts.splice(
        posts.findIndex((post) => post.id === id),
        1,
      )
    },
  }
  return fake
}
