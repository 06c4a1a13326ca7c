import { clipText } from '../../../src/models/core/clip-text.ts'
import { recordOf } from '../../../src/models/core/json.ts'
import { textForm } from '../../../src/models/core/text.ts'
import type { Draft } from '../../../src/models/drafts/draft-types.ts'
import {
  type Automation,
  type AutomationRun,
  type AutopilotRecord,
  autopilotActive,
  endOf,
  isTriedAgain,
  lastEnded,
  MAX_AUTOMATION_SLIDES,
  MAX_PER_DAY,
  MAX_TOPICS,
  MIN_AUTOMATION_SLIDES,
  type RunState,
} from '../../../src/models/planning/automation.ts'
import type {
  ApprovalItem,
  AutomationsState,
  AutopilotScheduled,
  DraftWish,
  ListedAutomation,
  PublicOutcome,
} from '../../../src/models/planning/automation-views.ts'
import type { ScheduleJob } from '../../../src/models/planning/schedule-job.ts'
import { dayKey } from '../../../src/models/planning/time-zones.ts'
import type { DocumentStore } from '../../core/document-store.ts'
import { readableDocument } from '../../core/parse-document.ts'
import type { AutomationRecords } from './automation-records.ts'
import { isAwaited, isMissed, type Runs } from './automation-runs.ts'
import { DAY_MS, nextSlot } from './automation-slots.ts'
import { isWanted, type RunWorker } from './run-worker.ts'
import { RECENT_TOPICS, untold } from './topics.ts'

const WINDOW_DAYS = 3
const LISTED_RUNS = 30
const LISTED_DRAFTS = 3
const LISTED_TOPICS = 12

export function publicOutcome({ autopilot }: AutomationRun): PublicOutcome | null {
  if (!autopilot) return null
  const { runnerId: _runner, firstAt: _first, ...outcome } = autopilot
  return { publicationId: null, jobId: null, ...outcome }
}

/**
 * Nothing that a person or an automation could still plan hides here, and nothing that lies too long ago. A draft
 * that was made long after its time is new all the same.
 */
export function isReviewable(run: AutomationRun, now: number): run is AutomationRun & { draftId: string } {
  const begin = Math.max(Date.parse(run.slotAt), Date.parse(endOf(run)) || 0)
  return run.state === 'ready' && Boolean(run.draftId) && begin >= now - WINDOW_DAYS * DAY_MS
}

const bySlot = (a: { slotAt: string }, b: { slotAt: string }) =>
  a.slotAt < b.slotAt ? -1 : a.slotAt > b.slotAt ? 1 : 0

interface ApprovalsOptions {
  store: DocumentStore
  runs: Runs
  records: AutomationRecords
  worker: Pick<RunWorker, 'listedTopic' | 'isWorking'>
  now: () => number
  /** A draft that is published or planned needs nobody's word any more. */
  isHandled: (draftId: string, workspaceId: string) => boolean
  /** The same, but for what was prepared for the run itself. */
  isTaken: (run: AutomationRun) => boolean
  /** Its owner made a post of it themselves, and threw that away. */
  isPostDiscarded: (run: AutomationRun) => boolean
}

