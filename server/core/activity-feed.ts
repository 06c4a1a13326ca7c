import { clipText } from '../../src/models/core/clip-text.ts'
import { type JsonRecord, listOf, recordOf, recordsOf } from '../../src/models/core/json.ts'
import { type CreationJob, isOpenCreation } from '../../src/models/creation/creation-job.ts'
import { type CreationStep, creationSteps } from '../../src/models/creation/creation-steps.ts'
import {
  type AutomationRun,
  isTriedAgain,
  KEEPS_TRYING,
  RUN_ERROR_LABELS,
} from '../../src/models/planning/automation.ts'
import type { AutopilotReason } from '../../src/models/planning/autopilot-state.ts'
import { plainText } from '../../src/models/slide/text-spans.ts'
import { channelPostStatus } from '../../src/models/status/publication-status.ts'
import {
  copyStatus,
  creationStatus,
  ideasStatus,
  makeStatus,
  mobileCommandStatus,
  researchStatus,
  stickerStatus,
} from '../../src/models/status/status.ts'
import { activitySection } from '../../src/models/status/status-states.ts'
import type { StatusRecord } from '../../src/models/status/status-types.ts'
import { belongsToWorkspace } from '../../src/models/workspace/workspaces.ts'
import { COPY_INTERRUPTED } from './interrupted-copy.ts'
import { activeAdaptation, hasWorker, PRIORITY_WAIT_STATUS } from './work-priority.ts'

const windowMs = 24 * 60 * 60 * 1000
const perKind = 8
const perFeed = 24

/** One ticket of the activity center. */
export interface ActivityItem {
  id: string
  kind: string
  objectId: unknown
  creationId?: unknown
  /** What can be done with a creation. */
  steps?: readonly CreationStep[]
  draftId?: unknown
  sourceId?: unknown
  /** The post that a phone has asked for, which has a ticket of its own. */
  postId?: string
  route: 'studio' | 'discover' | 'published-library' | 'plan'
  label: string
  title: string
  status: 'running' | 'completed' | 'cancelled' | 'failed'
  unified: StatusRecord
  message: string
  pauseReason?: 'legacy-manual-resume'
  updatedAt: string
  /** Nothing else has had the browser since: from here on, a search may be late. */
  turnSince?: string
  startedAt: unknown
  /** The interface notices a change of a ticket by it. */
  signature: string
}

/** What the feed has to ask others about a record before it shows it. */
export interface ActivityReaders {
  /** Settles an idea job whose work no longer lives. */
  ideas: (job: JsonRecord) => JsonRecord
  isWritingCopy: (id: string) => boolean
  creation: (job: JsonRecord) => JsonRecord
  /** Whether an automation would go on, but follows posting times that are gone. */
  lacksTimes: (automation: JsonRecord) => boolean
  /** Why a finished draft that was to be posted by itself waits for its owner instead. */
  heldUp: (run: JsonRecord) => AutopilotReason | null
}

interface WorkKind {
  kind: string
  label: string
  route: ActivityItem['route']
  status: (record: JsonRecord) => StatusRecord
  /** Whether a person waits for this record; all of them when absent. */
  shows?: (record: JsonRecord, list: ActivityFeedOptions['list']) => boolean
  /** Whether it still waits for its owner after a day: they would find it nowhere else. */
  lasts?: (record: JsonRecord) => boolean
  read?: (record: JsonRecord, options: ActivityFeedOptions) => JsonRecord
}

const publishingMethods = ['publishPublication', 'prepareAndPublishPublication']

