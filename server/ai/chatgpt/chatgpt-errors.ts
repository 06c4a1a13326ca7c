import type { Recovery } from '../../../src/models/ai/recovery.ts'
import { AppError } from '../../../src/models/core/app-error.ts'
import { type CodexFailure, CodexImageError, codexFailureError } from '../codex/codex-errors.ts'
import { CODEX_MODEL_LABELS, isCodexModel } from '../codex/codex-models.ts'
import type { ImageTiming } from '../codex/image-run-watch.ts'
import { returnTime } from '../return-time.ts'

const errors = {
  CHATGPT_BINARY_MISSING: {
    message: 'Die ChatGPT-Verbindung ist in dieser App-Version nicht enthalten.',
    recovery: 'update',
  },
  CHATGPT_RUNTIME_INCOMPATIBLE: {
    message: 'Die ChatGPT-Verbindung braucht ein App-Update. Manuelles Erstellen geht weiter.',
    recovery: 'update',
  },
  CHATGPT_NOT_SIGNED_IN: {
    message: 'Melde dich mit ChatGPT an, um diese KI-Aktion zu nutzen.',
    recovery: 'signin',
  },
  CHATGPT_PLAN_LIMIT: {
    message: 'Dein ChatGPT-Limit ist gerade erreicht. Versuche es später erneut.',
    recovery: 'wait',
  },
  CHATGPT_RATE_LIMIT: {
    message: 'ChatGPT begrenzt gerade die Anfragen. Versuche es gleich erneut.',
    recovery: 'retry',
  },
  CHATGPT_TIMEOUT: {
    message: 'ChatGPT hat nicht rechtzeitig geantwortet. Dein Auftrag bleibt gespeichert.',
    recovery: 'retry',
  },
  CHATGPT_MODEL_UNAVAILABLE: {
    message: 'Dieses Modell ist mit deinem ChatGPT-Plan nicht verfügbar.',
    recovery: 'settings',
  },
  CHATGPT_PLAN_EXCLUDED: {
    message:
      'Dein ChatGPT-Plan enthält diese KI-Funktionen nicht. Melde dich ab und nutze einen API-Key oder einen anderen Plan.',
    recovery: 'settings',
  },
  CHATGPT_PLAN_WITHOUT_PICTURES: {
    message:
      'Mit dem kostenlosen ChatGPT-Plan lassen sich keine Bilder erstellen. Nimm Fotos oder verbinde einen API-Key von OpenAI.',
    recovery: 'connect',
  },
  CHATGPT_LOGOUT_FAILED: {
    message: 'Die Abmeldung hat nicht geklappt. Du bist noch mit ChatGPT verbunden.',
    recovery: 'retry',
  },
  CHATGPT_BAD_RESPONSE: {
    message: 'ChatGPT lieferte keine gültige Antwort. Dein Auftrag bleibt gespeichert.',
    recovery: 'retry',
  },
  CHATGPT_DECLINED: {
    message: 'ChatGPT hat diese Anfrage abgelehnt. Bitte das Thema anpassen.',
    recovery: 'topic',
  },
  CHATGPT_FAILED: {
    message: 'ChatGPT konnte die Anfrage nicht abschließen. Dein Auftrag bleibt gespeichert.',
    recovery: 'retry',
  },
  CHATGPT_CANCELLED: { message: 'Die ChatGPT-Anfrage wurde abgebrochen.', recovery: null },
} as const satisfies Record<string, { message: string; recovery: Recovery | null }>

export type ChatGPTErrorCode = keyof typeof errors

interface ErrorFacts {
  message?: string
  cause?: unknown
  /** The model tried to use a tool instead of answering. */
  unexpectedTool?: boolean
  /** The model that the plan refused. */
  model?: string
  /** When a used-up allowance returns. */
  retryAfter?: string
  /** An image run that didn't begin, or took too long: fewer at once may help. */
  stalled?: boolean
  timedOut?: boolean
  timing?: ImageTiming
}

/** Why the user's ChatGPT plan didn't answer. */
export class ChatGPTError extends AppError {
  declare readonly code: ChatGPTErrorCode
  readonly unexpectedTool: boolean | undefined
  readonly model: string | undefined
  readonly retryAfter: string | undefined
  readonly stalled: boolean | undefined
  readonly timedOut: boolean | undefined
  readonly timing: ImageTiming | undefined

