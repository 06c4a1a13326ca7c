import { createReadStream } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http'
import { extname } from 'node:path'
import { promisify } from 'node:util'
import { brotliCompress, constants, gzip } from 'node:zlib'

const brotliCompressAsync = promisify(brotliCompress)
const gzipAsync = promisify(gzip)

export const IMMUTABLE_CACHE = 'private, max-age=31536000, immutable'

/** The picture picker shows the thumbnails of this host directly. */
const pictureHost = process.env.RADAREZ_PICTURE_HOST ?? 'https://i.pinimg.com'

/** Sent with every page, picture and file of the service. */
export const contentSecurityPolicy = [
  "default-src 'self'",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  `img-src 'self' ${pictureHost} data: blob:`,
  "connect-src 'self'",
  "frame-ancestors 'none'",
  "object-src 'none'",
  "base-uri 'self'",
].join('; ')

const worthwhileBytes = 1024
const brotliQuality = 5
const rememberedSiblings = 4000

const contentTypes: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.mjs': 'text/javascript',
  '.css': 'text/css',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.svg': 'image/svg+xml',
  '.ico': 'image/x-icon',
  '.json': 'application/json',
  '.map': 'application/json',
  '.txt': 'text/plain; charset=utf-8',
  '.webmanifest': 'application/manifest+json',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.otf': 'font/otf',
}

const compressible = new Set('.js .mjs .css .json .svg .html .webmanifest .txt .map .xml'.split(' '))

/** Size and modification time: what names one version of a file. */
export interface FileVersion {
  size: number
  mtimeMs: number
}

type Encoding = 'br' | 'gzip'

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

export interface CompressionCache {
  get(key: string): Buffer | null
  compress(key: string, input: Buffer, encoding: Encoding, level?: number): Promise<Buffer>
  readonly size: number
  readonly bytes: number
}

/** Remembers compressed files, least recently used out first, and shares work under way. */
export function createCompressionCache({ maxBytes = 48 * 1024 * 1024 } = {}): CompressionCache {
  const entries = new Map<string, Buffer>()
  const running = new Map<string, Promise<Buffer>>()
  let bytes = 0

  function forget(key: string): void {
    bytes -= entries.get(key)?.length ?? 0
    entries.delete(key)
  }

  function get(key: string): Buffer | null {
    const hit = entries.get(key)
    if (!hit) return null
    entries.delete(key)
    entries.set(key, hit)
    return hit
  }

  function remember(key: string, compressed: Buffer): void {
    if (compressed.length > maxBytes / 4) return
    forget(key)
    entries.set(key, compressed)
    bytes += compressed.length
    for (const oldest of entries.keys()) {
      if (bytes <= maxBytes) break
      forget(oldest)
    }
  }

  async function run(
    key: string,
    input: Buffer,
    encoding: Encoding,
    level: number | undefined,
  ): Promise<Buffer> {
    try {
      const compressed = await compressBytes(input, encoding, level)
      remember(key, compressed)
      return compressed
    } finally {
      running.delete(key)
    }
  }

  return {
    get,
    async compress(key, input, encoding, level) {
      const ready = get(key) ?? running.get(key)
      if (ready) return ready
      const work = run(key, input, encoding, level)
      running.set(key, work)
      return work
    },
    get size() {
      return entries.size
    },
    get bytes() {
      return bytes
    },
  }
}

