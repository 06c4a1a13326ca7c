import type { CreationStatus } from '../../models/creation/creation-job.ts'
import { type CreationStep, creationSteps } from '../../models/creation/creation-steps.ts'

import { holdsItsDraft } from '../../models/drafts/post-hold.ts'
import { platformName } from '../../models/publishing/channel-capabilities.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import {
  isOutdone,
  isOvertaken,
  isSeenTo,
  postState,
  postSteps,
  settledSince,
} from '../../models/publishing/post-steps.ts'
import type { ChannelRecord } from '../../models/publishing/publication-types.ts'
import { SILENT_RESEARCH, SILENT_RESEARCH_MS, WAITS_FOR_PROGRAM } from '../../models/research/research-job.ts'
import { plainText } from '../../models/slide/text-spans.ts'
import {
  type ChannelStatusRecord,
  publicationStatus,
  troubledChannels,
} from '../../models/status/publication-status.ts'
import { type CreationJobFields, creationStatus, makeStatus } from '../../models/status/status.ts'
import {
  activitySection,
  isActiveState,
  needsAttention,
  waitsForTurn,
} from '../../models/status/status-states.ts'
import type { StatusRecord, StatusState } from '../../models/status/status-types.ts'

/** A ticket of the service's activity list. */
export interface ActivityFeedItem {
  id: string
  kind?: string
  objectId?: string
  creationId?: string
  steps?: readonly CreationStep[]
  draftId?: string
  sourceId?: string
  /** The post that a phone has asked for, which has a row of its own. */
  postId?: string
  /** What the phone itself calls that wish. */
  requestId?: string
  route?: string
  label?: string
  title?: string
  status?: string
  unified?: StatusRecord
  message?: string
  pauseReason?: string
  updatedAt?: string | number
  /** Nothing else has had the browser since: from here on, a search may be late. */
  turnSince?: string
  /** Null for what only waits for its owner. */
  startedAt?: string | number | null
  signature?: string
}

/** The creation that the interface follows itself. */
export interface FollowedCreation extends CreationJobFields {
  id?: string
  idea?: string
  /** Set for one of several variants of an idea, which only their titles tell apart. */
  hookStyle?: string
  title?: string
  brand?: string
  draftId?: string
  /** Of its draft; null while there is none to open. */
  missingPhotos?: number | null
  sourceId?: string
  updatedAt?: string | number
  createdAt?: string | number
}

/** One piece of long-running work. Labels are German source strings. */
export interface ActivityRow {
  key: string
  kind: string
  label: string
  title: string
  status: ActivityStatus
  objectId?: string
  creationId?: string
  /** What can be done with a creation. */
  steps?: readonly CreationStep[]
  draftId?: string
  sourceId?: string
  publicationId?: string
  postId?: string
  /** What its buttons are drawn from. */
  post?: ListedPublication
  route?: string
  message?: string
  pauseReason?: string
  channels?: ChannelStatusRecord[]
  /** The platform that the status speaks of, where it isn't all. */
  troubled?: string
  /** Channels whose post is being looked for automatically. */
  checkingChannels?: string[]
  fingerprint?: string
  workspaceId?: string
  sending?: boolean
  /** Epoch milliseconds; 0 when unknown. */
  updatedAt: number
  turnSince?: number
  startedAt: number
  /** Names this state of this row: another state is news. */
  signature: string
  signatures: string[]
  notify: boolean
}

export interface ActivityStatus extends StatusRecord {
  /** A search without progress; `from` is its state before. */
  stalled?: boolean
  from?: StatusState
}

export interface ActivitySections {
  running: ActivityRow[]
  attention: ActivityRow[]
  recent: ActivityRow[]
  hidden: ActivityRow[]
  /** Every row, newest first. */
  all: ActivityRow[]
  /** What the rail shows: running rows, then those that wait for their owner to go on. */
  tickets: ActivityRow[]
}

const dayMs = 86_400_000
const attentionMs = 3 * dayMs
/** Whoever comes back after some weeks still hears of planned posts that missed their time. */
const absenceMs = 30 * dayMs
const stallsAfterMs: Partial<Record<StatusState, number>> = { waiting: 180_000, running: 240_000 }
const mostRecentRows = 12

function readTime(value: string | number | null | undefined): number {
  const time = typeof value === 'number' ? value : Date.parse(value ?? '')
  return Number.isFinite(time) ? time : 0
}

