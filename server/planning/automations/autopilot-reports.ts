import { AppError } from '../../../src/models/core/app-error.ts'
import { clipText } from '../../../src/models/core/clip-text.ts'
import { type JsonRecord, recordOf } from '../../../src/models/core/json.ts'
import { clamp, isFiniteNumber } from '../../../src/models/core/numbers.ts'
import { textForm } from '../../../src/models/core/text.ts'
import type { Draft } from '../../../src/models/drafts/draft-types.ts'
import {
  AUTOMATION_CHANNELS,
  type Automation,
  type AutomationRun,
  type AutopilotAccounts,
  type AutopilotRecord,
  endOf,
} from '../../../src/models/planning/automation.ts'
import {
  AUTOPILOT_FAILURES,
  autopilotPauseReason,
  autopilotPauseText,
} from '../../../src/models/planning/autopilot-state.ts'
import type { PostingRhythm } from '../../../src/models/planning/posting-rhythm.ts'
import type { Workspace } from '../../../src/models/workspace/workspaces.ts'
import { type Approvals, isReviewable } from './approvals.ts'
import type { AutomationRecords } from './automation-records.ts'
import { isWaiting, type Runs } from './automation-runs.ts'

const STATUSES = ['preparing', 'prepared', 'scheduled', 'paused', 'handled'] as const
const MAX_ATTEMPTS = 4
const MINUTE_MS = 60_000
/** So long a draft belongs to the runner that prepares it. */
const LEASE_MS = 5 * MINUTE_MS
const RETRY_MS = 15 * MINUTE_MS
/** An AI that still refuses a post's texts so long after its draft is given up: a limit of ChatGPT lasts five hours. */
const TEXTS_MS = 6 * 60 * MINUTE_MS
/** Then simple ones do: its computer may be off until shortly before its time. */
const TEXTS_LEAD_MS = 60 * MINUTE_MS
const FINAL_CODES: readonly string[] = ['overdue', 'attempts', 'consent', 'youtube-only']

export interface AutopilotReportsOptions {
  runs: Runs
  records: AutomationRecords
  approvals: Pick<Approvals, 'draftOf' | 'isAutopilot' | 'goesOutByItself'>
  /** Where it may post. */
  accountsOf: (automation: Automation) => AutopilotAccounts
  workspaceFor: (id: string) => Workspace
  rhythmsOf: (workspaceId: string) => PostingRhythm[]
  isHandled: (draftId: string, workspaceId: string) => boolean
  /** The publication that was prepared for a run, also when nobody heard of it. */
  preparedFor: (runId: string) => string | null
  /** Refuses a prepared post that its owner no longer wants so. */
  assertWished: (run: AutomationRun, publicationId: string) => void
  /** Takes back a post that nobody has planned or sent. */
  withdraw: (publicationId: string) => void
  /** Texts that a draft still lacks are written, if nobody is at it already. Answers those that it doesn't hold yet. */
  writePostTexts: (draft: Draft) => object | null
  /** Whether simple ones stand in for those that an AI will write once it is back. */
  hasStandInTexts: (draft: Draft) => boolean
  isInHand: (draftId: string) => boolean
  now: () => number
}

interface QueueRequest {
  runnerId: string
  /** Empty, or since when somebody waits: what was paused before is offered at once. */
  askedAt: string
}

/** Whoever consents anew has put right what held it up. */
const isReleased = (outcome: AutopilotRecord, { autopilot }: Automation) =>
  outcome.status === 'paused' && (autopilot?.consentAt ?? '') > outcome.at
/** Earlier versions gave a draft up when its texts were yet to be written. */
const isPremature = ({ code, at }: AutopilotRecord, { slotAt }: AutomationRun) =>
  code === 'copy-missing' && Date.parse(slotAt) - Date.parse(at) > LEASE_MS
/** Earlier versions gave a draft up after four tries while its account was signed out, and didn't note why. */
const isUnexplained = ({ code, cause }: AutopilotRecord) => code === 'attempts' && !cause
/** Slideshow or brand have been changed since: that may be all it lacked. A failure of ours waits all the same. */
const isPutRight = ({ code, at }: AutopilotRecord, changes: readonly (string | undefined)[]) =>
  !AUTOPILOT_FAILURES.has(code ?? '') && changes.some((changedAt) => (changedAt ?? '') > at)
/** The brand has chosen an account since: the one that was agreed to may be back. */
const isAccountChosen = ({ code, at }: AutopilotRecord, { updatedAt = '' }: Workspace) =>
  code === 'account-changed' && updatedAt > at
/** The brand may post more a day by now. */
const isLimitChanged = ({ code, at }: AutopilotRecord, rhythms: readonly PostingRhythm[]) =>
  code === 'daily-cap' && rhythms.some(({ updatedAt }) => updatedAt > at)
