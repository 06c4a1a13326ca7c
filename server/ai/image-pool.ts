import { setTimeout as wait } from 'node:timers/promises'
import { isImageLimitError } from '../../src/models/ai/image-limit.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { recordOf } from '../../src/models/core/json.ts'
import { clamp } from '../../src/models/core/numbers.ts'
import { storageProblem } from '../../src/models/core/storage-problem.ts'
import { textForm } from '../../src/models/core/text.ts'
import { createRunSlots, type RunSlots } from './run-slots.ts'
import { unlessAborted } from './unless-aborted.ts'

// How many images of one creation are asked for at a time, and how often one is tried again. A provider that
// asks us to slow down gets fewer requests for the rest of the creation, and longer pauses. One that names the
// time from which it takes requests again gets none before, and from then on one at a time: it has room for just
// that one, and each other would be refused and cost its image a try.

const MAX_IMAGE_POOL_LIMIT = 8
const BACKOFF_IMAGE_POOL_LIMIT = 3
const IMAGE_BACKOFF_MIN_MS = 5_000
const IMAGE_BACKOFF_MAX_MS = 15_000
const MAX_IMAGE_RETRIES = 2
/** Limits per minute end by then. Nobody waits for a longer one: that allowance is used up. */
const maxNamedWaitMs = 120_000
/** How far apart the smallest accounts may ask: five times a minute. */
const maxGapMs = 12_000

const rateLimitCodes: ReadonlySet<unknown> = new Set(['CODEX_RATE_LIMIT', 'CHATGPT_RATE_LIMIT'])
const backoffCodes: ReadonlySet<unknown> = new Set([
  'CHATGPT_TIMEOUT',
  'CODEX_IMAGE_STALL',
  'CODEX_IMAGE_TIMEOUT',
  'CODEX_TIMEOUT',
])
const finalCodes: ReadonlySet<unknown> = new Set([
  'CODEX_AUTH_REQUIRED',
  'CODEX_SUBSCRIPTION_REQUIRED',
  'CODEX_USAGE_LIMIT',
  'CODEX_MODEL_UNAVAILABLE',
  'CODEX_PLAN_EXCLUDED',
  'CHATGPT_NOT_SIGNED_IN',
  'CHATGPT_PLAN_LIMIT',
  'CHATGPT_MODEL_UNAVAILABLE',
  'CHATGPT_PLAN_EXCLUDED',
  'CHATGPT_PLAN_WITHOUT_PICTURES',
  'CHATGPT_DECLINED',
  'CHATGPT_BINARY_MISSING',
  'CHATGPT_RUNTIME_INCOMPATIBLE',
  'CHATGPT_CANCELLED',
  'CHATGPT_LOGIN_BUSY',
  'AI_CANCELLED',
  'AI_CREDENTIAL_INVALID',
  'AI_KEY_MISSING',
  'keychain-unavailable',
  'keychain-interaction-required',
  'DISK_FULL',
])
const finalStatuses: ReadonlySet<unknown> = new Set([400, 401, 402, 403, 404])

/** Hands out slots in the order in which they are asked for. */
export interface ImageLimiter {
  acquire: RunSlots['acquire']
  /** Lowers the limit for good; requests in flight finish. Returns the limit that now holds. */
  throttle(limit?: number): number
  /** Hands out no slot until the time is over, and from then on one at a time. Of several times the longest holds. */
  pause(ms: number): void
  readonly limit: number
  readonly active: number
}

/** A limit between 1 and 8, and 8 for what can't be read. */
export function clampImagePoolLimit(value: unknown): number {
  const limit = Number.parseInt(textForm(value), 10)
  return Number.isNaN(limit) ? MAX_IMAGE_POOL_LIMIT : clamp(limit, 1, MAX_IMAGE_POOL_LIMIT)
}

export function createImageLimiter(initialLimit: unknown = MAX_IMAGE_POOL_LIMIT): ImageLimiter {
  let limit = clampImagePoolLimit(initialLimit)
  let paused: NodeJS.Timeout | undefined
  let pausedUntil = 0
  let gapMs = 0
  const slots = createRunSlots(
    () => (paused ? 0 : limit),
    aborted,
    () => gapMs > 0 && holdBack(gapMs),
  )

  function holdBack(ms: number): void {
    const until = Date.now() + ms
    if (paused && until <= pausedUntil) return
    pausedUntil = until
    clearTimeout(paused)
    paused = setTimeout(() => {
      paused = undefined
      slots.admit()
    }, ms)
  }

  return {
    acquire: slots.acquire,
    throttle(lower = BACKOFF_IMAGE_POOL_LIMIT) {
      limit = clamp(lower, 1, limit)
      return limit
    },
    pause(ms) {
      gapMs = Math.max(gapMs, Math.min(ms, maxGapMs))
      holdBack(ms)
    },
    get limit() {
      return limit
    },
    get active() {
      return slots.used
    },
  }
}

