import type { StatusState } from '../status/status-types.ts'
import {
  type ConnectionStatus,
  PLATFORM_IDS,
  type PlatformInfo,
  type PlatformInfos,
  type ResultPlatform,
} from './result-types.ts'
import { MAX_READ_AGE_MS, storedStatus } from './results-model.ts'

// How fresh each platform's numbers are, and what to do when they aren't.

export type ChannelSyncStatus = ConnectionStatus | 'running' | 'not-refreshed' | 'sandbox' | 'scope-missing'

interface StatusLook {
  chip: StatusState
  label: string
  tone: 'ok' | 'run' | 'warn' | 'idle' | 'err'
  action?: 'settings' | 'retry'
}

export const CHANNEL_STATUS: Readonly<Record<ChannelSyncStatus, StatusLook>> = {
  ok: { chip: 'succeeded', label: '{platform} · aktuell', tone: 'ok' },
  running: { chip: 'running', label: '{platform} · wird synchronisiert …', tone: 'run' },
  reauth: { chip: 'needs-you', label: '{platform} · neu verbinden', tone: 'warn', action: 'settings' },
  'not-connected': {
    chip: 'cancelled',
    label: '{platform} · nicht verbunden',
    tone: 'idle',
    action: 'settings',
  },
  'rate-limited': { chip: 'waiting', label: '{platform} · Limit erreicht', tone: 'warn' },
  error: { chip: 'failed', label: '{platform} · Fehler', tone: 'err', action: 'retry' },
  'account-mismatch': {
    chip: 'needs-you',
    label: '{platform} · anderes Konto',
    tone: 'warn',
    action: 'settings',
  },
  'not-refreshed': {
    chip: 'waiting',
    label: '{platform} · nicht aktualisiert',
    tone: 'idle',
    action: 'retry',
  },
  'never-synced': { chip: 'waiting', label: '{platform} · noch nicht synchronisiert', tone: 'idle' },
  sandbox: { chip: 'needs-you', label: '{platform}-Zahlen: Testmodus', tone: 'warn', action: 'settings' },
  'scope-missing': {
    chip: 'needs-you',
    label: '{platform} · Berechtigung fehlt',
    tone: 'warn',
    action: 'settings',
  },
}

const SYNC_FAILED = '{platform} konnte nicht synchronisiert werden.'

export const SYNC_CODE_MESSAGES: Readonly<Record<string, string>> = {
  'not-connected': '{platform} ist nicht verbunden.',
  reauth: '{platform}: Bitte unter Einstellungen › Kanäle neu verbinden.',
  'rate-limited': '{platform} hat das Abfragelimit erreicht. Versuche es später erneut.',
  'insights-rate-limited': '{platform}: Limit erreicht – einige Insights fehlen noch.',
  'insights-partial': '{platform}: Für einige Beiträge liefert die Plattform keine Insights.',
  timeout: '{platform} hat nicht rechtzeitig geantwortet.',
  'account-mismatch': '{platform}: Der Zugang gehört zu einem anderen Konto. Bitte neu verbinden.',
  'account-unknown': '{platform}: Konto konnte nicht erkannt werden. Bitte neu verbinden.',
  'personal-account':
    'Instagram gibt Ergebnisse nur von professionellen Konten heraus. In der Instagram-App stellst du deines kostenlos um.',
  'not-configured': '{platform}: Kennzahlen sind in dieser Version nicht verfügbar.',
  http: '{platform} ist gerade nicht erreichbar.',
  'provider-error': '{platform} hat einen Fehler gemeldet.',
  network: 'Keine Verbindung zur App.',
  busy: '{platform} wurde für eine Suche oder einen Beitrag gebraucht. Aktualisiere danach noch einmal.',
  'on-computer':
    'Neue Zahlen von {platform} holt Radarez auf deinem Mac: einmal am Tag, und wenn du dort aktualisierst.',
  'none-found': 'Radarez findet auf {platform} gerade keine Beiträge. Die bisherigen Zahlen bleiben.',
  'sync-failed': SYNC_FAILED,
  sandbox:
    '{platform}: Die Kennzahlen-Verbindung läuft im Testmodus. Die Plattform liefert dort nur Zahlen freigeschalteter Testkonten – neu verbinden ändert daran nichts.',
  'scope-missing':
    '{platform}: Beim Verbinden wurde nicht jede nötige Berechtigung erteilt. Verbinde das Konto neu und erlaube alle Kennzahlen.',
}

