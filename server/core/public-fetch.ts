import type { LookupAddress } from 'node:dns'
import { lookup } from 'node:dns/promises'
import type { IncomingMessage } from 'node:http'
import { BlockList, isIP, isIPv4 } from 'node:net'
import { pipeline } from 'node:stream'
import { createBrotliDecompress, createUnzip } from 'node:zlib'
import { AppError } from '../../src/models/core/app-error.ts'
import { requestPinned } from './pinned-request.ts'
import { readUpTo } from './read-up-to.ts'

// The one road to websites that a person names. It reaches public addresses only, whatever a name resolves to
// and wherever a page redirects.

const maxRedirects = 3

const problems = {
  'not-public': 'Private oder reservierte Website-Adresse nicht erlaubt.',
  unreachable: 'Die Website ist gerade nicht erreichbar.',
  'wrong-type': 'Die Website ist nicht öffentlich lesbar. Keine Anmeldung oder Schutzmechanismen umgehen.',
  'too-large': 'Website zu groß für das Produkt-Briefing.',
}

function problem(code: keyof typeof problems, cause?: unknown): AppError {
  return new AppError(problems[code], { code, cause })
}

const reserved = new BlockList()
for (const [network, prefix] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.2.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['198.51.100.0', 24],
  ['203.0.113.0', 24],
  ['224.0.0.0', 3],
] as const) {
  reserved.addSubnet(network, prefix)
}

function isPublicIPv4(address: string): boolean {
  return isIPv4(address) && !reserved.check(address)
}

const localNames = /(?:^localhost|\.(?:local|localhost|internal|test|invalid|example))$/

/** True for names that only exist on this computer or in its own network. */
export function isLocalHost(host: string): boolean {
  return isIP(host.replace(/^\[|\]$/g, '')) !== 0 || localNames.test(host.toLowerCase().replace(/\.$/, ''))
}

/** The address of a public website without its fragment. Refuses everything else. */
export function websiteAddress(text: string, base?: string): URL {
  if (!URL.canParse(text, base)) {
    throw new AppError('Bitte einen App-Namen oder eine vollständige HTTPS-Website eingeben.')
  }
  const url = new URL(text, base)
  const isOpen = url.protocol === 'https:' && !url.username && !url.password && !url.port
  if (!isOpen || !url.hostname.includes('.') || isLocalHost(url.hostname)) {
    throw new AppError('Nur öffentliche HTTPS-Websites ohne Zugangsdaten sind erlaubt.')
  }
  url.hash = ''
  return url
}

export interface PublicResource {
  /** Where it was found in the end. */
  url: string
  contentType: string
  bytes: Buffer
}

const characterSet = /charset\s*=\s*["']?([\w-]+)/i

/** A page's text, in the character set that it names in its head or its first lines. */
export function pageText({ contentType, bytes }: Omit<PublicResource, 'url'>): string {
  const [, name = 'utf-8'] =
    characterSet.exec(contentType) ?? characterSet.exec(bytes.toString('latin1', 0, 1024)) ?? []
  try {
    return new TextDecoder(name).decode(bytes)
  } catch {
    return bytes.toString('utf8')
  }
}

export interface FetchLimits {
  accept: string
  /** What the answer's type must look like. */
  contentType: RegExp
  maxBytes: number
  /** For each request of a chain of redirects. */
  timeoutMs: number
}

export type PublicFetch = (address: string, limits: FetchLimits) => Promise<PublicResource>

interface PublicFetchOptions {
  resolve?: (host: string) => Promise<LookupAddress[]>
  request?: typeof requestPinned
}

export function createPublicFetch({
  resolve = (host) => lookup(host, { all: true, family: 4 }),
  request = requestPinned,
}: PublicFetchOptions = {}): PublicFetch {
  async function ask(url: URL, { accept, timeoutMs }: FetchLimits): Promise<IncomingMessage> {
    const addresses = await resolve(url.hostname).catch((cause) => {
      throw problem('unreachable', cause)
    })
    const [first] = addresses
    if (!first || !addresses.every(({ address }) => isPublicIPv4(address))) throw problem('not-public')
    const headers = {
      'User-Agent': 'VazuvedResearch/1.0 product-brief reader',
      Accept: accept,
      'Accept-Encoding': 'identity',
    }
    return request(url, [first], { signal: AbortSignal.timeout(timeoutMs), headers }).catch((cause) => {
      throw problem('unreachable', cause)
    })
  }

  return async (address, limits) => {
    let url = websiteAddress(address)
    for (let count = 0; count <= maxRedirects; count++) {
      const response = await ask(url, limits)
      try {
        const { statusCode = 0, headers } = response
        if (![301, 302, 303, 307, 308].includes(statusCode)) {
          const contentType = headers['content-type'] ?? ''
          if (statusCode !== 200) throw problem('unreachable')
          if (!limits.contentType.test(contentType)) throw problem('wrong-type')
          return { url: url.href, contentType, bytes: await readBytes(response, limits.maxBytes) }
        }
        if (!headers.location) throw problem('unreachable')
        url = websiteAddress(headers.location, url.href)
      } finally {
        response.destroy()
      }
    }
    throw new AppError('Zu viele Weiterleitungen.', { code: 'redirects' })
  }
}

/** Sites that only store their pages compressed send them so to everybody. */
function unpacked(response: IncomingMessage): AsyncIterable<Uint8Array> {
  const encoding = response.headers['content-encoding'] ?? ''
  if (/^(?:gzip|deflate)$/i.test(encoding)) return pipeline(response, createUnzip(), () => {})
  return /^br$/i.test(encoding) ? pipeline(response, createBrotliDecompress(), () => {}) : response
}

async function readBytes(response: IncomingMessage, maxBytes: number): Promise<Buffer> {
  if (Number(response.headers['content-length']) > maxBytes) throw problem('too-large')
  const bytes = await readUpTo(unpacked(response), maxBytes).catch((cause) => {
    throw problem('unreachable', cause)
  })
  if (!bytes) throw problem('too-large')
  return bytes
}
