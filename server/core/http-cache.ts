import { createReadStream } from 'node:fs'
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http'
import { gzip } from 'node:zlib'
import { byteRange } from './byte-range.ts'

export const IMMUTABLE_CACHE = 'private, max-age=31536000, immutable'

/** Less gains nothing by compression. */
export const WORTHWHILE_BYTES = 1024

/** Size and modification time: what names one version of a file. */
export interface FileVersion {
  size: number
  mtimeMs: number
}

const noEncodings: ReadonlySet<string> = new Set()

/** The encodings a request accepts, with their weight above zero. */
export function acceptedEncodings(request: IncomingMessage): ReadonlySet<string> {
  const header = request.headers['accept-encoding']
  if (!header) return noEncodings
  const accepted = new Set<string>()
  for (const part of String(header).split(',')) {
    const [name = '', ...parameters] = part.trim().toLowerCase().split(';')
    const weight = parameters
      .map((parameter) => parameter.trim())
      .find((parameter) => parameter.startsWith('q='))
    if (!name.trim() || (weight !== undefined && !(Number(weight.slice(2)) > 0))) continue
    if (name.trim() === '*') accepted.add('gzip').add('br')
    else accepted.add(name.trim())
  }
  return accepted
}

/** The `Vary` header that adds `value` to what the reply and `existing` already name. */
export function appendVary(response: ServerResponse, value: string, existing: unknown = ''): string {
  const items = new Map<string, string>()
  for (const item of [response.getHeader('Vary'), existing, value].flat().join(',').split(',')) {
    const name = item.trim()
    const key = name.toLowerCase()
    if (name && !items.has(key)) items.set(key, name)
  }
  return [...items.values()].join(', ')
}

export function fileEtag({ size, mtimeMs }: FileVersion, suffix = ''): string {
  return `"${size.toString(36)}-${Math.floor(mtimeMs).toString(36)}${suffix}"`
}

/** Weak comparison: a compressed and a plain form of one version are the same to a cache. */
export function etagMatches(header: string | undefined, etag: string): boolean {
  if (!header || !etag) return false
  const strong = (tag: string) => tag.trim().replace(/^W\//, '')
  return header.split(',').some((item) => item.trim() === '*' || strong(item) === strong(etag))
}

export function notModified(request: IncomingMessage, etag: string, modifiedMs?: number): boolean {
  const known = request.headers['if-none-match']
  if (known !== undefined) return etagMatches(known, etag)
  const since = Date.parse(request.headers['if-modified-since'] ?? '')
  return modifiedMs !== undefined && Math.floor(modifiedMs / 1000) * 1000 <= since
}

/** Large bodies are compressed lightly: the reader waits for them. */
export function gzipLevelFor(length: number): number {
  if (length > 4_000_000) return 1
  return length > 1_000_000 ? 4 : 6
}

/** Writes a text reply, compressed when that is worthwhile. The head is out when this returns. */
export function writeCompressibleBody(
  request: IncomingMessage | undefined,
  response: ServerResponse,
  status: number,
  headers: OutgoingHttpHeaders,
  body = '',
): void {
  const worthwhile =
    request &&
    request.method !== 'HEAD' &&
    body.length > WORTHWHILE_BYTES &&
    acceptedEncodings(request).has('gzip')
  if (!worthwhile) {
    response.writeHead(status, { ...headers, 'Content-Length': Buffer.byteLength(body) })
    response.end(request?.method === 'HEAD' ? undefined : body)
    return
  }
  const Vary = appendVary(response, 'Accept-Encoding', headers.Vary)
  response.writeHead(status, { ...headers, 'Content-Encoding': 'gzip', Vary })
  response.flushHeaders()
  gzip(body, { level: gzipLevelFor(body.length) }, (error, compressed) => {
    if (error) response.destroy()
    else response.end(compressed)
  })
}

interface SentFile {
  file: string
  size: number
  /** With `Accept-Ranges`, players can ask for a part. */
  headers: OutgoingHttpHeaders
  /** The whole content, where it has just been read. */
  bytes?: Buffer
}

/** Sends a file as it lies on disk. */
export function streamFile(
  request: IncomingMessage,
  response: ServerResponse,
  { file, size, headers, bytes }: SentFile,
): Promise<void> {
  const range = byteRange(headers['Accept-Ranges'] ? request.headers.range : undefined, size)
  if (!range) {
    response.writeHead(416, { 'Content-Range': `bytes */${size}` }).end()
    return Promise.resolve()
  }
  const { start, end, status } = range
  const head = {
    ...headers,
    'Content-Length': end - start + 1,
    ...(status === 206 ? { 'Content-Range': `bytes ${start}-${end}/${size}` } : {}),
  }
  if (request.method === 'HEAD' || bytes) {
    response
      .writeHead(status, head)
      .end(request.method === 'HEAD' ? undefined : bytes?.subarray(start, end + 1))
    return Promise.resolve()
  }
  return new Promise((resolve, reject) => {
    const stream = createReadStream(file, status === 206 ? { start, end } : {})
    stream.once('open', () => {
      response.writeHead(status, head)
      stream.pipe(response)
    })
    stream.once('error', (error) => {
      if (!response.headersSent) return reject(error)
      response.destroy()
      resolve()
    })
    response.once('close', () => {
      stream.destroy()
      resolve()
    })
  })
}