/** What the plan screen shows of a brand's automations. */
export function createApprovals({
  store,
  runs,
  records,
  worker,
  now,
  isHandled,
  isTaken,
  isPostDiscarded,
}: ApprovalsOptions) {
  function draftOf({ draftId }: AutomationRun): Draft | null {
    const draft = draftId ? readableDocument<Draft>(store, 'draft', draftId) : null
    return draft && !draft.trashedAt ? draft : null
  }

  const jobOf = ({ status, jobId }: AutopilotRecord) =>
    status === 'scheduled' ? store.get<ScheduleJob>('schedule-job', jobId ?? '') : null
  /** Its owner took the planned post off the calendar. */
  const isTakenBack = (outcome: AutopilotRecord) => jobOf(outcome)?.state === 'cancelled'

  /** Nothing becomes of a draft in the trash, unless its post has its time already. */
  const isDiscarded = (run: AutomationRun) => run.autopilot?.status !== 'scheduled' && !draftOf(run)

  const titleOf = (draft: Draft, run: AutomationRun) => clipText(draft.title || run.hook || '', 150)
  const isAutopilot = (automation: Automation) =>
    autopilotActive(automation) && automation.status === 'active'

  /**
   * A draft whose time or subject was given up waits for its owner, as do a test run and what they had thrown away. So
   * does one that got photos of a template, since none of theirs were left, one that they had missed before they agreed
   * to automatic posting, and one at whose time they have put another post of its automation.
   */
  const goesOutByItself = (run: AutomationRun, automation: Automation) =>
    isAutopilot(automation) &&
    run.trigger !== 'manual' &&
    run.notice?.code !== 'collection-empty' &&
    isWanted(run, automation.topics) &&
    !draftOf(run)?.restoredAt &&
    !isPostDiscarded(run) &&
    (Date.parse(run.slotAt) > now()
      ? records.hasSlot(automation, Date.parse(run.slotAt))
      : run.slotAt > (automation.autopilot?.consentAt ?? '')) &&
    !records.plannedTimes(automation, run.draftId).includes(Date.parse(run.slotAt))

  function approvalsOf(automation: Automation): ApprovalItem[] {
    const { id, name, workspaceId, channels, autopilot } = automation
    return runs.ofAutomation(id).flatMap((run): ApprovalItem[] => {
      if (!isReviewable(run, now()) || isHandled(run.draftId, workspaceId)) return []
      const draft = draftOf(run)
      if (!draft) return []
      const consent = goesOutByItself(run, automation) ? autopilot : null
      return [
        {
          runId: run.id,
          automationId: id,
          automationName: name,
          workspaceId,
          slotAt: run.slotAt,
          trigger: run.trigger,
          overdue: Date.parse(run.slotAt) < now(),
          channels,
          draftId: run.draftId,
          title: titleOf(draft, run),
          language: draft.language ?? automation.language,
          total: draft.slides.length,
          slide: draft.slides[0] ?? null,
          delivery: consent ? 'autopilot' : 'approval',
          autopilot: consent && {
            consentAt: consent.consentAt,
            consentVersion: consent.consentVersion,
            channels: consent.channels,
          },
          autopilotRun: publicOutcome(run),
          notice: run.notice ?? null,
        },
      ]
    })
  }

  function listed(automation: Automation): ListedAutomation {
    const { history, topics } = automation
    const own = runs.ofAutomation(automation.id).toSorted(bySlot).reverse()
    const schedule = records.scheduleOf(automation)
    const next =
      automation.status === 'active' ? nextSlot(schedule, now(), records.settledSlots(automation)) : null
    /** Its owner has seen to it, or nothing of it is on its way: then nothing holds it up either. */
    const isGivenUp = (run: AutomationRun) =>
      run.autopilot?.status !== 'scheduled' &&
      (isTaken(run) || !isReviewable(run, now()) || !goesOutByItself(run, automation))
    const reported = own
      .filter((run) => run.autopilot && !isTakenBack(run.autopilot) && !isDiscarded(run) && !isGivenUp(run))
      .reduce<AutomationRun | null>(
        (last, run) =>
          last?.autopilot && run.autopilot && last.autopilot.at >= run.autopilot.at ? last : run,
        null,
      )
    const outcome = reported && publicOutcome(reported)
    // Its owner may have moved it. Once its time has come, it isn't planned any more.
    const reportedFor = (reported?.autopilot && jobOf(reported.autopilot)?.slotAt) ?? reported?.slotAt ?? ''
    const isOver = outcome?.status === 'scheduled' && Date.parse(reportedFor) <= now()
    const latest = lastEnded(own)
    const isMissing = (run: AutomationRun) =>
      isMissed(run, now()) && records.hasSlot(automation, Date.parse(run.slotAt))
    const failed = latest?.state === 'failed' ? latest : own.find(isMissing)
    const drafts = own.filter(({ state, draftId }) => state === 'ready' && draftId).slice(0, LISTED_DRAFTS)
    const isList = topics.mode === 'list'
    /** The draft of that time is being made. */
    const begun = own.find((run) => isAwaited(run, now()) && Date.parse(run.slotAt) === next)
    const used = history.topics.slice(-RECENT_TOPICS)
    const count = (state: RunState) => own.filter((run) => run.state === state).length
    return {
      ...automation,
      ...(autopilotActive(automation)
        ? { delivery: 'autopilot' as const }
        : { delivery: 'approval' as const, autopilot: null }),
      history: {
        topics: history.topics.slice(-LISTED_TOPICS),
        hooks: history.hooks.slice(-LISTED_TOPICS),
        used: history.topics.length,
      },
      lastAutopilot:
        reported && outcome && !isOver
          ? {
              runId: reported.id,
              slotAt: reportedFor,
              title: reported.hook || reported.topic || null,
              ...outcome,
            }
          : null,
      recentDrafts: drafts.flatMap((run) => {
        const draft = draftOf(run)
        if (!draft) return []
        const { id: draftId, language = null, slides } = draft
        const title = titleOf(draft, run)
        return [{ runId: run.id, draftId, title, language, total: slides.length, slide: slides[0] ?? null }]
      }),
      lastFailure: failed
        ? {
            runId: failed.id,
            code: failed.error?.code || 'error',
            message: clipText(failed.error?.message ?? '', 300),
            recovery: failed.error?.recovery ?? null,
            goesOn: automation.status === 'active' && isTriedAgain(failed, now()),
            at: failed.updatedAt,
          }
        : null,
      nextRunAt: next === null ? null : new Date(next).toISOString(),
      nextTopic: isList ? (begun?.topic ?? worker.listedTopic(automation)) : null,
      slots: {
        source: schedule.source,
        times: schedule.times,
        weekdays: schedule.weekdays,
        timezone: schedule.timezone,
      },
      todayCount: records.countOnDay(automation, dayKey(now(), schedule.timezone)),
      topicsLeft: isList ? untold(topics.list, used).length : null,
      runs: own.slice(0, LISTED_RUNS),
      counts: {
        queued: count('queued'),
        generating: count('generating'),
        ready: count('ready'),
        failed: count('failed'),
        skipped: count('skipped'),
        cancelled: count('cancelled'),
      },
    }
  }

  return {
    /**
     * Where and when a draft goes out that an automation made for this brand: also long after its time, and once the
     * automation is deleted. Without channels when it is planned or published already.
     */
    wishFor(draftId: string, workspaceId: string): DraftWish {
      const maker = recordOf(readableDocument<Draft>(store, 'draft', draftId)?.automation).id
      const automation = store.get<Automation>('automation', textForm(maker))
      if (automation?.workspaceId !== workspaceId || isHandled(draftId, workspaceId))
        return { channels: null }
      const run = runs.ofAutomation(automation.id).find((one) => one.draftId === draftId)
      return { channels: automation.channels, slotAt: run?.slotAt }
    },
    draftOf,
    isAutopilot,
    goesOutByItself,
    listed,

    /** Finished drafts that wait for their user. */
    approvals: (workspaceId: string): ApprovalItem[] =>
      records.ofBrand(workspaceId).flatMap(approvalsOf).sort(bySlot),

    autopilotScheduled: (workspaceId: string): AutopilotScheduled[] =>
      records
        .ofBrand(workspaceId)
        .flatMap(({ id, name }) =>
          runs
            .ofAutomation(id)
            .filter(({ autopilot }) => autopilot?.status === 'scheduled')
            .filter(({ slotAt }) => Date.parse(slotAt) >= now() - DAY_MS)
            .map((run) => ({
              runId: run.id,
              automationId: id,
              automationName: name,
              slotAt: run.slotAt,
              draftId: run.draftId ?? null,
              publicationId: run.autopilot?.publicationId ?? null,
              jobId: run.autopilot?.jobId ?? null,
            })),
        )
        .sort(bySlot),

    state: (workspaceId: string): AutomationsState => ({
      automations: records
        .ofBrand(workspaceId)
        .toSorted((a, b) => (a.createdAt < b.createdAt ? -1 : 1))
        .map(listed),
      limits: {
        perDay: MAX_PER_DAY,
        slides: [MIN_AUTOMATION_SLIDES, MAX_AUTOMATION_SLIDES],
        topics: MAX_TOPICS,
      },
      working: worker.isWorking(),
    }),
  }
}

export type Approvals = ReturnType<typeof createApprovals>
