import { open } from 'node:fs/promises'
import { setTimeout as pause } from 'node:timers/promises'
import { type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { FetchImpl } from './token-requests.ts'
import { askYoutube, refusal, YOUTUBE_UPLOAD, type YoutubeAnswer, YoutubeError } from './youtube-api.ts'

const granularity = 256 * 1024
export const UPLOAD_CHUNK_BYTES = 32 * granularity
const chunkTimeoutMs = 300_000
const rangeTimeoutMs = 60_000
const maxFailures = 8
/** A short video is one part, which may take minutes. */
const stopLookMs = 500
const stoppedTimeoutMs = 10_000
const longestPauseMs = 32_000
const retryableStatuses = [500, 502, 503, 504]

export interface UploadOptions {
  accessToken: string
  /** The video as YouTube is to describe it. */
  metadata: JsonRecord
  videoPath: string
  fileSize: number
  fetchImpl: FetchImpl
  apiTimeoutMs: number
  chunkBytes?: number
  sleep?: (ms: number) => Promise<unknown>
  /** Whether the person has stopped it since. */
  isCancelled?: () => boolean
}

export function assertChunkSize(bytes: number): void {
  if (Number.isInteger(bytes / granularity) && bytes > 0) return
  throw new TypeError('uploadChunkBytes must be a positive multiple of 256 KiB')
}

/**
 * Uploads a video through exactly one session, and answers its id. After every disturbance YouTube is asked what it
 * has before another byte is sent. What the session can't resolve stays unclear: there is never a second one.
 */
export async function uploadVideo(options: UploadOptions): Promise<string> {
  const session = await openSession(options).catch((error: unknown) => {
    // Without a session, no byte can have arrived.
    if (error instanceof YoutubeError) error.preUpload = true
    throw error
  })
  try {
    const location = session.headers.get('location')
    if (!location) throw new YoutubeError('YouTube did not return a resumable upload location.')
    return await sendFile(location, options)
  } catch (error) {
    throw Object.assign(error as Error, { uploadStarted: true })
  }
}

async function openSession({
  accessToken,
  metadata,
  fileSize,
  fetchImpl,
  apiTimeoutMs,
}: UploadOptions): Promise<YoutubeAnswer> {
  const url = `${YOUTUBE_UPLOAD}?uploadType=resumable&part=snippet,status`
  const headers = {
    Authorization: `Bearer ${accessToken}`,
    'Content-Type': 'application/json; charset=UTF-8',
    'X-Upload-Content-Type': 'video/mp4',
    'X-Upload-Content-Length': String(fileSize),
  }
  const init = { method: 'POST', headers, body: JSON.stringify(metadata) }
  const answer = await askYoutube(url, init, { fetchImpl, timeoutMs: apiTimeoutMs })
  if (answer.status < 200 || answer.status > 299) throw refusal(url, answer)
  return answer
}

async function sendFile(
  location: string,
  {
    accessToken,
    videoPath,
    fileSize,
    fetchImpl,
    chunkBytes = UPLOAD_CHUNK_BYTES,
    sleep = pause,
    isCancelled = () => false,
  }: UploadOptions,
): Promise<string> {
  const file = await open(videoPath)
  const buffer = Buffer.allocUnsafe(Math.min(chunkBytes, fileSize))
  let offset = 0
  let confirmed = 0
  let failures = 0
  let mustAsk = false

  async function fail(error: YoutubeError, isQuestion = false): Promise<void> {
    failures += 1
    // Whoever has stopped it wants to know soon, even if that is that nobody knows.
    if (failures > maxFailures || (isQuestion && isCancelled())) throw error
    let pauseMs = Math.min(longestPauseMs, 1000 * 2 ** (failures - 1))
    for (; pauseMs > 0 && !isCancelled(); pauseMs -= stopLookMs) await sleep(stopLookMs)
    mustAsk = true
  }

  async function nextRequest(): Promise<[RequestInit, timeoutMs: number]> {
    if (mustAsk || offset === fileSize) {
      const timeoutMs = isCancelled() ? stoppedTimeoutMs : rangeTimeoutMs
      return [{ headers: { 'Content-Range': `bytes */${fileSize}` } }, timeoutMs]
    }
    if (isCancelled()) throw stopped()
    const length = Math.min(chunkBytes, fileSize - offset)
    const { bytesRead } = await file.read(buffer, 0, length, offset)
    if (bytesRead !== length) {
      throw new YoutubeError('Die Videodatei wurde während des YouTube-Uploads verändert.')
    }
    const headers = {
      'Content-Type': 'video/mp4',
      'Content-Range': `bytes ${offset}-${offset + length - 1}/${fileSize}`,
    }
    return [{ headers, body: buffer.subarray(0, length) }, chunkTimeoutMs]
  }

  try {
    for (;;) {
      const [{ headers, body }, timeoutMs] = await nextRequest()
      const init: RequestInit = {
        method: 'PUT',
        headers: { ...headers, Authorization: `Bearer ${accessToken}` },
        body,
        // 308 says here that more is to come.
        redirect: 'manual',
      }
      const stop = new AbortController()
      const look = setInterval(() => {
        try {
          if (timeoutMs !== stoppedTimeoutMs && isCancelled()) stop.abort()
        } catch {
          // The service is ending, and its library is closed.
          clearInterval(look)
        }
      }, stopLookMs)
      let answer: YoutubeAnswer
      try {
        answer = await askYoutube(location, { ...init, signal: stop.signal }, { fetchImpl, timeoutMs })
      } catch (error) {
        if (stop.signal.aborted) {
          if (offset + buffer.length < fileSize) throw stopped()
          // What was on its way may have completed the video: YouTube is asked first.
          mustAsk = true
        } else await fail(error as YoutubeError, !body)
        continue
      } finally {
        clearInterval(look)
      }
      const { status } = answer
      if (status === 200 || status === 201) return videoIdOf(answer)
      if (status !== 308) {
        const error = refusal(location, answer)
        if (!retryableStatuses.includes(status)) throw error
        await fail(error, !body)
        continue
      }
      const sentFrom = body ? offset : null
      offset = storedBytes(answer, fileSize)
      mustAsk = false
      if (offset > confirmed) {
        confirmed = offset
        failures = 0
      }
      if (offset === fileSize) {
        await fail(new YoutubeError('YouTube hat den Upload noch nicht abgeschlossen.'))
      } else if (sentFrom !== null && offset <= sentFrom) {
        await fail(new YoutubeError('YouTube hat keine Bytes dieses Upload-Abschnitts bestätigt.'))
      }
    }
  } finally {
    await file.close()
  }
}

/** A video that isn't whole never becomes a post. */
const stopped = () =>
  Object.assign(new YoutubeError('Von dir abgebrochen. Nichts wurde gesendet.'), { preUpload: true })

function videoIdOf({ text }: YoutubeAnswer): string {
  let id = ''
  try {
    id = textForm(recordOf(JSON.parse(text)).id)
  } catch {
    // Not even JSON: see below.
  }
  if (!id) throw new YoutubeError('YouTube upload returned no video ID.')
  return id
}

/** How much of the file YouTube has. Without a range, nothing. */
function storedBytes({ headers }: YoutubeAnswer, fileSize: number): number {
  const range = headers.get('range')
  if (range === null) return 0
  const last = /^bytes=0-(\d+)$/.exec(range.trim())?.[1]
  const next = last === undefined ? Number.NaN : Number(last) + 1
  if (Number.isSafeInteger(next) && next <= fileSize) return next
  throw new YoutubeError(`YouTube meldete einen ungültigen Upload-Stand: ${range}`)
}
