import { HAS_SLEPT } from '../publishing/asked-hours-ago.ts'
import type { ChannelId } from '../publishing/publication-types.ts'

export const SCHEDULE_STATES = Object.freeze([
  'scheduled',
  'sending',
  'sent',
  'tiktok-draft',
  /** Nobody can say yet whether the post is out. */
  'uncertain',
  'failed',
  'missed',
  'cancelled',
] as const)
export type ScheduleState = (typeof SCHEDULE_STATES)[number]

/** In these a job keeps its slot and its publication for itself. */
export const ACTIVE_STATES: readonly ScheduleState[] = Object.freeze(['scheduled', 'sending', 'missed'])

/** So far ahead a post can be planned. */
export const LONGEST_AHEAD_MS = 30 * 86_400_000

export interface ScheduleError {
  code: string
  /** German. */
  message: string
  /** Nothing has reached a platform, for certain. */
  preUpload: boolean
  channel?: ChannelId
  at?: string
}

/** One reviewed publication with the time at which it is sent, as clients see it. */
export type ScheduleJob = {
  id: string
  workspaceId: string
  publicationId: string
  draftId: string
  draftHash: string
  title: string
  channels: ChannelId[]
  accountKeys: Partial<Record<ChannelId, string>>
  slotAt: string
  timezone: string
  idempotencyKey: string
  state: ScheduleState
  attempts: number
  history: { at: string; from: ScheduleState | null; to: ScheduleState; code?: string }[]
  createdAt: string
  updatedAt: string
  retryAt?: string | null
  confirmedAt?: string | null
  /** Another post was still on its way then. */
  waitedAt?: string | null
  claimedAt?: string
  startedAt?: string
  sentAt?: string
  /** A channel still waits for its platform's review. */
  pendingReview?: boolean
  resolvedFrom?: ScheduleState
  lastError?: ScheduleError | null
  note?: 'sent-manually' | 'lifted'
}

/** What the failure codes of a job mean to people. German. */
export const SCHEDULE_ERROR_LABELS: Readonly<Record<string, string>> = Object.freeze({
  'daily-cap': 'Tageslimit erreicht',
  'draft-changed': 'Entwurf wurde geändert',
  'account-mismatch': 'Anderes Konto angemeldet',
  // Somebody may have signed in since: too late for its time.
  reauth: 'Das Konto war abgemeldet. Nichts wurde gesendet.',
  blocked: 'Vor dem Senden blockiert',
  'runner-lost': 'App war beim Termin nicht bereit',
  network: 'Keine Verbindung',
  'publisher-busy': 'Ein anderer Beitrag lief gerade',
  'not-ready': 'Vorschau nicht mehr sendebereit',
  'design-check': 'Designcheck hat Fehler',
  uncertain: 'Ergebnis auf der Plattform prüfen',
  'app-offline': 'App war nicht bereit',
  slept: HAS_SLEPT,
  'notes-damaged': 'Nichts gesendet. Öffne Radarez neu, dann kannst du ihn senden.',
  'older-copy': 'Deine Bibliothek ist vielleicht eine Kopie. Prüfe, ob der Beitrag schon raus ist.',
})

/** Why a post may miss its time while the program is open. */
const MISSED_WHILE_OPEN = ['publisher-busy', 'slept', 'older-copy']

/** Why a post stayed unsent at its time. German. */
export function whyUnsent({ state, lastError }: Pick<ScheduleJob, 'state' | 'lastError'>): string {
  const code = lastError?.code ?? ''
  if (state === 'missed' && !MISSED_WHILE_OPEN.includes(code))
    return 'Die App war geschlossen. Nichts wurde gesendet.'
  if (state === 'uncertain') return 'Ergebnis auf der Plattform prüfen'
  return SCHEDULE_ERROR_LABELS[code] ?? 'Nicht gesendet'
}

/** Held back in an older copy of the library, and its owner may simply let it keep its time. */
export function mayKeepTime({ lastError, slotAt }: Pick<ScheduleJob, 'lastError' | 'slotAt'>, now: number) {
  return lastError?.code === 'older-copy' && Date.parse(slotAt) > now + 120_000
}

const SIGN_IN_CODES = ['reauth', 'account-mismatch']
/** After that, a post needs a new time. */
const SIGN_IN_WAIT_MS = 24 * 3_600_000

/** Whether a post goes out as soon as its owner has signed in to its account. */
export function waitsForSignIn(
  { state, slotAt, lastError, history }: Pick<ScheduleJob, 'state' | 'slotAt' | 'lastError' | 'history'>,
  now: number,
): boolean {
  // "Send now" of a missed post is its owner's word for today.
  const wantedAt = history.findLast(({ from, to }) => from === 'missed' && to === 'scheduled')?.at ?? ''
  return (
    state === 'failed' &&
    lastError?.preUpload === true &&
    SIGN_IN_CODES.includes(lastError.code) &&
    now - Math.max(Date.parse(slotAt), Date.parse(wantedAt) || 0) <= SIGN_IN_WAIT_MS
  )
}
