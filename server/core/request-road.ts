import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http'
import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import { isRecord, recordOf } from '../../src/models/core/json.ts'
import { StorageProblem, storageProblem } from '../../src/models/core/storage-problem.ts'
import { isFromOtherPage, isLoopbackPeer, localHosts, secretMatches } from './callers.ts'
import type { DocumentStore } from './document-store.ts'
import { createNamedRequests } from './named-requests.ts'
import { json } from './reply.ts'

/** What the road has found out about a request. */
export interface RouteContext {
  url: URL
  /** The path as it was sent, not percent-decoded. */
  path: string
  /** True when the request names an origin of the interface itself. */
  fromLocalOrigin: boolean
}

/** Answers a request and returns true, or returns false for a path that is not its own. */
export type RouteHandler = (
  request: IncomingMessage,
  response: ServerResponse,
  context: RouteContext,
) => Promise<boolean> | boolean

interface RequestRoadOptions {
  port: () => number
  /** The token that the research worker was paired with. */
  pairingToken: () => string
  /** Follows the interface language that requests name. */
  noteUiLocale?: (request: IncomingMessage) => void
  /** Tried in their order until one answers. */
  routes: readonly RouteHandler[]
  /** Keeps what was asked for by name beyond the end of the service. */
  store?: DocumentStore
  /** Hears how many slideshows, or parts of them, are made for requests that would be lost with the service. */
  onMaking?: (count: number) => void
}

/** One that an address parser leaves as it is. */
const plainPath = /^(?:\/[\w-]+)+$/
const publicResearchPaths = new Set(['/api/public-research', '/api/public-adapt'])
const extensionOrigin = /^chrome-extension:\/\/[a-p]{32}$/

/** The one way into the service: every request passes the same checks, and every error becomes the same reply. */
export function createRequestRoad({
  port,
  pairingToken,
  noteUiLocale = () => {},
  routes,
  store,
  onMaking,
}: RequestRoadOptions): RequestListener {
  const answerNamed = createNamedRequests(store, onMaking)
  let base = ''
  let hosts: ReadonlySet<string> = new Set()
  let origins: ReadonlySet<string> = new Set()

  function noteLocale(request: IncomingMessage): void {
    try {
      noteUiLocale(request)
    } catch (error) {
      // On a full disk, what is stored can still be read.
      console.error('Interface language not stored:', messageOf(error))
    }
  }

  async function handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // The port is known once the service listens, and stays.
    if (hosts.size === 0) {
      base = `http://127.0.0.1:${port()}`
      hosts = new Set(localHosts(port()))
      origins = new Set([...hosts].map((host) => `http://${host}`))
    }
    if (!hosts.has(request.headers.host ?? '')) {
      return json(response, 403, { error: 'Ungültiger Host.' })
    }
    const { origin } = request.headers
    const fromLocalOrigin = origin !== undefined && origins.has(origin)
    const context = new RequestContext(request.url ?? '/', base, fromLocalOrigin)
    const { path } = context
    const bridge = path.startsWith('/api/bridge/')

    if (publicResearchPaths.has(path)) {
      const ownPage =
        !origin && request.method === 'GET' && request.headers['sec-fetch-site'] === 'same-origin'
      if (!isLoopbackPeer(request) || !(fromLocalOrigin || ownPage)) {
        return json(response, 403, { error: 'Diese Suche darf nur Radarez auf diesem Mac starten.' })
      }
      allowOrigin(response, origin, 'Content-Type')
    } else if (
      isForeign(request, path, fromLocalOrigin) &&
      !(bridge && (!origin || extensionOrigin.test(origin)))
    ) {
      return json(response, 403, { error: 'Externe Herkunft nicht erlaubt.' })
    } else if (bridge && origin) {
      allowOrigin(response, origin, 'Authorization,Content-Type')
    }
    if (request.method === 'OPTIONS') {
      response.writeHead(204).end()
      return
    }
    if (path.startsWith('/api/')) noteLocale(request)
    const sendsBody = ['POST', 'PATCH', 'PUT'].includes(request.method ?? '')
    if (sendsBody && !request.headers['content-type']?.startsWith('application/json')) {
      return json(response, 415, { error: 'JSON erforderlich.' })
    }
    if (bridge && !secretMatches(request.headers.authorization?.replace(/^Bearer /, ''), pairingToken())) {
      return json(response, 401, { error: 'Kopplungscode ungültig.' })
    }
    response.setHeader('X-Content-Type-Options', 'nosniff')
    response.setHeader('Referrer-Policy', 'no-referrer')
    response.setHeader('X-Frame-Options', 'DENY')

    await answerNamed(request, response, path, async () => {
      try {
        for (const route of routes) {
          if ((await route(request, response, context)) !== false) return
        }
      } catch (error) {
        answerError(request, response, error)
      }
    })
  }

  return async (request, response) => {
    try {
      await handle(request, response)
    } catch (error) {
      answerError(request, response, error)
    }
  }
}