/** A sync that runs, or has just ended on this screen. */
export interface LiveSync {
  channel?: ResultPlatform
  status: ChannelSyncStatus
  code?: string | null
  saved?: number | null
  partial?: boolean
}

export interface ChannelSync {
  status: ChannelSyncStatus
  code: string | null
  saved: number | null
  partial?: boolean
  /** What the platform said, where the status names the cause behind it. */
  raw?: ChannelSyncStatus
}

/** Why a connection has no numbers, when more is known than that it failed. */
export function statusCause(status: ChannelSyncStatus, info: PlatformInfo = {}): ChannelSyncStatus {
  if (status === 'running' || status === 'not-connected') return status
  if (info.sandbox && (status === 'reauth' || status === 'error' || status === 'never-synced')) {
    return 'sandbox'
  }
  if (info.scopeMissing?.length && status !== 'rate-limited') return 'scope-missing'
  return status
}

/** Why TikTok's statistics page gives no newer numbers, the desktop program says when it is asked to read them. */
function isLeftUnread({ source, status, lastOkAt }: PlatformInfo, nowMs: number): boolean {
  const age = nowMs - Date.parse(lastOkAt ?? '')
  return source === 'tiktok-studio' && status === 'ok' && age > MAX_READ_AGE_MS
}

export function channelStatus({
  channel,
  platforms = {},
  live = {},
  nowMs = Date.now(),
}: {
  channel: ResultPlatform
  platforms?: PlatformInfos
  live?: Partial<Record<ResultPlatform, LiveSync>>
  nowMs?: number
}): ChannelSync {
  const current = live[channel]
  const info = platforms[channel]
  if (current?.status === 'running') return { status: 'running', code: null, saved: null }
  if (!current && !info) return { status: 'never-synced', code: null, saved: null }
  if (!current && isLeftUnread(info!, nowMs)) return { status: 'not-refreshed', code: null, saved: null }
  const status = current ? current.status : storedStatus(info!)
  const { code, saved, partial } = current ?? info?.sync ?? {}
  const known = { code: code || null, saved: saved ?? null, partial: Boolean(partial) }
  const cause = statusCause(status, info)
  return cause === status ? { status, ...known } : { ...known, status: cause, code: cause, raw: status }
}

/** Accounts whose numbers don't come without the user. */
export function channelIssues(
  platforms: PlatformInfos,
  live: Partial<Record<ResultPlatform, LiveSync>> = {},
  nowMs = Date.now(),
): (ChannelSync & { channel: ResultPlatform })[] {
  return PLATFORM_IDS.map((channel) => ({
    channel,
    ...channelStatus({ channel, platforms, live, nowMs }),
  })).filter(({ channel, status, code }) => {
    const isOffered = status !== 'not-connected' || platforms[channel]?.configured !== false
    return status !== 'ok' && status !== 'running' && code !== NO_NUMBERS && isOffered
  })
}

/** What brings a brand its first numbers; nothing does where all are asked and there are none yet. */
export function wayToNumbers(
  platforms: PlatformInfos,
  {
    hasTikTok = false,
    foundNothing = false,
  }: {
    /** The desktop program reads an account there. Of one without numbers, only the sync itself tells. */
    hasTikTok?: boolean
    /** The last sync ended without numbers, and without a fault. */
    foundNothing?: boolean
  } = {},
): 'connect' | 'sync' | null {
  const connected = Object.values(platforms).filter((info) => info.connected)
  if (foundNothing) return null
  if (hasTikTok) return 'sync'
  if (connected.length === 0) return 'connect'
  return connected.every(({ status }) => status === 'ok') ? null : 'sync'
}

export function syncMessageKey(code: unknown): string {
  return SYNC_CODE_MESSAGES[String(code)] ?? SYNC_FAILED
}

/** It looked, and there are none yet. */
export const NO_NUMBERS = 'no-numbers'
/** Numbers from TikTok's own statistics page have a code of their own, though all went well. */
const QUIET_CODES: readonly unknown[] = ['not-connected', 'tiktok-studio', NO_NUMBERS]

/** Whether the end of a sync says more than that it worked. */
export function hasNotice({ code }: Partial<LiveSync>): boolean {
  return Boolean(code) && !QUIET_CODES.includes(code)
}

export function syncNoticeKey(result: Partial<LiveSync> = {}, platforms: PlatformInfos = {}): string {
  const cause = statusCause(result.status ?? 'error', result.channel && platforms[result.channel])
  return syncMessageKey(cause === 'sandbox' || cause === 'scope-missing' ? cause : result.code)
}
