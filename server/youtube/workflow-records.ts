import { join } from 'node:path'
import { type JsonRecord, recordOf, recordsOf } from '../../src/models/core/json.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { VideoCheck } from '../../src/models/video/publishing-video.ts'
import { LEGACY_WORKSPACE_ID } from '../../src/models/workspace/workspaces.ts'
import { pathNow } from '../core/path-now.ts'
import { openStateFile } from './state-file.ts'

export type WorkStatus =
  | 'waiting-social'
  | 'queued'
  | 'rendering'
  /** Rendered and checked; the upload may not begin yet. */
  | 'rendered-waiting-social'
  /** The video of a reel, or the end of a test run. */
  | 'rendered'
  /** From here on, nothing is ever sent again for this record. */
  | 'uploading'
  | 'uploaded'
  | 'processing'
  | 'published'
  | 'failed'
  | 'upload-ambiguous'
  | 'skipped'

/** The person released the Short by itself. Counts for the publication as it was then. */
export interface StartApproval {
  fingerprint: string
  confirm: 'START_YOUTUBE_ONLY'
  approvedAt: string
  /** The stop that it takes back. Approvals of earlier versions don't tell. */
  takesBack?: string | null
}

/** The video work of one publication: its Short, the video of its reel, or both. */
export interface WorkRecord {
  publicationId: string
  workspaceId?: string
  fingerprint?: string
  renderOnly?: boolean
  /** The publication whose deleted Short this one replaces. */
  recreateOf?: string
  youtubeRecreate?: boolean
  youtubeChannelId?: string | null
  /** Missing on records that wait for proofs. */
  youtubeStartPolicy?: 'after-social-attempts'
  /** May upload while the other channels are still being sent. */
  parallelUpload?: boolean
  status: WorkStatus
  waitingReason?: string | null
  createdAt: string
  updatedAt: string
  /** No byte reached YouTube: a new attempt can't double the Short. */
  retry?: boolean
  youtubeStartApproval?: StartApproval
  youtubeMusic?: unknown
  videoPath?: string
  videoSHA256?: string
  videoSignature?: string
  videoQA?: VideoCheck
  videoBytes?: number
  phase?: string | null
  youtubeAccountId?: string | null
  providerVideoId?: string | null
  /** The video as YouTube described it last. */
  provider?: JsonRecord | null
  videoUrl?: string | null
  uploadedAt?: string
  /** Its video was on YouTube before, for another publication, and wasn't uploaded again. */
  uploadedBefore?: boolean
  /** That publication, whose upload answers for this one. */
  uploadedFor?: string
  error?: string | null
  reconcileRequired?: boolean
  failurePhase?: 'before-upload' | 'during-upload' | null
  authFailure?: boolean
}

export type PublicRecord = ReturnType<typeof publicRecord>

/** What everybody else sees: no paths and nothing of the render. */
export function publicRecord(record: Readonly<WorkRecord>) {
  const { recreateOf, youtubeMusic, youtubeStartPolicy, youtubeStartApproval } = record
  return {
    publicationId: record.publicationId,
    workspaceId: record.workspaceId ?? LEGACY_WORKSPACE_ID,
    ...(record.renderOnly ? { renderOnly: true } : {}),
    ...(recreateOf ? { recreateOf } : {}),
    ...(record.youtubeRecreate ? { youtubeRecreate: true } : {}),
    youtubeChannelId: record.youtubeChannelId ?? null,
    youtubeAccountId: record.youtubeAccountId ?? null,
    ...(youtubeMusic ? { youtubeMusic } : {}),
    ...(youtubeStartPolicy ? { youtubeStartPolicy } : {}),
    ...(youtubeStartApproval ? { youtubeStartApproval } : {}),
    status: record.status,
    phase: record.phase ?? null,
    failurePhase: record.failurePhase ?? null,
    authFailure: record.authFailure === true,
    waitingReason: record.waitingReason ?? null,
    videoSHA256: record.videoSHA256 ?? null,
    providerVideoId: record.providerVideoId ?? null,
    videoUrl: record.videoUrl ?? null,
    ...(record.uploadedBefore ? { uploadedBefore: true } : {}),
    provider: record.provider ?? null,
    error: record.error ?? null,
    retry: record.retry === true,
    reconcileRequired: record.reconcileRequired === true,
    createdAt: record.createdAt,
    updatedAt: record.updatedAt,
  }
}

