import { AppError } from '../../src/models/core/app-error.ts'
import { isPinImage } from '../../src/models/pinterest/pinterest-address.ts'
import { imageTypeOf } from '../core/image-type.ts'
import { readUpTo } from '../core/read-up-to.ts'

const TIMEOUT_MS = 20_000
const MAX_BYTES = 12_000_000
const MAX_REDIRECTS = 3
const ACCEPT = 'image/avif,image/webp,image/jpeg,image/png,*/*;q=0.5'

export interface PinPicture {
  bytes: Buffer
  /** As it ends a file name. */
  type: string
}

export type PinDownload = (addresses: readonly string[]) => Promise<PinPicture>

/** Fetches the first of a pin's pictures that can be used, from the platform's own image host only. */
export function createPinDownload(fetchImpl: typeof fetch = fetch): PinDownload {
  async function request(address: string, signal: AbortSignal): Promise<Response | null> {
    let target = address
    for (let count = 0; count <= MAX_REDIRECTS; count++) {
      const response = await fetchImpl(target, { headers: { Accept: ACCEPT }, redirect: 'manual', signal })
      const location = response.headers.get('location')
      if (response.status < 300 || response.status > 399 || !location) return response
      await response.body?.cancel()
      if (!URL.canParse(location, target)) return null
      target = new URL(location, target).href
      if (!isPinImage(target)) return null
    }
    return null
  }

  async function read(address: string): Promise<PinPicture | null> {
    const response = await request(address, AbortSignal.timeout(TIMEOUT_MS))
    if (!response?.ok || Number(response.headers.get('content-length')) > MAX_BYTES) {
      await response?.body?.cancel()
      return null
    }
    const bytes = await readUpTo(response.body, MAX_BYTES)
    const type = bytes && imageTypeOf(bytes)
    return type && { bytes, type: type === 'jpeg' ? 'jpg' : type }
  }

  return async (addresses) => {
    for (const address of addresses) {
      if (!isPinImage(address)) {
        throw new AppError('Nur Bilder von Pinterest-Pins sind erlaubt.', { code: 'bad-source' })
      }
      const picture = await read(address).catch(() => null)
      if (picture) return picture
    }
    throw new AppError('Bild konnte nicht geladen werden.', { code: 'download-failed' })
  }
}
