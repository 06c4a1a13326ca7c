import { waitInText } from '../../../src/models/ai/image-limit.ts'
import type { Recovery } from '../../../src/models/ai/recovery.ts'
import { AppError } from '../../../src/models/core/app-error.ts'
import { type JsonRecord, recordOf } from '../../../src/models/core/json.ts'
import { textForm } from '../../../src/models/core/text.ts'
import { readUpTo } from '../../core/read-up-to.ts'
import { returnTime } from '../return-time.ts'
import type { AiProvider } from './catalog.ts'

export interface ProviderCallOptions {
  /** The caller gives up. */
  signal?: AbortSignal
  fetchImpl?: typeof fetch
  timeoutMs?: number
}

/** Room to write the longest slideshow anew, beside all that its originals say. */
export const MAX_PROMPT_LENGTH = 200_000

// How each provider wants to see its key.
export const bearer = (apiKey: string) => ({ authorization: `Bearer ${apiKey}` })
export const anthropicHeaders = (apiKey: string) => ({
  'x-api-key': apiKey,
  'anthropic-version': '2023-06-01',
})
export const geminiHeaders = (apiKey: string) => ({ 'x-goog-api-key': apiKey })

/** The account is out of money or has reached the limit that its owner set. */
const billingCodes = new Set([
  // How Alibaba says it.
  'Arrearage',
  'PrepaidBillOverdue',
  'PostpaidBillOverdue',
  'AllocationQuota.FreeTierOnly',
  'insufficient_quota',
  // How OpenAI says it of pictures, as a bad request.
  'billing_hard_limit_reached',
  'credit_balance_exhausted',
  'organization_spend_limit_exceeded',
  'project_spend_limit_exceeded',
  'organization_usage_limit_exceeded',
])

/** OpenAI draws for nobody who hasn't proved who they are, and has no code for that. */
const UNVERIFIED = 'organization-unverified'
const unverifiedMessage =
  'OpenAI erstellt das erst, wenn du dich dort ausgewiesen hast: auf platform.openai.com unter Settings → Organization → „Verify Organization“.'

const BLOCKED = 'blocked-here'
export const blockedMessage =
  'Der KI-Anbieter ist von hier aus gesperrt: durch dein Netzwerk, ein VPN oder in deinem Land. Versuche es über eine andere Verbindung.'

/** How OpenAI, Anthropic and Google turn whole countries away, also those that only a VPN leads to. */
const turnedAway = /unsupported_country_region_territory|"request not allowed"|location is not supported/i

/** A network that blocks AI answers in its place, with a page. Neither says anything about the key. */
export function isBlockedHere(status: number, text: string): boolean {
  return turnedAway.test(text) || ([200, 403].includes(status) && parseJson(text) === null)
}

const ownMessages = new Map<unknown, string>([
  [UNVERIFIED, unverifiedMessage],
  [BLOCKED, blockedMessage],
])

/** A provider refused a request. Its status is not the status of our own reply. */
export class ProviderHttpError extends AppError {
  readonly providerStatus: number
  /** Only a code that says the account has run out. */
  readonly providerCode: string | undefined
  /** How long the provider asks us to wait. */
  readonly retryAfterMs: number | undefined
  /** What was asked for is against the provider's rules. */
  readonly isDeclined: boolean

  constructor(status: number, code?: unknown, retryAfterMs?: number) {
    const providerCode = typeof code === 'string' && billingCodes.has(code) ? code : undefined
    // How OpenAI declines to draw something.
    const isDeclined = code === 'moderation_blocked'
    const own = isDeclined ? refusal('OpenAI') : ownMessages.get(code)
    // People come home, or turn their VPN off.
    const recovery = code === BLOCKED ? 'retry' : httpRecovery(status, providerCode)
    super(own || httpMessage(status, providerCode, retryAfterMs), {
      code: 'AI_PROVIDER_HTTP',
      details: { recovery: isDeclined ? null : recovery },
    })
    this.isDeclined = isDeclined
    this.providerStatus = status
    this.providerCode = providerCode
    this.retryAfterMs = retryAfterMs
  }

