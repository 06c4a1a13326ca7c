/*
 * Answers picture requests with a WebP thumbnail or the full file, and with 304 when the browser
 * already has the right version. `sendPublicationFile` tries `sendThumbnail` first if the URL asks
 * for a known width, and streams the file if that returns false. This works only because
 * `sendThumbnail` leaves the response untouched before it returns false.
 */
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http'
import {
  etagMatches,
  type FileVersion,
  IMMUTABLE_CACHE,
  notModified,
  streamFile,
} from '../core/http-cache.ts'
import { type Thumbnailer, type ThumbWidth, thumbnailWidth } from './thumbnails.ts'

export interface PublicationFile {
  file: string
  info: FileVersion
  type: string
  etag: string
}

export interface MediaReplies {
  /** False when no thumbnail can be made: nothing is written then, and the full picture is the answer. */
  sendThumbnail(
    request: IncomingMessage,
    response: ServerResponse,
    thumbnail: { source: string; info: FileVersion; width: ThumbWidth; cacheControl: string },
  ): Promise<boolean>
  /** For files of a prepared publication, which never change. */
  sendPublicationFile(
    request: IncomingMessage,
    response: ServerResponse,
    url: URL,
    publicationFile: PublicationFile,
  ): Promise<void>
}

interface MediaRepliesOptions {
  thumbnailer: Thumbnailer
  securityHeaders: OutgoingHttpHeaders
}

export function createMediaReplies({ thumbnailer, securityHeaders }: MediaRepliesOptions): MediaReplies {
  const sendThumbnail: MediaReplies['sendThumbnail'] = async (
    request,
    response,
    { source, info, width, cacheControl },
  ) => {
    // The tag is derived from source, file version and width, not from the finished bytes. So a
    // 304 needs no thumbnail to be made or read.
    const etag = thumbnailer.etagFor(source, info, width)
    const headers = {
      'Content-Type': 'image/webp',
      'Cache-Control': cacheControl,
      ETag: etag,
      ...securityHeaders,
    }
    if (etagMatches(request.headers['if-none-match'], etag)) {
      response.writeHead(304, headers).end()
      return true
    }
    // An error and an empty result are treated alike: the caller gets false and can still send its
    // own status and headers.
    const made = await thumbnailer.thumbnail(source, info, width).catch(() => null)
    if (!made?.bytes.length) return false
    response.writeHead(200, { ...headers, 'Content-Length': made.bytes.length })
    // HEAD gets the same headers as GET, with the length of the thumbnail but no body.
    response.end(request.method === 'HEAD' ? undefined : made.bytes)
    return true
  }

  return {
    sendThumbnail,

    async sendPublicationFile(request, response, url, { file, info, type, etag }) {
      const width = thumbnailWidth(url)
      // Without a usable width this stays falsy, and the thumbnail step is skipped.
      const thumbnail = width && { source: file, info, width, cacheControl: IMMUTABLE_CACHE }
      if (thumbnail && (await sendThumbnail(request, response, thumbnail))) return
      const headers = {
        'Content-Type': type,
        'Cache-Control': IMMUTABLE_CACHE,
        ETag: etag,
        'Last-Modified': new Date(info.mtimeMs).toUTCString(),
      }
      if (notModified(request, etag, info.mtimeMs)) response.writeHead(304, headers).end()
      else await streamFile(request, response, { file, size: info.size, headers })
    },
  }
}
