import { messageOf } from '../../src/models/core/app-error.ts'
import { type JsonRecord, recordOf, recordsOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { SyncStatus } from './result-records.ts'

// Every platform refuses in its own words. What is stored and shown are a few codes of ours.

/** The sign-in itself has ended. */
const SIGNED_OUT_CODES: ReadonlySet<string> = new Set([
  'reauth',
  'access_token_invalid',
  'access_token_expired',
  'invalid_token',
  '190',
  '102',
  'authError',
  'YOUTUBE_RECONNECT_REQUIRED',
])
/** It allows too little, perhaps for one request only. */
const PERMISSION_CODES: ReadonlySet<string> = new Set([
  'scope_not_authorized',
  'scope_permission_missed',
  '10',
  '200',
  'insufficientPermissions',
])
const RATE_CODES: ReadonlySet<string> = new Set([
  'rate-limited',
  'rate_limit_exceeded',
  '4',
  '17',
  '32',
  '613',
  // How Instagram says it of one account.
  '80002',
  'quotaExceeded',
  'rateLimitExceeded',
  'userRateLimitExceeded',
  'dailyLimitExceeded',
])
const KNOWN_CODES: ReadonlySet<string> = new Set([
  'timeout',
  'account-mismatch',
  'not-configured',
  'account-unknown',
  'http',
])

interface ProviderErrorFacts {
  code?: unknown
  reason?: unknown
  httpStatus?: number | null
}

export class ProviderError extends Error {
  readonly code: string
  readonly reason: string | null
  readonly httpStatus: number | null

  constructor(message: string, { code, reason, httpStatus = null }: ProviderErrorFacts = {}) {
    super(message.slice(0, 300))
    this.name = 'ProviderError'
    this.code = textForm(code) || 'provider-error'
    this.reason = textForm(reason) || null
    this.httpStatus = httpStatus
  }
}

export function providerError(error: JsonRecord, httpStatus: number | null = null): ProviderError {
  const reason = recordsOf(error.errors)[0]?.reason ?? error.error_subcode
  const message = textForm(error.message) || 'Provider error'
  return new ProviderError(message, { code: error.code, reason, httpStatus })
}

export interface Failure {
  status: Extract<SyncStatus, 'reauth' | 'rate-limited' | 'error'>
  code: string
}

function factsOf(error: unknown): { keys: string[]; httpStatus: unknown } {
  const { code, reason, httpStatus } = recordOf(error instanceof Error ? { ...error } : error)
  return { keys: [code, reason].map(textForm).filter(Boolean), httpStatus }
}

/** Whether nothing but a new sign-in helps. */
export function isSignedOut(error: unknown): boolean {
  const { keys, httpStatus } = factsOf(error)
  return httpStatus === 401 || keys.some((key) => SIGNED_OUT_CODES.has(key))
}

/**
 * Instagram tells only professional accounts their numbers. Whoever makes theirs private has a personal one again, and
 * no new sign-in helps.
 */
const isPersonalAccount = (error: unknown) => /not an instagram business/i.test(messageOf(error))

export function classifyProviderError(error: unknown): Failure {
  if (isPersonalAccount(error)) return { status: 'error', code: 'personal-account' }
  const { keys, httpStatus } = factsOf(error)
  if (isSignedOut(error) || keys.some((key) => PERMISSION_CODES.has(key))) {
    return { status: 'reauth', code: 'reauth' }
  }
  if (httpStatus === 429 || keys.some((key) => RATE_CODES.has(key))) {
    return { status: 'rate-limited', code: 'rate-limited' }
  }
  const [first = ''] = keys
  if (KNOWN_CODES.has(first)) return { status: 'error', code: first }
  return { status: 'error', code: httpStatus ? 'http' : 'provider-error' }
}
