import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import { failedBeforeUpload, isBeforeUpload } from '../../src/models/publishing/publication-evidence.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type {
  ProjectRender,
  PublishingVideo,
  SlideshowRender,
} from '../../src/models/video/publishing-video.ts'
import { LEGACY_WORKSPACE_ID } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { readableDocument } from '../core/parse-document.ts'
import { createWorkQueue } from '../core/work-queue.ts'
import { createReadBacks } from './read-backs.ts'
import { needsInstagramVideo, type UploadImageChecks, youtubeUploadGateOpen } from './release-gates.ts'
import { createFileDigests, renderedArtifact } from './rendered-artifact.ts'
import { interruptedOutcome, type ShortPublisher } from './short-publisher.ts'
import { createFilmRepairs, createShortWork, videoProblem } from './short-work.ts'
import {
  isReleased,
  isReleasedNow,
  isYoutubeOnly,
  mayRenderEarly,
  type Rule,
  ruleOf,
  waitingReason,
} from './work-rules.ts'
import {
  activeWorkflowStatuses,
  isStopped,
  openWorkRecords,
  type PublicRecord,
  publicRecord,
  type WorkRecord,
  type WorkStatus,
} from './workflow-records.ts'
import type { YoutubeAccount } from './youtube-accounts.ts'

const lookMs = 10_000
const keychainLookMs = 60_000
const stoppable: readonly WorkStatus[] = ['queued', 'rendering', 'rendered-waiting-social']
/** Also one that has failed since: whoever released it again hears why. */
const isStoppable = (record: WorkRecord) =>
  stoppable.includes(record.status) || (record.status === 'failed' && failedBeforeUpload(record))
const SIGNED_IN_AGAIN = 'YouTube is signed in again.'
const CHANNEL_EXCHANGED = 'Another YouTube channel is connected.'

export interface WorkflowOptions {
  /** The user's data directory. */
  data: string
  store: Pick<DocumentStore, 'get' | 'put'>
  now: () => string
  publisher: Omit<ShortPublisher, 'toldClaims' | 'replaceDamaged'>
  /** The channel's one way to send; it hands the publisher's own record back. */
  send: (request: { transport: unknown; payload: object }) => Promise<{ raw?: unknown } | null>
  /** Whether only a new sign-in helps a Short that has stopped. */
  asksForSignIn: (record: WorkRecord) => boolean
  renderSlideshow: (request: SlideshowRender) => Promise<PublishingVideo>
  renderProject: (request: ProjectRender) => Promise<PublishingVideo>
  uploadImages: UploadImageChecks
  accountResolver: (channelId: string, brand: { workspaceId: string }) => YoutubeAccount
  /** Whether a channel was removed from a brand, and another one connected in its place. */
  isExchanged: (channelId: string, workspaceId: string) => boolean
  /** After every write. */
  onChange?: () => void
}

interface PurgeSteps {
  validate?: () => unknown
  remove?: () => unknown
}

/** What the operations on video work share. */
export interface WorkflowParts extends WorkflowOptions {
  records: ReturnType<typeof openWorkRecords>
  outputRoot: string
  fileDigest: (path: string) => Promise<string>
  publicationOf: (id: string) => StoredPublication | null
}

/**
 * The queue of videos beside the publications. It renders each video once, lets the Short wait for the other
 * channels, uploads it once, and reads YouTube back until the Short is public. A record that has crossed into
 * `uploading` is only ever read back.
 */
