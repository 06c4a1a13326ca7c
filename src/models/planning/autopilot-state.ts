import { deepFreeze } from '../core/deep-freeze.ts'
import { platformName } from '../publishing/channel-capabilities.ts'

// Why an automation's finished draft was not planned by itself, in words that both ends know.

export const AUTOPILOT_PAUSE_MESSAGES = deepFreeze({
  'account-missing': 'Autopilot pausiert: {channel} nicht verbunden',
  'account-signin': 'Autopilot pausiert: {channel} – bitte erneut anmelden',
  'account-mismatch': 'Autopilot pausiert: Anderes {channel}-Konto angemeldet',
  'account-changed': 'Autopilot pausiert: {channel}-Konto wurde gewechselt – Autopilot neu bestätigen',
  'account-check': 'Autopilot pausiert: {channel}-Konto konnte nicht geprüft werden',
  'copy-missing': 'Autopilot pausiert: Beschreibung fehlt',
  'copy-stale': 'Autopilot pausiert: Beschreibung passt nicht mehr zum Entwurf',
  'music-missing': 'Autopilot pausiert: Keine passende Musik für YouTube',
  'video-too-long': 'Autopilot pausiert: Video ist zu lang für YouTube',
  slides: 'Autopilot pausiert: Anzahl der Slides passt nicht',
  'brand-missing': 'Autopilot pausiert: Markenname fehlt',
  'draft-missing': 'Autopilot pausiert: Entwurf fehlt',
  'youtube-only': 'Autopilot pausiert: Nur-YouTube-Beiträge lassen sich nicht automatisch planen',
  consent: 'Autopilot pausiert: Kanäle neu bestätigen',
  overdue: 'Autopilot pausiert: Termin zu knapp oder verpasst – nichts wurde gesendet',
  'daily-cap': 'Autopilot pausiert: Tageslimit erreicht',
  'no-desktop': 'Autopilot pausiert: Nur in der Mac-App',
  render: 'Autopilot pausiert: Slides konnten nicht vorbereitet werden',
  rejected: 'Autopilot pausiert: Vorbereitung abgelehnt',
  network: 'Autopilot pausiert: Keine Verbindung zum lokalen Dienst',
  busy: 'Autopilot wartet: Ein anderer Beitrag läuft gerade',
  attempts: 'Autopilot pausiert: Mehrere Versuche fehlgeschlagen',
  'already-handled': 'Schon geplant oder veröffentlicht',
  cancelled: 'Autopilot pausiert',
  'disk-full': 'Autopilot pausiert',
  error: 'Autopilot pausiert',
})

export type AutopilotPauseCode = keyof typeof AUTOPILOT_PAUSE_MESSAGES

/** Nothing changes these but a new consent: the run is not tried again. */
export const AUTOPILOT_FINAL_CODES: ReadonlySet<AutopilotPauseCode> = new Set([
  'overdue',
  'youtube-only',
  'consent',
  'draft-missing',
  'account-changed',
  'daily-cap',
  'rejected',
  'no-desktop',
])

/**
 * The preparation itself went wrong. Every other pause waits for its owner, or for something that passes, and may do
 * so until the slot has come.
 */
export const AUTOPILOT_FAILURES: ReadonlySet<string> = new Set<AutopilotPauseCode>(['render', 'error'])

/** Signing in to the account ends these; the others here, a new consent. */
const ACCOUNT_PAUSES: ReadonlySet<string> = new Set<AutopilotPauseCode>([
  'account-missing',
  'account-signin',
  'account-mismatch',
])
const CONSENT_PAUSES: ReadonlySet<string> = new Set<AutopilotPauseCode>(['account-changed', 'consent'])

/** What its owner can do, so that a run goes on by itself. */
export function autopilotRemedy(
  outcome: AutopilotOutcome | null | undefined,
): 'reconnect' | 'consent' | null {
  if (outcome?.status !== 'paused') return null
  if (ACCOUNT_PAUSES.has(outcome.code ?? '')) return 'reconnect'
  return CONSENT_PAUSES.has(outcome.code ?? '') ? 'consent' : null
}

