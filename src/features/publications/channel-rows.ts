/*
 * Turns a listed publication into one row per channel and derives from the rows what is said of
 * the attempt: summary, counts, address, format and account. resultRows comes first, since the
 * functions below it work on its rows, some together with the publication they were made from. A
 * planned time, address or handle that can't be given comes back as an empty string.
 */
import { republishChannels } from '../../clients/publication-recovery.ts'
import type { TextValues } from '../../locales/translate.ts'
import { slotTime } from '../../models/planning/slot-time.ts'
import type { ListedChannel, ListedPublication } from '../../models/publishing/listed-publication.ts'
import { PUBLICATION_ORDER } from '../../models/publishing/publication-copy.ts'
import {
  channelHasReceipt,
  isCanonicalPlatformPostUrl,
  isYoutubeShortAddress,
} from '../../models/publishing/publication-evidence.ts'
import { publicationDisplayChannels } from '../../models/publishing/publication-history.ts'
import {
  type ChannelRow,
  type PublicationSummary,
  projectPublicationChannel,
  projectPublicationSummary,
} from '../../models/publishing/publication-state.ts'
import { publicationChannelStatus } from '../../models/status/publication-status.ts'
import type { StatusRecord } from '../../models/status/status-types.ts'

/** One channel of an attempt, with everything that is said about it. */
export interface ResultRow {
  channel: string
  name: string
  /**
   * The channel's record as listed, or a 'not-selected' one made up for a channel that could still
   * be posted to.
   */
  state: ListedChannel
  /**
   * Carries the confirmation and the status text on which the counts and the address depend.
   */
  projection: ChannelRow
  /** Null for a channel that is not part of the attempt. */
  status: StatusRecord | null
}

/**
 * An unknown channel is called by its key.
 */
export const resultChannelName = (channel: string): string =>
  ({ tiktok: 'TikTok', instagram: 'Instagram', youtube: 'YouTube Short' })[channel] ?? channel

/** When a planned post goes out, or is looked at again; empty for any other. */
export function plannedFor(
  { status, scheduledAt }: ListedPublication,
  t: (german: string, values: TextValues) => string,
): string {
  // A missing or unreadable time gives an invalid date, whose getTime is NaN, and so ends as an
  // empty string below.
  const time = new Date(scheduledAt ?? '')
  if (status !== 'scheduled' || Number.isNaN(time.getTime())) return ''
  return t('Für {when}', { when: slotTime(time) })
}

/** The attempt's channels, and those that could still be posted to. */
export function resultRows(job: ListedPublication): ResultRow[] {
  // The attempt's own channels go in first, so a channel that can be repeated keeps its real state
  // and isn't overwritten as not selected.
  const states = new Map<string, ListedChannel>(publicationDisplayChannels(job))
  for (const channel of republishChannels(job)) {
    if (!states.has(channel)) states.set(channel, { status: 'not-selected', deletionState: 'current' })
  }
  // This list sets the order of the rows, and a channel that isn't in it gets none.
  return [...PUBLICATION_ORDER, 'youtube'].flatMap((channel) => {
    const state = states.get(channel)
    if (!state) return []
    return [
      {
        channel,
        name: resultChannelName(channel),
        state,
        projection: projectPublicationChannel(state, channel, job),
        status: publicationChannelStatus(state, channel, job),
      },
    ]
  })
}

export function resultSummary(job: ListedPublication, rows: readonly ResultRow[]): PublicationSummary {
  const stateOf = new Map(rows.map(({ channel, state }) => [channel, state]))
  // A publication holds YouTube beside its channels, so it is taken out of the map and passed on
  // its own, or as null where there is no such row.
  const youtube = stateOf.get('youtube') ?? null
  stateOf.delete('youtube')
  return projectPublicationSummary({ ...job, channels: Object.fromEntries(stateOf), youtube })
}

/** How many channels are live, are to be checked, and failed. What its platform has yet to confirm isn't live. */
export function resultCounts(rows: readonly ResultRow[]) {
  // A row without a status gives an empty string, which matches no state, so it isn't counted.
  const count = (...states: string[]) =>
    rows.filter(({ status }) => states.includes(status?.state ?? '')).length
  const withPlatform = rows.filter(
    ({ status, projection }) => status?.state === 'succeeded' && !projection.confirmed,
  ).length
  // With three succeeded rows, one of them unconfirmed, and one that needs you, live is 2, toCheck
  // is 2 and withPlatform is 1. withPlatform is already part of toCheck and must not be added
  // again.
  return {
    live: count('succeeded') - withPlatform,
    toCheck: count('needs-you', 'uncertain') + withPlatform,
    failed: count('failed'),
    withPlatform,
  }
}

/** The address of a post that is really there. */
export function livePostAddress({ channel, state, projection }: ResultRow): string {
  const address = state.url || state.videoUrl || ''
  // A post that was deleted, or whose deletion state is anything but current, gets no link even if
  // its address is known.
  if (state.deletionState !== 'current') return ''
  if (channel === 'youtube') {
    const isUp =
      channelHasReceipt(channel, state) ||
      ['processing', 'uploaded'].includes(state.status ?? '') ||
      state.issue?.code === 'hidden-short'
    return isUp && isYoutubeShortAddress(address) ? address : ''
  }
  // These are the German texts of the projection, compared literally: if their wording changes
  // there, the links vanish here.
  const isAccepted = ['Bestätigt', 'Angenommen · Prüfung läuft'].includes(projection.status)
  return isAccepted && isCanonicalPlatformPostUrl(address, channel) ? address : ''
}

/** How the channel showed the slides: its format and its frame. */
export function formatOf(
  job: ListedPublication,
  { channel, state }: ResultRow,
): { name: string; aspect: string } {
  const isReel = channel === 'instagram' && (job.instagramMediaType === 'reel' || state.mediaType === 'reel')
  const name =
    channel === 'youtube' ? 'Short' : channel === 'tiktok' ? 'Slideshow' : isReel ? 'Reel' : 'Karussell'
  const { width, height } = job.platformPreviews?.[channel] ?? {}
  // Without a usable size, a zero included, Instagram's carousel counts as 4:5 and the rest as
  // 9:16.
  if (!width || !height) return { name, aspect: channel === 'instagram' && !isReel ? '4:5' : '9:16' }
  // Multiplying crosswise compares whole numbers: 1080 × 1350 gives 5400 on both sides, so 4:5,
  // and 1080 × 1920 gives 17280 twice, so 9:16. A square of 1080 fits neither and is shown as its
  // size.
  if (width * 5 === height * 4) return { name, aspect: '4:5' }
  return { name, aspect: width * 16 === height * 9 ? '9:16' : `${width} × ${height}` }
}

export function accountOf(
  job: ListedPublication,
  { channel, state }: ResultRow,
): { profileId: string; handle: string } {
  const target = job.accountTargets?.[channel]
  const { accountTarget } = state
  const handle =
    target?.expectedHandle ||
    target?.handle ||
    accountTarget?.expectedHandle ||
    accountTarget?.handle ||
    state.handle ||
    ''
  return {
    profileId: target?.profileId || state.profileId || '',
    handle: handle && `@${handle.replace(/^@/, '')}`,
  }
}
