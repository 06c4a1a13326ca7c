import { clipText } from '../core/clip-text.ts'
import { oneLine, textForm } from '../core/text.ts'
import { parseWebAddress } from '../core/web-address.ts'

const PIN_HOST =
  /^(?:(?:www|[a-z]{2})\.)?pinterest\.(?:com|de|at|ch|co\.uk|ie|fr|es|it|ca|com\.au|nz|nl|se|dk|pt|jp|co\.kr|ph|mx|com\.mx|cl)$/i

/** An ordinary page of the picture platform, in any of its countries. */
export function isPinterestUrl(address: unknown): boolean {
  const url = parseWebAddress(address)
  if (url?.protocol !== 'https:' || url.username || url.password || url.port) return false
  return PIN_HOST.test(url.hostname)
}

/** Its pages for signing in and signing up. */
export function isLoginUrl(address: unknown): boolean {
  const url = parseWebAddress(address)
  return url !== null && PIN_HOST.test(url.hostname) && /^\/(?:login|signup)(?:\/|$)/.test(url.pathname)
}

const MAIN_HOST = 'https://www.pinterest.com'
const IMAGE_ORIGIN = 'https://i.pinimg.com'
/** First path segments of pages that are no user's. */
const RESERVED = [
  'pin',
  'search',
  'settings',
  'login',
  'signup',
  'ideas',
  'today',
  'business',
  'explore',
  'resource',
  '_',
  'oauth',
  'password',
  'videos',
]

export function searchUrl(query: unknown): string {
  const words = clipText(oneLine(query), 120)
  if (!words) throw new Error('Gib einen Suchbegriff ein.')
  return `${MAIN_HOST}/search/pins/?q=${encodeURIComponent(words.toWellFormed())}`
}

/** A board, or a section of one, at the address that every country shares. Null for anything else. */
export function normalizeBoardUrl(address: unknown): string | null {
  const url = parseWebAddress(address)
  if (!url || !isPinterestUrl(address)) return null
  const segments = url.pathname.split('/').filter(Boolean)
  const isBoard =
    (segments.length === 2 || segments.length === 3) &&
    !RESERVED.includes(segments[0]!.toLowerCase()) &&
    segments.every((segment) => /^[\w.%-]{1,120}$/.test(segment))
  return isBoard ? `${MAIN_HOST}/${segments.join('/')}/` : null
}

/** What "Copy link" gives, and the address it passes on its way to a board or to anything else. */
export function isShortLink(address: string): boolean {
  return /^https:\/\/(?:pin\.it|api\.pinterest\.com\/url_shortener)\/\w/.test(address)
}

/** The id in the address of a pin, where its title may stand before it: `/pin/green-tea--900001/`. */
export function pinIdFrom(address: unknown): string | null {
  return /\/pin\/(?:[^/?#]*--)?(\d{5,25})(?=[/?]|$)/.exec(textForm(address))?.[1] ?? null
}

export const pinAddress = (id: string): string => `${MAIN_HOST}/pin/${id}/`

/** An image of a pin, in whatever size. */
export function isPinImage(address: unknown): boolean {
  const url = parseWebAddress(address)
  return url?.origin === IMAGE_ORIGIN && /\.(?:jpe?g|png|webp)$/i.test(url.pathname)
}

/** The same image in another size, which is the first part of its path. */
export function resized(address: string, size: string): string | null {
  const url = parseWebAddress(address)
  const [, ...rest] = url?.pathname.split('/').filter(Boolean) ?? []
  return url && rest.length > 0 ? `${url.origin}/${size}/${rest.join('/')}` : null
}
