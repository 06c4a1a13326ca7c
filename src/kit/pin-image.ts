import type { Pin } from '../models/pinterest/pinterest-dom.ts'

const pictureHost = 'i.pinimg.com'

/** The addresses to try for a pin, in order. None leads anywhere but to the platform's pictures or our own. */
export function pinAddresses({ thumbUrl, fallbackUrl, imageUrl }: Partial<Pin>): string[] {
  const addresses = [thumbUrl, fallbackUrl, imageUrl].filter((address) => address && isPicture(address))
  return [...new Set(addresses as string[])]
}

function isPicture(address: string): boolean {
  // The offline search shows the starter photos.
  if (/^\/ui\/starter\/thumbs\/[\w.-]+$/.test(address)) return true
  if (!URL.canParse(address)) return false
  const { protocol, host, pathname } = new URL(address)
  return protocol === 'https:' && host === pictureHost && /\.(jpe?g|png|webp)$/i.test(pathname)
}
