/*
 * Serves pictures under `/publication-media/`, `/discover-slide/` and `/media/`. The handler tries
 * three strict patterns first, then the general media folder, and returns false for any other path
 * so that another handler can take it. Each sender finds its file, checks it against the stored
 * record where there is one to check, and then picks between thumbnail, 304 and full bytes. What
 * can't be shown is thrown as an `AppError` with status 404, before anything is written to the
 * response.
 */
import type { Stats } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http'
import { basename, extname, join } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { fileEtag, IMMUTABLE_CACHE, notModified } from '../core/http-cache.ts'
import { isCutShort } from '../core/image-type.ts'
import { requireLibrary } from '../core/library-place.ts'
import type { RouteContext, RouteHandler } from '../core/request-road.ts'
import type { MediaReplies } from './media-replies.ts'
import type { ReadableMedia } from './readable-media.ts'
import { thumbnailWidth } from './thumbnails.ts'
import { createVerificationCache } from './verification-cache.ts'

/**
 * Larger files get no thumbnail and no validators; they are still sent, with `no-cache`.
 */
const maxPrimaryBytes = 12_000_000
const imageTypes: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
}
/**
 * Names in UUID form. Captured slides such as `7000000001-1.jpg` don't match and get the short
 * cache time.
 */
const writtenOnce = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.(?:png|jpe?g|webp)$/i

/**
 * Accepts 1 to 35 without leading zeros, so `0`, `07` and `36` find no route.
 */
const slideNumber = '([1-9]|[12]\\d|3[0-5])'
const uploadImage = new RegExp(
  `^/publication-media/([a-f0-9-]{36})/uploads/(tiktok|instagram)/slide-${slideNumber}\\.jpg$`,
)
const publishedSlide = new RegExp(`^/publication-media/([a-f0-9-]{36})/(instagram/)?${slideNumber}\\.png$`)
const discoverSlide = new RegExp(`^/discover-slide/(\\d{8,25})/${slideNumber}$`)

/** Makes sure that an optimised upload image is exactly the one that was approved. */
export interface UploadImageChecks {
  /** The version of the optimisation whose images may be shown. */
  optimizationVersion: string
  /**
   * Must reject if the image is not the approved one; the resolved value is ignored.
   */
  verify: (image: JsonRecord) => Promise<unknown>
}

export interface MediaRoutesOptions {
  data: string
  store: DocumentStore
  replies: MediaReplies
  readMedia: ReadableMedia
  securityHeaders: OutgoingHttpHeaders
  uploadImages: UploadImageChecks
  /** The best picture there is of one slide of a captured post. */
  discoverSlideFile: (post: JsonRecord, slide: number) => Promise<{ path: string; info: Stats } | null>
}

