import {
  type AutopilotApi,
  type AutopilotEvent,
  type AutopilotItem,
  autopilotRunSummary,
  formatAutopilotSlot,
} from '../../clients/autopilot-client.ts'
import { prepareAutopilotPublication } from '../../clients/autopilot-preparation.ts'
import type { PageBridge } from '../../clients/desktop-bridge.ts'
import { AppError } from '../../models/core/app-error.ts'
import { isRecord, type JsonRecord } from '../../models/core/json.ts'
import {
  AUTOPILOT_FINAL_CODES,
  AUTOPILOT_PAUSE_MESSAGES,
  AutopilotPause,
  type AutopilotPauseCode,
  autopilotIdempotencyKey,
  autopilotPauseReason,
  autopilotPauseText,
} from '../../models/planning/autopilot-state.ts'
import { isAllDeleted } from '../../models/publishing/deletion-state.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'

// Plans at most one draft of an automation per pass. It never sends: the calendar does, when the time has come.

const MINUTE_MS = 60_000
const LEAD_TO_PREPARE_MS = 3 * MINUTE_MS
const LEAD_TO_PLAN_MS = 1.5 * MINUTE_MS
const OTHER_RUNNER_MS = 5 * MINUTE_MS
const MOST_ITEMS = 20
const noPublication = ['failed', 'cancelled', 'discarded']
/** Refusals of the service that pass without anybody doing anything. */
const PASSING_CODES = ['publisher-busy', 'prepare-busy', 'prepare-timeout', 'images-pending']

export type AutopilotDecision =
  { action: 'skip' | 'prepare' | 'recover' } | { action: 'pause'; code: AutopilotPauseCode }

export function decideAutopilotItem(
  item: AutopilotItem,
  { now, runnerId }: { now: number; runnerId: string },
): AutopilotDecision {
  const { channels, consent, autopilotRun: autopilot, slotAt, handled, draft } = item
  const agreed = consent?.channels
  if (!Array.isArray(agreed) || channels.some((channel) => !agreed.includes(channel))) {
    return { action: 'pause', code: 'consent' }
  }
  if (!channels.includes('tiktok') && !channels.includes('instagram')) {
    return { action: 'pause', code: 'youtube-only' }
  }
  const isElsewhere =
    autopilot?.status === 'preparing' &&
    autopilot.runnerId !== runnerId &&
    Math.abs(now - Date.parse(autopilot.at ?? '')) < OTHER_RUNNER_MS
  if (isElsewhere) return { action: 'skip' }
  // What became of a post, only the post itself can say.
  if (handled) return { action: 'recover' }
  const hasTexts = isRecord(draft?.publishCopy)
  const leftMs = Date.parse(slotAt) - now
  if (leftMs < LEAD_TO_PREPARE_MS) {
    return { action: 'pause', code: hasTexts || leftMs <= 0 ? 'overdue' : 'copy-missing' }
  }
  // The service writes them soon after the draft was made.
  return { action: hasTexts ? 'prepare' : 'skip' }
}

export function classifyAutopilotError(error: unknown): AutopilotPause {
  if (error instanceof AutopilotPause) return error
  const { code = '', status, message: detail = '' } = error instanceof AppError ? error : {}
  const pause = (kind: AutopilotPauseCode, minutes: number) =>
    new AutopilotPause(kind, { retryInMs: minutes * MINUTE_MS })
  if (code === 'daily-cap') return new AutopilotPause('daily-cap')
  if (code === 'network' || status === 0) return pause('network', 5)
  // Edited while it was being prepared: its texts follow.
  if (code === 'draft-changed') return pause('copy-stale', 3)
  if (status === 503 || status === 409 || PASSING_CODES.includes(code)) return pause('busy', 3)
  if (status === 507) return new AutopilotPause('disk-full', { detail, retryInMs: 5 * MINUTE_MS })
  // Its source may be back soon.
  if (code === 'music-download-failed') return new AutopilotPause('music-missing', { detail })
  if (status !== undefined && status >= 400 && status < 500) return new AutopilotPause('rejected', { detail })
  return new AutopilotPause('error', { detail, retryInMs: 15 * MINUTE_MS })
}

