import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import { KeychainError } from '../core/secure-credentials.ts'
import { shortAddress } from './short-metadata.ts'
import {
  interruptedOutcome,
  type PublishResult,
  type ShortPublisher,
  type UploadClaim,
} from './short-publisher.ts'
import { isHiddenShort } from './short-verdict.ts'
import type { WorkRecord, WorkRecords } from './workflow-records.ts'
import { YoutubeError } from './youtube-api.ts'

const soonMs = 10_000
const laterMs = 30_000
const latestMs = 60_000
const minuteMs = 60_000
const hourMs = 60 * minuteMs
const dayMs = 24 * hourMs

/** YouTube has the video, and isn't done with it. */
const isPending = ({ status, providerVideoId }: Readonly<WorkRecord>) =>
  (status === 'uploaded' || status === 'processing') && Boolean(providerVideoId)

/** Nobody knows what became of the video. Where YouTube never named it, its channel may show it. */
const isUnheard = ({ status }: Readonly<WorkRecord>) => status === 'upload-ambiguous'

/** A Short may be prepared weeks before it leaves. One that YouTube never named counts from when it became unclear. */
function ageOf(record: Readonly<WorkRecord>, now: string): number {
  const { uploadedAt, createdAt, updatedAt, providerVideoId } = record
  const since = isUnheard(record) && !providerVideoId ? updatedAt : (uploadedAt ?? createdAt)
  return Date.parse(now) - Date.parse(since)
}

/** Its owner was told to make it public, on YouTube itself, or to look there for what we heard nothing of for a day. */
function mayStillSettle(record: Readonly<WorkRecord>, now: string): boolean {
  const { status, provider, youtubeChannelId } = record
  const isOpen = status === 'failed' ? isHiddenShort(provider, youtubeChannelId) : isUnheard(record)
  return isOpen && ageOf(record, now) < 7 * dayMs
}

/** YouTube takes minutes. After a day, nobody will ever learn from it what became of the video. */
const isOverdue = (record: Readonly<WorkRecord>, now: string) => ageOf(record, now) > dayMs

/** Its channel was disconnected. Without a network, or while the keychain is locked, it may still answer. */
const isOutOfReach = (error: unknown) =>
  error instanceof AppError && error.code !== 'YOUTUBE_NETWORK' && !(error instanceof KeychainError)

/** Neither YouTube nor the keychain has answered. */
const isOffline = (error: unknown) =>
  !(error instanceof AppError || error instanceof YoutubeError) ||
  String(error.code).startsWith('YOUTUBE_NETWORK')

/** The address of a Short that is there, even where only its owner sees it. */
export function addressOf({
  status,
  providerVideoId,
  provider,
  youtubeChannelId,
}: Pick<PublishResult, 'providerVideoId' | 'provider' | 'youtubeChannelId'> & { status: string }) {
  const isThere =
    ['published', 'uploaded', 'processing'].includes(status) || isHiddenShort(provider, youtubeChannelId)
  return isThere ? shortAddress(providerVideoId) : null
}

/** The longer YouTube takes, the less often it is asked. */
export function reconcileDelay(records: readonly Readonly<WorkRecord>[], now: string): number {
  const since = records.map(({ uploadedAt, createdAt }) => Date.parse(uploadedAt ?? createdAt))
  const oldest = Math.min(...since.map((time) => (Number.isNaN(time) ? Date.parse(now) : time)))
  const age = Date.parse(now) - oldest
  if (age < 5 * minuteMs) return soonMs
  return age < 30 * minuteMs ? laterMs : latestMs
}

interface ReadBacksOptions {
  records: WorkRecords
  publisher: Pick<ShortPublisher, 'reconcile' | 'readState'>
  now: () => string
}

