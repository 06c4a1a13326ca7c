import { createHash, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'

// Google's sign-in and YouTube on this computer, as their documentation describes them. They refuse what the real
// ones refuse, and remember every video.

export const CLIENT_ID = '1234-radarez.apps.googleusercontent.com'
const granularity = 256 * 1024
const scopes = ['youtube.readonly', 'youtube.upload'].map((name) => `https://www.googleapis.com/auth/${name}`)

/** What goes wrong with a request. */
export type YoutubeMood =
  /** An answer in place of the real one. */
  | { status: number; body?: object | string; headers?: Record<string, string> }
  /** Nothing arrives. */
  | 'cut-before'
  /** Half of it arrives. */
  | 'cut-midway'
  /** YouTube does its work, and the answer is lost. */
  | 'cut-after'
  /** YouTube takes its time, and keeps nothing. */
  | 'silent'
  /** The computer that asks is gone; YouTube does its work. */
  | 'killed'

export interface YoutubeVideo {
  id: string
  channelId: string
  sha256: string
  bytes: number
  // biome-ignore lint/suspicious/noExplicitAny: tests read straight into what was uploaded
  snippet: any
  // biome-ignore lint/suspicious/noExplicitAny: as above
  status: any
}

export interface YoutubeCall {
  /** Method, host and path. */
  name: string
  /** Counted from 1. */
  number: number
  headers: IncomingMessage['headers']
}

/** Google ties it to the channel that was chosen on its page, if the person has several. */
interface SignIn {
  scope: string
  /** Missing on a sign-in of before, which goes with the present ones. */
  channels?: { id: string; title: string }[]
}

interface Grant extends SignIn {
  challenge: string
  redirectUri: string
}

interface Session {
  channelId: string
  metadata: { snippet: YoutubeVideo['snippet']; status: YoutubeVideo['status'] }
  length: number
  stored: Buffer
  video?: YoutubeVideo
}

class Refusal extends Error {
  readonly status: number
  readonly body: object
  constructor(status: number, body: object) {
    super(JSON.stringify(body))
    this.status = status
    this.body = body
  }
}

const refused = (status: number, reason: string, message = reason) =>
  new Refusal(status, { error: { code: status, message, errors: [{ message, domain: 'youtube', reason }] } })

interface Answer {
  status?: number
  headers?: Record<string, string>
  body?: object | string
}

export type FakeYoutube = Awaited<ReturnType<typeof startYoutube>>

export async function startYoutube() {
  const videos: YoutubeVideo[] = []
  const calls: string[] = []
  const codes = new Map<string, Grant>()
  const refreshTokens = new Map<string, SignIn>()
  const accessTokens = new Map<string, SignIn>()
  const sessions = new Map<string, Session>()
  const treatment = {
    /** Of the Google account that signs in. */
    channels: [{ id: 'UCkaffee1234', title: 'Guter Kaffee' }],
    granted: scopes,
    /** How often YouTube is asked about a video before it is done with it. */
    readsUntilProcessed: 1,
    /** Videos of projects that were never audited stay private. */
    isAudited: true,
    /** How much of a chunk arrives at most. */
    storesAtMost: Number.POSITIVE_INFINITY,
    mood: (_call: YoutubeCall): YoutubeMood | undefined => undefined,
    /** How often each video has been seen. */
    views: (_video: YoutubeVideo): number => 0,
  }
  const newId = (prefix = '') => prefix + randomBytes(8).toString('base64url').replace(/^-/, 'a')

  const need = (condition: unknown, status: number, reason: string) => {
    if (!condition) throw refused(status, reason)
  }

  /** Its channels. */
  function authorized(request: IncomingMessage, scope: string) {
    const token = request.headers.authorization?.replace(/^Bearer /, '') ?? ''
    const granted = accessTokens.get(token)
    need(granted !== undefined, 401, 'authError')
    need(granted?.scope.includes(`/auth/${scope}`), 403, 'insufficientPermissions')
    return granted?.channels ?? treatment.channels
  }

  /** Whom this browser chose last. Google goes on with them unless it is told to ask. */
  let chosen: typeof treatment.channels | undefined

  /** The page on which a person says yes; following its link is the click. */
  function consentPage(query: URLSearchParams): Answer {
    const redirectUri = query.get('redirect_uri') ?? ''
    const scope = query.get('scope') ?? ''
    const isRight =
      query.get('client_id') === CLIENT_ID &&
      query.get('response_type') === 'code' &&
      query.get('code_challenge_method') === 'S256' &&
      /^[\w-]{43}$/.test(query.get('code_challenge') ?? '') &&
      /^http:\/\/127\.0\.0\.1:\d+\//.test(redirectUri) &&
      scope.split(' ').every((name) => scopes.includes(name))
    if (!isRight) return { status: 400, body: '<h1>Access blocked: Authorization Error</h1>' }
    if (!chosen || query.get('prompt')?.includes('select_account')) chosen = treatment.channels
    const code = newId('4/')
    codes.set(code, {
      challenge: query.get('code_challenge') ?? '',
      redirectUri,
      scope: treatment.granted.join(' '),
      channels: chosen,
    })
    const back = (answer: Record<string, string>) =>
      `${redirectUri}?${new URLSearchParams({ state: query.get('state') ?? '', ...answer })}`
    return {
      headers: { 'Content-Type': 'text/html' },
      body: `<h1>Radarez wants access to your Google Account</h1>
        <a id="allow" href="${back({ code, scope: treatment.granted.join(' ') }).replaceAll('&', '&amp;')}">Continue</a>
        <a id="deny" href="${back({ error: 'access_denied' }).replaceAll('&', '&amp;')}">Cancel</a>`,
    }
  }

  /** The product's relay. It adds the application's own secret and hands Google's answer back. */
  function token(request: IncomingMessage, bytes: Buffer): Answer {
    const invalid = (error: string) => new Refusal(400, { error })
    if (request.headers['content-type'] !== 'application/json') throw invalid('invalid_request')
    const grant = JSON.parse(bytes.toString())
    const accessToken = newId('ya29.')
    if (grant.grant_type === 'refresh_token') {
      const signIn = refreshTokens.get(grant.refresh_token)
      if (!signIn) throw invalid('invalid_grant')
      accessTokens.set(accessToken, signIn)
      const { scope } = signIn
      return { body: { access_token: accessToken, expires_in: 3599, scope, token_type: 'Bearer' } }
    }
    const known = codes.get(grant.code)
    // Good for one exchange.
    codes.delete(grant.code)
    const challenge = createHash('sha256')
      .update(grant.code_verifier ?? '')
      .digest('base64url')
    if (known?.challenge !== challenge || known.redirectUri !== grant.redirect_uri) {
      throw invalid('invalid_grant')
    }
    const refreshToken = newId('1//')
    refreshTokens.set(refreshToken, known)
    accessTokens.set(accessToken, known)
    return {
      body: {
        access_token: accessToken,
        refresh_token: refreshToken,
        expires_in: 3599,
        scope: known.scope,
        token_type: 'Bearer',
      },
    }
  }

  function listChannels(channels: typeof treatment.channels, query: URLSearchParams): Answer {
    need(query.get('part'), 400, 'missingRequiredParameter')
    need(query.get('mine') === 'true', 400, 'missingRequiredParameter')
    const start = Number(query.get('pageToken') ?? 0)
    const page = channels.slice(start, start + 5)
    const hasMore = start + 5 < channels.length
    return {
      body: {
        kind: 'youtube#channelListResponse',
        ...(hasMore ? { nextPageToken: String(start + 5) } : {}),
        // An account without a channel gets no list at all.
        ...(page.length
          ? {
              items: page.map(({ id, title }) => ({
                id,
                snippet: { title, description: '' },
                contentDetails: { relatedPlaylists: { uploads: id.replace('UC', 'UU') } },
              })),
            }
          : {}),
      },
    }
  }

  const resource = ({ id, snippet, status }: YoutubeVideo) => ({ kind: 'youtube#video', id, snippet, status })

  function readVideo(query: URLSearchParams): Answer {
    const video = videos.find(({ id }) => id === query.get('id'))
    const isGone = !video || video.status.uploadStatus === 'deleted'
    if (video && !isGone && video.status.uploadStatus === 'uploaded') {
      video.status.readsLeft -= 1
      if (video.status.readsLeft < 0) video.status.uploadStatus = 'processed'
    }
    return { body: { kind: 'youtube#videoListResponse', items: isGone ? [] : [resource(video)] } }
  }

  const isThere = ({ status }: YoutubeVideo) => status.uploadStatus !== 'deleted'

  function listUploads(query: URLSearchParams): Answer {
    const own = videos.filter(
      (video) => isThere(video) && video.channelId.replace('UC', 'UU') === query.get('playlistId'),
    )
    need(own.length > 0, 404, 'playlistNotFound')
    const items = own.reverse().map(({ id, snippet }) => ({ snippet, contentDetails: { videoId: id } }))
    return { body: { items } }
  }

  function readNumbers(query: URLSearchParams): Answer {
    const ids = query.get('id')?.split(',') ?? []
    const items = videos
      .filter((video) => isThere(video) && ids.includes(video.id))
      .map((video) => ({
        ...resource(video),
        contentDetails: { duration: 'PT12S' },
        statistics: { viewCount: String(treatment.views(video)) },
      }))
    return { body: { kind: 'youtube#videoListResponse', items } }
  }

  function openSession(
    [channel]: typeof treatment.channels,
    request: IncomingMessage,
    query: URLSearchParams,
    bytes: Buffer,
  ): Answer {
    const { headers } = request
    need(query.get('uploadType') === 'resumable', 400, 'wrongUploadType')
    need(/^application\/json/.test(headers['content-type'] ?? ''), 415, 'unsupportedMediaType')
    need(/^video\//.test(String(headers['x-upload-content-type'])), 400, 'mediaBodyRequired')
    const length = Number(headers['x-upload-content-length'])
    need(length > 0, 400, 'mediaBodyRequired')
    const { snippet, status } = JSON.parse(bytes.toString())
    const isClean = (text: string) => !/[<>]/.test(text)
    need(snippet.title && [...snippet.title].length <= 100 && isClean(snippet.title), 400, 'invalidTitle')
    const { description = '', tags = [] } = snippet
    need(Buffer.byteLength(description) <= 5000 && isClean(description), 400, 'invalidDescription')
    need(tags.join().length <= 500 && isClean(tags.join()), 400, 'invalidTags')
    need(/^\d+$/.test(snippet.categoryId), 400, 'invalidCategoryId')
    need(['public', 'private', 'unlisted'].includes(status.privacyStatus), 400, 'invalidVideoMetadata')
    const id = newId('upload')
    const channelId = channel?.id ?? ''
    sessions.set(id, { channelId, metadata: { snippet, status }, length, stored: Buffer.alloc(0) })
    const location = new URLSearchParams({ uploadType: 'resumable', upload_id: id })
    return { headers: { Location: `https://www.googleapis.com/upload/youtube/v3/videos?${location}` } }
  }

  function takeBytes(
    request: IncomingMessage,
    query: URLSearchParams,
    bytes: Buffer,
    isWhole: boolean,
  ): Answer {
    const session = sessions.get(query.get('upload_id') ?? '')
    if (!session) throw refused(404, 'notFound', 'The upload session has expired.')
    const incomplete = (): Answer => ({
      status: 308,
      headers: session.stored.length ? { Range: `bytes=0-${session.stored.length - 1}` } : {},
    })
    if (session.video) return { status: 201, body: resource(session.video) }
    const range = String(request.headers['content-range'])
    if (range === `bytes */${session.length}` || range === 'bytes */*') return incomplete()
    const [, first, last, total] = (/^bytes (\d+)-(\d+)\/(\d+|\*)$/.exec(range) ?? []).map(Number)
    const size = Number(last) - Number(first) + 1
    const isLast = Number(last) + 1 === session.length
    need(
      (total === session.length || range.endsWith('/*')) && Number(last) < session.length,
      400,
      'invalidContentRange',
    )
    need(first === session.stored.length, 400, 'invalidContentRange')
    need(isLast || size % granularity === 0, 400, 'badRequest')
    need(!isWhole || bytes.length === size, 400, 'badRequest')
    const room = Math.min(bytes.length, treatment.storesAtMost)
    const isAll = isWhole && room === size
    const kept = isAll ? size : Math.floor(room / granularity) * granularity
    session.stored = Buffer.concat([session.stored, bytes.subarray(0, kept)])
    if (session.stored.length < session.length) return incomplete()
    const { snippet, status } = session.metadata
    session.video = {
      id: newId(),
      channelId: session.channelId,
      sha256: createHash('sha256').update(session.stored).digest('hex'),
      bytes: session.length,
      snippet: { ...snippet, channelId: session.channelId, publishedAt: new Date().toISOString() },
      status: {
        ...status,
        uploadStatus: 'uploaded',
        readsLeft: treatment.readsUntilProcessed,
        privacyStatus: treatment.isAudited ? status.privacyStatus : 'private',
      },
    }
    videos.push(session.video)
    return { status: 201, body: resource(session.video) }
  }

  function answer(name: string, request: IncomingMessage, bytes: Buffer, isWhole: boolean): Answer {
    const query = new URL(request.url ?? '', 'http://x').searchParams
    switch (name) {
      case 'GET accounts.google.com/o/oauth2/v2/auth':
        return consentPage(query)
      case 'POST radarez.example/api/youtube/oauth/token':
        return token(request, bytes)
      case 'GET www.googleapis.com/youtube/v3/channels':
        return listChannels(authorized(request, 'youtube.readonly'), query)
      case 'GET www.googleapis.com/youtube/v3/videos':
        authorized(request, 'youtube.readonly')
        return query.get('part')?.includes('statistics') ? readNumbers(query) : readVideo(query)
      case 'GET www.googleapis.com/youtube/v3/playlistItems':
        authorized(request, 'youtube.readonly')
        return listUploads(query)
      case 'POST www.googleapis.com/upload/youtube/v3/videos':
        return openSession(authorized(request, 'youtube.upload'), request, query, bytes)
      case 'PUT www.googleapis.com/upload/youtube/v3/videos':
        authorized(request, 'youtube.upload')
        return takeBytes(request, query, bytes, isWhole)
      default:
        throw refused(404, 'notFound')
    }
  }

  function reply(response: ServerResponse, { status = 200, headers = {}, body }: Answer): void {
    const type = typeof body === 'object' ? { 'Content-Type': 'application/json' } : {}
    response
      .writeHead(status, { ...type, ...headers })
      .end(typeof body === 'object' ? JSON.stringify(body) : body)
  }

  let underWay = 0
  const server = createServer((request, response) => {
    underWay += 1
    void handle(request, response).finally(() => {
      underWay -= 1
    })
  })

  async function handle(request: IncomingMessage, response: ServerResponse): Promise<unknown> {
    const name = `${request.method} ${new URL(request.url ?? '', 'http://x').pathname.slice(1)}`
    calls.push(name)
    const mood = treatment.mood({ name, number: calls.length, headers: request.headers })
    if (mood === 'cut-before') return request.socket.destroy()
    if (mood === 'silent') return once(request.resume().socket, 'close')
    const chunks: Buffer[] = []
    try {
      for await (const chunk of request) chunks.push(chunk as Buffer)
    } catch {
      return
    }
    const whole = Buffer.concat(chunks)
    const bytes = mood === 'cut-midway' ? whole.subarray(0, whole.length / 2) : whole
    if (typeof mood === 'object') return reply(response, mood)
    let result: Answer
    try {
      // Half a request is none, except for the bytes of a video.
      if (mood === 'cut-midway' && request.method !== 'PUT') return request.socket.destroy()
      result = answer(name, request, bytes, mood !== 'cut-midway')
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
      result = error
    }
    if (mood === 'cut-after' || mood === 'cut-midway') request.socket.destroy()
    else if (mood !== 'killed') reply(response, result)
  }
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const local = (address: string) => address.replace(/^https:\/\//, `${origin}/`)

  return {
    /** Where a request to `https://host/path` goes: `origin/host/path`. */
    origin,
    local,
    fetchImpl: (address: string, init?: RequestInit) => fetch(local(address), init),
    treatment,
    calls,
    /** Whether a request is still being worked off, heard or not. */
    isBusy: () => underWay > 0,
    /** Everything that was ever uploaded. */
    videos,
    /** Opens Google's page as the person does, and answers where its link leads. */
    async consent(authorizationUrl: string, choice: 'allow' | 'deny' = 'allow'): Promise<string> {
      const page = await (await fetch(local(authorizationUrl))).text()
      const link = new RegExp(`id="${choice}" href="([^"]+)"`).exec(page)?.[1]
      if (!link) throw new Error(`Google refused the sign-in: ${page}`)
      return link.replaceAll('&amp;', '&')
    },
    /** A sign-in of before, as it would lie in the keychain. */
    signedIn(): string {
      const refreshToken = newId('1//')
      refreshTokens.set(refreshToken, { scope: scopes.join(' ') })
      return refreshToken
    },
    /** The person takes the permission back in their Google account. */
    revoke(): void {
      refreshTokens.clear()
      accessTokens.clear()
    },
    expireAccessTokens: () => accessTokens.clear(),
    expireSessions: () => sessions.clear(),
    /** In YouTube Studio. */
    remove(id: string): void {
      const video = videos.find((each) => each.id === id)
      if (video) video.status.uploadStatus = 'deleted'
    },
    async stop(): Promise<void> {
      server.closeAllConnections()
      await new Promise((resolve) => server.close(resolve))
    },
  }
}
