import { readFile } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { AppError } from '../../src/models/core/app-error.ts'
import { isRecord } from '../../src/models/core/json.ts'
import { UNREADABLE } from '../../src/models/core/unreachable.ts'

const maxAttempts = 3
const maxPauseMs = 750

interface ReadLocalMediaOptions {
  read?: (path: string, signal: AbortSignal) => Promise<Buffer>
  totalMs?: number
  attemptMs?: number
  sleep?: (ms: number) => Promise<unknown>
}

/**
 * Reads a local file within seconds. A cloud placeholder looks like a file and can hang for minutes,
 * so every attempt has a deadline and only a busy file is tried again.
 */
export async function readLocalMedia(
  path: string,
  {
    read = (file, signal) => readFile(file, { signal }),
    totalMs = 3000,
    attemptMs = 5000,
    sleep = wait,
  }: ReadLocalMediaOptions = {},
): Promise<Buffer> {
  const startedAt = performance.now()
  const remainingMs = () => totalMs - (performance.now() - startedAt)
  let cause: unknown
  for (let attempt = 1; attempt <= maxAttempts && remainingMs() > 0; attempt++) {
    try {
      return await readWithin(Math.min(attemptMs, Math.max(1, remainingMs())), (signal) => read(path, signal))
    } catch (error) {
      cause = error
      if (!isTransient(error) || attempt === maxAttempts || remainingMs() <= 0) break
      await sleep(Math.min(250 * attempt, maxPauseMs))
    }
  }
  throw new AppError(UNREADABLE, { code: 'LOCAL_MEDIA_UNAVAILABLE', cause })
}

async function readWithin<T>(ms: number, read: (signal: AbortSignal) => Promise<T>): Promise<T> {
  const deadline = new AbortController()
  const late = Object.assign(new Error(`No answer within ${Math.round(ms)} ms`), { code: 'ETIMEDOUT' })
  const { promise: expired, reject } = Promise.withResolvers<never>()
  const timer = setTimeout(() => {
    reject(late)
    deadline.abort(late)
  }, ms)
  try {
    return await Promise.race([read(deadline.signal), expired])
  } finally {
    clearTimeout(timer)
  }
}

/** The system says "try again": the file is busy, or a cloud drive is just fetching it (error 11). */
function isTransient(error: unknown): boolean {
  if (!isRecord(error)) return false
  const { code, errno, message } = error
  return (
    code === 'EAGAIN' ||
    code === 'EBUSY' ||
    code === -11 ||
    errno === -11 ||
    /unknown system error -?11\b/i.test(String(message))
  )
}
