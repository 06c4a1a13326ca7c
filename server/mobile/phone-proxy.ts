import { request as httpRequest, type IncomingMessage, type ServerResponse } from 'node:http'
import { Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { AppError } from '../../src/models/core/app-error.ts'
import { PUBLICATION_MAX_BODY_BYTES } from '../../src/models/publishing/publication-limits.ts'

const maxBodyBytes = 18_000_000
const idleMs = 600_000

const forwardedHeaders = [
  'content-type',
  'content-length',
  'range',
  'if-range',
  'if-none-match',
  'if-modified-since',
  'accept',
  'accept-encoding',
  'last-event-id',
  'x-radarez-locale',
  'x-radarez-request',
]
const returnedHeaders = [
  'content-type',
  'content-length',
  'content-encoding',
  'vary',
  'cache-control',
  'etag',
  'last-modified',
  'accept-ranges',
  'content-range',
  'content-security-policy',
  'retry-after',
  'x-accel-buffering',
  'x-dividaro-state-revision',
  'x-dividaro-bridge-last-seen',
]

interface Forwarding {
  /** The address that was checked; what the phone wrote may look different. */
  url: URL
  workspaceId: string
  appPort: number
}

const tooLarge = () => new AppError('Die Anfrage ist zu groß.')

/** Hands a phone's request to the service and its reply back, both as streams. */
export async function forwardToService(
  request: IncomingMessage,
  response: ServerResponse,
  { url, workspaceId, appPort }: Forwarding,
): Promise<void> {
  const writes = request.method === 'POST'
  const limit = url.pathname === '/api/publications' ? PUBLICATION_MAX_BODY_BYTES : maxBodyBytes
  if (writes && !request.headers['content-type']?.startsWith('application/json')) {
    throw new AppError('JSON erforderlich.', { status: 415 })
  }
  if (writes && Number(request.headers['content-length']) > limit) {
    throw new AppError('Die Anfrage ist zu groß.', { status: 413 })
  }

  const service = `127.0.0.1:${appPort}`
  const forwarded = httpRequest({
    host: '127.0.0.1',
    port: appPort,
    method: request.method,
    path: url.pathname + url.search,
    agent: false,
    headers: {
      ...pick(request, forwardedHeaders),
      Host: service,
      Origin: `http://${service}`,
      'X-Dividaro-Workspace': workspaceId,
      'X-Dividaro-Via': 'mobile',
    },
  })
  forwarded.setTimeout(idleMs, () =>
    forwarded.destroy(new AppError('Der Mac hat nicht rechtzeitig geantwortet.')),
  )
  // A phone that leaves takes its request along.
  response.once('close', () => forwarded.destroy())
  const answered = new Promise<IncomingMessage>((resolve, reject) => {
    forwarded.once('response', resolve)
    forwarded.on('error', reject)
  })
  if (writes) sendBody(request, forwarded, limit)
  else forwarded.end()

  const answer = await answered
  response.writeHead(answer.statusCode ?? 502, pick(answer, returnedHeaders))
  response.flushHeaders()
  await pipeline(answer, response).catch(() => response.destroy())
}

function sendBody(request: IncomingMessage, forwarded: ReturnType<typeof httpRequest>, limit: number): void {
  let total = 0
  const counted = new Transform({
    transform(chunk: Buffer, _encoding, done) {
      total += chunk.length
      if (total > limit) done(tooLarge())
      else done(null, chunk)
    },
  })
  counted.once('error', (error) => {
    forwarded.destroy(error)
    // Read to its end, so that the phone hears why.
    request.unpipe(counted)
    request.resume()
  })
  request.pipe(counted).pipe(forwarded)
}

function pick(message: IncomingMessage, names: readonly string[]): Record<string, string | string[]> {
  return Object.fromEntries(
    names.flatMap((name) => {
      const value = message.headers[name]
      return value === undefined ? [] : [[name, value]]
    }),
  )
}
