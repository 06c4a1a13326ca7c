import { AppError } from '../../src/models/core/app-error.ts'
import type { SlideshowChannelId } from '../../src/models/publishing/channel-capabilities.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { ChannelState } from '../../src/models/publishing/publication-types.ts'
import { sameChannelAccount, validatePostUrl } from './account-binding.ts'
import type { Delivery, PublicationStore } from './publication-store.ts'

// The last defence against a second post of the same slides to the same account. It asks everything that was ever
// sent, whatever the queue lets through.

/** States in which a post is, or may be, on the platform. */
const deliveredStates: readonly unknown[] = [
  'published',
  'submitting',
  'publishing',
  'pending-review',
  'uncertain',
  'reported',
]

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
      !delivery.deletionReport &&
      sameSlides(delivery, candidate) &&
      channels.some(
        (channel) =>
          deliveredStates.includes(delivery.channels?.[channel]?.status) &&
          sameChannelAccount(delivery, candidate, channel) &&
          !isAllowed(delivery, channel),
      ),
  )
}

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

/** Runs before a claim, for the channels that it will send. */
export function assertNoPriorDelivery(
  publications: PublicationStore,
  publication: StoredPublication,
  channels: readonly SlideshowChannelId[],
): void {
  if (publication.republishOf && publication.republishRequestId) {
    const running = publications
      .all()
      .some((other) => other.id !== publication.id && isSending(other, publication, channels))
    if (!running) return
    throw new AppError(
      'Für diesen Kanal läuft bereits ein anderer Veröffentlichungsversuch. Bitte zuerst seinen Status prüfen.',
    )
  }
  const deliveries = publications.deliveries()
  const others = deliveries.filter(({ id }) => id !== publication.id)
  const isDeletedOrigin = (delivery: Delivery, channel: SlideshowChannelId) =>
    isAncestor(deliveries, publication, delivery, channel)
  if (findDelivery(others, publication, channels, isDeletedOrigin)) {
    throw new AppError('Diese Slides wurden bereits gesendet oder gemeldet. Kein doppelter Versand.')
  }
}

/** Posting again is what a republish is for, but never beside another attempt that may still send. */
function isSending(
  other: StoredPublication,
  publication: StoredPublication,
  channels: readonly SlideshowChannelId[],
): boolean {
  const { status } = other
  const isRunning = ['preparing', 'scheduled', 'publishing'].includes(status)
  const isStopped = status === 'blocked' || status === 'uncertain'
  return (
    sameSlides(other, publication) &&
    channels.some((channel) => {
      const state = other.channels?.[channel]?.status
      const isOpen = !isStopped && (state === 'ready' || state === 'submitting')
      return state !== undefined && (isRunning || isOpen) && sameChannelAccount(other, publication, channel)
    })
  )
}