const workKinds: readonly WorkKind[] = [
  {
    kind: 'creator-ideas',
    label: 'Ideen',
    route: 'studio',
    status: ideasStatus,
    read: (job, { readers }) => readers.ideas(job),
  },
  {
    kind: 'copy-job',
    label: 'Beitragstexte',
    route: 'studio',
    status: copyStatus,
    shows: (job, list) => !isDeletedForGood({ ...job, draftId: job.id }, list),
    read: (job, { readers }) =>
      job.status === 'running' && !readers.isWritingCopy(String(job.id))
        ? {
            ...job,
            status: 'failed',
            error: COPY_INTERRUPTED,
          }
        : job,
  },
  {
    kind: 'job',
    label: 'Vorlagensuche',
    route: 'discover',
    status: researchStatus,
    // Captures for a creation are part of that creation's ticket. What nobody has asked for here waits for the button of
    // the browser extension.
    shows: (job) => !job.adaptationId && (job.status !== 'pending' || job.userInitiated === true),
    read: withTurn,
  },
  {
    kind: 'adaptation-job',
    label: 'Erstellung',
    route: 'studio',
    status: creationStatus,
    shows: (job, list) => !isDeletedForGood(job, list),
    // An automation tries again by itself.
    lasts: ({ draftId, partialDraftId, automation }) => !draftId && !partialDraftId && !automation,
    read: (job, { readers, list, now }) => ({
      ...readers.creation(job),
      // It comes back to the list once newer ones have left it.
      isTold: isToldAgain(job, list) || isPast(job, now),
    }),
  },
  {
    kind: 'sticker-job',
    label: 'Sticker',
    route: 'studio',
    status: stickerStatus,
    shows: (job, list) => !(job.status === 'failed' && isOrderedAgain(job, list)),
  },
  {
    kind: 'mobile-command',
    label: 'Vom Handy',
    route: 'published-library',
    status: mobileCommandStatus,
    shows: (command, list) =>
      publishingMethods.includes(String(command.method)) && !isAskedAnew(command, list),
    read: (command, { list }) => {
      // A Short alone leaves without the desktop program: no further command names its post.
      const { publicationId = recordOf(command.acceptedResult).id } = recordOf(command.payload)
      const post = list('publication').find(({ id }) => id === publicationId)
      const draftId = !post && unpreparedDraft(command, list)
      const draft = draftId && list('draft').find(({ id }) => id === draftId)
      return {
        ...command,
        title: plainText(post?.tiktokTitle || post?.title || recordOf(draft).title),
        draftId: draft ? draftId : undefined,
        postId: post && !post.trashedAt ? post.id : undefined,
      }
    },
  },
  {
    kind: 'channel-post',
    label: 'Veröffentlichung',
    route: 'published-library',
    status: channelPostStatus,
    shows: ({ status, deletionReport }) =>
      status === 'sending' || (status === 'uncertain' && !deletionReport),
    read: (post, { list }) => ({
      ...post,
      title: plainText(post.title || list('draft').find(({ id }) => id === post.draftId)?.title),
    }),
  },
]

/** Its slideshow would come back, and couldn't be posted again. While it is made, it can't be deleted. */
const isDeletedForGood = ({ draftId, status }: JsonRecord, list: ActivityFeedOptions['list']) =>
  Boolean(draftId) && !isOpenCreation({ status }) && !list('draft').some(({ id }) => id === draftId)

/** Each try of a sticker is a job of its own. */
const isOrderedAgain = (
  { prompt, workspaceId, createdAt }: JsonRecord,
  list: ActivityFeedOptions['list'],
): boolean =>
  list('sticker-job').some(
    (other) =>
      other.prompt === prompt &&
      other.workspaceId === workspaceId &&
      String(other.createdAt) > String(createdAt),
  )

/** An automation tries again by itself, as while the keychain is locked. Only the first time is news. */
function isToldAgain({ recovery, automation }: JsonRecord, list: ActivityFeedOptions['list']): boolean {
  const run = list('automation-run').find(({ id }) => id === recordOf(automation).runId)
  return Boolean(recovery) && Number(run?.attempts) > 1 && recordOf(run?.error).recovery === recovery
}

/** The slideshow of a phone's wish that has no post yet. */
function unpreparedDraft({ payload }: JsonRecord, list: ActivityFeedOptions['list']): unknown {
  const { draftId, sourceId } = recordOf(payload)
  return draftId ?? list('publication').find(({ id }) => id === sourceId)?.draftId
}

/** Refused before it was a post. What went to the same channels since has a ticket of its own: this one would bring a second. */
function isAskedAnew(command: JsonRecord, list: ActivityFeedOptions['list']): boolean {
  const draftId = command.status === 'failed' && unpreparedDraft(command, list)
  if (!draftId) return false
  const since = list('publication').filter(
    (post) => post.draftId === draftId && String(post.createdAt) > stampOf(command),
  )
  const served = since.flatMap(({ channels, youtubeEnabled }) => [
    ...Object.keys(recordOf(channels)),
    ...(youtubeEnabled === true ? ['youtube'] : []),
  ])
  return (
    since.length > 0 &&
    listOf(recordOf(command.payload).channels).every((one) => served.includes(String(one)))
  )
}

