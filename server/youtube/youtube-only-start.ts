/*
 * Releases one waiting Short for upload on its own, whatever happened on the other channels. The
 * request has to match the stored publication in fingerprint and confirmation text before the work
 * record is even looked up. A valid release writes the approval into that record and then calls
 * `startPass`, in that order, so the pass meets an approved record. Refusals are thrown before
 * anything is written.
 */
import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import { youtubeOnlyStartReadiness } from './release-gates.ts'
import { isApproved, type PublicRecord, publicRecord, type WorkRecord } from './workflow-records.ts'
import type { WorkflowParts } from './youtube-workflow.ts'

interface StartParts extends Pick<WorkflowParts, 'records' | 'publicationOf' | 'now'> {
  startPass: () => void
}

/** The person releases a waiting Short by itself, whatever became of the other channels. */
export function startWaitingShort(
  { records, publicationOf, now, startPass }: StartParts,
  id: string,
  { confirm, fingerprint }: JsonRecord,
): PublicRecord {
  const publicationId = id.trim()
  const publication = publicationOf(publicationId)
  if (publication?.youtubeEnabled !== true) {
    throw new AppError('YouTube ist für diese Veröffentlichung nicht aktiviert.')
  }
  if (publication.deletionReport) {
    throw new AppError('Gelöschte Veröffentlichungen können nicht erneut gestartet werden.')
  }
  if (confirm !== CONFIRMATIONS.startYoutube || fingerprint !== publication.fingerprint) {
    throw new AppError('Die YouTube-only-Freigabe gehört nicht zu dieser Veröffentlichung.')
  }
  const record = records.find(publicationId)
  if (!record) {
    throw new AppError('Für diese Veröffentlichung gibt es keinen wartenden YouTube-Auftrag.')
  }
  // Answering a repeated release here, ahead of the status check, keeps a second click from
  // failing once the Short is queued or uploading. Nothing is written and no further pass starts.
  if (isApproved(record, publication)) return publicRecord(record)
  if (record.status !== 'waiting-social' && record.status !== 'rendered-waiting-social') {
    throw new AppError('Dieser YouTube-Auftrag läuft bereits oder muss geprüft werden. Kein erneuter Upload.')
  }
  if (!youtubeOnlyStartReadiness(publication).ready) {
    throw new AppError(
      'YouTube kann erst nach dem Start und Abschluss aller ausgewählten Social-Versuche separat freigegeben werden.',
    )
  }
  // `takesBack` notes which cancellation this approval overrides, or null if there was none. A
  // record at 'rendered-waiting-social' keeps its status; 'waiting-social' turns into 'queued'.
  const approved: Partial<WorkRecord> = {
    youtubeStartApproval: {
      fingerprint: publication.fingerprint,
      confirm: 'START_YOUTUBE_ONLY',
      approvedAt: now(),
      takesBack: publication.cancelledAt ?? null,
    },
    status: record.status === 'waiting-social' ? 'queued' : record.status,
    waitingReason: null,
  }
  const current = records.update(publicationId, approved, record.status) ?? record
  startPass()
  return publicRecord(current)
}
