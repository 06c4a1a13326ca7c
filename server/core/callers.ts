import { timingSafeEqual } from 'node:crypto'
import type { IncomingMessage } from 'node:http'

/** The address under which the interface is served during development. */
const developmentPort = 4317
/** Discover names up to 1,000 bookmarks in one address. */
export const MAX_HEADER_BYTES = 96 * 1024
const loopbackAddresses = new Set(['127.0.0.1', '::1', '::ffff:127.0.0.1'])

export function localHosts(port: number): string[] {
  return [port, developmentPort].flatMap((each) => [`127.0.0.1:${each}`, `localhost:${each}`])
}

export function isLoopbackAddress(address: string | undefined): boolean {
  return address !== undefined && loopbackAddresses.has(address)
}

export function isLoopbackPeer(request: IncomingMessage): boolean {
  return isLoopbackAddress(request.socket.remoteAddress)
}

/** The phone gateway marks what it forwards, since those requests come from this computer too. */
export function cameFromPhone(request: IncomingMessage): boolean {
  return request.headers['x-dividaro-via'] === 'mobile'
}

/** Keys, sign-ins and AI preferences are changed on the computer itself, never from a phone. */
export function madeOnThisMac(request: IncomingMessage): boolean {
  return isLoopbackPeer(request) && !cameFromPhone(request)
}

/** Whether a browser says that a page of somebody else asks. Other ports of this computer are somebody else, too. */
export function isFromOtherPage({ headers }: IncomingMessage): boolean {
  return ['cross-site', 'same-site'].includes(String(headers['sec-fetch-site']))
}

/** Compares a secret without telling by the time taken how much of it was right. Nothing matches an empty one. */
export function secretMatches(given: unknown, expected: string): boolean {
  const left = Buffer.from(String(given ?? ''))
  const right = Buffer.from(expected)
  return right.length > 0 && left.length === right.length && timingSafeEqual(left, right)
}