  /** The account has no credit left. */
  get isSpent(): boolean {
    return this.providerCode !== undefined || this.providerStatus === 402
  }

  /** Whether the same request may be taken in a moment. */
  get isPassing(): boolean {
    return [503, 529].includes(this.providerStatus) || (this.providerStatus === 429 && !this.providerCode)
  }
}

/** Longer than this is no short wait. */
const longWaitMs = 120_000

export function httpMessage(status: number, billingCode?: string, retryAfterMs = 0): string {
  if (status === 401) {
    return 'Der KI-Anbieter hat den API-Key abgelehnt. Bitte unter Einstellungen → KI-Anbieter aktualisieren.'
  }
  if (billingCode || status === 402) {
    return 'Das API-Guthaben oder Ausgabenlimit ist ausgeschöpft. Bitte im Anbieter-Konto prüfen.'
  }
  if (status === 429 && retryAfterMs > longWaitMs) {
    const returns = returnTime(new Date(Date.now() + retryAfterMs))
    return `Der KI-Anbieter begrenzt gerade die Anfragen. Versuche es ${returns} erneut.`
  }
  if (status === 429) {
    return 'Der KI-Anbieter begrenzt gerade die Anfragen. Bitte kurz warten und fortsetzen.'
  }
  if (status === 404) {
    return 'Das gewählte KI-Modell ist für diesen API-Key nicht verfügbar. Bitte in den Einstellungen ein anderes Modell auswählen.'
  }
  if (status === 403) {
    return 'Der API-Key hat keine Berechtigung für diese Anfrage. Bitte den Modellzugriff beim Anbieter prüfen.'
  }
  if (status >= 500) {
    return 'Der KI-Anbieter ist vorübergehend nicht erreichbar. Bitte die Erstellung fortsetzen.'
  }
  return `KI-Anfrage fehlgeschlagen (HTTP ${status}). Prüfe Anbieter und Modell.`
}

function httpRecovery(status: number, billingCode?: string): Recovery {
  if (status === 401) return 'key'
  if (status === 429 && !billingCode) return 'wait'
  // Only its owner can give the account money or rights; another provider can be chosen at once.
  return status >= 500 ? 'retry' : 'settings'
}

function refusal(provider: string): string {
  return `${provider} hat diese Anfrage abgelehnt. Bitte das Thema anpassen.`
}

export function responseError(message: string, recovery: Recovery = 'retry'): AppError {
  return new AppError(message, { code: 'AI_PROVIDER_RESPONSE', details: { recovery } })
}

/** The same request would be refused, and paid for, again. */
export const refusedError = (provider: AiProvider) => responseError(refusal(provider.name), 'topic')

export function requireKey(provider: AiProvider, apiKey: string | null | undefined): string {
  if (!apiKey) {
    const message = `Für ${provider.name} ist ein API-Key erforderlich.`
    throw new AppError(message, { code: 'AI_KEY_MISSING', details: { recovery: 'connect' } })
  }
  return apiKey
}

export function refuseCancelled(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new AppError('AI-Anfrage abgebrochen.', { code: 'AI_CANCELLED' })
}

/** Runs one request that ends when its time is over or the caller gives up, and words what went wrong. */
export async function withTimeLimit<T>(
  { signal, timeoutMs, texts, prefix, fetchImpl = fetch }: TimeLimit,
  work: (ask: Ask, ended: AbortSignal) => Promise<T>,
): Promise<T> {
  const controller = new AbortController()
  const abort = () => controller.abort()
  const begunAt = Date.now()
  const timer = setTimeout(abort, timeoutMs).unref()
  signal?.addEventListener('abort', abort, { once: true })
  if (signal?.aborted) abort()
  try {
    // Another address would get to see the key and the prompt.
    const limits = { signal: controller.signal, redirect: 'error' } as const
    return await work((address, request) => fetchImpl(address, { ...request, ...limits }), controller.signal)
  } catch (error) {
    if (error instanceof AppError && error.code?.startsWith(prefix)) throw error
    // The cause may quote the request with its key, so it ends here.
    if (prefix === 'AI_') refuseCancelled(signal)
    const details = { recovery: 'retry' }
    // Timers go on while the computer sleeps, and connections don't: then no AI took too long.
    const hasSlept = Date.now() - begunAt > timeoutMs + 60_000
    throw controller.signal.aborted && !hasSlept
      ? new AppError(texts.aborted, { code: `${prefix}TIMEOUT`, details })
      : new AppError(texts.failed, { code: texts.failedCode ?? `${prefix}REQUEST_FAILED`, details })
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener('abort', abort)
    // Lets go of an answer that nobody read to its end.
    abort()
  }
}