/** One browser reads for all brands: a search that waits for it says what for. */
function withTurn(job: JsonRecord, { list, now }: ActivityFeedOptions): JsonRecord {
  const isOpen = job.status === 'pending' || job.status === 'running'
  if (!isOpen || hasWorker(job, now)) return job
  if (activeAdaptation(list('adaptation-job'), now)) return { ...job, status: PRIORITY_WAIT_STATUS }
  const others = list('job').filter(({ id }) => id !== job.id)
  if (others.some((other) => hasWorker(other, now))) {
    return { ...job, status: PRIORITY_WAIT_STATUS, waitsForSearch: true }
  }
  const sent = list('publication').filter(({ startedAt }) => startedAt)
  // The desktop program does one after the other.
  if (sent.some(({ status }) => status === 'publishing')) {
    return { ...job, status: PRIORITY_WAIT_STATUS, waitsForPost: true }
  }
  // What had the browser before it has only just ended.
  const before = [...others.filter(({ status }) => status !== 'pending'), ...list('adaptation-job'), ...sent]
  return { ...job, turnSince: before.map(stampOf).sort().at(-1) }
}

interface ActivityFeedOptions {
  workspaceId: string
  list: (kind: string) => readonly JsonRecord[]
  readers: ActivityReaders
  now: number
}

/** The long-running work of a brand from the last day, and what would be lost with its ticket, newest first. */
export function activityFeed(options: ActivityFeedOptions): ActivityItem[] {
  const { workspaceId, list, readers, now } = options
  const recent = (
    kind: string,
    { shows = () => true, lasts = () => false }: Pick<WorkKind, 'shows' | 'lasts'>,
    isNeedy: (record: JsonRecord) => boolean,
  ) => {
    const found = list(kind)
      .filter((record) => belongsToWorkspace(record, workspaceId))
      .filter((record) => !isPast(record, now) || lasts(record))
      .filter((record) => shows(record, list))
      .sort((a, b) => (stampOf(a) < stampOf(b) ? 1 : -1))
    // What lasts for weeks comes back once there is room.
    return firstOf(found, perKind, (record) => !isPast(record, now) && isNeedy(record))
  }
  const work = workKinds.flatMap((workKind) =>
    recent(workKind.kind, workKind, (record) => isUnsettled(workKind.status(record))).map((record) =>
      workItem(workKind, workKind.read?.(record, options) ?? record),
    ),
  )
  const creations = list('adaptation-job').filter((job) => belongsToWorkspace(job, workspaceId))
  /** It only follows its creation, which has a ticket and says more. */
  const isTold = ({ id, pendingJobId, startedAt }: JsonRecord) =>
    creations.some((job) =>
      pendingJobId
        ? job.id === pendingJobId
        : recordOf(job.automation).runId === id && stampOf(job) >= String(startedAt ?? ''),
    )
  const automations = new Map(list('automation').map((automation) => [automation.id, automation]))
  /** Planning changes a run that has long been ready. */
  const endOf = (run: JsonRecord) => String(recordsOf(run.events).at(-1)?.at ?? stampOf(run))
  /**
   * Nobody can do anything about it any more, or has to, or a later run says the same, or has a topic again. Each try of a
   * test run is a run of its own.
   */
  const isOver = (run: JsonRecord) => {
    const automation = automations.get(run.automationId)
    const isAsked = run.trigger === 'manual'
    const lacksTopics = recordOf(run.error).code === 'topics-exhausted'
    return (
      run.state === 'failed' &&
      (Boolean(automation?.deletedAt) ||
        (lacksTopics && automation?.status === 'paused' && !isAsked) ||
        list('automation-run').some(
          (later) =>
            later.automationId === run.automationId &&
            (lacksTopics || (isAsked && later.trigger === 'manual')) &&
            runStates.includes(String(later.state)) &&
            endOf(later) > endOf(run),
        ))
    )
  }
  const isHeldUp = (run: JsonRecord) => readers.heldUp(run) !== null
  const isShown = (run: JsonRecord) =>
    runStates.includes(String(run.state)) &&
    !isOver(run) &&
    !(run.state === 'ready' && isDeletedForGood(run, list)) &&
    (!isTold(run) || isHeldUp(run))
  const runs = recent(
    'automation-run',
    { shows: isShown },
    (run) => run.state === 'generating' || run.state === 'failed' || isHeldUp(run),
  ).map((run) =>
    runItem(run, { automation: automations.get(run.automationId), heldUp: readers.heldUp(run), now }),
  )
  const silent = list('automation')
    .filter((automation) => belongsToWorkspace(automation, workspaceId) && readers.lacksTimes(automation))
    .map(silentItem)
  const items = [...work, ...runs, ...silent].sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : -1))
  return firstOf(items, perFeed, ({ unified }) => isUnsettled(unified))
}

