import { messageOf } from '../../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord } from '../../../src/models/core/json.ts'
import { isStorageProblem } from '../../../src/models/core/storage-problem.ts'
import { textForm } from '../../../src/models/core/text.ts'
import { HAS_SLEPT } from '../../../src/models/publishing/asked-hours-ago.ts'
import {
  CHANNEL_CAPABILITIES,
  type ChannelCapabilities,
} from '../../../src/models/publishing/channel-capabilities.ts'
import type { ChannelId, ChannelStatus } from '../../../src/models/publishing/publication-types.ts'
import { isFilmProblem } from '../../../src/models/video/film-problems.ts'
import type { OwnAppSignIn } from './own-app-sign-in.ts'

// What every channel offers, and the one way to send through it. Whatever happens in between, a send ends in one of
// four outcomes, and only a proven "nothing left this computer" may ever be tried again.

/** Most posts whose numbers a channel reads at once. */
export const MEASURED_AT_ONCE = 25

export const ERROR_KINDS = ['reconnect', 'fix-content', 'retry-safe', 'unknown'] as const
export type ErrorKind = (typeof ERROR_KINDS)[number]

/** The first entry that matches wins. */
export interface ErrorEntry {
  readonly code: string
  readonly kind: ErrorKind
  /** A German sentence for the person. */
  readonly message: string
  /** An expression for the raw text, or a test of the raw error. */
  readonly match: RegExp | ((raw: unknown, text: string) => boolean)
}

export interface ClassifiedError {
  code: string
  kind: ErrorKind
  message: string
  channel: ChannelId | null
}

/** Proof of a post: `url` is its address. */
export type SendReceipt = JsonRecord & { url?: string | null }

/** A later step that failed while the post is live. */
export interface FailedStep {
  step?: string
  error?: unknown
}

export type SendResult = Reading & {
  /** The platform's own record, for callers that keep it. */
  raw?: unknown
}

type Reading =
  | { outcome: 'accepted'; sent?: boolean; receipt: SendReceipt | null; followUp?: FailedStep | null }
  | { outcome: 'pending'; sent?: boolean; state?: unknown; receipt?: SendReceipt | null }
  /** `sent: false` states that nothing left this computer; without it, something may have. */
  | { outcome: 'rejected'; sent?: boolean; error?: unknown }
  | { outcome: 'unknown'; sent?: boolean; error?: unknown }

/** "published" and "ready" go on, "failed" ends; anything else is not settled yet. */
export interface StatusResult {
  state: 'published' | 'ready' | 'failed' | 'pending' | 'missing' | 'unknown'
  receipt?: SendReceipt | null
  error?: unknown
  raw?: unknown
}

/** What a channel's operations take; each channel names its own fields. */
// biome-ignore lint/suspicious/noExplicitAny: every adapter narrows it to what its own callers pass.
export type ChannelRequest = any

export interface ChannelAdapter {
  readonly id: ChannelId
  readonly label: string
  readonly transport: ChannelCapabilities['transport']
  /** The very entry of the channel table. */
  readonly capabilities: ChannelCapabilities
  connect(request: ChannelRequest): Promise<unknown>
  /** The account in its stored form, or null. */
  identity(value: unknown): string | null
  checkScopes(request: { granted?: unknown }): { ok: boolean; missing: string[]; granted: string[] }
  /** German sentences on what the channel won't take. */
  validate(input: ChannelRequest): string[] | Promise<string[]>
  /** The one step that posts. */
  send(request: ChannelRequest): Promise<SendResult | null>
  /** Reads only. */
  checkStatus(request: ChannelRequest, state: ChannelRequest): Promise<StatusResult>
  /** The one closing step of a post that the platform had to process first. */
  finalize(
    request: ChannelRequest,
    state: ChannelRequest,
  ): Promise<{ receipt: SendReceipt | null; followUp?: FailedStep | null }>
  metrics(request: ChannelRequest): Promise<JsonRecord | null> | null
  readonly errors: readonly ErrorEntry[]
  /** The exact address of a post of this account, or null. */
  postUrl(value: unknown, account?: unknown): string | null