  constructor(code: ChatGPTErrorCode, { message, cause, ...facts }: ErrorFacts = {}) {
    const { retryAfter } = facts
    const returns =
      code === 'CHATGPT_PLAN_LIMIT' && retryAfter
        ? `Dein ChatGPT-Limit ist gerade erreicht. Versuche es ${returnTime(new Date(retryAfter))} erneut.`
        : undefined
    const { recovery } = errors[code]
    super(message ?? returns ?? errors[code].message, { code, cause, details: { recovery } })
    this.unexpectedTool = facts.unexpectedTool
    this.model = facts.model
    this.retryAfter = retryAfter
    this.stalled = facts.stalled
    this.timedOut = facts.timedOut
    this.timing = facts.timing
  }
}

export function planCancelled(): ChatGPTError {
  return new ChatGPTError('CHATGPT_CANCELLED')
}

/** The refusal of a model that the user chose for a step, with the way to choose another. */
export function routedModelError(error: AppError, model: string): AppError {
  if (!(error instanceof ChatGPTError) || error.code !== 'CHATGPT_MODEL_UNAVAILABLE') return error
  const label = isCodexModel(model) ? CODEX_MODEL_LABELS[model] : model.slice(0, 40)
  return new ChatGPTError('CHATGPT_MODEL_UNAVAILABLE', {
    message: `Das Modell ${label} ist mit deinem ChatGPT-Plan nicht verfügbar. Wähle unter Einstellungen → KI-Anbieter → Tempo ein anderes Modell.`,
    model: model.slice(0, 40),
    timing: error.timing,
    cause: error.cause,
  })
}

const codeOfFailure: Record<CodexFailure['code'], ChatGPTErrorCode> = {
  CODEX_TIMEOUT: 'CHATGPT_TIMEOUT',
  CODEX_USAGE_LIMIT: 'CHATGPT_PLAN_LIMIT',
  CODEX_AUTH_REQUIRED: 'CHATGPT_NOT_SIGNED_IN',
  CODEX_MODEL_UNAVAILABLE: 'CHATGPT_MODEL_UNAVAILABLE',
  CODEX_PLAN_EXCLUDED: 'CHATGPT_PLAN_EXCLUDED',
  CODEX_SCHEMA_INVALID: 'CHATGPT_BAD_RESPONSE',
  // Another kind of connection may still get through.
  CODEX_BLOCKED: 'CHATGPT_FAILED',
  CODEX_DECLINED: 'CHATGPT_DECLINED',
  CODEX_REQUEST_FAILED: 'CHATGPT_FAILED',
}

/** Classifies a failed text run by what it wrote. */
export function textRunError(output: string, options?: { timedOut: boolean }): ChatGPTError {
  const { code, message, rateLimited, retryAfter } = codexFailureError(output, options)
  return new ChatGPTError(rateLimited ? 'CHATGPT_RATE_LIMIT' : codeOfFailure[code], {
    message: code === 'CODEX_BLOCKED' ? message : undefined,
    retryAfter,
  })
}

const codeOfImageFailure: Record<NonNullable<CodexImageError['code']>, ChatGPTErrorCode> = {
  CODEX_IMAGE_STALL: 'CHATGPT_TIMEOUT',
  CODEX_IMAGE_TIMEOUT: 'CHATGPT_TIMEOUT',
  CODEX_IMAGE_FAILED: 'CHATGPT_FAILED',
  CODEX_IMAGE_TOOL: 'CHATGPT_BAD_RESPONSE',
  CODEX_AUTH_REQUIRED: 'CHATGPT_NOT_SIGNED_IN',
  CODEX_USAGE_LIMIT: 'CHATGPT_PLAN_LIMIT',
  CODEX_PLAN_EXCLUDED: 'CHATGPT_PLAN_EXCLUDED',
  CODEX_DECLINED: 'CHATGPT_DECLINED',
  CODEX_RATE_LIMIT: 'CHATGPT_RATE_LIMIT',
  CODEX_MODEL_UNAVAILABLE: 'CHATGPT_MODEL_UNAVAILABLE',
}

/** Words the failure of an image run for the user, and keeps what decides about another try. */
export function imageRunError(cause: unknown, signal: AbortSignal | undefined): ChatGPTError {
  if (cause instanceof ChatGPTError) return cause
  if (!(cause instanceof CodexImageError)) return new ChatGPTError('CHATGPT_FAILED', { cause })
  const { code, retryAfter, timing } = cause
  const planCode = code ? codeOfImageFailure[code] : 'CHATGPT_FAILED'
  return new ChatGPTError(signal?.aborted ? 'CHATGPT_CANCELLED' : planCode, {
    cause,
    retryAfter,
    timing,
    stalled: code === 'CODEX_IMAGE_STALL',
    timedOut: code === 'CODEX_IMAGE_TIMEOUT',
  })
}