function compressBytes(input: Buffer, encoding: Encoding, level: number | undefined): Promise<Buffer> {
  if (encoding === 'gzip') return gzipAsync(input, { level: level ?? 6 })
  return brotliCompressAsync(input, {
    params: {
      [constants.BROTLI_PARAM_QUALITY]: level ?? brotliQuality,
      [constants.BROTLI_PARAM_SIZE_HINT]: input.length,
    },
  })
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
    body.length > worthwhileBytes &&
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

/** Sends a file as it lies on disk. */
export function streamFile(
  request: IncomingMessage,
  response: ServerResponse,
  { file, size, headers }: { file: string; size: number; headers: OutgoingHttpHeaders },
): Promise<void> {
  if (request.method === 'HEAD') {
    response.writeHead(200, { ...headers, 'Content-Length': size }).end()
    return Promise.resolve()
  }
  return new Promise((resolve, reject) => {
    const stream = createReadStream(file)
    stream.once('open', () => {
      response.writeHead(200, { ...headers, 'Content-Length': size })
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

export interface StaticFiles {
  /** `path` is the request path that decides how long the file may be kept. */
  serve(
    request: IncomingMessage,
    response: ServerResponse,
    file: string,
    path: string,
    info: FileVersion,
  ): Promise<void>
}

interface StaticFilesOptions {
  compressionCache?: CompressionCache
  securityHeaders?: OutgoingHttpHeaders
}

/** Serves the built interface: compressed siblings first, compression in memory second. */
export function createStaticFiles({
  compressionCache = createCompressionCache(),
  securityHeaders = {},
}: StaticFilesOptions = {}): StaticFiles {
  const siblings = new Map<string, Promise<{ file: string; size: number } | null>>()

  function sibling(file: string, info: FileVersion, encoding: Encoding) {
    const key = `${file}|${encoding}|${info.mtimeMs}|${info.size}`
    let lookup = siblings.get(key)
    if (!lookup) {
      if (siblings.size >= rememberedSiblings) siblings.clear()
      lookup = findSibling(`${file}.${encoding === 'br' ? 'br' : 'gz'}`, info)
      siblings.set(key, lookup)
    }
    return lookup
  }

  return {
    async serve(request, response, file, path, info) {
      const extension = extname(file).toLowerCase()
      const headers: OutgoingHttpHeaders = {
        'Content-Type': contentTypes[extension] ?? 'application/octet-stream',
        'Cache-Control': staticLifetime(extension, path),
        ...securityHeaders,
        'Last-Modified': new Date(info.mtimeMs).toUTCString(),
        ETag: fileEtag(info),
      }
      const accepted = acceptedEncodings(request)
      const compresses = compressible.has(extension) && info.size > worthwhileBytes
      const encoding = compresses ? (['br', 'gzip'] as const).find((name) => accepted.has(name)) : undefined
      if (compresses) headers.Vary = appendVary(response, 'Accept-Encoding')
      if (encoding) headers.ETag = `W/${fileEtag(info, `-${encoding}`)}`

      if (notModified(request, String(headers.ETag), info.mtimeMs)) {
        response.writeHead(304, headers).end()
        return
      }
      if (!encoding) return streamFile(request, response, { file, size: info.size, headers })

      headers['Content-Encoding'] = encoding
      const ready = await sibling(file, info, encoding)
      if (ready) return streamFile(request, response, { ...ready, headers })
      const key = `${file}|${info.mtimeMs}|${info.size}|${encoding}`
      const compressed =
        compressionCache.get(key) ?? (await compressionCache.compress(key, await readFile(file), encoding))
      response.writeHead(200, { ...headers, 'Content-Length': compressed.length })
      response.end(request.method === 'HEAD' ? undefined : compressed)
    },
  }
}

async function findSibling(
  file: string,
  source: FileVersion,
): Promise<{ file: string; size: number } | null> {
  try {
    const info = await stat(file)
    const counts = info.isFile() && info.size > 0 && info.mtimeMs >= source.mtimeMs - 1000
    return counts ? { file, size: info.size } : null
  } catch {
    return null
  }
}

function staticLifetime(extension: string, path: string): string {
  if (extension === '.html') return 'no-cache'
  if (path.startsWith('/assets/')) return 'public, max-age=31536000, immutable'
  if (path.startsWith('/fonts/')) return 'public, max-age=2592000'
  return 'public, max-age=3600'
}

export interface VerificationCache {
  /** Runs `work` once per key, until it has succeeded. */
  verify<T>(key: string, work: () => Promise<T>): Promise<T>
  readonly size: number
}

export function createVerificationCache({ limit = 2000 } = {}): VerificationCache {
  const results = new Map<string, Promise<unknown>>()
  return {
    verify<T>(key: string, work: () => Promise<T>): Promise<T> {
      // A key names the file version and what is checked, so it always stands for one type of result.
      const known = results.get(key) as Promise<T> | undefined
      if (known) return known
      const result = work()
      results.set(key, result)
      result.catch(() => {
        if (results.get(key) === result) results.delete(key)
      })
      for (const oldest of results.keys()) {
        if (results.size <= limit) break
        results.delete(oldest)
      }
      return result
    },
    get size() {
      return results.size
    },
  }
}