  /** The id that a post will have, where we give it: so it can be looked for when no answer came. */
  newPostId?(accountId: string): string
  pastedUrl?(value: unknown, handle?: unknown): string | null
  interpretDesktopEvent?(event: ChannelRequest): SendResult | null
  recentPosts?(request: ChannelRequest): Promise<unknown>
  interpretRecord?(record: ChannelRequest): SendResult | null
  /** How people sign in with an app of their own. */
  readonly oauth?: OwnAppSignIn
  listBoards?(request: ChannelRequest): Promise<unknown>
}

const REQUIRED = [
  'id',
  'label',
  'transport',
  'capabilities',
  'connect',
  'identity',
  'checkScopes',
  'validate',
  'send',
  'checkStatus',
  'finalize',
  'metrics',
  'errors',
  'postUrl',
] as const satisfies readonly (keyof ChannelAdapter)[]
const PROPERTIES: readonly string[] = ['id', 'label', 'transport', 'capabilities', 'errors']

function isErrorEntry(entry: unknown): boolean {
  if (!isRecord(entry)) return false
  const { code, kind, message, match } = entry
  return (
    Boolean(code && message) &&
    (ERROR_KINDS as readonly unknown[]).includes(kind) &&
    (match instanceof RegExp || typeof match === 'function')
  )
}

/** Checks a channel while the service loads: a faulty one must not wait for its first post to be found out. */
export function defineChannel(spec: ChannelAdapter): ChannelAdapter {
  const { id } = spec
  const missing = REQUIRED.filter((member) => spec[member] === undefined)
  if (missing.length) throw new TypeError(`Channel adapter ${id ?? '?'} is missing: ${missing.join(', ')}`)
  if (spec.capabilities !== CHANNEL_CAPABILITIES[id]) {
    throw new TypeError(`Channel adapter ${id} must use the shared capabilities.`)
  }
  const notCallable = REQUIRED.find(
    (member) => !PROPERTIES.includes(member) && typeof spec[member] !== 'function',
  )
  if (notCallable) throw new TypeError(`${id}.${notCallable} must be a function`)
  if (!Array.isArray(spec.errors) || !spec.errors.every(isErrorEntry)) {
    throw new TypeError(`${id}.errors must map raw errors to ${ERROR_KINDS.join(' | ')}`)
  }
  return Object.freeze({ ...spec, errors: Object.freeze([...spec.errors]) })
}

/** Proves that nothing left this computer. */
export class NotSentError extends Error {
  readonly preSend = true
  readonly code: string

  constructor(message: string, { code = 'not-sent', cause }: { code?: string; cause?: unknown } = {}) {
    super(message, cause === undefined ? undefined : { cause })
    this.name = 'NotSentError'
    this.code = code
  }
}

/** The post is live, but a step after it failed. */
export class PublishedWithFollowUpError extends Error {
  readonly receipt: SendReceipt | null
  readonly step: string

  constructor(
    message: string,
    { receipt = null, step }: { receipt?: SendReceipt | null; step?: string } = {},
  ) {
    super(message)
    this.name = 'PublishedWithFollowUpError'
    this.receipt = receipt
    this.step = textForm(step).slice(0, 60) || 'follow-up'
  }
}

const COMMON_ERRORS: readonly ErrorEntry[] = [
  { code: 'slept', kind: 'retry-safe', match: /inzwischen geschlafen/, message: HAS_SLEPT },
  {
    code: 'network',
    kind: 'retry-safe',
    match: /ERR_INTERNET_DISCONNECTED|ENOTFOUND|ECONNRESET|ETIMEDOUT|network|fetch failed|Netzwerk/i,
    message:
      'Keine Verbindung zur Plattform. Es wurde nichts gesendet. Prüfe dein Internet und starte den Kanal neu.',
  },
  {
    code: 'login',
    kind: 'reconnect',
    match: /login-required|not authenticated|anmeld|abgemeldet|session expired|token expired|invalid_grant/i,
    message: 'Die Anmeldung ist abgelaufen. Verbinde das Konto neu.',
  },
  {
    code: 'refused',
    kind: 'retry-safe',
    match: isPlainRefusal,
    message:
      'Die Plattform hat den Beitrag abgelehnt. Es wurde nichts gesendet. Prüfe den Inhalt und starte den Kanal neu.',
  },
]