/** These pass without anybody. */
const PASSING_PAUSES: ReadonlySet<string> = new Set<AutopilotPauseCode>(['busy', 'network', 'cancelled'])

export interface AutopilotPauseDetails {
  channel?: string | null
  final?: boolean
  retryInMs?: number | null
  detail?: string
}

/** Ends the preparation of a run, with the reason that its owner gets to read. */
export class AutopilotPause extends Error {
  readonly code: AutopilotPauseCode
  readonly channel: string | null
  readonly final: boolean
  readonly retryInMs: number | null
  readonly detail: string

  constructor(code: AutopilotPauseCode, details: AutopilotPauseDetails = {}) {
    super(code)
    this.name = 'AutopilotPause'
    this.code = code
    this.channel = details.channel ?? null
    this.final = details.final === true || AUTOPILOT_FINAL_CODES.has(code)
    this.retryInMs = details.retryInMs ?? null
    this.detail = (details.detail ?? '').slice(0, 200)
  }
}

const messageFor = (code: unknown): string =>
  AUTOPILOT_PAUSE_MESSAGES[code as AutopilotPauseCode] ?? AUTOPILOT_PAUSE_MESSAGES.error

/** The German sentence with the channel's name in it, as the service keeps it; behind it, what went wrong. */
export function autopilotPauseText(code: unknown, channel?: string | null, detail = ''): string {
  const text = messageFor(code).replaceAll('{channel}', channel ? platformName(channel) : '')
  return detail ? `${text} (${detail})` : text
}

export interface AutopilotOutcome {
  status?: string
  code?: string | null
  channel?: string | null
  /** German; what the service said follows in brackets. */
  reason?: string | null
}

export interface AutopilotReason {
  /** A German source text with a place for the channel. */
  key: string
  values: { channel: string }
  /** What went wrong. */
  detail?: string
}

export function autopilotPauseReason(outcome: AutopilotOutcome | null | undefined): AutopilotReason | null {
  if (!outcome) return null
  const { code, channel, reason } = outcome
  const before = `${autopilotPauseText(code, channel)} (`
  const detail = reason?.startsWith(before) && reason.slice(before.length).replace(/\)$/, '')
  return {
    key: messageFor(code),
    values: { channel: channel ? platformName(channel) : '' },
    ...(detail ? { detail } : {}),
  }
}

export interface AutopilotState {
  /** A finished draft waits for its owner. */
  needsYou: boolean
  autopilot: boolean
  paused?: true
  preparing?: true
  reason?: AutopilotReason | null
}

/** Such a run is over: a draft that waits all the same has lost its post, which its owner took back. */
const SETTLED: readonly unknown[] = ['scheduled', 'handled']

/** What becomes of an automation's finished draft: `autopilot` is the outcome of its last run. */
export function autopilotState({
  delivery,
  autopilot,
}: {
  delivery?: string | null
  autopilot?: AutopilotOutcome | null
}): AutopilotState {
  if (delivery !== 'autopilot') return { needsYou: true, autopilot: false }
  if (autopilot?.status === 'paused' && !PASSING_PAUSES.has(autopilot.code ?? '')) {
    return { needsYou: true, autopilot: true, paused: true, reason: autopilotPauseReason(autopilot) }
  }
  if (SETTLED.includes(autopilot?.status)) return { needsYou: true, autopilot: true }
  return { needsYou: false, autopilot: true, preparing: true }
}

/**
 * A draft that is to post itself keeps its time for itself, also while it is held up: once its owner has signed in to its
 * account, it goes out then.
 */
export function keepsTime(draft: Parameters<typeof autopilotState>[0]): boolean {
  const { preparing, paused } = autopilotState(draft)
  return preparing === true || paused === true
}

/** The same run always asks for the same place in the calendar. */
export function autopilotIdempotencyKey(runId: string): string {
  return `autopilot-${runId.replace(/[^\w-]/g, '-')}`.slice(0, 100)
}