const isUnsettled = (status: StatusRecord) => activitySection(status) !== 'recent'

/** The newest, and beyond them what goes on or waits for its owner: a post that is held up would miss its time unseen. */
const firstOf = <Item>(items: readonly Item[], most: number, isNeedy: (item: Item) => boolean): Item[] =>
  items.filter((item, index) => index < most || isNeedy(item))

/** Where slideshows are live on channels that the service itself posts to, by draft. Their cards say so. */
export function liveElsewhere({
  workspaceId,
  list,
}: Pick<ActivityFeedOptions, 'workspaceId' | 'list'>): Record<string, string[]> {
  const live = list('channel-post').filter(
    (post) => post.status === 'published' && !post.deletionReport && belongsToWorkspace(post, workspaceId),
  )
  const channels: Record<string, string[]> = {}
  for (const { draftId, channel } of live) {
    const known = channels[String(draftId)] ?? []
    channels[String(draftId)] = [...new Set([...known, String(channel)])]
  }
  return channels
}

const isPast = (record: JsonRecord, now: number) => !(now - Date.parse(stampOf(record)) <= windowMs)

/** When a record last changed, as ISO time. The phone's records count milliseconds. */
function stampOf(record: JsonRecord): string {
  const { updatedAt, createdAt, interruptedAt, events } = record
  // A search that shall go on at once has a time from long ago.
  const isMarked = typeof updatedAt === 'string' && updatedAt < String(createdAt ?? '')
  const stamp = isMarked
    ? (recordsOf(events).at(-1)?.at ?? createdAt)
    : // A post that was cut off is news once the program runs again, be it days later.
      (updatedAt ?? record.completedAt ?? interruptedAt ?? createdAt)
  return String((typeof stamp === 'number' ? new Date(stamp).toJSON() : stamp) ?? '')
}

function workItem({ kind, label, route, status: statusOf }: WorkKind, record: JsonRecord): ActivityItem {
  const unified = statusOf(record)
  const status = shortStatus(unified)
  const { idea, keyword, title, prompt, brand, error, hookStyle } = record
  // Variants of one idea are told apart by their titles.
  const name = (hookStyle && title) || idea || keyword || title || prompt || brand || label
  return {
    id: `${kind}:${record.id}`,
    kind,
    objectId: record.id,
    ...(kind === 'adaptation-job' && {
      creationId: record.id,
      steps: creationSteps(record as unknown as CreationJob, (record.missingPhotos ?? null) as number | null),
    }),
    draftId: kind === 'copy-job' ? record.id : record.draftId,
    sourceId: record.sourceId,
    ...(typeof record.postId === 'string' && { postId: record.postId }),
    ...(kind === 'mobile-command' && { requestId: record.requestId }),
    route,
    label,
    title: clipText(String(name), 100),
    status,
    unified,
    message: clipText(
      String(unified.detail || unified.reason || (status === 'failed' ? (error ?? '') : '')),
      350,
    ),
    pauseReason: record.pauseReason === 'legacy-manual-resume' ? record.pauseReason : undefined,
    updatedAt: stampOf(record),
    ...(typeof record.turnSince === 'string' && { turnSince: record.turnSince }),
    startedAt: record.isTold ? null : (record.startedAt ?? record.createdAt),
    signature: [kind, record.id, unified.state, unified.count, unified.step, error].join('|'),
  }
}