export function createYoutubeWorkflow(options: WorkflowOptions) {
  const { data, store, now, publisher, accountResolver, asksForSignIn, isExchanged, onChange } = options
  const records = openWorkRecords({ data, now, onChange })
  const parts: WorkflowParts = {
    ...options,
    records,
    outputRoot: join(data, 'youtube-videos'),
    fileDigest: createFileDigests(),
    publicationOf: (id) => readableDocument<StoredPublication>(store, 'publication', id),
  }
  const { publicationOf, fileDigest, outputRoot } = parts
  const inTurn = createWorkQueue()
  const readBacks = createReadBacks({ records, publisher, now })
  /** One pass takes everybody's videos in turn: while it uploads one, or asks YouTube, nobody's film is made. */
  const isHeldUp = () =>
    pass !== undefined && ![...inProcess].some((id) => records.find(id)?.status === 'rendering')
  const isBeingRepaired = createFilmRepairs(parts, isHeldUp)
  let nextLook: NodeJS.Timeout | undefined
  const work = createShortWork({
    ...parts,
    readBackSoon: readBacks.schedule,
    lookAgainSoon() {
      clearTimeout(nextLook)
      nextLook = setTimeout(startPass, keychainLookMs).unref()
    },
  })
  const inProcess = new Set<string>()
  const beingPurged = new Set<string>()
  let pass: Promise<void> | undefined
  let isAnotherWanted = false

  const update = (id: string, fields: Partial<WorkRecord>) => records.update(id, fields)

  /** A Short that stopped for want of a sign-in says so only until its channel is signed in again, or another one is. */
  function sinceSignIn(record: WorkRecord): WorkRecord {
    const { status, youtubeChannelId, workspaceId = LEGACY_WORKSPACE_ID, updatedAt } = record
    const hasStopped = status === 'failed' || status === 'upload-ambiguous'
    if (!hasStopped || !asksForSignIn(record)) return record
    if (youtubeChannelId && isExchanged(youtubeChannelId, workspaceId)) {
      return { ...record, authFailure: false, error: CHANNEL_EXCHANGED }
    }
    try {
      const account = accountResolver(youtubeChannelId ?? '', { workspaceId })
      // A sleep in the midst of an upload outlasts its token, though the sign-in still works.
      const isSince = status === 'upload-ambiguous' || account.updatedAt > updatedAt
      const isBack = account.connectionState === 'connected' && isSince
      return isBack ? { ...record, authFailure: false, error: SIGNED_IN_AGAIN } : record
    } catch {
      // Its channel was removed.
      return record
    }
  }

  /** What had failed before its owner stopped the others still says why. */
  function isCancelled(record: Readonly<WorkRecord>): boolean {
    // Nearly all have been out for long, and reading the posts of a thousand takes a second.
    if (!isStoppable(record)) return false
    const { cancelledAt } = publicationOf(record.publicationId) ?? {}
    const failedBefore = record.status === 'failed' && record.updatedAt < (cancelledAt ?? '')
    return hasStopped(record) && !failedBefore
  }

  function hasStopped(record: Readonly<WorkRecord> | undefined): boolean {
    const publication = record && publicationOf(record.publicationId)
    return Boolean(publication && isStopped(record, publication))
  }

  const shownRecord = (record: Readonly<WorkRecord>) => ({
    ...publicRecord(sinceSignIn(record)),
    // The step that runs may take a while to end.
    ...(isCancelled(record) ? { cancelled: true } : {}),
    // What has left already may have been the whole video.
    ...(record.status === 'uploading' && hasStopped(record) ? { stopping: true } : {}),
  })

  /** Renders and uploads whatever may go on. One pass at a time, one video at a time. */
  function pump(): Promise<void> {
    if (pass) {
      isAnotherWanted = true
      return Promise.resolve()
    }
    pass = runPass().finally(() => {
      pass = undefined
      if (!isAnotherWanted) return
      isAnotherWanted = false
      startPass()
    })
    return pass
  }

  function startPass(): void {
    pump().catch((error: unknown) => console.error('YouTube workflow stopped:', messageOf(error)))
  }

  async function runPass(): Promise<void> {
    for (const record of records.all()) {
      const { publicationId } = record
      const publication = publicationOf(publicationId)
      // What lies in the trash goes nowhere, and goes on once it is taken out again.
      if (!publication || publication.trashedAt || beingPurged.has(publicationId)) continue
      const due = dueRecord(record, publication)
      if (!due) continue
      inProcess.add(publicationId)
      try {
        await work(due)
      } catch (error) {
        console.error('YouTube work not recorded:', messageOf(error))
      } finally {
        inProcess.delete(publicationId)
      }
    }
    await readBacks.sweep()
  }

  /** The record in the state in which it is to be worked on, if it is its turn. */
  function dueRecord(record: Readonly<WorkRecord>, publication: StoredPublication): WorkRecord | null {
    const { publicationId, status } = record
    const isBegun = status === 'queued' || status === 'rendering'
    if (record.youtubeRecreate) return isBegun ? record : null
    const rule = ruleOf(record, publication)
    const isReady = isReleasedNow(rule, publication)
    const reason = waitingReason(rule, publication)
    const mayBegin = mayRenderEarly(rule, publication)
    switch (status) {
      case 'waiting-social':
        if (isReady || mayBegin) {
          const early =
            'YouTube-Video wird lokal vorbereitet; Veröffentlichung folgt nach dem Instagram-Versuch.'
          return update(publicationId, { status: 'queued', waitingReason: isReady ? null : early }) ?? null
        }
        if (record.waitingReason !== reason) update(publicationId, { waitingReason: reason })
        return null
      case 'queued':
      case 'rendering':
        if (mayBegin || isReady || status === 'rendering') return record
        update(publicationId, { status: 'waiting-social', waitingReason: reason })
        return null
      case 'rendered-waiting-social': {
        const isOpen = rule === 'after-attempts' ? youtubeUploadGateOpen(record, publication) : isReady
        return isOpen ? record : null
      }
      default:
        return null
    }
  }

  function enqueue(id: string): PublicRecord | null {
    const publicationId = id.trim()
    const publication = publicationOf(publicationId)
    if (!publication || !(publication.youtubeEnabled === true || needsInstagramVideo(publication)))
      return null
    const existing = records.find(publicationId)
    const record = existing ? advanced(existing, publication) : begun(publication)
    return publicRecord(record)
  }

  /** Asking again never renders or uploads a second time; it only lets waiting work go on. */
  function advanced(record: Readonly<WorkRecord>, publication: StoredPublication): Readonly<WorkRecord> {
    const { publicationId, status } = record
    if (record.youtubeRecreate) return record
    const rule = ruleOf(record, publication)
    // Its post had stopped with it, and gets another time. What its owner stopped waits for their word.
    const isUnsent = status === 'failed' && failedBeforeUpload(record) && !isStopped(record, publication)
    if (isUnsent && publication.status === 'scheduled') {
      publisher.forgetUnsent(publicationId)
      const waits = { status: 'waiting-social', waitingReason: waitingReason(rule, publication) } as const
      // Released by itself before, it would leave at once.
      const released = { youtubeStartApproval: undefined }
      const anew = { error: null, failurePhase: null, authFailure: false, retry: false, ...released }
      return update(publicationId, { ...waits, ...anew }) ?? record
    }
    const isReady = isReleased(rule, publication)
    const mayBegin = mayRenderEarly(rule, publication)
    if (status === 'waiting-social' && (mayBegin || isReady)) {
      const early = 'YouTube-Video wird lokal vorbereitet; Veröffentlichung folgt nach den Social-Versuchen.'
      const queued = update(publicationId, { status: 'queued', waitingReason: mayBegin ? early : null })
      startPass()
      return queued ?? record
    }
    if (status === 'rendered-waiting-social' && (isReady || mayBegin)) startPass()
    // Made for an attempt that was stopped, it waits with its post once that is prepared anew.
    const isAhead = status === 'queued' || (isBeforeUpload(record) && !publication.startedAt)
    // One that was released by itself may be about to leave.
    if (isAhead && !mayBegin && !isReady && rule !== 'approved') {
      const reason = waitingReason(rule, publication)
      return update(publicationId, { status: 'waiting-social', waitingReason: reason }) ?? record
    }
    return record
  }

  function begun(publication: StoredPublication): Readonly<WorkRecord> {
    const { youtubeChannelId, youtubeEnabled, workspaceId = LEGACY_WORKSPACE_ID } = publication
    const channelId =
      youtubeChannelId ||
      (youtubeEnabled === true ? accountResolver('', { workspaceId }).channelId : undefined)
    const record = records.append(newRecord(publication, channelId))
    startPass()
    return record
  }

  function newRecord(publication: StoredPublication, channelId: string | undefined): WorkRecord {
    const { id, youtubeEnabled, transport, fingerprint, workspaceId = LEGACY_WORKSPACE_ID } = publication
    const waitsForAttempts =
      publication.youtubeStartPolicy === 'after-social-attempts' || needsInstagramVideo(publication)
    const rule: Rule = waitsForAttempts ? 'after-attempts' : 'after-proofs'
    const isAlone = isYoutubeOnly(publication)
    const isReady = !isAlone && isReleased(rule, publication)
    return {
      publicationId: id,
      workspaceId,
      fingerprint,
      renderOnly: youtubeEnabled !== true,
      ...(channelId ? { youtubeChannelId: channelId } : {}),
      ...(waitsForAttempts ? { youtubeStartPolicy: 'after-social-attempts' } : {}),
      ...(waitsForAttempts && !isAlone && transport === 'desktop' ? { parallelUpload: true } : {}),
      status: isReady ? 'queued' : 'waiting-social',
      waitingReason: isReady ? null : waitingReason(rule, publication),
      createdAt: now(),
      updatedAt: now(),
      retry: false,
      ...(publisher.isForgotten(id) && { ...interruptedOutcome({}), waitingReason: null }),
    }
  }

  /** Removes the work of publications that are removed for good, together with them or not at all. */
  async function purge(
    given: readonly string[],
    workspaceId: string,
    { validate, remove }: PurgeSteps,
  ): Promise<readonly string[]> {
    const ids = [...new Set(given.map((id) => String(id).trim()).filter(Boolean))]
    const refusal = () =>
      new AppError('Ein aktiver YouTube-Auftrag kann nicht dauerhaft entfernt werden.', {
        status: 409,
        code: 'youtube-workflow-active',
      })
    if (ids.some((id) => beingPurged.has(id))) {
      throw new AppError('Diese Veröffentlichung wird bereits dauerhaft entfernt.', {
        status: 409,
        code: 'publication-purge-in-progress',
      })
    }
    if (ids.some((id) => inProcess.has(id))) throw refusal()
    for (const id of ids) beingPurged.add(id)
    try {
      const isNamed = (record: WorkRecord) =>
        ids.includes(record.publicationId) && (record.workspaceId ?? LEGACY_WORKSPACE_ID) === workspaceId
      const isActive = (record: WorkRecord) =>
        activeWorkflowStatuses.includes(record.status) &&
        !(record.status === 'rendered-waiting-social' && hasStopped(record))
      if (records.all().some((record) => isNamed(record) && isActive(record))) throw refusal()
      await validate?.()
      const removed = records.remove(isNamed)
      try {
        await remove?.()
      } catch (error) {
        records.putBack(removed)
        throw error
      }
      await removeFilms(removed)
      return ids
    } finally {
      for (const id of ids) beingPurged.delete(id)
    }
  }

  /** Those of posts that are gone. One that is in process may just be taking over the very same film. */
  async function removeFilms(removed: readonly WorkRecord[]): Promise<void> {
    if (inProcess.size > 0) return
    const needed = new Set(records.all().map(({ videoSignature }) => videoSignature))
    for (const { videoSignature = '' } of removed) {
      if (needed.has(videoSignature) || !/^[0-9a-f]{64}$/.test(videoSignature)) continue
      await rm(join(outputRoot, videoSignature), { recursive: true, force: true }).catch(() => {})
    }
  }

  /** The posts that showed this video are history, as if their owner had said so. */
  function noteGone(providerVideoId: string): void {
    for (const { publicationId } of records
      .all()
      .filter((each) => each.providerVideoId === providerVideoId)) {
      const publication = publicationOf(publicationId)
      if (!publication || publication.youtubeDeletionReport) continue
      const youtubeDeletionReport = { reportedAt: now(), source: 'youtube', providerVideoId } as const
      store.put('publication', { ...publication, youtubeDeletionReport })
    }
  }

  /** Asks YouTube, for as long as somebody may wait: its owner may have deleted a Short without a word here. */
  async function isGone(publicationId: string): Promise<boolean> {
    const record = records.find(publicationId)
    if (!record) return false
    if (record.status === 'published') {
      const look = publisher.reconcile({ publicationId, providerVideoId: record.providerVideoId })
      await Promise.race([look, pause(lookMs, undefined, { ref: false })]).catch(() => {})
    }
    const isDeleted = Boolean(publicationOf(publicationId)?.youtubeDeletionReport)
    return isDeleted || (record.status === 'failed' && (record.retry === true || failedBeforeUpload(record)))
  }

  /** Puts right what an earlier run of the service left, and goes on. */
  async function recover(): Promise<void> {
    for (const record of records.all()) {
      const { publicationId, status } = record
      // Begun by this very run.
      if (inProcess.has(publicationId)) continue
      if (status === 'rendered-waiting-social') {
        const problem = await videoProblem(record, fileDigest)
        if (problem) update(publicationId, { status: 'failed', error: problem, retry: false })
      } else if (status === 'uploading') readBacks.settleInterrupted(record)
    }
    startPass()
    readBacks.schedule()
  }

  return {
    records,
    newRecord,
    inTurn,
    startPass,
    pump,
    recover,
    noteGone,
    isGone,
    /** Asked until the last moment before a Short is public. */
    isStopped: (publicationId: string) => hasStopped(records.find(publicationId)),
    /** Closing the program would end these, whether their video is being made or uploaded. */
    sendingBrands: () =>
      [...inProcess].flatMap((id) => {
        const record = records.find(id)
        return record && !isCancelled(record) ? [record.workspaceId ?? LEGACY_WORKSPACE_ID] : []
      }),
    enqueue: (publicationId: string) => inTurn(() => enqueue(publicationId)),
    purge: (ids: readonly string[], workspaceId: string, steps: PurgeSteps = {}) =>
      inTurn(() => purge(ids, workspaceId, steps)),
    status(publicationId: string) {
      const record = records.find(publicationId)
      return record ? publicRecord(record) : null
    },
    history: () => records.shown().map(shownRecord),
    /** One of them, for whoever asks post after post. */
    shortOf(publicationId: string) {
      const record = records.shown().find((each) => each.publicationId === publicationId)
      return record && shownRecord(record)
    },
    revision: records.revision,
    async renderedVideo(publicationId: string, workspaceId: string = LEGACY_WORKSPACE_ID) {
      const publication = publicationOf(publicationId)
      const record = records.find(publicationId)
      const isWanted = record && publication?.status === 'publishing' && needsInstagramVideo(publication)
      if (isWanted && (await isBeingRepaired(record, publication))) return null
      return renderedArtifact({
        publication,
        record: records.find(publicationId),
        workspaceId,
        outputRoot,
        fileDigest,
      })
    },
  }
}