export function feedActivityRow(item: ActivityFeedItem): ActivityRow | null {
  const status = item.unified
  if (!status) return null
  const signature = item.signature ?? ''
  return {
    key: item.id,
    kind: item.kind ?? (item.creationId ? 'adaptation-job' : 'job'),
    label: item.label ?? '',
    title: plainText(item.title),
    status,
    objectId: item.objectId,
    creationId: item.creationId,
    steps: item.steps,
    draftId: item.draftId,
    sourceId: item.sourceId,
    postId: item.postId,
    route: item.route,
    message: item.message,
    pauseReason: item.pauseReason,
    updatedAt: readTime(item.updatedAt),
    turnSince: readTime(item.turnSince),
    startedAt: readTime(item.startedAt),
    signature,
    signatures: [signature],
    notify: needsAttention(status),
  }
}

export function creationActivityRow(job: FollowedCreation | null | undefined): ActivityRow | null {
  if (!job?.id) return null
  const status = creationStatus(job)
  const signature = ['creation', job.id, status.state, job.phase || ''].join('|')
  return {
    key: `adaptation-job:${job.id}`,
    kind: 'adaptation-job',
    label: 'Erstellung',
    title: plainText(
      (job.hookStyle && job.title) || job.idea || job.title || job.brand || 'Deine Slideshow',
    ).slice(0, 110),
    status,
    creationId: job.id,
    steps: creationSteps({ status: job.status as CreationStatus }, job.missingPhotos ?? null),
    draftId: job.draftId,
    sourceId: job.sourceId,
    route: 'studio',
    updatedAt: readTime(job.updatedAt ?? job.createdAt),
    startedAt: readTime(job.createdAt),
    signature,
    signatures: [signature],
    notify: needsAttention(status),
  }
}

export function publicationActivityRow(publication: ListedPublication): ActivityRow {
  const told = publicationStatus(publication)
  const { status, channels } = told
  const states = Object.entries(publication.channels ?? {}) as [string, ChannelRecord | null | undefined][]
  const isUnclear = (state?: string) => state === 'uncertain' || state === 'upload-ambiguous'
  const signature = [
    'publication',
    publication.id,
    status.state,
    ...channels.map(({ channel, status: { state } }) => `${channel}:${state}`),
    // Whoever hid what had stopped hears of it again if it stops once more, or doesn't go out at its new time.
    publication.startedAt,
    publication.planned?.state,
    publication.planned?.slotAt,
  ].join('|')
  return {
    key: `publication:${publication.id}`,
    kind: 'publication',
    label: 'Veröffentlichung',
    title: plainText(publication.tiktokTitle || publication.title || 'Gespeicherter Beitrag'),
    status,
    publicationId: publication.id,
    post: publication,
    draftId: publication.draftId ?? undefined,
    channels,
    troubled: troubledChannels(told),
    checkingChannels: states
      .filter(([channel]) => channel === 'tiktok' || channel === 'instagram')
      .filter(([, state]) => isUnclear(state?.status) && state?.autoConfirm?.status === 'checking')
      .map(([channel]) => channel),
    fingerprint: publication.fingerprint ?? undefined,
    workspaceId: publication.workspaceId ?? 'main',
    sending:
      postSteps(publication).includes('stop') ||
      states.some(([, state]) => state?.status === 'preparing' || state?.status === 'submitting'),
    updatedAt: publicationTime(publication),
    startedAt: readTime(publication.createdAt),
    signature,
    signatures: [signature],
    notify: !isActiveState(status),
  }
}

/** What has gone out since, of a post that still needs its owner elsewhere. */
const settledBeside = (post: ListedPublication, posts: readonly ListedPublication[]) =>
  isSeenTo(post, posts) ? [] : settledSince(post, posts)

/** What has gone out since with a newer post has a row of its own, and needs nobody here. */
function withoutSettled(row: ActivityRow, publications: readonly ListedPublication[]): ActivityRow {
  const settled = row.post ? settledBeside(row.post, publications) : []
  if (!row.post || settled.length === 0) return row
  const told = publicationStatus(row.post, [], settled)
  return { ...row, ...told, troubled: troubledChannels(told) }
}

function publicationTime({ updatedAt, youtube, createdAt, planned }: ListedPublication): number {
  // That a planned post wasn't sent is news of its time.
  const missedAt = planned && ['missed', 'failed'].includes(planned.state) ? planned.slotAt : null
  return Math.max(...[updatedAt, youtube?.updatedAt, createdAt, missedAt].map(readTime))
}