function shortStatus({ state }: StatusRecord): ActivityItem['status'] {
  if (state === 'running' || state === 'waiting') return 'running'
  if (state === 'succeeded') return 'completed'
  return state === 'cancelled' ? 'cancelled' : 'failed'
}

/** Nobody would notice that its drafts stay away. */
function silentItem({ id, name, schedule, scheduleHistory, updatedAt }: JsonRecord): ActivityItem {
  const detail =
    listOf(recordOf(schedule).times).length > 0
      ? 'Die gewählten Postingzeiten gibt es nicht mehr. Wähle unter „Bearbeiten“ neue.'
      : 'Für diese Kanäle gibt es noch keine Postingzeiten.'
  const unified = makeStatus('needs-you', { detail })
  // Its times went when those of the brand were changed.
  const since = [String(updatedAt), String(recordsOf(scheduleHistory).at(-1)?.at ?? '')].sort().at(-1) ?? ''
  return {
    id: `automation:${id}`,
    kind: 'automation',
    objectId: id,
    route: 'plan',
    label: 'Automation',
    title: clipText(String(name), 100),
    status: shortStatus(unified),
    unified,
    message: detail,
    updatedAt: since,
    startedAt: null,
    signature: ['automation', id, since].join('|'),
  }
}

/** In one line. A detail such as "Slide 2" says nothing by itself. */
const reasonOf = ({ key, detail }: AutopilotReason): string => (detail?.endsWith('.') ? detail : key)

const runStates = ['generating', 'ready', 'failed', 'cancelled']

function runItem(
  run: JsonRecord,
  {
    automation,
    heldUp,
    now,
  }: { automation: JsonRecord | undefined; heldUp: AutopilotReason | null; now: number },
): ActivityItem {
  const error = recordOf(run.error)
  const goesOn = automation?.status === 'active' && isTriedAgain(run as AutomationRun, now)
  // That it is ready was told before anybody began to plan it, and that it failed before it was tried again by itself.
  const isTold = Boolean(run.autopilot) || (goesOn && run.isWanted === false)
  const unified = heldUp
    ? makeStatus('needs-you', { detail: reasonOf(heldUp), values: heldUp.values })
    : // Credit that is used up comes back through its owner alone, who has to hear of it.
      goesOn && error.recovery !== 'settings'
      ? makeStatus('failed', { reason: KEEPS_TRYING })
      : runStatus(String(run.state), String(error.code), String(error.message ?? ''))
  return {
    id: `automation-run:${run.id}`,
    kind: 'automation-run',
    objectId: run.id,
    draftId: run.draftId,
    // The plan has what helps.
    route: run.draftId && !heldUp ? 'studio' : 'plan',
    label: 'Automation',
    title: clipText(String(run.hook || run.topic || automation?.name || 'Automation'), 100),
    status: shortStatus(unified),
    unified,
    message: clipText(String(error.message ?? ''), 350),
    updatedAt: stampOf(run),
    startedAt: isTold ? null : (run.startedAt ?? run.createdAt),
    signature: [
      'automation-run',
      run.id,
      run.state,
      heldUp?.key ?? (goesOn ? KEEPS_TRYING : error.code),
    ].join('|'),
  }
}

function runStatus(state: string, errorCode: string, message: string): StatusRecord {
  if (state === 'cancelled' || errorCode === 'cancelled')
    return makeStatus('cancelled', { label: 'Von dir abgebrochen' })
  if (state === 'ready') return makeStatus('succeeded', { label: 'Entwurf bereit' })
  if (state === 'generating') return makeStatus('running', { detail: 'Entwurf wird erstellt' })
  const needsPerson = ['ai-key', 'topics-exhausted', 'no-photos'].includes(errorCode)
  const reason = 'Automation konnte keinen Entwurf erstellen.'
  return needsPerson
    ? makeStatus('needs-you', { reason, detail: RUN_ERROR_LABELS[errorCode] })
    : // What a provider refuses has no label of ours, only its message.
      makeStatus('failed', { reason: errorCode in RUN_ERROR_LABELS ? reason : message || reason })
}
