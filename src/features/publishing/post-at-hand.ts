import { SLIDESHOW_CHANNELS } from '../../models/publishing/channel-capabilities.ts'
import { isAllDeleted } from '../../models/publishing/deletion-state.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import {
  channelsAnew,
  isOutdated,
  isReplaced,
  mayShareAccount,
  type PostState,
  postState,
  renewal,
} from '../../models/publishing/post-steps.ts'
import { channelsWithShort } from '../../models/publishing/publication-evidence.ts'
import { publicationStatus } from '../../models/status/publication-status.ts'

// Which earlier post is this the new version of? Whoever begins one from an earlier post, by its button or on its page,
// names it. Else it is the next planned one that can't go out any more as it is. Time, accounts and format follow.

/** What a new version is begun from. */
export interface Begun {
  post: ListedPublication
  /** Where its owner has just said that they deleted it. */
  deletedFrom?: readonly string[] | undefined
  /** That one could still go out as it was then. Whatever is typed since, this remains another post. */
  isBeside?: boolean
}

/** What the post at hand takes over from earlier ones of its slideshow. */
export interface PostAtHand
  extends Pick<ListedPublication, 'accountTargets' | 'youtubeChannelId' | 'instagramMediaType'> {
  /** Names the earlier post whose new version it is, or beside which it is to go out, if any. */
  purpose: string | null
  /** Channels on which it goes where an earlier post does, whatever was chosen for another one. */
  renewed: readonly string[]
  /** For when it is meant; null for now. */
  time: string | null
  /** When the post was made whose accounts these are, if nothing but one that was taken back hands them on. */
  takenBackFrom: string | null
}

const slotOf = ({ planned }: ListedPublication) => Date.parse(planned?.slotAt ?? '')

/** The planned posts of a slideshow that wait for their new version, the next one first: each has a time of its own. */
export const editedPlans = (
  publications: readonly ListedPublication[],
  draftId: string | null,
): readonly ListedPublication[] =>
  publications
    .filter((post) => draftId !== null && post.draftId === draftId && post.planned && isOutdated(post))
    .sort((one, other) => slotOf(one) - slotOf(other))

/**
 * Whether an edited plan still waits for its new version beside another post of its slideshow. Whoever has given the same
 * channel another account since may not want it any more. What had gone out before it was planned says nothing of it.
 */
const isStillWanted = (edited: ListedPublication, { channels, startedAt }: ListedPublication): boolean =>
  Boolean(startedAt && startedAt < (edited.createdAt ?? '')) ||
  Object.keys(edited.channels ?? {}).some((channel) => !channels?.[channel])

/** It was prepared for a time, and has none yet: whoever comes back finds that, and no button that sends at once. */
export const lacksItsTime = ({ status, startedAt, wantedAt }: ListedPublication): boolean =>
  status === 'ready' && !startedAt && Boolean(wantedAt)

/** The post whose new version was wished for, unless it has gone out, or a newer one has taken its place since. */
export const wishedPost = (
  publications: readonly ListedPublication[],
  id: string | null,
): ListedPublication | undefined =>
  publications.find(
    (post) => post.id === id && !post.trashedAt && (post.status === 'ready' || post.status === 'scheduled'),
  )

/** What the publishing panel is open for. */
export interface Asked {
  draftId: string | null
  /** A time from the plan. */
  planAt: string | null
  /** The planned post whose new version is wished for. */
  renews: string | null
  /** Whether its person has left an attempt behind for a new one. */
  isAside: (post: ListedPublication) => boolean
}

/** An attempt that its person has left behind for a new one, as it stood, and in which opening of the panel. */
export interface Left {
  post: ListedPublication
  leftIn: number
}

/** Somebody knows that it is there. */
const isThere: readonly PostState[] = ['review', 'manual', 'confirmed']

/** Whether a post is known to be live by now on one of these channels, where it wasn't before. */
const turnedUp = (post: ListedPublication, before: ListedPublication, channels: readonly string[]): boolean =>
  channels.some(
    (channel) => isThere.includes(postState(post, channel)) && !isThere.includes(postState(before, channel)),
  )