const codeOf = (error: unknown) => (error instanceof AppError ? error.code : undefined)
/** Its owner has changed or ended the automation meanwhile; the service knows what comes next. */
const isUnwanted = (error: unknown) => ['autopilot-off', 'automation-changed'].includes(codeOf(error) ?? '')

export interface AutopilotPassOptions {
  api: AutopilotApi
  desktop: PageBridge | undefined
  runnerId?: string
  /** ISO-8601: drafts paused before it are looked at now. */
  askedAt?: string
  now?: () => number
  prepare?: typeof prepareAutopilotPublication
  onEvent?: (event: AutopilotEvent) => void
  isCancelled?: () => boolean
}

export interface AutopilotPassResult {
  ran: boolean
  reason?: string
  outcome?: 'paused' | 'handled' | 'stopped' | 'report-failed' | 'scheduled'
  item?: string
  code?: string
  channel?: string | null
  jobId?: string
  publicationId?: string
}

export async function runAutopilotPass(options: AutopilotPassOptions): Promise<AutopilotPassResult> {
  const { api, desktop, runnerId = 'autopilot', now = Date.now } = options
  if (!desktop?.publishPublication || desktop.__mobileAccessShim) return { ran: false, reason: 'no-desktop' }
  if (await desktop.isPublicationActive?.()) return { ran: false, reason: 'busy' }
  const items = await api.readQueue(runnerId, options.askedAt)
  for (const item of items.slice(0, MOST_ITEMS)) {
    const decision = decideAutopilotItem(item, { now: now(), runnerId })
    if (decision.action === 'skip') continue
    const run = planRun(item, { ...options, runnerId, now })
    if (decision.action !== 'pause') return run.handle(decision.action)
    await run.pause(new AutopilotPause(decision.code, { final: true })).catch(() => {})
  }
  return { ran: false, reason: 'none' }
}

