import { createHash, randomBytes } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import type { FetchImpl } from '../../server/publishing/channels/api-client.ts'

// Bluesky, Pinterest and LinkedIn on this computer. They refuse what the real ones refuse.

export const BLUESKY_DID = 'did:plc:abcdefghijklmnopqrstuvwx'
export const APP_PASSWORD = 'abcd-efgh-ijkl-mnop'
export const PINTEREST_SCOPES = 'boards:read,boards:write,pins:read,pins:write,user_accounts:read'

/** What goes wrong with a request: an answer in place of the real one, or a line that breaks. */
export type Disturbance =
  | { status: number; body?: object | string; headers?: Record<string, string> }
  /** Nothing arrives. */
  | 'cut-before'
  /** The platform does its work, and its answer is lost. */
  | 'cut-after'
  | 'silent-after'
  /** The answer waits for it. */
  | Promise<unknown>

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
  /** Method, host and path. */
  name: string
  query: URLSearchParams
  request: IncomingMessage
  bytes: Buffer
}

interface Answer {
  status?: number
  headers?: Record<string, string>
  body?: object | string
}

const graphemes = new Intl.Segmenter()
const isWithin = (text: unknown, limit: number) =>
  text === undefined || (typeof text === 'string' && [...text].length <= limit)

interface Facet {
  index: { byteStart: number; byteEnd: number }
  features: { uri?: string; tag?: string }[]
}

/** Links and hashtags cover just what they name. */
function areRight(facets: readonly Facet[], text: string): boolean {
  const bytes = Buffer.from(text)
  return facets.every(({ index: { byteStart, byteEnd }, features }) => {
    const covered = bytes.subarray(byteStart, byteEnd).toString()
    return features.every(({ uri, tag }) => covered === (uri ?? `#${tag}`) && [...(tag ?? '')].length <= 64)
  })
}

