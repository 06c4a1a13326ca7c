import { failedBeforeUpload, isBeforeUpload } from '../../src/models/publishing/publication-evidence.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { LEGACY_WORKSPACE_ID } from '../../src/models/workspace/workspaces.ts'
import { addressOf } from './read-backs.ts'
import { interruptedOutcome, type ShortPublisher, type UploadClaim } from './short-publisher.ts'
import type { WorkRecord, WorkRecords } from './workflow-records.ts'

interface NotesParts {
  records: Pick<WorkRecords, 'all' | 'update' | 'putBack' | 'replaceDamaged'>
  publisher: Pick<ShortPublisher, 'toldClaims' | 'replaceDamaged' | 'isForgotten'>
  publications: () => readonly StoredPublication[]
  newRecord: (publication: StoredPublication, channelId: string | undefined) => WorkRecord
}

/**
 * For the start. One file tells what becomes of each Short, another what YouTube has heard of: one that is damaged or gone
 * is made anew from the other. What neither can tell is unclear, so nothing goes out twice.
 */
export function restoreShortNotes({ records, publisher, publications, newRecord }: NotesParts) {
  const claims = publisher.toldClaims()
  const shorts = publications()
    .filter(({ youtubeEnabled }) => youtubeEnabled === true)
    .sort((a, b) => (a.createdAt < b.createdAt ? -1 : 1))
  function recordOf(publication: StoredPublication): WorkRecord {
    const claim = claims?.find(({ publicationId }) => publicationId === publication.id)
    const { createdAt, recreateOf, youtubeChannelId = claim?.channelId } = publication
    return {
      ...newRecord(publication, youtubeChannelId ?? undefined),
      ...(recreateOf && { recreateOf, youtubeRecreate: true }),
      createdAt,
      ...(claim ? outcomeOf(claim) : outcomeWithoutClaim(publication, claims !== null)),
    }
  }
  const areRecordsNew = records.replaceDamaged(() => shorts.map(recordOf))
  // An older one lacks what was prepared since. Without a record, a Short that may have left would wait for ever.
  const listed = new Set(records.all().map(({ publicationId }) => publicationId))
  const missed = shorts.filter(({ id, youtubeError }) => !listed.has(id) && !youtubeError).map(recordOf)
  records.putBack(missed.filter((record) => !isBeforeUpload(record)))
  // Only now: while neither tells anything, an empty list here would say that nothing was ever sent.
  const areClaimsNew = publisher.replaceDamaged(() => records.all().filter(mayBeOnYoutube).map(claimOf))
  // A backup or a cloud folder may have brought both back older. What then fails would count as never sent.
  for (const record of records.all()) {
    const isUnsent = isBeforeUpload(record) || (record.status === 'failed' && failedBeforeUpload(record))
    if (!isUnsent || !publisher.isForgotten(record.publicationId)) continue
    records.update(record.publicationId, { ...interruptedOutcome({}), waitingReason: null })
  }
  return areRecordsNew || areClaimsNew ? 'Damaged notes of Shorts are set aside and made anew.' : undefined
}

function outcomeOf(claim: UploadClaim): Partial<WorkRecord> {
  const settled = claim.status === 'claimed' ? { ...claim, ...interruptedOutcome(claim) } : claim
  const { status, channelId, accountId, videoHash, updatedAt, providerVideoId, provider } = settled
  const { error, retry, reconcileRequired, failurePhase, authFailure } = settled
  return {
    status: status as WorkRecord['status'],
    waitingReason: null,
    youtubeAccountId: accountId,
    videoSHA256: videoHash,
    providerVideoId,
    provider,
    videoUrl: addressOf({ status, providerVideoId, provider, youtubeChannelId: channelId }),
    uploadedAt: updatedAt,
    error,
    retry,
    reconcileRequired,
    failurePhase,
    authFailure,
  }
}

/** What was never released waits for that. Everything else would go out by itself, long after its time. */
function outcomeWithoutClaim(
  { startedAt, status }: StoredPublication,
  isNoneSent: boolean,
): Partial<WorkRecord> {
  // A Short alone begins without a word in its post.
  const mayHaveBegun = Boolean(startedAt) || (!isNoneSent && status === 'youtube-only')
  if (!mayHaveBegun) return {}
  return {
    ...interruptedOutcome({ uploadBegun: !isNoneSent }),
    waitingReason: null,
    error: 'The notes about this Short were damaged.',
  }
}

const mayBeOnYoutube = ({ status, providerVideoId, failurePhase }: Readonly<WorkRecord>) =>
  Boolean(providerVideoId) ||
  status === 'uploading' ||
  status === 'upload-ambiguous' ||
  failurePhase === 'during-upload'

/** As much as later questions need: nothing is uploaded from it. */
function claimOf(record: Readonly<WorkRecord>): UploadClaim {
  const { publicationId, workspaceId = LEGACY_WORKSPACE_ID, status, createdAt, updatedAt } = record
  const { providerVideoId, provider, error, retry, reconcileRequired, failurePhase } = record
  return {
    publicationId,
    channelId: record.youtubeChannelId ?? '',
    workspaceId,
    accountId: record.youtubeAccountId ?? '',
    videoHash: record.videoSHA256 ?? '',
    source: 'dividaro',
    videoPath: record.videoPath ?? '',
    title: '',
    description: '',
    tags: [],
    categoryId: '22',
    language: '',
    containsSyntheticMedia: false,
    privacyStatus: 'public',
    createdAt,
    updatedAt,
    status: status === 'uploading' ? 'claimed' : (status as UploadClaim['status']),
    providerVideoId: providerVideoId ?? undefined,
    provider: provider ?? undefined,
    error,
    retry,
    reconcileRequired,
    failurePhase: failurePhase ?? undefined,
  }
}
