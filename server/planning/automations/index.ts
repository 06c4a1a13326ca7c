import { type JsonRecord, recordOf } from '../../../src/models/core/json.ts'
import { textForm } from '../../../src/models/core/text.ts'
import type { Draft } from '../../../src/models/drafts/draft-types.ts'
import type { Automation, AutomationRun } from '../../../src/models/planning/automation.ts'
import type { ApprovalItem } from '../../../src/models/planning/automation-views.ts'
import {
  type AutopilotReason,
  autopilotState,
  keepsTime,
} from '../../../src/models/planning/autopilot-state.ts'
import type { PostingRhythm } from '../../../src/models/planning/posting-rhythm.ts'
import type { ScheduleJob } from '../../../src/models/planning/schedule-job.ts'
import type { StoredPublication } from '../../../src/models/publishing/publication-record.ts'
import { STARTER_TEMPLATES } from '../../../src/models/starter/starter-templates.ts'
import { belongsToWorkspace, type Workspace } from '../../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../../core/document-store.ts'
import { readableDocument } from '../../core/parse-document.ts'
import type { RouteHandler } from '../../core/request-road.ts'
import type { FallbackPhotos } from '../fallback-photos.ts'
import { agreedAccounts } from './agreed-accounts.ts'
import { createApprovals } from './approvals.ts'
import { createAutomationGenerator, type GeneratorServices } from './automation-generator.ts'
import type { KnownIds } from './automation-input.ts'
import { createAutomationRecords } from './automation-records.ts'
import { createAutomationRoutes } from './automation-routes.ts'
import { createRuns, isAwaited } from './automation-runs.ts'
import { DAY_MS } from './automation-slots.ts'
import { type AutopilotReportsOptions, createAutopilotReports } from './autopilot-reports.ts'
import { type AutopilotWishOptions, createAutopilotWish } from './autopilot-wish.ts'
import { createRunWorker } from './run-worker.ts'

/** Planned, or done with: what became of such a run is for its post to say. */
const SETTLED: readonly unknown[] = ['scheduled', 'handled']
const UNDONE: readonly unknown[] = ['failed', 'cancelled', 'discarded']
/** What is left of a post once its trash was emptied. */
type Trace = Pick<StoredPublication, 'id'> &
  Partial<Pick<StoredPublication, 'draftId' | 'automationRunId' | 'status' | 'scheduledAt' | 'startedAt'>>
const templates: ReadonlySet<string> = new Set(STARTER_TEMPLATES.map(({ id }) => id))

export interface AutomationsOptions extends GeneratorServices {
  store: DocumentStore
  workspaceFor: (id: unknown) => Workspace
  rhythmsOf: (workspaceId: string) => PostingRhythm[]
  fallbackPhotos: FallbackPhotos
  now?: () => number
  leadMs?: number
  writePostTexts: (draft: Draft) => object | null
  hasStandInTexts?: AutopilotReportsOptions['hasStandInTexts']
  isInHand?: AutopilotWishOptions['isInHand']
  prepared: Pick<AutopilotWishOptions, 'isStillReviewed' | 'withdraw'>
}

export interface Automations {
  schedulePass(): void
  processPass(): Promise<unknown>
  recover(): void
  /** Another key or provider may answer what the last one refused. */
  askAnotherAi(): void
  holdBack(): number
  cancelRun(id: string, workspaceId: string): JsonRecord
  /** Refuses a time for a post of a run that its owner no longer wants so. */
  assertWished(runId: string, publication: StoredPublication, slotAt: string): void
  /** Drafts that will get their time by themselves, some only once their owner has seen to what holds them up. */
  automaticPosts(workspaceId: string): Pick<ApprovalItem, 'slotAt' | 'channels'>[]
  /** Whether a time will still get such a draft. */
  isPromised(time: { workspaceId: string; channels: readonly string[]; at: number }): boolean
  /** Whether an automation would go on, but none of the posting times that it follows are left. */
  lacksTimes(automation: JsonRecord): boolean
  /** Why a finished draft that was to be posted by itself waits for its owner instead. */
  heldUp(run: JsonRecord): AutopilotReason | null
  /** A person goes on with the creation that a run had given up on: its slideshow is the run's. */
  awaitRunAgain(id: string, jobId: string): void
  followBrand(before: Workspace, saved: Workspace): void
  routes: RouteHandler
}

