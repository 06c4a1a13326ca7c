import type { JsonRecord } from '../models/core/json.ts'
import { normalizeCreatorOptions } from '../models/creator/creator-looks.ts'
import { brandContentLanguageSetting, resolveContentLanguage } from '../models/language/content-language.ts'
import {
  AUTOMATION_CHANNELS,
  type Automation,
  type AutomationFields,
  type AutomationRun,
  type AutopilotAccounts,
  brandTheme,
} from '../models/planning/automation.ts'
import type {
  ApprovalItem,
  AutomationsState,
  AutopilotScheduled,
  DraftWish,
} from '../models/planning/automation-views.ts'
import { ownBrandName, type Workspace } from '../models/workspace/workspaces.ts'
import { askOnce } from './ask-once.ts'
import { apiRequest } from './json-request.ts'
import { untilAnsweredSoon } from './until-answered.ts'
import { activeWorkspaceId, lastingFetch, requestId } from './workspace-scope.ts'

const TIMEOUT_MS = 20_000

/**
 * What is saved also arrives when the brand is left right after the press. So whoever saves several things names the
 * brand.
 */
function ask<Answer = JsonRecord>(path: string, body?: object, workspaceId?: string): Promise<Answer> {
  return apiRequest<Answer>(path, body, {
    workspaceId,
    timeoutMs: TIMEOUT_MS,
    ...(body && { fetchImpl: lastingFetch }),
  })
}

/** What is sent to save an automation. Automatic posting is switched on only with `autopilotConsent`. */
export type AutomationInput = Omit<AutomationFields, 'delivery' | 'autopilot' | 'schedule'> &
  Partial<Pick<AutomationFields, 'delivery' | 'autopilot'>> & {
    /** With "own" it leaves the brand's posting times for those that it names. */
    schedule: Omit<AutomationFields['schedule'], 'source'> & { source?: 'rhythm' | 'own' }
    autopilotConsent?: boolean
    /** The accounts that were agreed to. */
    autopilotAccounts?: AutopilotAccounts
  }

export const readAutomations = (workspaceId?: string) =>
  apiRequest<AutomationsState>('automations', undefined, {
    workspaceId,
    timeoutMs: TIMEOUT_MS,
    lists: ['automations'],
  })
/** Drafts that wait for their review, with their times. */
export const readApprovals = () =>
  ask<{ approvals: ApprovalItem[]; autopilotScheduled: AutopilotScheduled[] }>('automations/approvals')
/** Where and when the automation that made a draft would post it. */
export const readWishFor = (draftId: string) =>
  ask<DraftWish>(`automations/channels?draft=${encodeURIComponent(draftId)}`)

/** Whoever may have to ask again keeps the key, and gets one automation. */
export function createAutomation(
  input: AutomationInput,
  {
    // Asked again, it still means this one.
    workspaceId = activeWorkspaceId(),
    idempotencyKey = requestId(),
    paused = false,
    startsAgain,
  }: {
    workspaceId?: string
    idempotencyKey?: string /** It is only tried for now. */
    paused?: boolean
    /** The deleted one that it was. */
    startsAgain?: string
  } = {},
): Promise<Automation> {
  const wish = { ...input, idempotencyKey, paused, startsAgain }
  return untilAnsweredSoon(() => ask<Automation>('automations', wish, workspaceId))
}

/** Some ids are a model's: one that looks like an address must lead nowhere else. */
const pathOf = (id: string, action: string) => `automations/${encodeURIComponent(id)}/${action}`
/** With `basedOn`, the version it goes on from, only what differs from it is changed. */
export const updateAutomation = (
  id: string,
  input: AutomationInput,
  { basedOn, workspaceId }: { basedOn?: AutomationInput; workspaceId?: string } = {},
) => ask<Automation>(pathOf(id, 'update'), { ...input, basedOn }, workspaceId)
const switchTo = <Answer = Automation>(id: string, action: string, workspaceId?: string) =>
  ask<Answer>(pathOf(id, action), {}, workspaceId)
export const pauseAutomation = (id: string) => switchTo(id, 'pause')
export const resumeAutomation = (id: string, workspaceId?: string) => switchTo(id, 'resume', workspaceId)
export const deleteAutomation = (id: string) => switchTo<{ deleted: true }>(id, 'delete')

