import { AppError } from '../../src/models/core/app-error.ts'
import type { SlideshowChannelId } from '../../src/models/publishing/channel-capabilities.ts'
import { isStillOut } from '../../src/models/publishing/deletion-state.ts'
import { isSamePost } from '../../src/models/publishing/publication-evidence.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { ChannelState } from '../../src/models/publishing/publication-types.ts'
import { sameChannelAccount, validatePostUrl } from './account-binding.ts'
import type { Delivery, PublicationStore } from './publication-store.ts'

// The last defence against a second post of the same slides to the same account. It asks everything that was ever
// sent, whatever the queue lets through.

type Slides = Pick<Delivery, 'draftId' | 'imageHashes' | 'instagramHashes' | 'drawnHash'>
type Candidate = Slides & Pick<Delivery, 'accountTargets' | 'targets'>

export function sameList(a: readonly string[] | undefined, b: readonly string[] | undefined): boolean {
  return Boolean(
    a?.length && b?.length && a.length === b.length && a.every((value, index) => value === b[index]),
  )
}

/** Whether two publications show the same slides, also when another device drew them or another format was cut. */
export function sameSlides(a: Slides, b: Slides): boolean {
  return (
    sameList(a.imageHashes, b.imageHashes) ||
    sameList(a.instagramHashes, b.instagramHashes) ||
    Boolean(a.drawnHash && a.drawnHash === b.drawnHash && a.draftId === b.draftId)
  )
}

/** Something that put, or may have put, these slides on one of these channels of the same account. */
export function findDelivery(
  deliveries: readonly Delivery[],
  candidate: Candidate,
  channels: readonly SlideshowChannelId[],
  isAllowed: (delivery: Delivery, channel: SlideshowChannelId) => boolean = () => false,
): Delivery | undefined {
  return deliveries.find(
    (delivery) =>
      sameSlides(delivery, candidate) &&
      channels.some(
        (channel) =>
          isStillOut(delivery, channel) &&
          sameChannelAccount(delivery, candidate, channel) &&
          !isAllowed(delivery, channel),
      ),
  )
}

/** Whether a version of the same slideshow is, or may be, in the account that another one would go to. */
function hasVersion(delivery: Delivery, candidate: Candidate, channel: SlideshowChannelId): boolean {
  return (
    Boolean(delivery.draftId) &&
    delivery.draftId === candidate.draftId &&
    isStillOut(delivery, channel) &&
    sameChannelAccount(delivery, candidate, channel)
  )
}

/** Whether a version of its slideshow went since where a post had stopped: it doesn't go on there any more. */
export const isCorrectedSince = (
  publications: PublicationStore,
  stopped: StoredPublication,
  channel: SlideshowChannelId,
): boolean =>
  publications
    .deliveries()
    .some((other) => other.createdAt > stopped.createdAt && hasVersion(other, stopped, channel))

/** Whether a post brought these slides, or another version of them, to the account that they would go to. */
export const wentThere = (delivery: Delivery, candidate: Candidate, channel: SlideshowChannelId): boolean =>
  findDelivery([delivery], candidate, [channel]) !== undefined || hasVersion(delivery, candidate, channel)

/** The images that a channel got. */
export function channelHashes(
  { imageHashes, instagramHashes }: Pick<Delivery, 'imageHashes' | 'instagramHashes'>,
  channel: SlideshowChannelId,
): string[] {
  return (channel === 'instagram' ? instagramHashes : undefined) ?? imageHashes ?? []
}

type ReceiptState = ChannelState &
  Partial<Record<'receiptId' | 'providerReceiptId' | 'providerPostId' | 'postId', string>>

/** What names a channel's post on its platform. */
export function receiptIdOf(state: ReceiptState | undefined): string {
  const { receiptId, providerReceiptId, providerPostId, postId, url } = state ?? {}
  return String(receiptId ?? providerReceiptId ?? providerPostId ?? postId ?? url ?? '')
}

function isProven(delivery: Delivery, channel: SlideshowChannelId): boolean {
  const { status, confirmation, url } = delivery.channels?.[channel] ?? {}
  if (status !== 'published') return false
  if (confirmation !== 'explicit-success' && confirmation !== 'verified-post') return false
  try {
    return Boolean(validatePostUrl(delivery, channel, url, { required: true }))
  } catch {
    return false
  }
}

function isRecreationOf(child: Delivery, parent: Delivery, channel: SlideshowChannelId): boolean {
  return (
    isProven(parent, channel) &&
    child.recreateChannel === channel &&
    child.recreateSourceFingerprint === parent.fingerprint &&
    child.recreateSourceReceiptId === receiptIdOf(parent.channels[channel]) &&
    sameList(child.recreateSourceHashes, channelHashes(parent, channel)) &&
    sameChannelAccount(child, parent, channel)
  )
}

const maxLineage = 32

