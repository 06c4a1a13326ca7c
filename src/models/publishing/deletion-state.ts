import type { ChannelRecord, PublicationRecord } from './publication-types.ts'

type Publication = PublicationRecord | null | undefined

export const activeStates = [
  'preparing',
  'publishing',
  'submitting',
  'rendering',
  'rendered-waiting-social',
  'uploading',
  'uploaded',
  'processing',
  'pending-review',
]
export const waitingStates = ['ready', 'queued', 'scheduled', 'waiting-social']
export const unresolvedStates = ['uncertain', 'upload-ambiguous']
const unfinishedStates = [...activeStates, ...waitingStates, ...unresolvedStates]

export type DeletionState = 'current' | 'historical' | 'unknown'

const isUnfinished = ({ status = '' }: ChannelRecord) => unfinishedStates.includes(status)

/** Whether the user reported this very post as deleted; `unknown` when the report may mean another one. */
export function publicationChannelDeletionState(
  publication: Publication,
  channel: string,
  state: ChannelRecord = {},
): DeletionState {
  const isOwn = !state.publicationId || state.publicationId === publication?.id
  if (channel === 'youtube') {
    const { providerVideoId } = state
    const reports = [state.deletionReport, publication?.youtubeDeletionReport].filter((report) => report)
    if (providerVideoId && reports.some((report) => report?.providerVideoId === providerVideoId))
      return isUnfinished(state) ? 'unknown' : 'historical'
    if (reports.length > 0 && !providerVideoId && isOwn) return 'unknown'
  }

  const report = publication?.deletionReport
  if (!report || (Array.isArray(report.channels) && !report.channels.includes(channel))) return 'current'
  if (channel !== 'youtube' || isOwn) return 'historical'

  // The Short belongs to a re-creation that the list shows under this older attempt.
  if (!publication?.id || state.originalPublicationId !== publication.id || !state.recreateOf)
    return 'unknown'
  const sinceReport = Date.parse(state.createdAt ?? '') - Date.parse(report.reportedAt ?? '')
  if (sinceReport > 0) return 'current'
  return sinceReport < 0 && !isUnfinished(state) ? 'historical' : 'unknown'
}