/** Work that neither a purge nor a repetition may disturb. */
export const activeWorkflowStatuses: readonly WorkStatus[] = [
  'queued',
  'rendering',
  'rendered-waiting-social',
  'uploading',
  'uploaded',
  'processing',
]

type Released = Pick<StoredPublication, 'fingerprint' | 'cancelledAt'>

function approvalFor({ youtubeStartApproval: approval }: WorkRecord, { fingerprint }: Released) {
  const isItsOwn = approval?.confirm === 'START_YOUTUBE_ONLY' && approval.fingerprint === fingerprint
  return isItsOwn ? approval : undefined
}

/** Whoever stops a post stops its Short, until they release it by itself. */
export function isStopped(record: WorkRecord, publication: Released): boolean {
  const { cancelledAt } = publication
  if (!cancelledAt) return false
  const approval = approvalFor(record, publication)
  if (approval?.takesBack === undefined) return !(approval && approval.approvedAt >= cancelledAt)
  return approval.takesBack !== cancelledAt
}

export function isApproved(record: WorkRecord, publication: Released): boolean {
  return approvalFor(record, publication) !== undefined && !isStopped(record, publication)
}

interface RecordsOptions {
  data: string
  now: () => string
  onChange?: () => void
}

export type WorkRecords = ReturnType<typeof openWorkRecords>

/** The records in the order in which they were begun, which is also the order of the work. */
export function openWorkRecords({ data, now, onChange }: RecordsOptions) {
  const file = openStateFile({
    file: join(data, 'youtube-workflow.json'),
    parse: (value) => ({
      version: 1,
      records: (recordsOf(recordOf(value).records) as unknown as WorkRecord[]).map((record) =>
        record.videoPath
          ? { ...record, videoPath: pathNow(record.videoPath, data, 'youtube-videos') }
          : record,
      ),
    }),
    onChange,
  })
  const of = (publicationId: string) => (record: WorkRecord) => record.publicationId === publicationId

  return {
    all: (): readonly Readonly<WorkRecord>[] => file.read().records,
    find: (publicationId: string): Readonly<WorkRecord> | undefined =>
      file.read().records.find(of(publicationId)),
    shown: (): readonly Readonly<WorkRecord>[] => file.lastKnown().records,
    revision: file.revision,
    replaceDamaged: (anew: () => WorkRecord[]) =>
      file.replaceDamaged(() => ({ version: 1, records: anew() })),

    /** Answers the record as it stands afterwards. With `expected`, one that has moved on stays as it is. */
    update(
      publicationId: string,
      fields: Partial<WorkRecord>,
      expected?: WorkStatus,
    ): Readonly<WorkRecord> | undefined {
      const current = file.read().records.find(of(publicationId))
      if (!current || (expected && current.status !== expected)) return current
      return file.change(({ records }) => {
        const record = records.find(of(publicationId))
        return record && Object.assign(record, fields, { updatedAt: now() })
      })
    },

    /** A publication has one record at most: an earlier one stays. */
    append(record: WorkRecord): Readonly<WorkRecord> {
      const existing = file.read().records.find(of(record.publicationId))
      if (existing) return existing
      file.change(({ records }) => records.push(record))
      return record
    },

    /** Answers what was taken out. */
    remove(isRemoved: (record: WorkRecord) => boolean): readonly WorkRecord[] {
      const removed = file.read().records.filter(isRemoved)
      if (removed.length) {
        file.change((state) => {
          state.records = state.records.filter((record) => !isRemoved(record))
        })
      }
      return removed
    },

    putBack(removed: readonly WorkRecord[]): void {
      if (!removed.length) return
      file.change(({ records }) => {
        records.push(...removed.filter(({ publicationId }) => !records.some(of(publicationId))))
      })
    },
  }
}