/** Asks YouTube about uploaded videos until it has decided. Nothing here ever uploads, and nobody waits for it. */
export function createReadBacks({ records, publisher, now }: ReadBacksOptions) {
  let next: { timer: NodeJS.Timeout; dueMs: number } | undefined
  /** When the channel was last searched for a video that YouTube never named. */
  const searches = new Map<string, number>()
  const lastLook = ({ publicationId, providerVideoId, updatedAt }: Readonly<WorkRecord>) =>
    providerVideoId ? Date.parse(updatedAt) : (searches.get(publicationId) ?? 0)
  // The clock may have been set back since.
  const isLookDue = (record: Readonly<WorkRecord>) =>
    mayStillSettle(record, now()) && Math.abs(Date.parse(now()) - lastLook(record)) >= hourMs

  async function sweep(): Promise<void> {
    for (const record of records.all().filter((each) => isPending(each) || isLookDue(each))) {
      const { publicationId, providerVideoId, uploadedFor } = record
      if (!providerVideoId) searches.set(publicationId, Date.parse(now()))
      let isUndecided = false
      const result = await publisher
        .reconcile({ publicationId: uploadedFor ?? publicationId, providerVideoId })
        .catch((error: unknown): Partial<PublishResult> => {
          isUndecided = isOutOfReach(error)
          // A computer that has just woken up finds its network a moment later.
          if (isOffline(error)) searches.delete(publicationId)
          return { error: messageOf(error) }
        })
      if (!isPending(record) && !result.status) continue
      isUndecided ||= result.status === 'processing'
      const { provider = record.provider ?? null, error = null } = result
      const videoId = result.providerVideoId ?? providerVideoId
      const status =
        isUndecided && isOverdue(record, now()) ? 'upload-ambiguous' : (result.status ?? record.status)
      // Written anew, it would pass for one that has just become unclear.
      if (isUnheard(record) && status === record.status) continue
      // What was seen once stays, whatever the line does.
      const shown = { ...record, providerVideoId: videoId, status, provider: provider ?? undefined }
      const address = addressOf(shown)
      const seen: Partial<WorkRecord> = {
        status: status as WorkRecord['status'],
        providerVideoId: videoId,
        provider,
        videoUrl: address ?? record.videoUrl ?? null,
        error,
        reconcileRequired: status !== 'published',
        ...(videoId && !providerVideoId ? { uploadedAt: now() } : {}),
      }
      records.update(publicationId, seen, record.status)
    }
  }

  /** The service ended in the middle of an upload. Once YouTube has named the video, the next look settles the rest. */
  function settleInterrupted({ publicationId, providerVideoId }: Readonly<WorkRecord>): void {
    const claim = claimOf(publicationId)
    const videoId = providerVideoId || claim?.providerVideoId
    records.update(
      publicationId,
      videoId
        ? {
            status: 'uploaded',
            providerVideoId: videoId,
            videoUrl: shortAddress(videoId),
            uploadedAt: now(),
            reconcileRequired: true,
          }
        : interruptedOutcome(claim ?? {}),
    )
  }

  function claimOf(publicationId: string): UploadClaim | undefined {
    try {
      return publisher.readState().records.find((claim) => claim.publicationId === publicationId)
    } catch {
      return undefined
    }
  }

  async function tick(): Promise<void> {
    next = undefined
    await sweep().catch((error: unknown) =>
      console.error('YouTube status readback failed:', messageOf(error)),
    )
    try {
      const all = records.all()
      const pending = all.filter(({ status }) => status === 'uploaded' || status === 'processing')
      if (pending.length) schedule(reconcileDelay(pending, now()))
      else if (all.some((record) => !record.providerVideoId && isLookDue(record))) schedule(latestMs)
      else if (all.some((record) => mayStillSettle(record, now()))) schedule(hourMs)
    } catch {
      schedule(laterMs)
    }
  }

  /** One look at a time, and a new Short waits for none that is hours away. It never keeps the service alive by itself. */
  function schedule(delayMs = soonMs): void {
    const dueMs = performance.now() + delayMs
    if (next && next.dueMs <= dueMs) return
    clearTimeout(next?.timer)
    next = { timer: setTimeout(() => void tick(), delayMs).unref(), dueMs }
  }

  return { sweep, schedule, settleInterrupted }
}
