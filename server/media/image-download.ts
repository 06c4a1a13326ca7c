/*
 * Downloads one picture over HTTPS and returns its bytes with an extension taken from the content
 * type. Every hop runs through the same steps: check the address, resolve the host, refuse private
 * targets, then request with the addresses just checked. A redirect goes back to the first step,
 * and any other answer goes to `readImage`, which accepts or refuses the body. Failures that are
 * found here are thrown as `AppError` with a message in German.
 */
import type { IncomingMessage } from 'node:http'
import { AppError } from '../../src/models/core/app-error.ts'
import { isCutShort } from '../core/image-type.ts'
import { isPrivateAddress, requestPinned, resolveHost } from '../core/pinned-request.ts'
import { readUpTo } from '../core/read-up-to.ts'

/** Where TikTok keeps the pictures of posts. Downloads go nowhere else. */
const tiktokImageDomains = [
  'tiktokcdn.com',
  'tiktokcdn-us.com',
  'tiktokcdn-eu.com',
  'muscdn.com',
  'byteimg.com',
  'ibyteimg.com',
  'ibytedtos.com',
  'byteoversea.com',
]
/**
 * The first request counts, so three redirects can be followed.
 */
const maxRequests = 4
const maxBytes = 12_000_000
const extensions: Readonly<Record<string, ImageExtension>> = {
  'image/jpeg': '.jpg',
  'image/png': '.png',
  'image/webp': '.webp',
}

export type ImageExtension = '.jpg' | '.png' | '.webp'

export interface DownloadedImage {
  bytes: Buffer
  ext: ImageExtension
}

export type ImageDownload = (address: string) => Promise<DownloadedImage>

interface ImageDownloadOptions {
  /** Registrable domains; their subdomains count too. */
  domains?: readonly string[]
  timeoutMs?: number
  resolve?: typeof resolveHost
  request?: typeof requestPinned
}

/** Fetches a picture whose address came from a captured page, and can reach nothing but the picture CDN. */
export function createImageDownload({
  domains = tiktokImageDomains,
  timeoutMs = 15_000,
  resolve = resolveHost,
  request = requestPinned,
}: ImageDownloadOptions = {}): ImageDownload {
  // `base` resolves a relative `Location`: `//inside.tiktokcdn.com/` becomes an https address on
  // that host. The dot before the domain keeps `eviltiktokcdn.com` out. A written-out `:443`
  // passes, because the URL parser drops the default port.
  function checkedAddress(address: string, base?: string): URL {
    const url = URL.canParse(address, base) ? new URL(address, base) : null
    const isAllowed =
      url?.protocol === 'https:' &&
      !url.username &&
      !url.password &&
      !url.port &&
      domains.some((domain) => url.hostname === domain || url.hostname.endsWith(`.${domain}`))
    if (!isAllowed) throw new AppError('Bildquelle ist keine freigegebene TikTok-CDN-Domain.')
    return url
  }

  return async (address) => {
    let url = checkedAddress(address)
    for (let count = 0; count < maxRequests; count++) {
      const addresses = await resolve(url.hostname)
      // One private address among several is enough to refuse the host.
      if (addresses.some((target) => isPrivateAddress(target.address))) {
        throw new AppError('Private Zieladresse ist nicht erlaubt.')
      }
      // Each hop gets a new deadline, so with 15 seconds four requests can take up to a minute,
      // lookups not counted.
      const response = await request(url, addresses, { signal: AbortSignal.timeout(timeoutMs) })
      const { location } = response.headers
      // A redirect without `Location` also ends up in `readImage`, which refuses it for its
      // status.
      if (!isRedirect(response.statusCode) || !location) return readImage(response)
      response.destroy()
      url = checkedAddress(location, url.href)
    }
    throw new AppError('Zu viele Weiterleitungen.')
  }
}

function isRedirect(status: number | undefined): boolean {
  return [301, 302, 303, 307, 308].includes(status ?? 0)
}

async function readImage(response: IncomingMessage): Promise<DownloadedImage> {
  try {
    const status = response.statusCode ?? 0
    if (status < 200 || status > 299) {
      throw new AppError(`Bild nicht verfügbar (${status}). Bitte neu erfassen.`)
    }
    // `image/webp; charset=binary` becomes `image/webp`. A missing header turns into the text
    // `undefined`, which has no entry.
    const type = String(response.headers['content-type']).split(';')[0]?.trim().toLowerCase() ?? ''
    const ext = extensions[type]
    if (!ext) throw new AppError('Die Quelle liefert kein unterstütztes Bild.')
    const bytes = await readUpTo(response, maxBytes)
    if (!bytes) throw new AppError('Bild größer als 12 MB.')
    // Once stored, it would count as the original, and no version could be made of its post.
    if (isCutShort(bytes)) throw new AppError('Die Bilddatei ist unvollständig.')
    return { bytes, ext }
  } finally {
    // Also runs after a refusal, so an unread body doesn't keep its connection open.
    response.destroy()
  }
}
