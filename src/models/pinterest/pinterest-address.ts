import { parseWebAddress } from '../core/web-address.ts'

const PIN_HOST =
  /^(?:(?:www|[a-z]{2})\.)?pinterest\.(?:com|de|at|ch|co\.uk|fr|es|it|ca|com\.au|nl|se|dk|pt|jp|mx)$/i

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