/** One draft on its way into the calendar. Each step is reported before the next one is taken. */
function planRun(
  item: AutopilotItem,
  options: AutopilotPassOptions & Required<Pick<AutopilotPassOptions, 'runnerId' | 'now'>>,
) {
  const { api, desktop, runnerId, now, prepare = prepareAutopilotPublication } = options
  const { workspaceId, runId, slotAt, draft } = item
  const { onEvent = () => {}, isCancelled = () => false } = options
  const result = (outcome: AutopilotPassResult['outcome'], more: Partial<AutopilotPassResult> = {}) => ({
    ran: true,
    outcome,
    item: runId,
    ...more,
  })
  const report = (body: JsonRecord) => api.report(item, { runnerId, ...body })
  const tell = (event: Omit<AutopilotEvent, 'item'>) => onEvent({ ...event, item: autopilotRunSummary(item) })
  const isTooLate = () => Date.parse(slotAt) - now() < LEAD_TO_PLAN_MS

  async function pause({
    code,
    channel,
    final,
    retryInMs,
    detail,
  }: AutopilotPause): Promise<AutopilotPassResult> {
    await report({
      status: 'paused',
      code,
      channel,
      reason: autopilotPauseText(code, channel, detail).slice(0, 200),
      final: final || AUTOPILOT_FINAL_CODES.has(code),
      ...(retryInMs !== null && { retryInMs }),
    })
    // What was said once is not said again at every look.
    const { autopilotRun: last } = item
    if (last?.status !== 'paused' || last.code !== code || last.channel !== channel) {
      const { key = '', values = { channel: '' } } = autopilotPauseReason({ code, channel }) ?? {}
      tell({ kind: 'paused', code, channel, message: key, values })
    }
    return result('paused', { code, channel })
  }

  async function handled(publicationId?: string): Promise<AutopilotPassResult> {
    const reason = AUTOPILOT_PAUSE_MESSAGES['already-handled']
    await report({ status: 'handled', code: 'already-handled', reason, publicationId: publicationId ?? null })
    return result('handled', { publicationId })
  }

  async function schedule(
    { id, reviewToken }: ListedPublication,
    isRepeat = false,
  ): Promise<AutopilotPassResult> {
    try {
      await report({ status: 'prepared', publicationId: id })
    } catch (error) {
      // Its owner has prepared a post of their own.
      if (codeOf(error) === 'already-scheduled') return handled(id)
      return result(isUnwanted(error) ? 'stopped' : 'report-failed')
    }
    if (!isRepeat && isTooLate()) return pause(new AutopilotPause('overdue'))
    const idempotencyKey = autopilotIdempotencyKey(runId)
    const reviewed = { publicationId: id, reviewToken: reviewToken ?? '' }
    const slot = { ...reviewed, slotAt, idempotencyKey, automationRunId: runId }
    let answer: Awaited<ReturnType<AutopilotApi['scheduleJob']>>
    try {
      answer = await api.scheduleJob(workspaceId, slot)
    } catch (error) {
      if (isUnwanted(error)) return result('stopped')
      if (isRepeat || codeOf(error) === 'already-scheduled') return handled(id)
      return pause(classifyAutopilotError(error))
    }
    const { job, repeated, hint = null } = answer
    // A repeated wish is answered with its first job, even when that was called off since.
    const isCalledOff = repeated && job?.state !== undefined && job.state !== 'scheduled'
    if (isCalledOff || (isRepeat && !repeated)) return handled(id)
    if (!job?.id) return pause(new AutopilotPause('error'))
    await report({ status: 'scheduled', publicationId: id, jobId: job.id }).catch(() => {})
    const { title } = autopilotRunSummary(item)
    tell({
      kind: 'scheduled',
      message: 'Autopilot hat „{title}“ für {when} geplant.',
      values: { title, when: formatAutopilotSlot(slotAt) },
      hint,
    })
    return result('scheduled', { jobId: job.id, publicationId: id })
  }

  /** The service names what was prepared for this draft; its owner has made the others. */
  const isOwn = ({ id }: ListedPublication) => item.autopilotRun?.publicationId === id

  async function takeUp(publication: ListedPublication): Promise<AutopilotPassResult> {
    const { id, status, transport, reviewToken } = publication
    if (isOwn(publication) && status === 'ready' && transport === 'desktop' && reviewToken) {
      return schedule(publication)
    }
    return isOwn(publication) && status === 'scheduled' ? schedule(publication, true) : handled(id)
  }

  async function prepareAndSchedule(): Promise<AutopilotPassResult> {
    const request = await prepare({
      draft,
      workspaceId,
      channels: item.channels,
      brand: item.brand,
      brandAccounts: item.accounts,
      consentAccounts: item.consent?.accounts,
      desktop,
      api,
      isCancelled,
    })
    if (isTooLate()) throw new AutopilotPause('overdue')
    const { publishCopy } = draft ?? {}
    const created = await api.createPublication(workspaceId, {
      ...request,
      publishCopy,
      automationRunId: runId,
    })
    if (created.status === 'ready' && created.transport === 'desktop' && created.reviewToken) {
      return schedule(created)
    }
    if (created.id) return handled(created.id)
    throw new AutopilotPause('rejected', { detail: created.status })
  }

  async function handle(action: 'prepare' | 'recover'): Promise<AutopilotPassResult> {
    try {
      await report({ status: 'preparing' })
    } catch (error) {
      const code = codeOf(error)
      if (code === 'attempts-exhausted') {
        tell({ kind: 'paused', code: 'attempts', message: AUTOPILOT_PAUSE_MESSAGES.attempts, values: {} })
      }
      return { ran: false, reason: code ?? 'report-failed' }
    }
    try {
      const known = (await api.readPublications(workspaceId)).find(
        (post) =>
          post.draftId === draft?.id &&
          !post.trashedAt &&
          !isAllDeleted(post) &&
          !noPublication.includes(post.status ?? ''),
      )
      if (known) return await takeUp(known)
      return await (action === 'recover' ? handled() : prepareAndSchedule())
    } catch (error) {
      const reason = classifyAutopilotError(error)
      // A post that began to go out meanwhile has the account's page for itself.
      const isInUse = reason.code === 'account-check' && (await desktop?.isPublicationActive?.())
      // Whoever goes on from here is told of no failure.
      return isUnwanted(error) || isCancelled() || isInUse ? result('stopped') : pause(reason)
    }
  }

  return { pause, handle }
}