export const UNKNOWN_ERROR = Object.freeze({
  code: 'unknown',
  kind: 'unknown',
  message:
    'Wir konnten nicht sicher erkennen, was passiert ist. Prüfe den Beitrag im Konto, bevor du etwas erneut startest.',
} as const)

/** Whatever it was, it came before the post. */
const STOPPED = 'Vor dem Senden angehalten. Es wurde nichts gesendet.'
/** Our own words for what only its owner can put right. */
const isTold = (text: unknown): text is string => isStorageProblem(text) || isFilmProblem(text)

function rawText(raw: unknown): string {
  if (raw === undefined || raw === null) return ''
  if (typeof raw === 'string') return raw
  const { code, status, message, error, reason } = raw as JsonRecord
  return [code, status, message, error, reason]
    .filter((part) => part !== undefined && part !== null)
    .map(String)
    .join(' ')
}

/** Nothing that is said after the send step tells the person to start again, and nothing before it sounds unclear. */
export function classifyError(
  adapter: ChannelAdapter | null,
  raw: unknown,
  { afterSend = false }: { afterSend?: boolean } = {},
): ClassifiedError {
  const text = rawText(raw)
  const entry = [...(adapter?.errors ?? []), ...COMMON_ERRORS].find(({ match }) =>
    typeof match === 'function' ? match(raw, text) : match.test(text),
  )
  const { code, kind, message } = entry ?? UNKNOWN_ERROR
  const channel = adapter?.id ?? null
  if (afterSend && kind === 'retry-safe') return { ...UNKNOWN_ERROR, code, channel }
  if (afterSend || kind !== 'unknown') return { code, kind, message, channel }
  const own = isRecord(raw) ? raw.message : raw
  return { code, kind: 'retry-safe', message: isTold(own) ? own : STOPPED, channel }
}

export interface ContractOutcome {
  outcome: SendResult['outcome']
  /** False only when it is proven that nothing left this computer. */
  sent: boolean
  receipt?: SendReceipt
  followUp?: { status: 'failed'; step: string; error?: unknown }
  error?: ClassifiedError
  problems?: string[]
  /** How often the platform was asked about a pending post. */
  checks?: number
  finalized?: true
  state?: unknown
}