/** A template search of which nothing is heard has stopped, and after some minutes asks to be restarted. */
export function stalledStatus(row: ActivityRow, now: number): ActivityRow {
  const { kind, status, signature } = row
  const limitMs = stallsAfterMs[status.state]
  const ageMs = now - Math.max(row.updatedAt || row.startedAt, row.turnSince ?? 0)
  if (kind !== 'job' || !limitMs || ageMs < SILENT_RESEARCH_MS || waitsForTurn(status)) return row
  if (ageMs <= limitMs) return { ...row, status: silentStatus(status) }
  const stalled = `${signature}|stalled`
  return {
    ...row,
    status: {
      ...status,
      state: 'needs-you',
      label: 'Hängt – neu starten?',
      detail: 'Seit {count} Min. kein Fortschritt. Gefundene Treffer bleiben erhalten.',
      values: { count: Math.max(1, Math.round(ageMs / 60_000)) },
      next: 'Neu starten',
      reason: 'stalled',
      stalled: true,
      from: status.state,
    },
    signature: stalled,
    signatures: [stalled],
    notify: true,
  }
}

function silentStatus(status: StatusRecord): StatusRecord {
  if (status.state === 'running') {
    return makeStatus('waiting', { label: 'Suche unterbrochen', detail: SILENT_RESEARCH.running })
  }
  return status.detail === WAITS_FOR_PROGRAM ? status : { ...status, detail: SILENT_RESEARCH.pending }
}

/** Merges all running and recent work of a brand into what the activity center shows. */
export function buildActivitySections({
  items,
  creationJob,
  publications,
  dismissed,
  now,
}: {
  items: readonly ActivityFeedItem[]
  creationJob?: FollowedCreation | null
  publications: readonly ListedPublication[]
  /** Signatures of the notices that the user has hidden. */
  dismissed: readonly string[]
  now: number
}): ActivitySections {
  const rows = new Map<string, ActivityRow>()
  for (const item of items) {
    const row = feedActivityRow(item)
    if (row) rows.set(row.key, stalledStatus(row, now))
  }
  const creation = creationActivityRow(creationJob)
  const listed = creation && rows.get(creation.key)
  const newerBy = creation ? creation.updatedAt - (listed?.updatedAt ?? creation.updatedAt) : -1
  // Once it is over, only the list hears what becomes of its slideshow, and leaves out one that was deleted for good.
  if (creation && (newerBy > 0 || (newerBy === 0 && activitySection(creation.status) !== 'recent'))) {
    // Once another one is followed, only the list tells of it: a notice that was hidden, or fetched back, stays so.
    const { signature, signatures } = newerBy === 0 && listed ? listed : creation
    rows.set(creation.key, { ...creation, signature, signatures })
  }
  for (const publication of publications) {
    const { id, trashedAt, status, planned } = publication
    if (!id || trashedAt) continue
    // A newer one goes out in its place.
    if (status === 'ready' && !planned && isOvertaken(publication, publications)) continue
    const row = withoutSettled(publicationActivityRow({ ...publication, id }), publications)
    const settled = activitySection(row.status) === 'recent' || row.status.state === 'waiting'
    if (!settled || now - row.updatedAt <= dayMs) rows.set(row.key, row)
  }
  // What a phone has sent would look like a second post, and what it could not send as if it were still to go out.
  for (const [key, { postId, status }] of rows) {
    const post = rows.get(`publication:${postId}`)
    const isOver = [status.state, post?.status.state].includes('succeeded')
    if (post && (isOver || post.post?.status === 'scheduled')) rows.delete(key)
  }

  const all = [...rows.values()].sort((a, b) => b.updatedAt - a.updatedAt)
  const inSection = (section: ReturnType<typeof activitySection>) =>
    all.filter(({ status }) => activitySection(status) === section)
  const hiddenMarks = new Set(dismissed)
  const isHidden = (row: ActivityRow) =>
    row.signatures.some((signature) => hiddenMarks.has(signature)) ||
    now > Math.max(row.updatedAt + attentionMs, readTime(row.post?.planned?.slotAt) + absenceMs) ||
    isSuperseded(row, all) ||
    (row.post !== undefined && isSeenTo(row.post, publications))

  const running = inSection('running')
  const asking = inSection('attention')
  const ended = inSection('recent')
  /** What the service still tells of by then, its owner would find nowhere else. */
  const isPast = ({ updatedAt }: ActivityRow) => now - updatedAt > dayMs
  const attention = asking.filter((row) => !isHidden(row))
  return {
    running,
    attention,
    recent: ended.filter((row) => !isPast(row)).slice(0, mostRecentRows),
    hidden: [...asking.filter(isHidden), ...ended.filter(isPast)],
    all,
    // A planned post still has its place there when nobody is signed in to its account.
    tickets: [
      ...running,
      ...attention.filter(({ status, post }) => status.stalled || post?.signedOut?.length),
    ],
  }
}

