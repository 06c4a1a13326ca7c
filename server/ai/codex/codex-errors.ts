import { waitInText } from '../../../src/models/ai/image-limit.ts'
import { AppError } from '../../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord } from '../../../src/models/core/json.ts'
import { blockedMessage } from '../providers/provider-request.ts'
import type { ImageTiming } from './image-run-watch.ts'

const messages = {
  CODEX_TIMEOUT:
    'Die Texterstellung hat das Zeitlimit erreicht. Dein Auftrag bleibt gespeichert; du kannst ihn fortsetzen.',
  CODEX_SCHEMA_INVALID:
    'Die Texterstellung wurde durch einen internen Formatfehler in Radarez unterbrochen. Dein Auftrag bleibt gespeichert.',
  CODEX_AUTH_REQUIRED:
    'Die Codex-Anmeldung ist abgelaufen. Melde dich mit deinem ChatGPT-Konto bei Codex an und setze den gespeicherten Auftrag fort.',
  CODEX_USAGE_LIMIT:
    'Die verfügbare Codex-Nutzung ist momentan ausgeschöpft. Dein Auftrag bleibt gespeichert; versuche es später erneut.',
  CODEX_MODEL_UNAVAILABLE:
    'Das ausgewählte KI-Modell ist nicht verfügbar. Wähle in den Einstellungen ein verfügbares Modell und setze den Auftrag fort.',
  CODEX_PLAN_EXCLUDED:
    'Dein ChatGPT-Plan enthält diese KI-Funktionen nicht. Melde dich ab und nutze einen API-Key oder einen anderen Plan.',
  CODEX_BLOCKED: blockedMessage,
  CODEX_DECLINED: 'ChatGPT hat diese Anfrage abgelehnt. Bitte das Thema anpassen.',
  CODEX_REQUEST_FAILED:
    'Die Texterstellung mit Codex konnte nicht abgeschlossen werden. Dein Auftrag bleibt gespeichert; du kannst die Erstellung fortsetzen.',
}
type CodexFailureCode = keyof typeof messages

/** Why a run of the Codex program failed. */
export class CodexFailure extends AppError {
  declare readonly code: CodexFailureCode
  /** With a usage limit: true when only the rate of requests is limited, not the plan's allowance. */
  readonly rateLimited: boolean
  /** With a usage limit: when requests succeed again, as far as the program said. */
  readonly retryAfter: string | undefined

  constructor(code: CodexFailureCode, { rateLimited = false, retryAfter }: Partial<UsageLimit> = {}) {
    super(messages[code], { code })
    this.rateLimited = rateLimited
    this.retryAfter = retryAfter
  }
}

type ImageFailureCode =
  | 'CODEX_IMAGE_STALL'
  | 'CODEX_IMAGE_TIMEOUT'
  | 'CODEX_IMAGE_FAILED'
  /** It began with another tool. */
  | 'CODEX_IMAGE_TOOL'
  | 'CODEX_RATE_LIMIT'
  | Exclude<
      CodexFailureCode,
      'CODEX_TIMEOUT' | 'CODEX_SCHEMA_INVALID' | 'CODEX_BLOCKED' | 'CODEX_REQUEST_FAILED'
    >

/** Why a run made no picture. */
export class CodexImageError extends AppError {
  declare readonly code: ImageFailureCode | undefined
  /** When a used-up allowance returns. */
  readonly retryAfter: string | undefined
  /** Of a run that was started. */
  timing: ImageTiming | undefined

  constructor(message: string, code?: ImageFailureCode, retryAfter?: string) {
    super(message, { code })
    this.retryAfter = retryAfter
  }
}

interface UsageLimit {
  rateLimited: boolean
  retryAfter: string | undefined
}

/** The events that a run wrote, one a line. Lines that are no event are skipped. */
export function codexEvents(output: string): JsonRecord[] {
  return output
    .split('\n')
    .map(codexEvent)
    .filter((event) => event !== null)
}

export function codexEvent(line: string): JsonRecord | null {
  try {
    const event: unknown = JSON.parse(line)
    return isRecord(event) ? event : null
  } catch {
    return null
  }
}

/**
 * The program lost its connection and tries again by itself: `Reconnecting... 2/5`. After the last attempt it goes
 * over to another kind of connection; only `turn.failed` says that none worked.
 */
