import { readFile, stat } from 'node:fs/promises'
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http'
import { extname } from 'node:path'
import { type CompressionCache, createCompressionCache, type Encoding } from './compression-cache.ts'
import {
  acceptedEncodings,
  appendVary,
  type FileVersion,
  fileEtag,
  notModified,
  streamFile,
  WORTHWHILE_BYTES,
} from './http-cache.ts'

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
      const compresses = compressible.has(extension) && info.size > WORTHWHILE_BYTES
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
