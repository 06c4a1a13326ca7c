import type { FetchImpl } from './token-requests.ts'

export const YOUTUBE_API = 'https://www.googleapis.com/youtube/v3'
export const YOUTUBE_UPLOAD = 'https://www.googleapis.com/upload/youtube/v3/videos'

interface YoutubeErrorFacts {
  code?: 'YOUTUBE_AUTH' | 'YOUTUBE_NETWORK' | 'YOUTUBE_NETWORK_TIMEOUT'
  /** Of the request that failed, without its query. */
  endpoint?: string
  cause?: unknown
}

export class YoutubeError extends Error {
  readonly code: YoutubeErrorFacts['code']
  readonly endpoint: string | undefined
  /** No upload session can exist, so nothing was uploaded. */
  preUpload = false
  /** Bytes may have arrived. */
  uploadStarted = false

  constructor(message: string, { code, endpoint, cause }: YoutubeErrorFacts = {}) {
    super(message, cause === undefined ? undefined : { cause })
    this.name = 'YoutubeError'
    this.code = code
    this.endpoint = endpoint
  }
}

export function endpointOf(url: string): string {
  const { origin, pathname } = new URL(url)
  return origin + pathname
}

export interface YoutubeAnswer {
  status: number
  headers: Headers
  text: string
}

/** One request with its whole answer. Whatever is cut off on the way counts as no answer. */
export async function askYoutube(
  url: string,
  init: RequestInit,
  { fetchImpl, timeoutMs }: { fetchImpl: FetchImpl; timeoutMs: number },
): Promise<YoutubeAnswer> {
  const end = new AbortController()
  const timer = setTimeout(() => end.abort(new DOMException('timed out', 'TimeoutError')), timeoutMs).unref()
  init.signal?.addEventListener('abort', () => end.abort(), { once: true })
  try {
    const response = await fetchImpl(url, { ...init, signal: end.signal })
    const { status, headers } = response
    return { status, headers, text: await response.text() }
  } catch (cause) {
    const { name = '', message = '' } = cause as Error
    const isTimeout = /^(Abort|Timeout)Error$/.test(name) || /timed out|aborted/i.test(message)
    throw new YoutubeError(message, {
      code: isTimeout ? 'YOUTUBE_NETWORK_TIMEOUT' : 'YOUTUBE_NETWORK',
      endpoint: endpointOf(url),
      cause,
    })
  } finally {
    clearTimeout(timer)
  }
}

export function refusal(url: string, { status, text }: YoutubeAnswer): YoutubeError {
  return new YoutubeError(`YouTube API ${status}: ${text}`, {
    code: status === 401 ? 'YOUTUBE_AUTH' : undefined,
    endpoint: endpointOf(url),
  })
}
