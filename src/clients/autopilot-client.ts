import { AppError } from '../models/core/app-error.ts'
import { type JsonRecord, recordsOf } from '../models/core/json.ts'
import { isUnreachable } from '../models/core/unreachable.ts'
import type { Draft } from '../models/drafts/draft-types.ts'
import type { Automation, AutomationChannel, AutopilotAccounts } from '../models/planning/automation.ts'
import type { AutopilotOutcome } from '../models/planning/autopilot-state.ts'
import { slotTime } from '../models/planning/slot-time.ts'
import type { ListedPublication } from '../models/publishing/listed-publication.ts'
import type { AccountsByChannel, ConsentAccounts } from './autopilot-accounts.ts'
import { apiRequest } from './json-request.ts'
import { invalidatePublicationHistory } from './publication-history-client.ts'
import { userTimeZone } from './user-time-zone.ts'
import { withFiles } from './with-files.ts'
import { lastingFetch } from './workspace-scope.ts'
import { type YouTubeAccounts, youtubeSignedOut } from './youtube-accounts-client.ts'

// How the interface prepares the drafts that automations have made, and who hears of it.

const TIMEOUT_MS = 20_000
const PREPARE_TIMEOUT_MS = 180_000

/** A finished draft that its automation may plan by itself. */
export interface AutopilotItem {
  runId: string
  automationId?: string
  automationName?: string
  workspaceId: string
  slotAt: string
  channels: readonly string[]
  brand?: string
  draft?: (Partial<Draft> & { publishCopy?: JsonRecord | null }) | null
  accounts?: AccountsByChannel | null
  consent?: { channels?: readonly string[]; accounts?: ConsentAccounts } | null
  /** What became of it so far. */
  autopilotRun?: (AutopilotOutcome & { runnerId?: string; at?: string; publicationId?: string | null }) | null
  /** The draft already has a publication. */
  handled?: boolean
}

async function ask<Answer = JsonRecord>(
  path: string,
  body?: JsonRecord | Blob,
  workspaceId?: string,
  timeoutMs = TIMEOUT_MS,
): Promise<Answer> {
  try {
    // Drafts of all brands are planned, whichever one is open.
    return await apiRequest<Answer>(path, body, { workspaceId, timeoutMs, fetchImpl: lastingFetch })
  } catch (error) {
    const isTimeout = error instanceof DOMException
    if (!isTimeout && !isUnreachable(error)) throw error
    throw new AppError('network', { code: 'network', status: 0, cause: error })
  }
}

export interface ScheduleSlot {
  publicationId: string
  reviewToken: string
  slotAt: string
  idempotencyKey: string
  automationRunId: string
}

export interface MusicAdvice {
  recommendedId?: string
  tracks?: { id?: string; previewUrl?: string; duration?: number; excerptStart?: number }[]
}

export const autopilotRunnerApi = {
  /** With `askedAt`, also those that were paused before it: their owner may have ended the reason. */
  async readQueue(runnerId: string, askedAt?: string): Promise<AutopilotItem[]> {
    const query = new URLSearchParams({ runner: runnerId, ...(askedAt && { askedAt }) })
    const { items } = await ask(`automations/autopilot?${query}`)
    return recordsOf(items) as unknown as AutopilotItem[]
  },
  report: ({ runId, workspaceId }: AutopilotItem, body: JsonRecord): Promise<JsonRecord> =>
    ask(`automations/runs/${encodeURIComponent(runId)}/autopilot`, body, workspaceId),
  async readPublications(workspaceId: string): Promise<ListedPublication[]> {
    const { publications } = await ask('publications', undefined, workspaceId)
    return recordsOf(publications) as unknown as ListedPublication[]
  },
  async createPublication(workspaceId: string, body: JsonRecord): Promise<ListedPublication> {
    try {
      return await ask<ListedPublication>('publications', withFiles(body), workspaceId, PREPARE_TIMEOUT_MS)
    } finally {
      invalidatePublicationHistory(workspaceId)
    }
  },
  scheduleJob: (workspaceId: string, slot: ScheduleSlot) =>
    ask<{ job?: { id?: string; state?: string } | null; repeated?: boolean; hint?: string | null }>(
      'schedule/jobs',
      { ...slot, timezone: userTimeZone() },
      workspaceId,
    ),
  async youtubeAccounts(workspaceId: string): Promise<YouTubeAccounts> {
    const known = await ask<YouTubeAccounts>('youtube-accounts', undefined, workspaceId)
    if (!known.accounts.some(youtubeSignedOut)) return known
    // A keychain that was locked for a while gives their sign-ins out again, and nobody may be there to look.
    return ask<YouTubeAccounts>('youtube-accounts', { action: 'look' }, workspaceId).catch(() => known)
  },
  recommendMusic: (workspaceId: string, body: JsonRecord) =>
    ask<MusicAdvice>('youtube-music/recommend', body, workspaceId),
}

export type AutopilotApi = typeof autopilotRunnerApi

/** Switches automatic posting of an automation; switching it on is the user's consent. */
export function setAutomationAutopilot(
  id: string,
  {
    enabled,
    channels,
    accounts = {},
  }: {
    enabled: boolean
    /** Those that its owner has seen. */
    channels: readonly AutomationChannel[]
    accounts?: AutopilotAccounts
  },
): Promise<Automation> {
  const body = enabled ? { enabled, autopilotConsent: true, channels, accounts } : { enabled }
  return ask<Automation>(`automations/${encodeURIComponent(id)}/autopilot`, body)
}

export interface AutopilotRunSummary {
  runId: string
  automationId?: string
  automationName?: string
  workspaceId: string
  brand?: string
  slotAt: string
  title: string
}

export function autopilotRunSummary(item: AutopilotItem): AutopilotRunSummary {
  const { runId, automationId, automationName, workspaceId, brand, slotAt, draft } = item
  const title = (draft?.title || automationName || '').slice(0, 80)
  return { runId, automationId, automationName, workspaceId, brand, slotAt, title }
}

/** Something that the user should hear: a German source text with its values. */
export interface AutopilotEvent {
  kind: 'paused' | 'scheduled'
  code?: string
  channel?: string | null
  message: string
  values: Record<string, string>
  hint?: string | null
  item: AutopilotRunSummary
}

/** Tells the plan screen to read anew. */
export const AUTOPILOT_EVENT = 'radarez:autopilot'
/** Asks for a look at the waiting drafts now. */
export const AUTOPILOT_CHECK_EVENT = 'radarez:autopilot-check'

export const requestAutopilotCheck = (): void => {
  window.dispatchEvent(new CustomEvent(AUTOPILOT_CHECK_EVENT))
}

export function formatAutopilotSlot(slotAt: string): string {
  const time = new Date(slotAt)
  if (Number.isNaN(time.getTime())) return slotAt
  return slotTime(time)
}
