import {
  activeStates,
  publicationChannelDeletionState,
  unresolvedStates,
  waitingStates,
} from './deletion-state.ts'
import { holdWord, isServed, isTimed, isToBeReviewed, postState } from './post-steps.ts'
import { channelHasReceipt, channelsWithShort } from './publication-evidence.ts'
import { projectPublicationChannel } from './publication-state.ts'
import type { ChannelRecord, PublicationRecord } from './publication-types.ts'

// Every stored publication is one attempt to publish a draft. This tells the history screens what became of it.

type Publication = PublicationRecord | null | undefined
export type ChannelEntry = readonly [channel: string, state: ChannelRecord]

/** Milliseconds of a stored time, 0 when it can't be read. */
export const readTime = (value: string | null | undefined): number => Date.parse(value ?? '') || 0

/** The channels of an attempt, its Short included. */
export function publicationChannels(publication: Publication): ChannelEntry[] {
  const channels = channelsWithShort(publication)
  return publication?.youtubeEnabled && !channels.some(([channel]) => channel === 'youtube')
    ? [...channels, ['youtube', { status: 'unknown' }]]
    : channels
}

/** The channels as the history shows them: deleted posts say so in their status. */
export function publicationDisplayChannels(publication: Publication): ChannelEntry[] {
  return publicationChannels(publication).map(([channel, state]) => {
    const deletionState = publicationChannelDeletionState(publication, channel, state)
    const isOpen = deletionState === 'unknown' && state.status === 'published'
    const status = deletionState === 'historical' ? 'deleted' : isOpen ? 'deletion-unknown' : state.status
    return [channel, { ...state, deletionState, status }]
  })
}

export type HistoryGroup = 'history' | 'published' | 'progress' | 'review'

export interface HistoryState {
  group: HistoryGroup
  label: string
  tone: 'history' | 'confirmed' | 'progress' | 'review' | 'stopped' | 'waiting'
  action: string
}

const historyState = (
  group: HistoryGroup,
  label: string,
  tone: HistoryState['tone'],
  action: string,
): HistoryState => ({ group, label, tone, action })

export function publicationHistoryState(publication: Publication): HistoryState {
  const channels = publicationDisplayChannels(publication)
  const present = channels.filter(([, { status }]) => status !== 'deleted')
  const own = present.filter(([channel]) => !isServed({ ...publication }, channel))
  // What its owner stopped needs nobody, and says nothing of the others.
  const wanted = own.filter(([channel]) => postState({ ...publication }, channel) !== 'cancelled')
  const remaining = [wanted, own].find((some) => some.length > 0) ?? present
  const isDeleted = channels.length > 0 ? remaining.length === 0 : Boolean(publication?.deletionReport)
  if (isDeleted) return historyState('history', 'Als gelöscht gemeldet', 'history', 'Verlauf ansehen')

  const told = publication && ownState(publication, remaining)
  if (told) return told

  const confirmed = remaining.filter(([channel, state]) => channelHasReceipt(channel, state)).length
  if (confirmed > 0 && confirmed === remaining.length)
    return historyState(
      'published',
      remaining.length < channels.length ? 'Aktuelle Kanäle bestätigt' : 'Alle Kanäle bestätigt',
      'confirmed',
      'Ergebnis ansehen',
    )

  const statuses = remaining.map(([channel, { status = '' }]) => {
    const stands = postState({ ...publication }, channel)
    // What the app itself still looks for on the platform needs nobody yet.
    if (stands === 'checking') return 'submitting'
    // Its turn never came.
    return stands === 'blocked' && status === 'ready' ? 'blocked' : status
  })
  const has = (...wanted: string[]) => statuses.some((status) => wanted.includes(status))
  const aggregate = publication?.deletionReport ? '' : (publication?.status ?? '')
  const isUnclear =
    remaining.some(([, { deletionState }]) => deletionState === 'unknown') ||
    has(...unresolvedStates) ||
    remaining.some(([channel, state]) => state.status === 'published' && !channelHasReceipt(channel, state))

  if (has(...activeStates) || activeStates.includes(aggregate)) {
    if (isUnclear || has('reported', 'failed', 'blocked'))
      return historyState(
        'review',
        'In Arbeit · ein Kanal braucht Prüfung',
        'progress',
        'Fortschritt ansehen',
      )
    const isWithPlatform = has('pending-review', 'processing', 'uploaded')
    return historyState(
      'progress',
      isWithPlatform ? 'Plattform prüft' : 'In Arbeit',
      'progress',
      'Fortschritt ansehen',
    )
  }
  if (isUnclear) return historyState('review', 'Ergebnis ungeklärt', 'review', 'Ergebnis prüfen')
  if (has('reported')) return historyState('review', 'Manuell gemeldet', 'review', 'Nachweise prüfen')
  if (has('failed') || aggregate === 'failed')
    return historyState('review', 'Nicht abgeschlossen', 'stopped', 'Details ansehen')
  if (has('blocked') || aggregate === 'blocked')
    return historyState('review', 'Vor dem Senden gestoppt', 'stopped', 'Details ansehen')
  if (remaining.length > 0 && statuses.every((status) => [...waitingStates, 'published'].includes(status)))
    return historyState(
      'progress',
      confirmed > 0 ? 'Teilweise bestätigt' : 'Noch nicht gesendet',
      'waiting',
      'Status ansehen',
    )
  return historyState('review', 'Status unbekannt', 'review', 'Status prüfen')
}