/** LinkedIn cuts a text at the first mark of its own that isn't meant as one. */
const asLinkedinShows = (text: string) =>
  text.replace(/(?<!\\)(?:\\\\)*(?:[|{}@[\]()<>*_~]|#(?![\p{L}\p{N}])).*/su, '').replace(/\\(.)/gs, '$1')

const isJpeg = (bytes: Buffer) => bytes[0] === 0xff && bytes[1] === 0xd8

/** How each one says that it has had enough. LinkedIn names no limit beforehand. */
const limits = {
  bluesky: { headers: 'ratelimit', body: { error: 'RateLimitExceeded', message: 'Rate Limit Exceeded' } },
  pinterest: {
    headers: 'x-ratelimit',
    body: { code: 8, message: 'You have exceeded your rate limit. Try again later.' },
  },
  linkedin: {
    headers: '',
    body: {
      status: 429,
      code: 'TOO_MANY_REQUESTS',
      message: 'Resource level throttle limit for calls to this resource is reached.',
    },
  },
}

export async function startApiPlatforms() {
  /** Everything that stands in an account. */
  // biome-ignore lint/suspicious/noExplicitAny: tests read straight into what was posted
  const posts: { channel: string; body: any }[] = []
  const calls: string[] = []
  const disturbances = new Map<string, Disturbance>()
  const blobs = new Map<string, Buffer>()
  const assets = new Map<string, { bytes?: Buffer; asked: number }>()
  const pinterest = { scope: PINTEREST_SCOPES, count: 1 }
  /** What still lets somebody in. Each sign-in gets its own, and the earlier ones stay good. */
  const logins = {
    bluesky: new Set([APP_PASSWORD]),
    pinterest: new Set(['pin-1', 'renew-1']),
    linkedin: new Set(['li-token']),
  }
  const state = {
    did: BLUESKY_DID,
    handle: 'anna.bsky.social',
    isBlueskyActive: true,
    pinterest,
    pinterestId: '77',
    member: 'member-1',
    /** How many more requests each platform takes before its window ends. */
    left: { bluesky: 100_000, pinterest: 100_000, linkedin: 100_000 },
    /** How often LinkedIn is asked about a picture before it is done with it. */
    readsUntilProcessed: 1,
  }

  const need = (condition: unknown, status: number, body: object) => {
    if (!condition) throw new Refusal(status, body)
  }
  const bearer = ({ request }: Call) => request.headers.authorization?.replace(/^Bearer /, '')
  const json = ({ request, bytes }: Call) => {
    need(request.headers['content-type'] === 'application/json', 415, { message: 'JSON expected' })
    return JSON.parse(bytes.toString())
  }
  const findPost = (key: unknown) => posts.find(({ body }) => body.rkey && body.rkey === key)
  function blueskyLogin(password: string): Answer {
    const { did, handle, isBlueskyActive: active } = state
    const status = active ? {} : { status: 'deactivated' }
    return { body: { did, handle, accessJwt: 'jwt', refreshJwt: `refresh ${password}`, active, ...status } }
  }
  const blueskySession = (call: Call) => need(bearer(call) === 'jwt', 401, { error: 'InvalidToken' })
  const pinterestSession = (call: Call) =>
    need(logins.pinterest.has(bearer(call) ?? ''), 401, { code: 2, message: 'Authentication failed.' })
  const linkedinSession = (call: Call) =>
    need(logins.linkedin.has(bearer(call) ?? ''), 401, {
      code: 'INVALID_ACCESS_TOKEN',
      serviceErrorCode: 65600,
    })
  const linkedinVersion = (call: Call) => {
    linkedinSession(call)
    need(call.request.headers['linkedin-version'] === '202610', 426, { code: 'NONEXISTENT_VERSION' })
    need(call.request.headers['x-restli-protocol-version'] === '2.0.0', 400, { code: 'BAD_PROTOCOL' })
  }
  const asset = (urn: string) => {
    const found = assets.get(urn)
    if (!found) throw new Refusal(404, { code: 'NOT_FOUND' })
    return found
  }

  const routes: [RegExp, (call: Call, match: string[]) => Answer][] = [
    [
      /^POST bsky\.social\/xrpc\/com\.atproto\.server\.createSession$/,
      (call) => {
        const { identifier, password } = json(call)
        const isRight = [state.handle, state.did].includes(identifier) && logins.bluesky.has(password)
        need(isRight, 401, { error: 'AuthenticationRequired', message: 'Invalid identifier or password' })
        return blueskyLogin(password)
      },
    ],
    [
      /^POST bsky\.social\/xrpc\/com\.atproto\.server\.refreshSession$/,
      (call) => {
        need(call.bytes.length === 0, 400, { error: 'InvalidRequest' })
        const [, password = ''] = /^refresh (.+)$/.exec(bearer(call) ?? '') ?? []
        // It ends with the app password that it came from.
        need(logins.bluesky.has(password), 400, { error: 'ExpiredToken', message: 'Token has been revoked' })
        return blueskyLogin(password)
      },
    ],
    [
      /^POST bsky\.social\/xrpc\/com\.atproto\.repo\.uploadBlob$/,
      (call) => {
        blueskySession(call)
        const mimeType = call.request.headers['content-type']
        need(mimeType === 'image/jpeg' && isJpeg(call.bytes), 400, { error: 'InvalidRequest' })
        const $link = createHash('sha256').update(call.bytes).digest('hex')
        blobs.set($link, call.bytes)
        return { body: { blob: { $type: 'blob', ref: { $link }, mimeType, size: call.bytes.length } } }
      },
    ],
    [
      /^POST bsky\.social\/xrpc\/com\.atproto\.repo\.createRecord$/,
      (call) => {
        blueskySession(call)
        const body = json(call)
        need(state.isBlueskyActive, 401, { error: 'AccountDeactivated', message: 'Account is deactivated' })
        const { text, embed, $type, createdAt, facets = [] } = body.record
        const images: { image: { ref: { $link: string } }; alt: unknown }[] = embed.images
        const isValid =
          body.repo === state.did &&
          $type === body.collection &&
          !Number.isNaN(Date.parse(createdAt)) &&
          /^[a-z2-7]{13}$/.test(body.rkey) &&
          Buffer.byteLength(text) <= 3000 &&
          [...graphemes.segment(text)].length <= 300 &&
          areRight(facets, text) &&
          images.length <= 4 &&
          images.every(({ image, alt }) => {
            const size = blobs.get(image.ref.$link)?.length
            return typeof alt === 'string' && size !== undefined && size <= 2_000_000
          })
        need(isValid, 400, { error: 'InvalidRequest', message: 'Invalid record' })
        need(!findPost(body.rkey), 500, { error: 'InternalServerError' })
        posts.push({ channel: 'bluesky', body })
        return { body: { uri: `at://${state.did}/app.bsky.feed.post/${body.rkey}`, cid: 'bafy' } }
      },
    ],
    [
      /^GET bsky\.social\/xrpc\/com\.atproto\.repo\.getRecord$/,
      ({ query }) => {
        const key = query.get('rkey')
        need(state.isBlueskyActive, 400, { error: 'InvalidRequest', message: 'Could not locate record' })
        need(findPost(key), 400, { error: 'RecordNotFound' })
        return { body: { uri: `at://${state.did}/app.bsky.feed.post/${key}`, cid: 'bafy' } }
      },
    ],
    // What anybody may see, without signing in.
    [
      /^GET public\.api\.bsky\.app\/xrpc\/app\.bsky\.feed\.getPosts$/,
      ({ query }) => {
        const uris = query.getAll('uris')
        need(uris.length > 0 && uris.length <= 25, 400, { error: 'InvalidRequest' })
        const known = uris.filter((uri) => findPost(uri.split('/').at(-1)))
        return {
          body: {
            posts: known.map((uri) => ({ uri, likeCount: 7, repostCount: 2, replyCount: 1, quoteCount: 0 })),
          },
        }
      },
    ],
    [
      /^GET public\.api\.bsky\.app\/xrpc\/app\.bsky\.actor\.getProfile$/,
      ({ query }) => {
        need(query.get('actor') === state.did, 400, { error: 'InvalidRequest', message: 'Profile not found' })
        return {
          body: { did: state.did, handle: state.handle, followersCount: 12, postsCount: posts.length },
        }
      },
    ],
    [
      /^GET api\.pinterest\.com\/v5\/pins\/(\d+)\/analytics$/,
      (call) => {
        pinterestSession(call)
        const day = /^\d{4}-\d\d-\d\d$/
        const { start_date: from = '', end_date: to = '' } = Object.fromEntries(call.query)
        const isValid = day.test(from) && day.test(to) && from <= to && call.query.has('metric_types')
        need(isValid, 400, { code: 400, message: 'Invalid pins analytics parameters.' })
        const counts = { IMPRESSION: 90, SAVE: 4, PIN_CLICK: 3, OUTBOUND_CLICK: 1 }
        return { body: { all: { daily_metrics: [], lifetime_metrics: {}, summary_metrics: counts } } }
      },
    ],
    [
      /^POST api\.pinterest\.com\/v5\/oauth\/token$/,
      ({ request, bytes }) => {
        const basic = `Basic ${Buffer.from('app-1234:secret-1').toString('base64')}`
        need(request.headers.authorization === basic, 401, { code: 2, message: 'Authentication failed.' })
        const form = new URLSearchParams(bytes.toString())
        const isRenewal = form.get('grant_type') === 'refresh_token'
        // Good for one renewal, as a stolen one would be.
        const isRight = isRenewal
          ? logins.pinterest.delete(form.get('refresh_token') ?? '')
          : form.get('code') === 'ok'
        need(isRight, 400, { error: 'invalid_grant' })
        pinterest.count += 1
        const [access, refresh] = [`pin-${pinterest.count}`, `renew-${pinterest.count}`]
        logins.pinterest.add(access).add(refresh)
        const { scope } = pinterest
        // As for an app from before September 2025.
        const lasts = isRenewal || form.get('continuous_refresh') === 'true'
        const body = { access_token: access, expires_in: 3600, ...(lasts && { refresh_token: refresh }) }
        return { body: { ...body, ...(scope && { scope }) } }
      },
    ],
    [
      /^POST www\.linkedin\.com\/oauth\/v2\/accessToken$/,
      ({ bytes }) => {
        const form = new URLSearchParams(bytes.toString())
        const isApp = form.get('client_id') === 'app-1234' && form.get('client_secret') === 'secret-1'
        need(isApp, 401, { error: 'invalid_client' })
        need(form.get('grant_type') === 'authorization_code' && form.get('code') === 'ok', 400, {
          error: 'invalid_request',
        })
        const access = `li-token-${logins.linkedin.size + 1}-${calls.length}`
        logins.linkedin.add(access)
        const scope = 'openid,profile,w_member_social'
        return { body: { access_token: access, expires_in: 5_184_000, scope } }
      },
    ],
    [
      /^GET api\.pinterest\.com\/v5\/user_account$/,
      (call) => {
        pinterestSession(call)
        return { body: { id: state.pinterestId, username: 'shop', business_name: 'Shop' } }
      },
    ],
    [
      /^GET api\.pinterest\.com\/v5\/boards$/,
      (call) => {
        pinterestSession(call)
        return { body: { items: [{ id: '5', name: 'Rezepte' }], bookmark: null } }
      },
    ],
    [
      /^POST api\.pinterest\.com\/v5\/pins$/,
      (call) => {
        pinterestSession(call)
        const body = json(call)
        const { source_type, items = [], data } = body.media_source
        const pictures =
          source_type === 'multiple_image_base64'
            ? items.map(({ data: picture }: { data: string }) => picture)
            : [data]
        const isValid =
          isWithin(body.title, 100) &&
          isWithin(body.description, 800) &&
          isWithin(body.alt_text, 500) &&
          isWithin(body.link, 2048) &&
          pictures.length <= 5 &&
          (source_type === 'image_base64' || items.length >= 2) &&
          pictures.every((picture: string) => isJpeg(Buffer.from(picture, 'base64')))
        need(isValid, 400, { code: 1, message: 'Invalid request' })
        need(body.board_id === '5', 404, { code: 40, message: 'Board not found.' })
        posts.push({ channel: 'pinterest', body })
        return { status: 201, body: { id: `90${posts.length}`, board_owner: { username: 'shop' } } }
      },
    ],
    [
      /^GET api\.linkedin\.com\/v2\/userinfo$/,
      (call) => {
        linkedinSession(call)
        return { body: { sub: state.member, name: 'Anna' } }
      },
    ],
    [
      /^POST api\.linkedin\.com\/rest\/(document|image)s$/,
      (call, [, kind = '']) => {
        linkedinVersion(call)
        const { owner } = json(call).initializeUploadRequest
        need(owner === `urn:li:person:${state.member}`, 403, { code: 'ACCESS_DENIED' })
        const urn = `urn:li:${kind}:${assets.size + 1}`
        assets.set(urn, { asked: 0 })
        return { body: { value: { uploadUrl: `https://www.linkedin.com/dms-uploads/${urn}`, [kind]: urn } } }
      },
    ],
    [
      /^PUT www\.linkedin\.com\/dms-uploads\/(.+)$/,
      (call, [, urn = '']) => {
        linkedinSession(call)
        asset(urn).bytes = call.bytes
        return { status: 201 }
      },
    ],
    [
      /^GET api\.linkedin\.com\/rest\/(?:document|image)s\/(.+)$/,
      (call, [, urn = '']) => {
        linkedinVersion(call)
        const found = asset(decodeURIComponent(urn))
        found.asked += 1
        return {
          body: {
            status: found.asked > state.readsUntilProcessed && found.bytes ? 'AVAILABLE' : 'PROCESSING',
          },
        }
      },
    ],
    [
      /^POST api\.linkedin\.com\/rest\/posts$/,
      (call) => {
        linkedinVersion(call)
        const body = json(call)
        const { media, multiImage } = body.content
        const ids: string[] = media ? [media.id] : multiImage.images.map(({ id }: { id: string }) => id)
        need(
          ids.every((id) => asset(id).bytes),
          422,
          { code: 'UNPROCESSABLE_ENTITY' },
        )
        need(isWithin(body.commentary, 3000), 422, { code: 'FIELD_LENGTH_TOO_LONG' })
        posts.push({ channel: 'linkedin', body: { ...body, shown: asLinkedinShows(body.commentary) } })
        return { status: 201, headers: { 'x-restli-id': `urn:li:share:70${posts.length}` } }
      },
    ],
  ]

  /** Counts a request; its answer says how many are left. */
  function count(name: string): Record<string, string> {
    const platform = name.includes('pinterest.com')
      ? 'pinterest'
      : name.includes('linkedin.com')
        ? 'linkedin'
        : 'bluesky'
    state.left[platform] -= 1
    const { headers: prefix, body } = limits[platform]
    const reset = String(Math.ceil(Date.now() / 1000) + 300)
    const remaining = Math.max(0, state.left[platform])
    const headers: Record<string, string> = prefix
      ? { [`${prefix}-remaining`]: String(remaining), [`${prefix}-reset`]: reset }
      : {}
    if (state.left[platform] < 0) throw Object.assign(new Refusal(429, body), { headers })
    return headers
  }

  function reply(response: ServerResponse, { status = 200, headers = {}, body }: Answer): void {
    const text = typeof body === 'string' ? body : body ? JSON.stringify(body) : ''
    response.writeHead(status, headers).end(text)
  }

  const server = createServer(async (request, response) => {
    const url = new URL(request.url ?? '', 'http://x')
    const name = `${request.method} ${url.pathname.slice(1)}`
    const bytes = await buffer(request)
    calls.push(name)
    const [, disturbance] = [...disturbances].find(([part]) => name.endsWith(part)) ?? []
    if (disturbance === 'cut-before') return request.socket.destroy()
    if (disturbance instanceof Promise) await disturbance
    else if (typeof disturbance === 'object') return reply(response, disturbance)
    try {
      const counted = count(name)
      const [pattern, answer] = routes.find(([route]) => route.test(name)) ?? []
      if (!pattern || !answer) throw new Refusal(404, { message: `No such endpoint: ${name}` })
      const result = answer({ name, query: url.searchParams, request, bytes }, pattern.exec(name) ?? [])
      if (disturbance === 'cut-after') request.socket.destroy()
      else if (disturbance !== 'silent-after') {
        reply(response, { ...result, headers: { ...counted, ...result.headers } })
      }
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
      reply(response, error)
    }
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  const fetchImpl: FetchImpl = (address, init) =>
    fetch(address.replace(/^https:\/\//, `http://127.0.0.1:${port}/`), init)

  return {
    /** Where a request to `https://host/path` goes: `origin/host/path`. */
    origin: `http://127.0.0.1:${port}`,
    fetchImpl,
    posts,
    calls,
    state,
    /** Disturbs every request whose path ends so. */
    disturb: (path: string, disturbance: Disturbance) => disturbances.set(path, disturbance),
    calm: () => disturbances.clear(),
    /** The person takes every permission back, in their account there. */
    revoke: (channel: keyof typeof logins) => logins[channel].clear(),
    /** Access ends before its time; what renews it stays good. */
    endAccess: () => {
      for (const token of logins.pinterest) if (token.startsWith('pin-')) logins.pinterest.delete(token)
    },
    /** Another app password, as Bluesky makes them. */
    newAppPassword(): string {
      const password = randomBytes(8)
        .toString('hex')
        .replace(/(.{4})(?=.)/g, '$1-')
      logins.bluesky.add(password)
      return password
    },
    upload: (urn: string) => assets.get(urn)?.bytes,
    async stop() {
      server.closeAllConnections()
      await new Promise((resolve) => server.close(resolve))
    },
  }
}