/** Sends a request that ends with the time limit. */
type Ask = (address: string, request: RequestInit) => Promise<Response>

interface TimeLimit extends Pick<ProviderCallOptions, 'signal' | 'fetchImpl'> {
  timeoutMs: number
  /** Of the codes that pass unchanged. */
  prefix: 'AI_' | 'VOICE_'
  texts: { aborted: string; failed: string; failedCode?: string }
}

/** More than the largest picture takes as text. */
const maxReplyBytes = 64 * 1024 * 1024

/** The whole answer; one without an end would fill the memory. */
export async function readBytes({ body }: Response): Promise<Buffer> {
  const bytes = await readUpTo(body, maxReplyBytes)
  if (!bytes) throw new Error('The answer is too long.')
  return bytes
}

/** The reply's JSON, or an error that tells the user what the provider objects to. */
export async function readReply(response: Response, provider: AiProvider): Promise<JsonRecord> {
  const text = (await readBytes(response)).toString('utf8')
  const reply = parseJson(text)
  if (!response.ok) {
    const error = recordOf(recordOf(reply).error)
    if (declined.test(text)) throw refusedError(provider)
    const waitMs = text.includes('PerDay')
      ? untilNextDayOfGoogle()
      : (retryAfterMs(response) ?? waitInText(textForm(error.message)))
    // Of Alibaba's customers, it says that they may go on in a minute.
    const ownCode = provider.id === 'qwen' && error.code === 'insufficient_quota' ? undefined : error.code
    const shownCode = isBlockedHere(response.status, text) ? BLOCKED : ownCode
    const code = /organization must be verified/i.test(text) ? UNVERIFIED : shownCode
    throw new ProviderHttpError(refusalStatus(response.status, text), code, waitMs || undefined)
  }
  if (!reply) throw responseError('Der KI-Anbieter lieferte eine ungültige Antwort.')
  return recordOf(reply)
}

/** How Alibaba, Anthropic, DeepSeek and OpenAI decline to write something. */
const declined =
  /data_inspection_failed|blocked by content filtering policy|content exists risk|invalid_prompt/i

/** Free keys get a number of requests a day. Google says "retry in 40s" when it is used up, and means midnight there. */
function untilNextDayOfGoogle(): number {
  const time = new Date().toLocaleTimeString('en-GB', { timeZone: 'America/Los_Angeles' })
  const [hours = 0, minutes = 0] = time.split(':').map(Number)
  return ((24 - hours) * 60 - minutes) * 60_000
}

/** Anthropic calls it a bad request, and Google too many of them. */
const outOfMoney =
  /credit balance is too low|specified (workspace )?API usage limits|enforced_spend_limit_reached|prepayment credits are depleted|monthly spending cap/i

function refusalStatus(status: number, text: string): number {
  // Gemini calls a refused key a bad request, and one that Google has found in public a matter of rights.
  if (/"API_KEY_INVALID"|reported as leaked/.test(text)) return 401
  if (outOfMoney.test(text)) return 402
  // Google and OpenAI tell free keys to wait for a model that is never free.
  if (/\blimit:? 0,/i.test(text)) return 404
  // OpenAI takes the key, which may only write, say, and not draw.
  return status === 401 && /missing scopes/i.test(text) ? 403 : status
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

/** Seconds or a date. */
function retryAfterMs(response: Response): number | undefined {
  const value = response.headers.get('retry-after')?.trim()
  if (!value) return undefined
  const ms = /^\d+$/.test(value) ? Number(value) * 1000 : Date.parse(value) - Date.now()
  return ms > 0 ? ms : undefined
}