/** A search that failed no longer matters once a newer one runs or has found something. */
function isSuperseded(row: ActivityRow, all: readonly ActivityRow[]): boolean {
  if (row.kind !== 'job' || row.status.stalled) return false
  return all.some(
    ({ kind, status, updatedAt }) =>
      kind === 'job' && updatedAt > row.updatedAt && (isActiveState(status) || status.state === 'succeeded'),
  )
}

interface DraftWork {
  rows: readonly ActivityRow[]
  publications: readonly ListedPublication[]
}

/** Why a draft can't go to the trash yet; German, or empty. */
export function trashObstacle(draftId: string, { rows, publications }: DraftWork): string {
  if (rows.some((row) => row.draftId === draftId && row.creationId && isActiveState(row.status))) {
    return 'Wird noch vorbereitet …'
  }
  const post = publications.find((each) => each.draftId === draftId && holdsItsDraft(each.status))
  if (!post) return ''
  return post.status === 'scheduled'
    ? 'Hebe zuerst den Termin auf.'
    : 'Eine laufende Veröffentlichung kann nicht gelöscht werden.'
}

/** What else a draft's card may tell of: a post that another road has taken, or one that should have gone out by itself. */
const isToldOnCard = ({ kind, route }: ActivityRow) => kind === 'channel-post' || route === 'plan'

/** It stays unsent at its time unless its owner does something. A Short may go to another channel by now. */
const isHeldUp = (post: ListedPublication, posts: readonly ListedPublication[]) =>
  (post.status === 'scheduled' && needsAttention(publicationStatus(post).status)) ||
  (post.status === 'youtube-only' && postState(post, 'youtube') === 'missed' && !isOvertaken(post, posts))

/**
 * What a draft's card is about: its running work or the photos that it needs, a post that waits for its owner and whose
 * notice they haven't hidden, else its latest publication.
 */
export function draftActivityRow(
  draftId: string | null | undefined,
  { rows, attention, publications }: DraftWork & Pick<ActivitySections, 'attention'>,
): ActivityRow | null {
  if (!draftId) return null
  const posts = publications.filter((post) => post.draftId === draftId && !post.trashedAt)
  const isAsking = (post: ListedPublication) =>
    attention
      .find(({ publicationId }) => publicationId === post.id)
      ?.channels?.some(({ channel, status }) => needsAttention(status) && !isOutdone(post, channel, posts))
  const needsOwner = (post: ListedPublication) => isHeldUp(post, posts) || isAsking(post) === true
  const [latest, ...earlier] = posts.toSorted(
    (a, b) =>
      Number(needsOwner(b)) - Number(needsOwner(a)) ||
      // The search for a post goes on after another one was sent in its place.
      Number(isSeenTo(a, posts)) - Number(isSeenTo(b, posts)) ||
      publicationTime(b) - publicationTime(a),
  )
  // A post that only waits for its time needs nobody, nor does one that is looked for, which may take a day. What its
  // owner has ordered since may be their answer.
  const isBusy = ({ status, post, sending, checkingChannels = [] }: ActivityRow) =>
    isActiveState(status) &&
    (sending ||
      !(
        (status.state === 'waiting' || checkingChannels.length > 0) &&
        latest &&
        (post ? needsOwner(latest) : isHeldUp(latest, posts))
      ))
  const active = rows.find(
    (row) => row.draftId === draftId && (isBusy(row) || row.steps?.includes('choose-photos')),
  )
  if (active) return active
  if (!latest) return rows.find((row) => row.draftId === draftId && isToldOnCard(row)) ?? null
  const unclear = attention.find((row) => row.draftId === draftId && row.kind === 'channel-post')
  if (unclear && !needsOwner(latest)) return unclear
  const row = rows.find(({ publicationId }) => publicationId === latest.id) ?? publicationActivityRow(latest)
  // One that went out on a single channel once more says nothing of the others.
  return earlier.length > 0
    ? { ...row, ...publicationStatus(latest, earlier, settledBeside(latest, posts)) }
    : row
}

/** Of a draft that is live only where no publication tells of it. */
export function elsewhereStatus(channels: readonly string[] = []): StatusRecord | null {
  const [first] = channels
  if (!first) return null
  return channels.length === 1
    ? makeStatus('succeeded', { label: 'Live · {platform}', values: { platform: platformName(first) } })
    : makeStatus('succeeded', { label: 'Live · {count} Kanäle', values: { count: channels.length } })
}