export function isRetryNotice(event: JsonRecord): boolean {
  if (event.type !== 'error') return false
  const text = [event.message, isRecord(event.error) && event.error.message, event.error].find(
    (value) => typeof value === 'string' && value !== '',
  )
  return typeof text === 'string' && /^\s*re-?connecting\b/i.test(text) && !/exhausted/i.test(text)
}

/** One of these fails a run, even when the program ends as if all were well. */
export function isFatalCodexEvent(event: JsonRecord): boolean {
  return event.type === 'turn.failed' || (event.type === 'error' && !isRetryNotice(event))
}

// The first rule that fits wins.
const rules: [CodexFailureCode, RegExp][] = [
  ['CODEX_SCHEMA_INVALID', /invalid schema|schema\..*required|response_format.*schema/is],
  // Said as a usage limit, or as a sign-in that a company or school doesn't allow. Neither waiting nor another one helps.
  [
    'CODEX_PLAN_EXCLUDED',
    /usage_not_included|to use codex with your chatgpt plan|not included in your plan|workspace_access_denied/i,
  ],
  // Where the workspace of a company may not be used.
  ['CODEX_BLOCKED', /not authorized in this region/i],
  [
    'CODEX_AUTH_REQUIRED',
    /unauthorized|unauthenticated|authentication_error|not logged in|token.*(expired|revoked|already used)|refresh_token_\w+|sign in again|invalid authentication|deactivated_workspace|invalid_workspace_selected/is,
  ],
  ['CODEX_USAGE_LIMIT', /(rate|usage)[_ -]?limit|quota|out of credits|too many requests/i],
  [
    'CODEX_DECLINED',
    /invalid_prompt|flagged (as|for) potentially|content_filter|moderation_blocked|safety system/i,
  ],
  [
    'CODEX_MODEL_UNAVAILABLE',
    /model_not_found|model.*(not supported|does not exist|do not have access|requires a newer version)/is,
  ],
  // What OpenAI says to many a VPN, and networks say in its place.
  ['CODEX_BLOCKED', /status 403 forbidden/i],
]

/** Classifies a failed run by the errors among its events. */
export function codexFailureError(output: string, { timedOut = false } = {}): CodexFailure {
  if (timedOut) return new CodexFailure('CODEX_TIMEOUT')
  // What made the program try again is no reason for its end.
  const errors = codexEvents(output).filter(isFatalCodexEvent)
  const detail = errors.flatMap((event) => errorTexts(event)).join('\n')
  const code = rules.find(([, pattern]) => pattern.test(detail))?.[0] ?? 'CODEX_REQUEST_FAILED'
  if (code !== 'CODEX_USAGE_LIMIT') return new CodexFailure(code)
  return new CodexFailure(code, {
    rateLimited: /rate.?limit|too many requests/is.test(detail) && !/usage.?limit|quota/is.test(detail),
    retryAfter: endOfLimit(JSON.stringify(errors), detail, Date.now()),
  })
}

/** Errors lie in errors, some of them as JSON text. */
function errorTexts(value: unknown, depth = 0): string[] {
  if (depth > 4) return []
  if (typeof value === 'string') {
    const inner = /^\s*\{/.test(value) ? codexEvent(value) : null
    return inner ? errorTexts(inner, depth) : [value]
  }
  if (!isRecord(value)) return []
  const { message, error, code, type, detail, codexErrorInfo } = value
  return [message, error, code, type, detail, codexErrorInfo].flatMap((part) => errorTexts(part, depth + 1))
}

const dayMs = 86_400_000

/** The program names the end of a limit as a time, as a wait, or in a sentence. */
function endOfLimit(errors: string, detail: string, now: number): string | undefined {
  const [, epochSeconds] = /resets_at\W+(\d{1,11})\b/.exec(errors) ?? []
  const [, waitSeconds] = /resets_in_seconds\W+(\d{1,9})\b/.exec(errors) ?? []
  const [, date = '', clock] = /try again at (\w+ \d+\w*, \d{4} )?(\d+:\d+ ?[AP]M)/i.exec(detail) ?? []
  let end = now
  if (epochSeconds) end = Number(epochSeconds) * 1000
  else if (waitSeconds) end += Number(waitSeconds) * 1000
  else if (clock) end = nextTime(date, clock, now)
  else end += waitInText(detail)
  return end > now ? new Date(end).toISOString() : undefined
}

function nextTime(date: string, clock: string, now: number): number {
  const day = date.replace(/(\d)[a-z]+,/, '$1,') || new Date(now).toDateString()
  const time = Date.parse(`${day} ${clock}`)
  return date || time > now ? time : time + dayMs
}