/**
 * Whoever comes back sees what goes out at its time, and what was sent since they left it. Sent anew, as from a phone,
 * or found to be live where the next post goes, it is news at once: that one would go out beside it.
 */
export const isLeftAside = (
  present: ListedPublication,
  left: readonly Left[],
  { opening, channels }: { opening: number; channels: readonly string[] },
): boolean =>
  left.some(
    ({ post, leftIn }) =>
      present.id === post.id &&
      present.startedAt === post.startedAt &&
      !turnedUp(present, post, channels) &&
      (leftIn === opening ||
        present.status === 'published' ||
        (present.status !== 'scheduled' && present.status === post.status)),
  )

/** It is live, or goes out at its time. */
function needsNobody(post: ListedPublication): boolean {
  const { state } = publicationStatus(post).status
  return state === 'succeeded' || (state === 'waiting' && post.status === 'scheduled')
}

/** A waiting repetition of an earlier version may still go out as it is, from its own page. */
const isPast = (post: ListedPublication): boolean =>
  isOutdated(post) || Boolean(post.status === 'ready' && post.republishOf && post.isEarlierVersion)

const isInView = (post: ListedPublication, { draftId, isAside }: Asked): boolean =>
  draftId !== null && post.draftId === draftId && !post.trashedAt && !isAllDeleted(post) && !isAside(post)

/**
 * The post whose page the panel opens with; null for the form. One that shows an earlier version of the slideshow stands in
 * nobody's way to the present one.
 */
export function postInFront(
  publications: readonly ListedPublication[],
  asked: Asked,
): ListedPublication | null {
  const { draftId, planAt, renews } = asked
  const own = publications.find((post) => isInView(post, asked) && !isPast(post))
  if (!own || lacksItsTime(own)) return null
  // Whoever asks for a planned post's new version gets that, whatever else needs them. What is being sent shows first.
  if (wishedPost(publications, renews) && own.status !== 'publishing') return null
  // Whoever comes to plan finds the time, and not a post that can only be sent at once, or is planned for another account.
  const isUnsent = (own.status === 'ready' || own.status === 'scheduled') && !own.startedAt
  if (planAt !== null && isUnsent) return null
  const [edited] = editedPlans(publications, draftId)
  // A Short that was left behind has no time to keep.
  const mayWait = needsNobody(own) || own.status === 'youtube-only'
  return edited && (planAt !== null || isStillWanted(edited, own)) && mayWait ? null : own
}

/** What follows the post that is shown, now that there is news; null for the form. Else only its person turns to another. */
export function shownNext(
  last: ListedPublication,
  publications: readonly ListedPublication[],
  { asked, own, news }: Record<'own' | 'news', ListedPublication | null> & { asked: Asked },
): ListedPublication | null {
  const present = publications.find(({ id }) => id === last.id) ?? last
  // Of an edit right before the panel was opened, the list hears later: a planned post waits for its new version. Whoever
  // looks at an earlier post on purpose goes on reading.
  const isEdited = present.isEarlierVersion && !last.isEarlierVersion
  if (isEdited && !own && needsNobody(last) && isInView(present, asked)) return null
  // Of an attempt that its person has made just now, only the id is known.
  if (!isPast(present) || isPast(last) || !last.status) return present
  // Another window or a phone has planned it anew. Edited meanwhile, its new version is what is to be published.
  return isReplaced(present) ? own : news
}

const isWaiting = ({ status }: ListedPublication) => status === 'ready' || status === 'scheduled'

/**
 * The post that the next one is begun from, and those that it repeats: what was sent again on some channels is out there,
 * and the earlier one may still lack the others.
 */
function withRepeated(
  post: ListedPublication,
  publications: readonly ListedPublication[],
): ListedPublication[] {
  // One that still waits has the channels that were chosen for it.
  const sourceId = isWaiting(post) ? undefined : (post.republishOf ?? post.recreateOf)
  const source = publications.find(({ id, trashedAt }) => id === sourceId && !trashedAt)
  return source ? [post, ...withRepeated(source, publications)] : [post]
}

