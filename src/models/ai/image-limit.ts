import { isRecord, type JsonRecord, recordOf } from '../core/json.ts'
import { clamp } from '../core/numbers.ts'
import { textForm } from '../core/text.ts'
import type { Recovery } from './recovery.ts'

export const IMAGE_LIMIT_CODE = 'image-limit'

/** Why no further images can be made: the allowance is used up (`plan`), or requests are limited for now. */
export interface ImageLimit {
  limited: true
  kind: 'plan' | 'rate'
  provider: 'chatgpt' | 'api'
  /** From when new images may succeed, where the provider tells. */
  retryAfter?: string
}

/** What the interface reads of the record that a creation keeps. */
export interface PublicImageLimit {
  code: typeof IMAGE_LIMIT_CODE
  kind: ImageLimit['kind']
  provider: ImageLimit['provider']
  retryAfter?: string
  /** Positions of the slides without an image. */
  missing: number[]
  total: number
  at?: string
  resolved?: string
  /** Nothing is used up: some images just couldn't be made. */
  reason?: 'failed'
}

const planCodes: ReadonlySet<unknown> = new Set(['CHATGPT_PLAN_LIMIT', 'CODEX_USAGE_LIMIT'])
const rateCodes: ReadonlySet<unknown> = new Set(['CHATGPT_RATE_LIMIT', 'CODEX_RATE_LIMIT'])
const maxSlides = 35
const maxWaitMs = 7 * 86_400_000

/** Tells a used-up allowance from every other failure of an image. */
export function isImageLimitError(
  error: unknown,
  { now = Date.now() }: { now?: number } = {},
): ImageLimit | { limited: false } {
  const fields = recordOf(error)
  const found = classify(fields)
  if (!found) return { limited: false }
  const retryAfter = retryTime(fields, now)
  return { limited: true, ...found, ...(retryAfter ? { retryAfter } : {}) }
}

function classify({
  code,
  rateLimited,
  providerCode,
  providerStatus,
}: JsonRecord): Pick<ImageLimit, 'kind' | 'provider'> | null {
  if (planCodes.has(code)) return { kind: rateLimited ? 'rate' : 'plan', provider: 'chatgpt' }
  if (rateCodes.has(code)) return { kind: 'rate', provider: 'chatgpt' }
  if (code !== 'AI_PROVIDER_HTTP') return null
  // The error keeps only codes that say the account has run out.
  if (providerCode || providerStatus === 402) return { kind: 'plan', provider: 'api' }
  return providerStatus === 429 ? { kind: 'rate', provider: 'api' } : null
}

function retryTime(error: JsonRecord, now: number): string | null {
  const at = readTime(error.retryAfter ?? error.resetsAt ?? error.resetAt)
  if (at > now && !Number.isNaN(new Date(at).getTime())) return new Date(at).toISOString()
  const wait = Number(error.retryAfterMs) || 0
  const waitMs = wait > 0 ? wait : waitInText(`${textForm(error.message)} ${textForm(error.detail)}`)
  return waitMs > 0 ? new Date(now + Math.min(waitMs, maxWaitMs)).toISOString() : null
}

/** Seconds or milliseconds since 1970, or a date in words; 0 for neither. */
function readTime(value: unknown): number {
  if (typeof value === 'number') return value < 1e12 ? value * 1000 : value
  return Date.parse(textForm(value)) || 0
}

const unitMs: Readonly<Record<string, number>> = { s: 1000, m: 60_000, h: 3_600_000, d: 86_400_000 }
const waitPhrase = /(?:try again|retry|resets?)\s+(?:in|after)\s+((?:[^.!\r\n]|\.(?=\d)){1,60})/i
const waitPart = /(\d+(?:\.\d+)?)\s*(s|secs?|seconds?|m|mins?|minutes?|h|hrs?|hours?|d|days?)(?![a-z])/gi

/** Reads how many milliseconds to wait from a sentence such as "Try again in 2 hours 5 minutes.", else 0. */
export function waitInText(text: string): number {
  const wait = waitPhrase.exec(text)?.[1] ?? ''
  let total = 0
  for (const [, amount, unit = ''] of wait.matchAll(waitPart)) {
    total += Number(amount) * (unitMs[unit.charAt(0).toLowerCase()] ?? 0)
  }
  return total
}

export function imageLimitMessage({ kind, provider }: Partial<ImageLimit>): string {
  if (provider === 'api') {
    return kind === 'rate'
      ? 'Dein Bild-Anbieter nimmt gerade keine weiteren Bilder an. Wie möchtest du weitermachen?'
      : 'Das Bild-Guthaben deines KI-Anbieters ist aufgebraucht. Wie möchtest du weitermachen?'
  }
  return kind === 'rate'
    ? 'ChatGPT begrenzt gerade die Bildanfragen. Wie möchtest du weitermachen?'
    : 'Das Bild-Limit deines ChatGPT-Abos ist für heute erreicht. Wie möchtest du weitermachen?'
}

/** The body of a reply with status 429. */
export function imageLimitResponse(limit: ImageLimit): {
  error: string
  code: typeof IMAGE_LIMIT_CODE
  imageLimit: PublicImageLimit | null
  /** Another provider may still make pictures. */
  recovery: Recovery
} {
  return {
    error: imageLimitMessage(limit),
    code: IMAGE_LIMIT_CODE,
    imageLimit: publicImageLimit(limit),
    recovery: 'settings',
  }
}

/** Null for anything that is no record. */
export function publicImageLimit(value: unknown): PublicImageLimit | null {
  if (!isRecord(value)) return null
  const { kind, provider, retryAfter, missing, total, at, resolved } = value
  const indexes = Array.isArray(missing) ? missing.filter((index) => Number.isInteger(index)) : []
  return {
    code: IMAGE_LIMIT_CODE,
    kind: kind === 'rate' ? 'rate' : 'plan',
    provider: provider === 'api' ? 'api' : 'chatgpt',
    ...(typeof retryAfter === 'string' ? { retryAfter } : {}),
    missing: indexes.slice(0, maxSlides),
    total: clamp(Number(total) || 0, 0, maxSlides),
    ...(at ? { at: textForm(at).slice(0, 40) } : {}),
    ...(value.reason === 'failed' ? { reason: 'failed' } : {}),
    ...(resolved ? { resolved: textForm(resolved).slice(0, 20) } : {}),
  }
}