/** What the post's record, its slideshow and the plan say, where that goes for all that it has yet to send. */
function ownState(post: PublicationRecord, channels: readonly ChannelEntry[]): HistoryState | null {
  const isUnsent = post.status === 'ready' || post.status === 'scheduled'
  const all = channels.map(([channel]) => ({ channel, state: postState(post, channel) }))
  // A Short goes out after the others, and stays with them.
  const leading = all.filter(
    ({ channel, state }) => !isUnsent || channel !== 'youtube' || (state !== 'planned' && state !== 'missed'),
  )
  const states = (leading.length > 0 ? leading : all).map(({ state }) => state)
  // The others go out with the one that lacks its account.
  if (states.includes('signed-out') || states.includes('exchanged'))
    return historyState('review', 'Braucht dich', 'stopped', 'Details ansehen')
  const [first] = states
  if (!first || states.some((state) => state !== first)) return null
  switch (first) {
    case 'replaced':
      return historyState('history', 'Ersetzt', 'history', 'Verlauf ansehen')
    case 'cancelled':
      return historyState('history', 'Von dir gestoppt', 'history', 'Details ansehen')
    case 'missed':
      return historyState('review', 'Nicht gesendet', 'stopped', 'Neu planen')
    case 'changed':
      return isTimed(post) ? historyState('review', holdWord(post), 'stopped', 'Details ansehen') : null
    case 'abandoned':
      return isTimed(post)
        ? historyState('review', holdWord(post), 'stopped', 'Details ansehen')
        : historyState('history', holdWord(post), 'history', 'Verlauf ansehen')
    case 'posted':
      // Of one that had stopped, nothing is left to send.
      if (!isUnsent) return historyState('history', 'Slides schon gepostet', 'history', 'Details ansehen')
      return isTimed(post)
        ? historyState('review', 'Slides schon gepostet', 'stopped', 'Details ansehen')
        : null
    case 'planned':
      // What its owner only wants to look at again by then doesn't go out by itself.
      return historyState(
        'progress',
        post.scheduleMode === 'review-at-due-time' ? 'Geplant · vor dem Posten bestätigen' : 'Geplant',
        'waiting',
        'Details ansehen',
      )
    case 'waiting':
      return isToBeReviewed(post)
        ? historyState('review', 'Braucht dich', 'stopped', 'Details ansehen')
        : null
    default:
      return null
  }
}

const channelLabels = new Map<unknown, string>([
  ['deleted', 'Als gelöscht gemeldet'],
  ['deletion-unknown', 'Löschstatus ungeklärt'],
  ['upload-ambiguous', 'Upload ungeklärt'],
  ['failed', 'Nicht abgeschlossen'],
  ['reported', 'Manuell gemeldet · Nachweis offen'],
  ['pending-review', 'Angenommen · Plattform prüft'],
  ['scheduled', 'Geplant'],
  ['rendered-waiting-social', 'Video vorbereitet · wartet auf Social-Versuche'],
])

export function publicationChannelLabel(channel: string, state: ChannelRecord = {}): string {
  if (state.status === 'published') return channelHasReceipt(channel, state) ? 'Bestätigt' : 'Nachweis fehlt'
  return channelLabels.get(state.status) ?? projectPublicationChannel(state, channel).status
}

/** The attempts that run or need the user, the latest activity first. */
export function publicationAttentionItems<Item extends PublicationRecord>(
  publications: readonly Item[] = [],
): Item[] {
  const activityAt = ({ updatedAt, createdAt, youtube }: Item) =>
    Math.max(readTime(updatedAt || createdAt), readTime(youtube?.updatedAt || youtube?.createdAt))
  return publications
    .filter((publication) => ['review', 'progress'].includes(publicationHistoryState(publication).group))
    .sort((a, b) => activityAt(b) - activityAt(a))
}
