import { mayBeOut } from './publication-evidence.ts'
import type { ChannelRecord, PublicationRecord } from './publication-types.ts'

// Whether a post is still there is answered for each channel: its person may have deleted it on one of them alone.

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
  } else if (state.deletedAt) return 'historical'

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

/** Whether its person has said that the post of a channel is gone. */
export function isReportedDeleted(publication: PublicationRecord, channel: string): boolean {
  const state = channel === 'youtube' ? publication.youtube : publication.channels?.[channel]
  return publicationChannelDeletionState(publication, channel, state ?? {}) === 'historical'
}

/** Whether TikTok or Instagram still has a post, or may have it. */
export const isStillOut = (publication: PublicationRecord, channel: string): boolean =>
  mayBeOut(publication.channels?.[channel]) && !isReportedDeleted(publication, channel)

/** Whether nothing is left of a post, reported at once or channel by channel. */
export function isAllDeleted(publication: PublicationRecord): boolean {
  const channels = Object.keys(publication.channels ?? {})
  if (publication.youtubeEnabled) channels.push('youtube')
  const isSocial = channels.length > 0 && channels[0] !== 'youtube'
  return (
    Boolean(publication.deletionReport) ||
    (isSocial && channels.every((channel) => isReportedDeleted(publication, channel)))
  )
}