/** It is over, and its draft waits for nobody any more. */
async function isSettled({ id }: AutomationRun): Promise<boolean> {
  const [{ automations }, { approvals }] = await Promise.all([readAutomations(), readApprovals()])
  const state = automations.flatMap(({ runs }) => runs).find((run) => run.id === id)?.state
  return state !== 'queued' && state !== 'generating' && approvals.every(({ runId }) => runId !== id)
}

/** Each draft may cost money. */
const make = <Answer>(path: string, isUsed: (made: Answer) => Promise<boolean>) =>
  askOnce<Answer>(`automations/${path}`, {}, { timeoutMs: TIMEOUT_MS, isUsed })
/** Makes one draft now. */
export const runAutomation = (id: string) =>
  make<{ run: AutomationRun }>(`${encodeURIComponent(id)}/run`, ({ run }) => isSettled(run))
export const retryRun = (runId: string) =>
  make<AutomationRun>(`runs/${encodeURIComponent(runId)}/retry`, isSettled)

interface NewAutomation {
  workspace?: Partial<Workspace>
  timezone?: string
  templateId?: string
  locale?: string
  /** Another language than the brand's. */
  requested?: unknown
}

/** Elsewhere the brand's name stands alone: it reads well in every language. */
const moreIn = (language: string) => ({ de: 'Mehr in ', en: 'More in ' })[language] ?? ''

/** What a new automation ends its posts with, after their language was changed. What its owner wrote stays. */
export const closingIn = (language: string, text: string): string =>
  text.replace(/^(?:Mehr|More) in (?=\p{Lu})/u, moreIn(language))

/** What a new automation starts with, for this brand. */
export function automationDefaults({
  workspace = {},
  timezone = 'UTC',
  templateId,
  locale = 'de',
  requested,
}: NewAutomation): AutomationFields {
  const language = resolveContentLanguage({
    requested,
    setting: brandContentLanguageSetting(workspace, locale),
    uiLocale: locale,
  })
  const german = language === 'de'
  // “More in My brand” is nothing to post.
  const brand = ownBrandName(workspace.brand)
  const topics = german ? 'Tägliche Tipps' : 'Daily tips'
  const connected = AUTOMATION_CHANNELS.filter((channel) => workspace.channels?.[channel])
  return {
    name: brand ? `${brand} · ${topics}` : topics,
    channels: connected.length > 0 ? connected : ['tiktok'],
    topics: { mode: 'list', list: [], theme: brandTheme(workspace.benefit, brand) },
    look: { templateIds: templateId ? [templateId] : [], formatIds: [] },
    images: 'starter',
    creatorOptions: normalizeCreatorOptions({ style: 'ugc' }),
    collections: null,
    slideCount: 6,
    language,
    cta: { enabled: brand !== '', text: brand && `${moreIn(language)}${brand}` },
    schedule: { source: 'rhythm', times: [], weekdays: [], timezone },
    catchUp: 'skip',
    delivery: 'approval',
    autopilot: null,
  }
}

/** A stored automation as it is sent back. An earlier consent stays while the channels do. */
export function automationInput(automation: Omit<Automation, 'history'>): AutomationInput {
  const { name, channels, topics, images, slideCount, language, cta, schedule, catchUp } = automation
  return {
    name,
    channels,
    topics: { mode: topics.mode, list: topics.list, theme: topics.theme },
    look: {
      templateIds: automation.look?.templateIds ?? [],
      formatIds: automation.look?.formatIds ?? [],
    },
    images,
    creatorOptions: automation.creatorOptions ?? normalizeCreatorOptions(),
    collections: automation.collections ?? null,
    slideCount,
    language,
    cta,
    schedule,
    catchUp,
    delivery: automation.delivery === 'autopilot' ? 'autopilot' : 'approval',
    autopilot: automation.autopilot ?? null,
  }
}

/** Only the times change: automatic posting stays as it was. */
export function withScheduleTimes(
  automation: Omit<Automation, 'history'>,
  times: readonly string[],
): AutomationInput {
  const input = automationInput(automation)
  return { ...input, schedule: { ...input.schedule, times: [...new Set(times)].sort() } }
}