/**
 * A page can ask without naming itself, as for a picture; then its browser says where it comes from. Whether a picture
 * loads would tell any page what lies in the library, so from elsewhere one only gets here by a link.
 */
function isForeign(request: IncomingMessage, path: string, fromLocalOrigin: boolean): boolean {
  const { headers } = request
  if (fromLocalOrigin) return false
  if (headers.origin !== undefined) return true
  const followsLink = headers['sec-fetch-dest'] === 'document' && !path.startsWith('/api/')
  return isFromOtherPage(request) && !followsLink
}

/** Parsing a whole address takes longer than many a reply, so a plain one waits until a route asks for its query. */
class RequestContext implements RouteContext {
  readonly path: string
  readonly fromLocalOrigin: boolean
  readonly #target: string
  readonly #base: string
  #url: URL | undefined

  constructor(target: string, base: string, fromLocalOrigin: boolean) {
    this.#target = target
    this.#base = base
    this.fromLocalOrigin = fromLocalOrigin
    const query = target.indexOf('?')
    const path = query < 0 ? target : target.slice(0, query)
    this.path = plainPath.test(path) ? path : this.url.pathname
  }

  get url(): URL {
    if (!URL.canParse(this.#target, this.#base)) throw new AppError('Ungültige Adresse.')
    this.#url ??= new URL(this.#target, this.#base)
    return this.#url
  }
}

function allowOrigin(response: ServerResponse, origin: string | undefined, headers: string): void {
  if (origin) response.setHeader('Access-Control-Allow-Origin', origin)
  response.setHeader('Vary', 'Origin')
  response.setHeader('Access-Control-Allow-Headers', headers)
  response.setHeader('Access-Control-Allow-Methods', 'GET,POST,OPTIONS')
  response.setHeader('Access-Control-Allow-Private-Network', 'true')
}

const publishingPath =
  /^\/api\/(?:publications|youtube-publications|channel-posts|youtube-music|mobile-publications|mobile-commands)(?=\/|$)/

function answerError(request: IncomingMessage, response: ServerResponse, cause: unknown): void {
  // Whoever hung up in the middle of a request hears no answer.
  if (request.destroyed && !request.complete) return
  const error = storageProblem(cause) ?? cause
  const failure = cause instanceof StorageProblem ? cause.cause : cause
  const { code, message, details } = describe(error)
  const status = errorStatus(error, code)
  const path = (request.url ?? '').split('?', 1)[0] ?? ''
  const family = publishingPath.exec(path)?.[0]
  if (family) {
    const label = `${request.method} ${family}${path.slice(family.length).replace(/^\/[\w-]{8,}(?=\/|$)/, '/:id')}`
    logPublishFailure(label, error, status)
  } else if (failure instanceof Error && !(failure instanceof AppError)) {
    console.error(`[failed] ${request.method} ${path}`, failure.stack?.slice(0, 1000))
  }
  if (response.headersSent) {
    response.destroy()
    return
  }
  if (code === 'LOCAL_MEDIA_UNAVAILABLE') response.setHeader('Retry-After', '3')
  json(response, status, {
    ...details,
    error: message || 'Unerwarteter Fehler.',
    // Only the interface's own codes: AI errors carry theirs in replies of their own.
    ...(/^[a-z][a-z0-9-]+$/.test(code) ? { code } : {}),
  })
}

function describe(error: unknown): { code: string; message: string; details: object } {
  const { code, message, details } = recordOf(error)
  return {
    code: typeof code === 'string' ? code : '',
    message: typeof message === 'string' ? message : '',
    details: error instanceof AppError && isRecord(details) ? details : {},
  }
}

function errorStatus(error: unknown, code: string): number {
  if (code === 'LOCAL_MEDIA_UNAVAILABLE') return 503
  const status = error instanceof AppError ? error.status : isRecord(error) ? error.httpStatus : undefined
  return Number.isInteger(status) && Number(status) >= 400 && Number(status) <= 599 ? Number(status) : 400
}

/** One line for every publishing request that failed, without captions, tokens or bodies. */
export function logPublishFailure(label: string, error: unknown, status?: number): void {
  const { code, message } = describe(error)
  const text = message.replace(/\s+/g, ' ').slice(0, 300)
  console.error(
    `[publish] ${label} failed${status ? ` (${status})` : ''}${code ? ` [${code}]` : ''}: ${text}`,
  )
}
