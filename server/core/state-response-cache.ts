import { createHash } from 'node:crypto'
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { createGzip } from 'node:zlib'
import { cameFromPhone } from './callers.ts'
import { acceptedEncodings, etagMatches, gzipLevelFor, WORTHWHILE_BYTES } from './http-cache.ts'

/** A reader on this computer gets a larger body plain, while it is compressed for the next one. */
const awaitedBytes = 512 * 1024

export interface StateResponse {
  /** Pieces that other entries may share. */
  body: readonly Buffer[]
  length: number
  etag: string
  gzip: Buffer | null
  gzipPromise: Promise<Buffer> | null
}

export interface StateResponseCache {
  get(key: string): StateResponse | null
  set(key: string, body: readonly Buffer[], etag: string): StateResponse
  deleteWhere(predicate: (key: string) => boolean): void
  clear(): void
  readonly size: number
}

/** Holds finished replies under the revision they show, least recently used out first. */
export function createStateResponseCache({ limit = 1 } = {}): StateResponseCache {
  const entries = new Map<string, StateResponse>()
  return {
    get(key) {
      const entry = entries.get(key)
      if (!entry) return null
      entries.delete(key)
      entries.set(key, entry)
      return entry
    },
    set(key, body, etag) {
      const length = body.reduce((sum, piece) => sum + piece.length, 0)
      // Small pieces cost more to send one by one than to copy once.
      const sent = length > awaitedBytes ? body : [Buffer.concat(body)]
      const entry: StateResponse = { body: sent, length, etag, gzip: null, gzipPromise: null }
      entries.delete(key)
      entries.set(key, entry)
      for (const oldest of entries.keys()) {
        if (entries.size <= limit) break
        entries.delete(oldest)
      }
      return entry
    },
    deleteWhere(predicate) {
      for (const key of entries.keys()) if (predicate(key)) entries.delete(key)
    },
    clear: () => entries.clear(),
    get size() {
      return entries.size
    },
  }
}

export function stateResponseEtag(revision: string): string {
  return `"state-${createHash('sha256').update(revision).digest('hex')}"`
}

async function compress({ body, length }: StateResponse): Promise<Buffer> {
  const gzip = createGzip({ level: gzipLevelFor(length) })
  const source = Readable.from(body).once('error', (error) => gzip.destroy(error))
  return Buffer.concat(await source.pipe(gzip).toArray())
}

function compressOnce(entry: StateResponse): Promise<Buffer> {
  entry.gzipPromise ??= compress(entry).then(
    (compressed) => {
      entry.gzip = compressed
      return compressed
    },
    (error) => {
      entry.gzipPromise = null
      throw error
    },
  )
  return entry.gzipPromise
}

/** Asked with every reply, so it only looks at what is at hand. */
export function needsCompression(request: IncomingMessage, entry: StateResponse): boolean {
  return !entry.gzip && entry.length > WORTHWHILE_BYTES && acceptedEncodings(request).has('gzip')
}

/** Compresses an entry where the reader gains by it. A phone always waits: its network is the slow part. */
export async function compressStateResponse(request: IncomingMessage, entry: StateResponse): Promise<void> {
  const compression = compressOnce(entry).catch(() => null)
  if (cameFromPhone(request) || entry.length <= awaitedBytes) await compression
}

export function writeStateResponse(
  request: IncomingMessage,
  response: ServerResponse,
  entry: StateResponse,
  extraHeaders: OutgoingHttpHeaders = {},
): void {
  const headers: OutgoingHttpHeaders = {
    'Content-Type': 'application/json; charset=utf-8',
    'Cache-Control': 'no-store',
    ETag: entry.etag,
    ...extraHeaders,
  }
  if (etagMatches(request.headers['if-none-match'], entry.etag)) {
    response.writeHead(304, headers).end()
    return
  }
  if (entry.gzip && acceptedEncodings(request).has('gzip')) {
    headers['Content-Encoding'] = 'gzip'
    headers.Vary = extraHeaders.Vary ? `${extraHeaders.Vary}, Accept-Encoding` : 'Accept-Encoding'
    headers['Content-Length'] = entry.gzip.length
    response.writeHead(200, headers).end(entry.gzip)
    return
  }
  headers['Content-Length'] = entry.length
  response.writeHead(200, headers)
  response.cork()
  for (const piece of entry.body.slice(0, -1)) response.write(piece)
  response.end(entry.body.at(-1))
}