const idOf = (value: unknown) => (typeof value === 'string' && /^[\w-]{1,100}$/.test(value) ? value : null)

/** The drafts that the interface may plan by itself, and what it says became of them. */
export function createAutopilotReports({
  runs,
  records,
  approvals,
  accountsOf,
  workspaceFor,
  rhythmsOf,
  isHandled,
  preparedFor,
  assertWished,
  withdraw,
  writePostTexts,
  hasStandInTexts,
  isInHand,
  now,
}: AutopilotReportsOptions) {
  /** Another window is at it. */
  const isLeased = (outcome: AutopilotRecord | undefined, runnerId: string | null) =>
    outcome?.status === 'preparing' &&
    Boolean(outcome.runnerId && runnerId && outcome.runnerId !== runnerId) &&
    Math.abs(now() - Date.parse(outcome.at)) < LEASE_MS

  function isClosed(run: AutomationRun, automation: Automation): boolean {
    const { autopilot: outcome } = run
    return (
      outcome?.status === 'scheduled' ||
      outcome?.status === 'handled' ||
      (outcome?.final === true &&
        !isReleased(outcome, automation) &&
        !isPremature(outcome, run) &&
        !isUnexplained(outcome) &&
        !isAccountChosen(outcome, workspaceFor(automation.workspaceId)) &&
        !isLimitChanged(outcome, rhythmsOf(automation.workspaceId)))
    )
  }

  function isOffered(
    run: AutomationRun,
    automation: Automation,
    { runnerId, askedAt }: QueueRequest,
  ): boolean {
    const { trigger, autopilot } = run
    const waits =
      autopilot?.status === 'paused' &&
      isWaiting(autopilot.retryAt, now()) &&
      autopilot.at >= askedAt &&
      !isReleased(autopilot, automation) &&
      !isPutRight(autopilot, [
        approvals.draftOf(run)?.updatedAt,
        workspaceFor(automation.workspaceId).updatedAt,
      ])
    return trigger !== 'manual' && !isClosed(run, automation) && !waits && !isLeased(autopilot, runnerId)
  }

  /**
   * The AI went away between its slides and what its post says: it may be back in time. A computer that was off meanwhile
   * hasn't asked it yet.
   */
  function awaitsTexts(run: AutomationRun, draft: Draft): boolean {
    const askedAt = Date.parse(textForm(recordOf(draft.publishCopy).generatedAt))
    const isGivenUp = askedAt >= Date.parse(endOf(run)) + TEXTS_MS
    return !isGivenUp && now() < Date.parse(run.slotAt) - TEXTS_LEAD_MS && hasStandInTexts(draft)
  }

  function queue(request: QueueRequest): JsonRecord[] {
    const items = records
      .all()
      .filter(approvals.isAutopilot)
      .flatMap((automation) => {
        const { id, name, workspaceId, channels, autopilot: consent } = automation
        return runs.ofAutomation(id).flatMap((run) => {
          if (!isReviewable(run, now()) || !isOffered(run, automation, request)) return []
          if (!approvals.goesOutByItself(run, automation)) return []
          const draft = approvals.draftOf(run)
          if (!draft) return []
          const handled = isHandled(run.draftId, workspaceId)
          const { status } = run.autopilot ?? {}
          const publicationId = run.autopilot?.publicationId ?? preparedFor(run.id)
          const isOwnWork = status === 'preparing' || status === 'prepared' || Boolean(publicationId)
          // Published or planned by hand meanwhile.
          if (handled && !isOwnWork) return []
          // Its post is to say what they are typing.
          if (!handled && (isInHand(run.draftId) || awaitsTexts(run, draft))) return []
          const lacksTexts = !draft.publishCopy || run.autopilot?.code === 'copy-stale'
          const publishCopy = (!handled && lacksTexts && writePostTexts(draft)) || draft.publishCopy
          const workspace = workspaceFor(workspaceId)
          return [
            {
              runId: run.id,
              automationId: id,
              automationName: name,
              workspaceId,
              slotAt: run.slotAt,
              channels,
              consent: { ...consent, accounts: accountsOf(automation) },
              autopilotRun: run.autopilot || publicationId ? { ...run.autopilot, publicationId } : null,
              handled,
              draftId: run.draftId,
              draft: { ...draft, publishCopy },
              brand: clipText(workspace.brand ?? '', 100),
              accounts: recordOf(workspace.channels),
            },
          ]
        })
      })
    return items.sort((a, b) => (a.slotAt < b.slotAt ? -1 : 1))
  }

  function report(runId: string, workspaceId: string, input: JsonRecord): AutomationRun {
    const run = runs.owned(runId, workspaceId)
    if (run.state !== 'ready' || !run.draftId || run.trigger === 'manual') {
      throw new AppError('Dieser Lauf hat keinen fertigen Entwurf für einen Termin.', { code: 'not-ready' })
    }
    const status = STATUSES.find((each) => each === input.status)
    if (!status) throw new AppError('Unbekannter Autopilot-Status.')
    const { autopilot: stored } = run
    const prepared = status === 'prepared' && idOf(input.publicationId)
    // Deleted meanwhile: its post is nobody's.
    if (prepared && !records.find(run.automationId)) assertWished(run, prepared)
    const automation = records.owned(run.automationId, workspaceId)
    if (isClosed(run, automation)) {
      if (stored?.status === status && status !== 'paused') return run
      throw new AppError('Dieser Lauf ist schon abgeschlossen.', { code: 'autopilot-final' })
    }
    const publicationId = idOf(input.publicationId) ?? stored?.publicationId ?? null
    if (status === 'prepared' && publicationId) assertWished(run, publicationId)
    const isUnderWay = stored?.status === 'preparing' || stored?.status === 'prepared'
    const needsConsent =
      status === 'preparing' || status === 'prepared' || (status === 'scheduled' && !isUnderWay)
    if (needsConsent && !approvals.isAutopilot(automation)) {
      throw new AppError('Der Autopilot ist für diese Automation aus.', { code: 'autopilot-off' })
    }

    const at = runs.time()
    const runnerId = textForm(input.runnerId).slice(0, 80) || null
    const outcome: AutopilotRecord = {
      ...stored,
      status,
      at,
      firstAt: stored?.firstAt ?? at,
      runnerId: runnerId ?? stored?.runnerId ?? null,
      attempts: stored?.final ? 0 : (stored?.attempts ?? 0),
      code: null,
      cause: undefined,
      reason: null,
      channel: null,
      final: false,
      retryAt: null,
    }
    const keep = (more: Partial<AutopilotRecord>) => runs.note(run, { autopilot: { ...outcome, ...more } })
    /** Its draft waits for its owner, who has not seen what was prepared of it. */
    function giveUp(more: Partial<AutopilotRecord>): AutomationRun {
      if (publicationId) withdraw(publicationId)
      return keep({ ...more, status: 'paused', final: true, publicationId: null })
    }

    if (status === 'preparing') {
      if (isLeased(stored, runnerId)) {
        throw new AppError('Dieser Entwurf wird gerade vorbereitet.', { code: 'autopilot-busy' })
      }
      if (outcome.attempts >= MAX_ATTEMPTS) {
        const reason = autopilotPauseText('attempts', null, autopilotPauseReason(stored)?.detail)
        giveUp({ code: 'attempts', cause: stored?.code ?? 'error', reason })
        throw new AppError(reason, { code: 'attempts-exhausted' })
      }
      // Its window was only reloaded, or the service was away.
      const goesOn = stored?.status === 'preparing' && runnerId !== null && stored.runnerId === runnerId
      return keep({ attempts: goesOn ? outcome.attempts : outcome.attempts + 1 })
    }
    if (status === 'prepared') {
      if (!publicationId) throw new AppError('Veröffentlichung fehlt.')
      return keep({ publicationId })
    }
    if (status === 'scheduled') {
      const jobId = idOf(input.jobId)
      if (!publicationId || !jobId) throw new AppError('Termin fehlt.')
      return keep({ publicationId, jobId })
    }
    const code = textForm(input.code)
    const known = /^[a-z][a-z-]{0,39}$/.test(code) ? code : 'error'
    const told = {
      code: known,
      reason: clipText(textForm(input.reason), 200) || null,
      channel: AUTOMATION_CHANNELS.find((each) => each === input.channel) ?? null,
    }
    if (status === 'handled') return keep({ publicationId, ...told })
    if (input.final === true || FINAL_CODES.includes(known)) return giveUp(told)
    const wait = isFiniteNumber(input.retryInMs)
      ? clamp(input.retryInMs, MINUTE_MS, 60 * MINUTE_MS)
      : // Shortly before its time, whoever has just signed in can't wait so long.
        clamp((Date.parse(run.slotAt) - now()) / 4, MINUTE_MS, RETRY_MS)
    const wasTried = stored?.status !== 'preparing' || AUTOPILOT_FAILURES.has(known)
    return keep({
      ...told,
      retryAt: new Date(now() + wait).toISOString(),
      attempts: wasTried ? outcome.attempts : outcome.attempts - 1,
    })
  }

  return { queue, report }
}

export type AutopilotReports = ReturnType<typeof createAutopilotReports>