interface SendOnceOptions {
  adapter: ChannelAdapter
  request: ChannelRequest
  /** Stores, for good, that a send is about to happen. */
  intent?: { mark: () => unknown }
  pollIntervalMs?: number
  maxChecks?: number
  sleep?: (ms: number) => Promise<unknown>
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/** One send: there is no way from here to a second call of the adapter's `send`. */
export async function sendOnce({
  adapter,
  request,
  intent,
  pollIntervalMs = 20_000,
  maxChecks = 90,
  sleep = pause,
}: SendOnceOptions): Promise<ContractOutcome> {
  const unclear = (error: unknown): ContractOutcome => ({
    outcome: 'unknown',
    sent: true,
    error: classifyError(adapter, error, { afterSend: true }),
  })
  const live = (receipt: SendReceipt | null, followUp?: FailedStep | null) =>
    accepted(adapter, request, receipt, followUp)
  const liveButUnfinished = (error: PublishedWithFollowUpError) =>
    live(error.receipt, {
      step: error.step,
      error: classifyError(adapter, error, { afterSend: true }),
    })

  const problems = await problemsOf(adapter, request)
  if (problems.length) {
    const error: ClassifiedError = {
      code: 'invalid-content',
      kind: 'fix-content',
      message: String(problems[0]),
      channel: adapter.id,
    }
    return { outcome: 'rejected', sent: false, error, problems }
  }
  try {
    await intent?.mark()
  } catch (error) {
    return {
      outcome: 'rejected',
      sent: false,
      error: { ...classifyError(adapter, error), kind: 'retry-safe' },
    }
  }

  let result: SendResult | null
  try {
    result = await adapter.send(request)
  } catch (error) {
    if (error instanceof PublishedWithFollowUpError) return liveButUnfinished(error)
    if (isNotSent(error)) return { outcome: 'rejected', sent: false, error: classifyError(adapter, error) }
    return unclear(error)
  }
  switch (result?.outcome) {
    case 'accepted':
      return live(result.receipt, result.followUp)
    case 'rejected': {
      const sent = result.sent !== false
      return { outcome: 'rejected', sent, error: classifyError(adapter, result.error, { afterSend: sent }) }
    }
    case 'unknown':
      return unclear(result.error)
    case 'pending':
      break
    default:
      return { outcome: 'unknown', sent: true, error: { ...UNKNOWN_ERROR, channel: adapter.id } }
  }

  const state = result.state ?? null
  let checks = 0
  let isReady = false
  while (checks < maxChecks && !isReady) {
    if (checks > 0) await sleep(pollIntervalMs)
    checks += 1
    const status = await adapter.checkStatus(request, state).catch((): StatusResult => ({ state: 'unknown' }))
    if (status.state === 'published') return { ...live(status.receipt ?? null), checks }
    if (status.state === 'failed') return { ...unclear(status.error), checks }
    isReady = status.state === 'ready'
  }
  if (!isReady) return { outcome: 'pending', sent: true, checks, state }
  try {
    const { receipt, followUp } = await adapter.finalize(request, state)
    return { ...live(receipt, followUp), checks, finalized: true }
  } catch (error) {
    const outcome = error instanceof PublishedWithFollowUpError ? liveButUnfinished(error) : unclear(error)
    return { ...outcome, checks, finalized: true }
  }
}

async function problemsOf(adapter: ChannelAdapter, request: ChannelRequest): Promise<string[]> {
  try {
    return await adapter.validate(request)
  } catch (error) {
    return [messageOf(error)]
  }
}

function isNotSent(error: unknown): boolean {
  return (error as { preSend?: unknown } | null)?.preSend === true || isPlainRefusal(error)
}

/** A request that the platform didn't take left no post. After a timeout (408) or a conflict (409) there may be one. */
function isPlainRefusal(error: unknown): boolean {
  const status = (error as { status?: unknown } | null)?.status
  return typeof status === 'number' && status >= 400 && status < 500 && status !== 408 && status !== 409
}

/** Without a post address that belongs to the account, nobody may call a post published. */
function accepted(
  adapter: ChannelAdapter,
  request: ChannelRequest,
  receipt: SendReceipt | null,
  followUp?: FailedStep | null,
): ContractOutcome {
  const url = receipt?.url ? adapter.postUrl(receipt.url, request?.account ?? receipt.account) : null
  if (!url) {
    const error: ClassifiedError = {
      code: 'missing-post-url',
      kind: 'unknown',
      message:
        'Die Plattform hat keinen Link zum Beitrag geliefert. Prüfe den Beitrag im Konto; nicht erneut senden.',
      channel: adapter.id,
    }
    return { outcome: 'unknown', sent: true, error }
  }
  return {
    outcome: 'accepted',
    sent: true,
    receipt: { ...receipt, url },
    ...(followUp
      ? {
          followUp: {
            status: 'failed',
            step: followUp.step || 'follow-up',
            ...(followUp.error ? { error: followUp.error } : {}),
          },
        }
      : {}),
  }
}

/** What is stored for a channel after a send. */
export function channelStatusFor({
  outcome,
  sent,
}: {
  outcome?: string
  sent?: boolean
}): Extract<ChannelStatus, 'published' | 'pending-review' | 'blocked' | 'uncertain'> {
  if (outcome === 'accepted') return 'published'
  if (outcome === 'pending') return 'pending-review'
  return outcome === 'rejected' && sent === false ? 'blocked' : 'uncertain'
}
