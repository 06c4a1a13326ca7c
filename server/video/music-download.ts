import type { IncomingMessage } from 'node:http'
import { request as tlsRequest } from 'node:https'
import { extname } from 'node:path'
import { Readable } from 'node:stream'
import { AppError } from '../../src/models/core/app-error.ts'
import { readUpTo } from '../core/read-up-to.ts'

/** Where a track may come from. Without an origin, it lies beside the catalog. */
interface MusicSource {
  origin?: string
  path?: string
  extensions: readonly string[]
}

/** The first one counts for tracks that name none. */
export const MUSIC_SOURCES: Readonly<Record<string, MusicSource>> = {
  radarez: { extensions: ['.mp3'] },
  'music-archive': {
    origin: 'https://files.freemusicarchive.org',
    path: '/storage-freemusicarchive-org/',
    extensions: ['.mp3'],
  },
  'media-commons': {
    origin: 'https://upload.wikimedia.org',
    path: '/wikipedia/commons/',
    extensions: ['.mp3', '.ogg', '.oga'],
  },
}

export const DEFAULT_SOURCE = 'radarez'

export interface TrackSource {
  source?: string
  downloadUrl?: string
}

export const isShipped = ({ source = DEFAULT_SOURCE }: TrackSource): boolean =>
  Object.hasOwn(MUSIC_SOURCES, source) && !MUSIC_SOURCES[source]?.origin

export function musicSourceAllows({ source = DEFAULT_SOURCE, downloadUrl = '' }: TrackSource): boolean {
  const allowed = Object.hasOwn(MUSIC_SOURCES, source) ? MUSIC_SOURCES[source] : undefined
  if (!allowed) return false
  if (!allowed.origin) return true
  const url = URL.parse(downloadUrl)
  return (
    url?.origin === allowed.origin &&
    url.pathname.startsWith(allowed.path ?? '/') &&
    allowed.extensions.includes(musicExtension({ downloadUrl }))
  )
}

/** Of the stored file. */
export function musicExtension({ downloadUrl = '' }: TrackSource): string {
  const extension = extname(URL.parse(downloadUrl)?.pathname ?? '').toLowerCase()
  return ['.mp3', '.ogg', '.oga'].includes(extension) ? extension : '.mp3'
}

export const MUSIC_DOWNLOAD_MESSAGE =
  'Die Musik konnte nicht geladen werden. Prüfe die Internetverbindung oder wähle einen anderen Titel. Es wurde nichts gesendet.'

const maxBytes = 32 * 1024 * 1024
const headers = { Accept: 'audio/mpeg, audio/ogg', 'User-Agent': 'Dividaro/1.0 music download' }

/** Reads a track from its pinned address; the deadline holds for the whole of it. */
export async function downloadMusic(
  url: string,
  { fetchImpl = fetchEitherWay, timeoutMs }: { fetchImpl?: typeof fetch; timeoutMs: number },
): Promise<Buffer> {
  const signal = AbortSignal.timeout(timeoutMs)
  let bytes: Buffer | null
  try {
    const response = await fetchImpl(url, { headers, redirect: 'error', signal })
    if (!response.ok || !response.body) throw new Error(`The music source answered ${response.status}.`)
    bytes = await readUpTo(response.body, maxBytes)
  } catch (cause) {
    throw musicUnavailable(cause)
  }
  if (!bytes) throw new AppError('Musikdatei zu groß.')
  return bytes
}

export function musicUnavailable(cause: unknown): AppError {
  return new AppError(MUSIC_DOWNLOAD_MESSAGE, { code: 'music-download-failed', cause })
}

/** Where one family of addresses leads nowhere, the second client finds out and takes the other. */
const fetchEitherWay: typeof fetch = async (input, options) => {
  const signal = options?.signal ?? undefined
  try {
    return await fetch(input, options)
  } catch (error) {
    if (signal?.aborted) throw error
  }
  const response = await new Promise<IncomingMessage>((resolve, reject) => {
    // It tries the addresses of both families.
    tlsRequest(String(input), { headers, signal }).once('response', resolve).once('error', reject).end()
  })
  return new Response(Readable.toWeb(response) as ReadableStream, { status: response.statusCode })
}
