import type { Recovery } from '../ai/recovery.ts'
import type { CreatorOptions } from '../creator/creator-looks.ts'
import type { ContentLanguage } from '../language/content-language.ts'

/** The channels that an automation makes drafts for, in their order. */
export const AUTOMATION_CHANNELS = Object.freeze(['tiktok', 'instagram', 'youtube'] as const)
export type AutomationChannel = (typeof AUTOMATION_CHANNELS)[number]

/** Shorts alone have no time at which they go out: their owner sends each one. */
export const canPostByItself = (channels: readonly AutomationChannel[]): boolean =>
  channels.some((channel) => channel !== 'youtube')

/** Most times in a schedule, and most drafts a day. */
export const MAX_PER_DAY = 6
export const MAX_TOPICS = 60
export const MAX_TOPIC_LENGTH = 160
export const MIN_AUTOMATION_SLIDES = 3
export const MAX_AUTOMATION_SLIDES = 10

/** What a new automation is about: what its brand offers, else its name. */
export const brandTheme = (benefit = '', brand = ''): string => (benefit || brand).slice(0, 300)

export const TOPIC_MODES = Object.freeze(['list', 'research', 'ai'] as const)
export const IMAGE_SOURCES = Object.freeze(['starter', 'own', 'collection', 'ai'] as const)
export const CATCH_UP = Object.freeze(['skip', 'latest'] as const)
export const DELIVERY = Object.freeze(['approval', 'autopilot'] as const)
export const AUTOPILOT_CONSENT_VERSION = 1

export interface AutomationSchedule {
  /** With "rhythm" the slots are the brand's posting times, and the other fields narrow them. */
  source?: 'rhythm'
  /** Local times as "HH:MM", sorted. */
  times: string[]
  /** 0 is Sunday. */
  weekdays: number[]
  timezone: string
}

/** The accounts that the user saw when they consented. */
export interface AutopilotAccounts {
  tiktok?: { profileId: string; expectedHandle: string }
  instagram?: { profileId: string; expectedHandle: string }
  youtube?: { channelId: string }
}

export interface AutopilotConsent {
  consentAt: string
  consentVersion: number
  channels: AutomationChannel[]
  accounts?: AutopilotAccounts
}

/** What the user sets. */
export interface AutomationFields {
  name: string
  channels: AutomationChannel[]
  topics: { mode: (typeof TOPIC_MODES)[number]; list: string[]; theme: string }
  look: { templateIds: string[]; formatIds: string[] }
  images: (typeof IMAGE_SOURCES)[number]
  creatorOptions: CreatorOptions
  collections: { hook: string; body: string } | null
  slideCount: number
  language: ContentLanguage
  cta: { enabled: boolean; text: string }
  schedule: AutomationSchedule
  catchUp: (typeof CATCH_UP)[number]
  delivery: (typeof DELIVERY)[number]
  autopilot: AutopilotConsent | null
}

/** A brand's standing recipe for drafts: what about, how they look, and when they are due. */
export type Automation = AutomationFields & {
  id: string
  workspaceId: string
  status: 'active' | 'paused'
  pausedReason: null
  history: {
    topics: string[]
    hooks: string[]
    photos: Record<string, number>
    seq: number
    looks: number
  }
  checkedAt: string
  scheduleKey?: string
  scheduleHistory?: { at: string; times: string[]; timezone: string }[]
  lastDraftAt?: string
  createdAt: string
  /** A digest of the request that made it, to know that one again. */
  madeFrom?: string
  updatedAt: string
  deletedAt?: string
  legacySchedule?: AutomationSchedule
  slotsMigratedAt?: string
}

/**
 * Whether due drafts go out without being asked for: only with a consent that covers every channel. Everyone reads it
 * here, never from `delivery` alone.
 */
export function autopilotActive(
  automation: Pick<Automation, 'delivery' | 'channels' | 'autopilot'> | null | undefined,
): boolean {
  const { delivery, channels = [], autopilot } = automation ?? {}
  if (delivery !== 'autopilot' || !autopilot?.consentAt) return false
  if (autopilot.consentVersion !== AUTOPILOT_CONSENT_VERSION || !Array.isArray(autopilot.channels))
    return false
  return canPostByItself(channels) && channels.every((channel) => autopilot.channels.includes(channel))
}

