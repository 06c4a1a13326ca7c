import { createHash } from 'node:crypto'
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import { cameFromPhone } from './callers.ts'
import { acceptedEncodings, etagMatches, gzipLevelFor } from './http-cache.ts'

const gzipAsync = promisify(gzip)
const worthwhileBytes = 1024
/** A reader on this computer gets a larger body plain, while it is compressed for the next one. */
const awaitedBytes = 512 * 1024

export interface StateResponse {
  body: Buffer
  etag: string
  gzip: Buffer | null
  gzipPromise: Promise<Buffer> | null
}

export interface StateResponseCache {
  get(key: string): StateResponse | null
  set(key: string, body: string, etag: string): StateResponse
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
      const entry: StateResponse = { body: Buffer.from(body), etag, gzip: null, gzipPromise: null }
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

function compressOnce(entry: StateResponse): Promise<Buffer> {
  entry.gzipPromise ??= gzipAsync(entry.body, { level: gzipLevelFor(entry.body.length) }).then(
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

/** Compresses an entry where the reader gains by it. A phone always waits: its network is the slow part. */
export async function prepareStateResponse(request: IncomingMessage, entry: StateResponse): Promise<void> {
  if (entry.gzip || entry.body.length <= worthwhileBytes || !acceptedEncodings(request).has('gzip')) return
  const compression = compressOnce(entry).catch(() => null)
  if (cameFromPhone(request) || entry.body.length <= awaitedBytes) await compression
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
  let { body } = entry
  if (entry.gzip && acceptedEncodings(request).has('gzip')) {
    body = entry.gzip
    headers['Content-Encoding'] = 'gzip'
    headers.Vary = extraHeaders.Vary ? `${extraHeaders.Vary}, Accept-Encoding` : 'Accept-Encoding'
  }
  headers['Content-Length'] = body.length
  response.writeHead(200, headers).end(body)
}