function aborted(): AppError {
  return new AppError('Die native Bildgenerierung wurde abgebrochen.')
}

export interface ImageRetry {
  rateLimited: boolean
  backoff: boolean
  /** The attempt that failed, counted from 1. */
  attempt: number
  limit: number
}

export interface SlotRequest<Image> {
  limiter: ImageLimiter
  signal?: AbortSignal
  /** Attempts count from 1. */
  request(state: { attempt: number }): Promise<Image>
  sleep?(ms: number): Promise<unknown>
  retryDelayMs?: number
  backoffMs?(): number
  maxRetries?: number
  canRetry?(error: unknown): boolean
  onRetry?(error: unknown, retry: ImageRetry): void
  /** May throw to stop the retry. */
  beforeRetry?(): void
}

/** Asks for one image within the limit. No slot is held while it waits for its next attempt. */
export async function requestWithSlot<Image>({
  limiter,
  signal,
  request,
  sleep = wait,
  retryDelayMs = 1000,
  backoffMs = imageBackoffMs,
  maxRetries = MAX_IMAGE_RETRIES,
  canRetry = () => true,
  onRetry,
  beforeRetry,
}: SlotRequest<Image>): Promise<Image> {
  for (let attempt = 1; ; attempt++) {
    const release = await limiter.acquire(signal)
    let backoff = false
    try {
      return await request({ attempt })
    } catch (error) {
      backoff = isBackoffImageError(error)
      const allowed = backoff ? maxRetries : Math.min(1, maxRetries)
      if (attempt > allowed || !isRetryableImageError(error, signal) || !canRetry(error)) throw error
      if (backoff) {
        limiter.throttle()
        const waitMs = namedWaitMs(error)
        if (waitMs > 0 && waitMs <= maxNamedWaitMs) limiter.pause(waitMs + backoffMs())
      }
      release()
      onRetry?.(error, { rateLimited: isRateLimitError(error), backoff, attempt, limit: limiter.limit })
    } finally {
      release()
    }
    await unlessAborted(sleep(backoff ? backoffMs() : retryDelayMs), signal, aborted)
    beforeRetry?.()
  }
}

/**
 * One picture that its person waits for. An account that takes few a minute has its hands full while a slideshow is
 * drawn, and says when it takes the next one.
 */
export async function requestWhenTaken<Image>({
  request,
  signal,
  sleep = wait,
}: Pick<SlotRequest<Image>, 'signal' | 'sleep'> & { request(): Promise<Image> }): Promise<Image> {
  let patienceMs = maxNamedWaitMs
  while (true) {
    try {
      return await request()
    } catch (error) {
      const waitMs = isRateLimitError(error) ? namedWaitMs(error) : 0
      // Refused requests count, too.
      const pauseMs = Math.max(waitMs, 1000)
      patienceMs -= pauseMs
      if (waitMs <= 0 || patienceMs < 0) throw error
      await unlessAborted(sleep(pauseMs), signal, aborted)
    }
  }
}

export function isRetryableImageError(error: unknown, signal?: AbortSignal): boolean {
  const { code, providerCode, providerStatus, message } = recordOf(error)
  if (signal?.aborted || finalCodes.has(code)) return false
  // It was drawn, and paid for, but couldn't be saved.
  if (storageProblem(error)) return false
  if (code === 'AI_PROVIDER_HTTP' && (providerCode || finalStatuses.has(providerStatus))) return false
  return !/abgebrochen|übernommen/i.test(textForm(message))
}

/** Whoever declines to draw one thing still draws the others. */
export function isDeclinedImage(error: unknown): boolean {
  const { code, isDeclined } = recordOf(error)
  return isDeclined === true || code === 'CHATGPT_DECLINED'
}

function isRateLimitError(error: unknown): boolean {
  const { code, providerCode, providerStatus } = recordOf(error)
  return rateLimitCodes.has(code) || (code === 'AI_PROVIDER_HTTP' && providerStatus === 429 && !providerCode)
}

function isBackoffImageError(error: unknown): boolean {
  const { code, stalled, timedOut } = recordOf(error)
  return isRateLimitError(error) || Boolean(stalled || timedOut) || backoffCodes.has(code)
}

/** How long the provider asked us to wait; 0 when it didn't say. */
function namedWaitMs(error: unknown): number {
  const refusal = isImageLimitError(error)
  return refusal.limited && refusal.retryAfter ? Date.parse(refusal.retryAfter) - Date.now() : 0
}

/** Spread out, so that images that failed together don't come back together. */
function imageBackoffMs(): number {
  return Math.round(IMAGE_BACKOFF_MIN_MS + Math.random() * (IMAGE_BACKOFF_MAX_MS - IMAGE_BACKOFF_MIN_MS))
}