export type RunState = 'queued' | 'generating' | 'ready' | 'failed' | 'skipped' | 'cancelled'

/** What became of a ready draft that its automation may plan by itself. */
export type AutopilotRecord = {
  status: 'preparing' | 'prepared' | 'scheduled' | 'paused' | 'handled'
  at: string
  firstAt: string
  runnerId: string | null
  /** Preparations begun so far. */
  attempts: number
  publicationId?: string | null
  jobId?: string | null
  code: string | null
  /** Why the last of several tries failed, after which the draft was given up. */
  cause?: string
  /** German. */
  reason: string | null
  channel: AutomationChannel | null
  /** Only the user can go on from here. */
  final: boolean
  retryAt: string | null
}

/** A remark on a finished draft: something went another way than asked for. */
export type RunNotice =
  { code: 'collection-empty' | 'images-failed' } | { code: 'image-limit'; kind: 'rate' | 'plan' }

/** One draft of an automation on its way. */
export type AutomationRun = {
  id: string
  automationId: string
  workspaceId: string
  /** When the draft is due; for a test run the moment it was asked for. */
  slotAt: string
  trigger: 'schedule' | 'catch-up' | 'manual'
  state: RunState
  /** Why it was skipped or cancelled. */
  reason: string | null
  attempts: number
  /** Asked for by its owner, so it is made while the automation pauses, too. False: they have paused it since. */
  isWanted?: boolean
  retryAt?: string | null
  startedAt?: string
  error?: { code: string; message: string; recovery?: Recovery | null; at: string } | null
  topic?: string
  /** The list that its topic was taken from, or what an AI was told. */
  topicSource?: string
  /** The creation that makes its draft. */
  pendingJobId?: string | null
  draftId?: string
  hook?: string | null
  notice?: RunNotice | null
  autopilot?: AutopilotRecord
  events: { at: string; from: RunState | null; to: RunState; code?: string }[]
  createdAt: string
  updatedAt: string
}

/** It failed at an AI that comes back, which is asked again before the draft is due. */
export const isTriedAgain = (
  { state, retryAt, slotAt }: Pick<AutomationRun, 'state' | 'retryAt' | 'slotAt'>,
  now: number,
): boolean => state === 'failed' && Boolean(retryAt) && String(retryAt) < slotAt && Date.parse(slotAt) > now

export const endOf = ({ events }: AutomationRun): string =>
  events.findLast(({ to }) => to === 'ready' || to === 'failed')?.at ?? ''

/** Drafts are made long before their time, so the newest one need not have the latest slot. */
export const lastEnded = (runs: readonly AutomationRun[]): AutomationRun | null =>
  runs
    .filter(({ state }) => state === 'ready' || state === 'failed')
    .reduce<AutomationRun | null>((last, run) => (last && endOf(last) >= endOf(run) ? last : run), null)

// What people read of a run. German.

export const RUN_LABELS: Readonly<Record<RunState, string>> = Object.freeze({
  queued: 'Wartet',
  generating: 'Wird erstellt',
  ready: 'Entwurf bereit',
  failed: 'Fehlgeschlagen',
  skipped: 'Übersprungen',
  cancelled: 'Abgebrochen',
})

export const KEEPS_TRYING = 'Radarez versucht es weiter.'

export const SKIP_REASONS: Readonly<Record<string, string>> = Object.freeze({
  'app-closed': 'Radarez war zu',
  'daily-cap': 'Tageslimit erreicht',
  paused: 'Pausiert',
  deleted: 'Gelöscht',
  'times-changed': 'Zeiten geändert',
})

export const RUN_ERROR_LABELS: Readonly<Record<string, string>> = Object.freeze({
  'ai-key': 'KI-Key prüfen',
  'topics-exhausted': 'Alle Themen verwendet',
  'no-photos': 'Keine eigenen Fotos',
  network: 'Keine Verbindung',
  timeout: 'Zeitüberschreitung',
  'rate-limited': 'Anbieter ausgelastet',
  'creation-busy': 'Andere Erstellung lief',
  interrupted: 'Unterbrochen',
  'creation-blocked': 'Erstellung angehalten',
  'look-missing': 'Look fehlt',
  error: 'Nicht erstellt',
})