/** Where its owner has just deleted one, they speak of that one alone. */
const earlierOf = (
  { post, deletedFrom }: Begun,
  publications: readonly ListedPublication[],
): ListedPublication[] => (deletedFrom ? [post] : withRepeated(post, publications))

/** Where nothing of an earlier post is out. Of each channel, the last attempt there tells, to whichever account it went. */
function freeChannels(begun: Begun, publications: readonly ListedPublication[]): readonly string[] {
  const told = new Set<string>()
  return earlierOf(begun, publications).flatMap((post) => {
    const free = channelsAnew(post, publications, begun.deletedFrom).filter((channel) => !told.has(channel))
    for (const [channel] of channelsWithShort(post)) told.add(channel)
    return free
  })
}

/** Where the next post goes that is begun from another one; none where its owner has to choose. */
export function channelsBegun(begun: Begun, publications: readonly ListedPublication[]): readonly string[] {
  const free = freeChannels(begun, publications)
  // Where it is out, it is the new version of a planned one.
  const next = free.length === 0 && editedPlans(publications, begun.post.draftId ?? null)[0]
  return next ? (renewal(next).channels ?? []) : free
}

export function postAtHand(
  publications: readonly ListedPublication[],
  { draftId, begun, channels }: { draftId: string | null; begun: Begun | null; channels: readonly string[] },
): PostAtHand {
  const own = publications.filter((post) => draftId !== null && post.draftId === draftId && !post.trashedAt)
  const edited = editedPlans(publications, draftId)
  // One that was just prepared or planned may not stand in the list yet.
  const known = begun && { ...begun, post: own.find(({ id }) => id === begun.post.id) ?? begun.post }
  const from = known ? earlierOf(known, publications) : []
  /** Where it is out, a planned one may wait for its new version. */
  const free = known ? freeChannels(known, publications) : []
  const unplanned = own.filter(lacksItsTime).slice(0, 1)
  // The new version itself may have been refused its time a moment ago.
  const last = own.find((post) => !lacksItsTime(post) || isOutdated(post))
  // Its owner has taken its time or the post itself back, as to correct it.
  const isTakenBack = last && (isAllDeleted(last) || (!last.startedAt && isOutdated(last)))

  const waiting = [...edited, ...from]
  const others = [...unplanned, ...(isTakenBack ? [last] : [])]
  const inTurn = (channel: string) => [...(free.includes(channel) ? from : []), ...waiting, ...others]
  const targets = SLIDESHOW_CHANNELS.flatMap((channel) => {
    const target = inTurn(channel).find((post) => post.accountTargets?.[channel])?.accountTargets?.[channel]
    return target ? [[channel, target] as const] : []
  })

  const isForAnother = (post: ListedPublication) => {
    const shared = free.filter((channel) => post.channels?.[channel])
    const isSame = (channel: string) =>
      from.slice(0, 1).some((begunFrom) => mayShareAccount(post, begunFrom, channel))
    return shared.length > 0 && !shared.some(isSame)
  }
  const next = edited.find(
    (post) => channels.some((channel) => post.channels?.[channel]) && !isForAnother(post),
  )
  const [earlier] = [...(free.length > 0 ? from : []), ...waiting]
  const isBeside = begun?.isBeside && earlier?.id === begun.post.id
  return {
    accountTargets: Object.fromEntries(targets),
    youtubeChannelId: inTurn('youtube').find(({ youtubeEnabled }) => youtubeEnabled)?.youtubeChannelId,
    // Whoever looks at the new version of a reel wants a reel.
    instagramMediaType: [...inTurn('instagram'), ...own].find((post) => post.channels?.instagram)
      ?.instagramMediaType,
    purpose: earlier ? `${isBeside ? 'beside' : 'renews'} ${earlier.id}` : null,
    renewed: waiting.flatMap((post) => channelsWithShort(post).map(([channel]) => channel)),
    time: next?.planned?.slotAt ?? unplanned[0]?.wantedAt ?? null,
    takenBackFrom: (isTakenBack && waiting.length + others.length === 1 && last.createdAt) || null,
  }
}