/** Pictures: uploads and generated images, captured slides, and the files of prepared publications. */
export function createMediaRoutes({
  data,
  store,
  replies,
  readMedia,
  securityHeaders,
  uploadImages,
  discoverSlideFile,
}: MediaRoutesOptions): RouteHandler {
  const verified = createVerificationCache()

  async function sendUploadImage(
    request: IncomingMessage,
    response: ServerResponse,
    { url, match: [, id = '', channel, number] }: { url: URL; match: RegExpExecArray },
  ): Promise<void> {
    const publication = store.get('publication', id)
    const instagram = channel === 'instagram'
    // Addresses count slides from one, lists from zero: `slide-1.jpg` belongs to entry 0.
    const at = Number(number) - 1
    const image = entryOf(publication, instagram ? 'optimizedInstagramImages' : 'optimizedTiktokImages', at)
    const approved = entryOf(publication, instagram ? 'instagramHashes' : 'imageHashes', at)
    const file = join(data, 'publications', id, 'uploads', String(channel), `slide-${number}.jpg`)
    const info = await fileInfo(file)
    const record = image as JsonRecord | undefined
    // All of this must hold: the file exists, and its record names this very path, the current
    // optimisation, the approved source and the exact size for the channel, 1080 by 1350 for
    // Instagram or 1080 by 1920 for TikTok. A record from an older optimisation is therefore
    // answered like a missing file.
    const shown =
      info &&
      record?.optimized &&
      record.format === 'jpeg' &&
      record.optimizationVersion === uploadImages.optimizationVersion &&
      record.sourceSha256 === approved &&
      record.path === file &&
      record.width === 1080 &&
      record.height === (instagram ? 1350 : 1920)
    if (!shown) throw missingPreview()
    const sha256 = String(record.sha256)
    // The key contains size, modification time and recorded hash, so a changed file or record is
    // checked under a new key and can't profit from an earlier result.
    const version = [file, info.size, info.mtimeMs, sha256].join(':')
    await verified.verify(version, () => uploadImages.verify(record))
    // Can use the recorded hash, because the check before it has to succeed first.
    const etag = `"pm-${sha256.slice(0, 40)}"`
    await replies.sendPublicationFile(request, response, url, { file, info, type: 'image/jpeg', etag })
  }

  async function sendPublishedSlide(
    request: IncomingMessage,
    response: ServerResponse,
    { url, match: [, id = '', instagram = '', number] }: { url: URL; match: RegExpExecArray },
  ): Promise<void> {
    const publication = store.get('publication', id)
    // `instagram` is either empty, which `join` leaves out, or `instagram/`, which leads into the
    // subfolder.
    const file = join(data, 'publications', id, instagram, `slide-${number}.png`)
    const listed = entryOf(publication, 'imagePaths', Number(number) - 1) !== undefined
    // The Instagram variant also needs its hashes in the record; a file that merely lies in the
    // folder is not enough.
    const info = listed && (!instagram || publication?.instagramHashes) ? await fileInfo(file) : null
    if (!info) throw missingPreview()
    const etag = fileEtag(info)
    await replies.sendPublicationFile(request, response, url, { file, info, type: 'image/png', etag })
  }

  async function sendDiscoverSlide(
    request: IncomingMessage,
    response: ServerResponse,
    { url, match: [, id = '', number] }: { url: URL; match: RegExpExecArray },
  ): Promise<void> {
    const post = store.get('post', id)
    const slide = post && (await discoverSlideFile(post, Number(number)))
    if (!slide) throw missingPreview()
    const cacheControl = 'private, max-age=86400'
    const width = thumbnailWidth(url)
    const thumbnail = width && { source: slide.path, info: slide.info, width, cacheControl }
    // If no thumbnail can be made, the same request goes on to the full picture.
    if (thumbnail && (await replies.sendThumbnail(request, response, thumbnail))) return
    sendBytes(request, response, await readMedia(slide.path), {
      ...securityHeaders,
      'Content-Type': typeOf(slide.path),
      'Cache-Control': cacheControl,
    })
  }

  async function sendMedia(
    request: IncomingMessage,
    response: ServerResponse,
    { url, path }: RouteContext,
  ): Promise<void> {
    // Still percent-encoded: a name can't climb out of its folder.
    const name = basename(path)
    const file = join(data, 'media', name)
    // For `/media/` itself `basename` gives `media`, not an empty name, so that path has to be
    // excluded separately.
    const info = name && path !== '/media/' ? await fileInfo(file) : null
    if (!info) {
      // A failing disk may lose a picture that still has its second copy.
      const copy = await readMedia(file).catch(() => null)
      if (!copy) throw new AppError('Datei fehlt.', { status: 404 })
      // The copy only stands in for the lost file, so the browser must ask again next time.
      const headers = { 'Content-Type': typeOf(name), 'Cache-Control': 'no-cache' }
      sendBytes(request, response, copy, { ...securityHeaders, ...headers })
      return
    }
    const cacheControl = writtenOnce.test(name) ? IMMUTABLE_CACHE : 'private, max-age=3600'
    const primary = info.size > 0 && info.size <= maxPrimaryBytes
    const width = thumbnailWidth(url)
    if (width && primary && extname(name).toLowerCase() in imageTypes) {
      // Comes before the 304 check below, because a thumbnail has an ETag of its own that differs
      // from the one of the full file.
      if (await replies.sendThumbnail(request, response, { source: file, info, width, cacheControl })) return
    }
    const validators = {
      'Cache-Control': cacheControl,
      ETag: fileEtag(info),
      'Last-Modified': new Date(info.mtimeMs).toUTCString(),
    }
    if (primary && notModified(request, validators.ETag, info.mtimeMs)) {
      response.writeHead(304, { ...securityHeaders, ...validators }).end()
      return
    }
    // Read completely before any header goes out, so a failed read can still become an error
    // answer.
    const bytes = await readMedia(file)
    // Whoever shows it to nobody before it goes out asks for a whole one: browsers draw half a picture without a word.
    if (url.searchParams.has('whole') && isCutShort(bytes))
      throw new AppError('Datei fehlt.', { status: 404 })
    // A repaired or mirrored copy may differ from the file, so nobody may keep it.
    const fromFile = primary && bytes.length === info.size
    sendBytes(request, response, bytes, {
      ...securityHeaders,
      'Content-Type': typeOf(name),
      ...(fromFile ? validators : { 'Cache-Control': 'no-cache' }),
    })
  }

  return async (request, response, context) => {
    const { path, url } = context
    const senders = [
      [uploadImage, sendUploadImage],
      [publishedSlide, sendPublishedSlide],
      [discoverSlide, sendDiscoverSlide],
    ] as const
    // The patterns are anchored at both ends and begin differently or end differently, so one path
    // fits at most one of them.
    for (const [pattern, send] of senders) {
      const match = pattern.exec(path)
      if (!match) continue
      await send(request, response, { url, match })
      return true
    }
    if (!path.startsWith('/media/')) return false
    await sendMedia(request, response, context)
    return true
  }
}

function missingPreview(): AppError {
  return new AppError('Vorschau fehlt.', { status: 404 })
}

/**
 * Gives undefined for a missing document, a field that is no list, and a position past its end, so
 * callers need just one check.
 */
function entryOf(document: JsonRecord | null, field: string, at: number): unknown {
  const list = document?.[field]
  return Array.isArray(list) ? list[at] : undefined
}

function typeOf(name: string): string {
  return imageTypes[extname(name).toLowerCase()] ?? 'application/octet-stream'
}

async function fileInfo(file: string): Promise<Stats | null> {
  const info = await stat(file).catch(() => null)
  // Whoever is told that a picture is gone may leave it out.
  if (!info) requireLibrary(file)
  // A folder with a fitting name counts as missing too.
  return info?.isFile() ? info : null
}

function sendBytes(
  request: IncomingMessage,
  response: ServerResponse,
  bytes: Buffer,
  headers: OutgoingHttpHeaders,
): void {
  // The length is sent for HEAD as well, although the body is left out.
  response.writeHead(200, { ...headers, 'Content-Length': bytes.length })
  response.end(request.method === 'HEAD' ? undefined : bytes)
}