/** Recipes of a brand that turn its subjects into drafts, week after week. They never post anything. */
export function createAutomations({
  store,
  workspaceFor,
  rhythmsOf,
  now = Date.now,
  leadMs = DAY_MS,
  writePostTexts,
  hasStandInTexts = () => false,
  isInHand = () => false,
  prepared,
  ...services
}: AutomationsOptions): Automations {
  const runs = createRuns({ store, now })
  const publicationWhere = (fits: (publication: StoredPublication) => boolean) =>
    store
      .cachedList<StoredPublication>('publication')
      .find((each) => fits(each) && !each.trashedAt && !UNDONE.includes(each.status))
  const isHandled = (draftId: string, workspaceId: string) =>
    publicationWhere((each) => each.draftId === draftId && belongsToWorkspace(each, workspaceId)) !==
    undefined
  const preparedFor = (runId: string) =>
    publicationWhere(({ automationRunId }) => automationRunId === runId)?.id ?? null
  const hadTime = (id: string) =>
    store.cachedList<ScheduleJob>('schedule-job').some(({ publicationId }) => publicationId === id)
  /** Prepared for a run, and in nobody's hands: its owner has neither planned, sent nor reviewed it. */
  const isUnseen = ({ id, automationRunId, status, scheduledAt, startedAt }: Trace) =>
    Boolean(automationRunId) && status === 'ready' && !scheduledAt && !startedAt && !hadTime(id)
  const isTaken = ({ id, draftId, workspaceId, autopilot }: AutomationRun) =>
    SETTLED.includes(autopilot?.status) ||
    publicationWhere(
      (each) =>
        each.draftId === draftId &&
        belongsToWorkspace(each, workspaceId) &&
        !(each.automationRunId === id && isUnseen(each)),
    ) !== undefined
  /** What was prepared for a run is taken back in the same way, but nobody has seen it. */
  function isPostDiscarded({ draftId }: AutomationRun): boolean {
    const isOwn = (post: Trace) => post.draftId === draftId && !isUnseen(post)
    return (
      store
        .cachedList<StoredPublication>('publication')
        .some((post) => Boolean(post.trashedAt) && isOwn(post)) ||
      // Whoever empties the trash doesn't want it back.
      store
        .cachedList<Trace & { sent?: Trace }>('publication-purge-tombstone')
        .some(({ sent, ...post }) => isOwn({ ...sent, ...post }))
    )
  }
  const publicationOf = (id: unknown) =>
    readableDocument<StoredPublication>(store, 'publication', textForm(id))
  /** What is its owner's stays. */
  function withdraw(id: string): void {
    const publication = publicationOf(id)
    if (publication && isUnseen(publication)) prepared.withdraw(id)
  }
  function accountsOf(automation: Automation) {
    const own = new Set(runs.ofAutomation(automation.id).map(({ id }) => id))
    const posts = store
      .cachedList<StoredPublication>('publication')
      .filter(({ automationRunId }) => own.has(automationRunId ?? ''))
    return agreedAccounts(automation, posts)
  }
  const records = createAutomationRecords({ store, runs, now, rhythmsOf, leadMs, isTaken })
  const generator = createAutomationGenerator({ store, now: runs.time, knownIds, ...services })
  const worker = createRunWorker({ runs, records, generator, workspaceFor, now })
  const approvals = createApprovals({
    store,
    runs,
    records,
    worker,
    now,
    isHandled,
    isTaken,
    isPostDiscarded,
  })
  const wish = createAutopilotWish({
    runs,
    records,
    approvals,
    accountsOf,
    workspaceFor,
    isTaken,
    isStillReviewed: prepared.isStillReviewed,
    isInHand,
    withdraw,
  })
  const reports = createAutopilotReports({
    runs,
    records,
    approvals,
    accountsOf,
    workspaceFor,
    rhythmsOf,
    isHandled,
    preparedFor,
    assertWished(run, publicationId) {
      const publication = publicationOf(publicationId)
      // One that has its time already only waits to be noted.
      if (publication && !publication.scheduledAt) wish.assertWished(run, publication)
    },
    withdraw,
    writePostTexts,
    hasStandInTexts,
    isInHand,
    now,
  })

  function knownIds(workspaceId: string): KnownIds {
    const idsOf = (kind: string): ReadonlySet<string> =>
      new Set(
        store
          .cachedList(kind)
          .filter((each) => !each.deletedAt && belongsToWorkspace(each, workspaceId))
          .map(({ id }) => String(id)),
      )
    return { templates, formats: idsOf('slide-format'), collections: idsOf('image-collection') }
  }

  return {
    schedulePass: records.schedulePass,
    processPass: worker.processPass,
    recover: () => runs.recover(),
    askAnotherAi: records.askAnotherAi,
    holdBack: () => records.holdBack(),
    cancelRun: runs.cancel,
    assertWished(runId, publication, slotAt) {
      wish.assertWished(runs.owned(runId, publication.workspaceId ?? 'main'), publication, slotAt)
    },
    automaticPosts: (workspaceId) => [
      ...approvals
        .approvals(workspaceId)
        .filter(({ delivery, autopilotRun }) => keepsTime({ delivery, autopilot: autopilotRun })),
      // The same as soon as they are made.
      ...records
        .ofBrand(workspaceId)
        .filter(approvals.isAutopilot)
        .flatMap(({ id, channels }) =>
          runs
            .ofAutomation(id)
            .filter((run) => isAwaited(run, now()) && run.trigger !== 'manual')
            .map(({ slotAt }) => ({ slotAt, channels })),
        ),
    ],
    isPromised: ({ workspaceId, channels, at }) =>
      records
        .ofBrand(workspaceId)
        .filter((automation) => approvals.isAutopilot(automation) && records.hasSlot(automation, at))
        .filter((automation) => automation.channels.some((channel) => channels.includes(channel)))
        .filter((automation) => automation.topics.mode !== 'list' || worker.listedTopic(automation))
        .some((automation) => !records.settledSlots(automation).has(at)),
    lacksTimes: ({ id }) => {
      const automation = records.find(textForm(id))
      return automation?.status === 'active' && records.scheduleOf(automation).parts.length === 0
    },
    heldUp({ id, workspaceId, automationId, trigger, autopilot, notice }) {
      const lacksPhotos = trigger !== 'manual' && recordOf(notice).code === 'collection-empty'
      if (!lacksPhotos && recordOf(autopilot).status !== 'paused') return null
      const draft = approvals.approvals(textForm(workspaceId)).find(({ runId }) => runId === id)
      const automation = records.find(textForm(automationId))
      if (!draft || !automation) return null
      return lacksPhotos && approvals.isAutopilot(automation)
        ? { key: 'Sammlung war leer, Startfotos verwendet', values: { channel: '' } }
        : (autopilotState({ ...draft, autopilot: draft.autopilotRun }).reason ?? null)
    },
    awaitRunAgain: records.followAgain,
    followBrand: (...brands) => records.followBrand(...brands),
    routes: createAutomationRoutes({ records, worker, approvals, reports, workspaceFor, knownIds }),
  }
}