/** Whether `delivery` is a deleted post that this publication, or one it was made from, puts up again. */
export function isAncestor(
  deliveries: readonly Delivery[],
  publication: Delivery,
  delivery: Delivery,
  channel: SlideshowChannelId,
): boolean {
  let child = publication
  for (let step = 0; step < maxLineage && child.recreateOf; step += 1) {
    const parent = deliveries.find(({ id }) => id === child.recreateOf)
    if (!parent || !isRecreationOf(child, parent, channel)) return false
    if (parent.id === delivery.id) return true
    child = parent
  }
  return false
}

/**
 * The posts that a republish repeats, with what is known of them. The person asked for it with these in mind; one that
 * turns up later, or turns out to be live after all, is not covered.
 */
export function repeatedDeliveries(
  deliveries: readonly Delivery[],
  candidate: Candidate,
  channels: readonly SlideshowChannelId[],
): string[] {
  return deliveries.flatMap((delivery) =>
    channels
      .filter((channel) => wentThere(delivery, candidate, channel))
      .map((channel) => `${delivery.id}:${channel}:${delivery.channels[channel]?.status}`),
  )
}

/** Whether the slides of a republish went out, or may have, since the person asked for it. */
export function isOvertaken(
  deliveries: readonly Delivery[],
  publication: StoredPublication,
  channels: readonly SlideshowChannelId[],
): boolean {
  const { id, republishRepeats } = publication
  const others = deliveries.filter((delivery) => delivery.id !== id)
  return (
    republishRepeats !== undefined &&
    repeatedDeliveries(others, publication, channels).some((post) => !republishRepeats.includes(post))
  )
}

export const olderThanAttempt =
  'Dieser Beitrag ist älter als der Sendeversuch. Wähle den Beitrag, der danach entstanden ist.'

/**
 * Attempts with the same text look alike on the platform, so each post there proves one publication only, and none that
 * was sent after it.
 */
export function assertOwnPost(
  publications: PublicationStore,
  { id, channels }: StoredPublication,
  url: string | null | undefined,
): void {
  const stoodBefore = Object.values(channels ?? {}).some(({ earlierPosts }) =>
    earlierPosts?.some((earlier) => isSamePost(earlier, url)),
  )
  if (stoodBefore) throw new AppError(olderThanAttempt)
  const isThere = ({ status, url: known }: ChannelState) =>
    (status === 'published' || status === 'pending-review') && isSamePost(known, url)
  const isTaken = publications
    .deliveries()
    .some(
      (other) =>
        other.id !== id && !other.deletionReport && Object.values(other.channels ?? {}).some(isThere),
    )
  if (url && isTaken) {
    throw new AppError('Dieser Beitrag ist schon mit einer anderen Veröffentlichung verknüpft.')
  }
}

const isRepublish = ({ republishOf, republishRequestId }: StoredPublication) =>
  Boolean(republishOf && republishRequestId)

/** Whether these channels have, or may have, the slides of a post that wasn't sent there yet. */
export function isPostedElsewhere(
  publications: PublicationStore,
  publication: StoredPublication,
  channels: readonly SlideshowChannelId[],
): boolean {
  const deliveries = publications.deliveries()
  if (isRepublish(publication)) return isOvertaken(deliveries, publication, channels)
  const others = deliveries.filter(({ id }) => id !== publication.id)
  const isDeletedOrigin = (delivery: Delivery, channel: SlideshowChannelId) =>
    isAncestor(deliveries, publication, delivery, channel)
  return findDelivery(others, publication, channels, isDeletedOrigin) !== undefined
}

/** Runs before a claim, for the channels that it will send. */
export function assertNoPriorDelivery(
  publications: PublicationStore,
  publication: StoredPublication,
  channels: readonly SlideshowChannelId[],
): void {
  if (isRepublish(publication)) {
    const isRunning = publications
      .all()
      .some((other) => other.id !== publication.id && isSending(other, publication, channels))
    if (isRunning) {
      throw new AppError(
        'Für diesen Kanal läuft bereits ein anderer Veröffentlichungsversuch. Bitte zuerst seinen Status prüfen.',
        // A planned post waits for its turn.
        { code: 'publisher-busy' },
      )
    }
  }
  if (isPostedElsewhere(publications, publication, channels)) {
    throw new AppError('Diese Slides wurden bereits gesendet oder gemeldet. Kein doppelter Versand.')
  }
}

/** Another attempt that sends, or will by itself. A preview that merely waits is checked when it is claimed. */
function isSending(
  other: StoredPublication,
  publication: StoredPublication,
  channels: readonly SlideshowChannelId[],
): boolean {
  return (
    ['preparing', 'scheduled', 'publishing'].includes(other.status) &&
    sameSlides(other, publication) &&
    channels.some((channel) => other.channels?.[channel] && sameChannelAccount(other, publication, channel))
  )
}
