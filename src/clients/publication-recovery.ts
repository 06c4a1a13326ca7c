import { AppError, messageOf } from '../models/core/app-error.ts'
import type { JsonRecord } from '../models/core/json.ts'
import { accountHandle } from '../models/publishing/account-handle.ts'
import { refuseAfterSleep } from '../models/publishing/asked-hours-ago.ts'
import { CONFIRMATIONS } from '../models/publishing/confirmations.ts'
import { isStillOut } from '../models/publishing/deletion-state.ts'
import type { ListedPublication } from '../models/publishing/listed-publication.ts'
import {
  channelSteps,
  isOvertaken,
  type PostState,
  postState,
  settledSince,
} from '../models/publishing/post-steps.ts'
import type { InstagramMediaType } from '../models/publishing/preview-targets.ts'
import { isStoppedOnceMade } from '../models/publishing/publication-evidence.ts'
import type { AccountTarget } from '../models/publishing/publication-types.ts'
import { type PublishNative as Publish, startPublication } from './start-publication.ts'

// Two ways on from a stored publication: a channel that was never sent goes on, or everything is posted anew. The
// service decides what may be sent; here its answers are compared with what was asked before anything starts.

/** These prove that sending never began. */
const unsentStatuses = ['ready', 'blocked']
const activeStatuses = [
  'preparing',
  'publishing',
  'submitting',
  'rendering',
  'rendered-waiting-social',
  'uploading',
  'uploaded',
  'processing',
]
const endedStatuses = [
  'published',
  'uncertain',
  'reported',
  'blocked',
  'failed',
  'pending-review',
  'deleted',
  'deletion-unknown',
  'youtube-only',
]
const channelOrder = ['tiktok', 'instagram', 'youtube']

type Publication = ListedPublication | null | undefined
export type AccountTargets = Readonly<Partial<Record<string, AccountTarget>>>

export const brandOf = (publication: Pick<ListedPublication, 'workspaceId'> | null | undefined): string =>
  publication?.workspaceId || 'main'

export function canResumePublicationChannel(
  publication: Publication,
  channel: string,
  workspaceId: string,
): boolean {
  return (
    Boolean(publication?.id && publication.fingerprint) &&
    brandOf(publication) === (workspaceId || 'main') &&
    channelSteps(publication ?? {}, channel).includes('continue')
  )
}

export interface ResumeRequest {
  workspaceId: string
  fingerprint: string
  channels: string[]
  confirm: string
  instagramMusicOptional: true
  disclosureMode: 'label'
}

export function resumePublicationRequest(
  publication: Publication,
  channel: string,
  workspaceId: string,
): ResumeRequest | null {
  if (!canResumePublicationChannel(publication, channel, workspaceId)) return null
  return {
    workspaceId: workspaceId || 'main',
    fingerprint: String(publication?.fingerprint),
    channels: [channel],
    confirm: CONFIRMATIONS.resume,
    instagramMusicOptional: true,
    disclosureMode: 'label',
  }
}

/** The service's answer, if it is what was asked for. Anything else must not reach a platform. */
export function validateResumedPublication(
  answer: Publication,
  source: ListedPublication,
  channel: string,
  workspaceId: string,
): ListedPublication {
  const isExpected =
    answer?.id === source.id &&
    answer.fingerprint === source.fingerprint &&
    (answer.workspaceId || workspaceId || 'main') === (workspaceId || 'main') &&
    answer.status === 'ready' &&
    Boolean(answer.reviewToken) &&
    answer.resumeChannels?.join() === channel &&
    unsentStatuses.includes(answer.channels?.[channel]?.status ?? '')
  if (isExpected) return answer
  throw new AppError('Der gespeicherte Auftrag hat sich geändert. Bitte den aktuellen Status prüfen.')
}

/** Channels that can be posted to again, narrowed to those asked for. */
export function republishChannels(
  publication: Publication,
  requested?: readonly string[] | string,
): string[] {
  return channelOrder.filter((channel) => {
    const isOffered =
      publication?.republishAvailableChannels?.includes(channel) ||
      (channel === 'youtube' ? publication?.youtubeEnabled === true : publication?.channels?.[channel])
    if (!isOffered) return false
    return typeof requested === 'string' ? requested === channel : (requested?.includes(channel) ?? true)
  })
}

export interface RepublishAvailability {
  channels: string[]
  visible: boolean
  disabled: boolean
}

export function republishAvailability(
  publication: Publication,
  requested: readonly string[] | string | undefined,
  workspaceId: string,
): RepublishAvailability {
  const channels = republishChannels(publication, requested)
  const stateOf = (channel: string) =>
    channel === 'youtube' ? publication?.youtube : publication?.channels?.[channel]
  const isActive = [publication, ...channels.map(stateOf)].some(
    (state) => activeStatuses.includes(state?.status ?? '') && !isStoppedOnceMade(state ?? {}),
  )
  const hasEnded = Boolean(publication?.deletionReport) || endedStatuses.includes(publication?.status ?? '')
  return {
    channels,
    visible:
      Boolean(publication?.id && publication.fingerprint && channels.length > 0) && (hasEnded || isActive),
    disabled: isActive || brandOf(publication) !== (workspaceId || 'main'),
  }
}

const maybeLive: readonly PostState[] = [
  'checking',
  'review',
  'sending',
  'preparing',
  'rendering',
  'unknown',
  'manual',
]
const isOut = (state: PostState) => state === 'confirmed' || maybeLive.includes(state)

/** Whoever drew them: two devices make other pictures of the same slides. */
function showSameSlides(a: ListedPublication, b: ListedPublication): boolean {
  const hashes = a.imageHashes?.join()
  return (
    (Boolean(hashes) && hashes === b.imageHashes?.join()) ||
    (a.drawnHash !== undefined && a.drawnHash === b.drawnHash && a.draftId === b.draftId)
  )
}

/** Where the slides of a post stand on a channel, by every attempt that showed them. */
const statesOn = (post: ListedPublication, channel: string, posts: readonly ListedPublication[]) =>
  [post, ...posts.filter((other) => other.id !== post.id && showSameSlides(other, post))].map((one) =>
    postState({ ...one, trashedAt: null }, channel),
  )

/** Whether another attempt has brought the slides to a channel that this one left out or open, or was deleted from. */
export const isLiveElsewhere = (
  post: ListedPublication,
  channel: string,
  posts: readonly ListedPublication[],
): boolean =>
  (['inactive', 'historical'].includes(postState(post, channel)) ||
    settledSince(post, posts).includes(channel)) &&
  statesOn(post, channel, posts).includes('confirmed')

/** Whether a post may be out there without anybody knowing: posting again could double it. */
export function mayBeLiveUnseen(
  publication: Publication,
  channel: string,
  posts: readonly ListedPublication[] = [],
): boolean {
  if (!publication) return false
  return statesOn(publication, channel, posts).some((state) => maybeLive.includes(state))
}

interface DrawnSlides {
  draftId: string | null
  drawnHash: string
  accountTargets: AccountTargets | null
  /** Where a Short would go that is made of the slides. */
  youtubeChannelId?: string
}

const postsWith = ({ draftId, drawnHash }: DrawnSlides, posts: readonly ListedPublication[]) =>
  posts.filter((post) => post.draftId === draftId && post.drawnHash === drawnHash)

/** The post whose Short shows the slides on that channel, or may. With other music, YouTube would get another one. */
export const shortWithSlides = (drawn: DrawnSlides, posts: readonly ListedPublication[]) =>
  postsWith(drawn, posts).find(
    (post) =>
      drawn.youtubeChannelId &&
      post.youtubeChannelId === drawn.youtubeChannelId &&
      isOut(postState({ ...post, trashedAt: null }, 'youtube')),
  )

/** The channels of these accounts that have, or may have, slides that look so: they get them a second time never. */
export function channelsWithSlides(drawn: DrawnSlides, posts: readonly ListedPublication[]): string[] {
  const { accountTargets } = drawn
  const handleIn = (targets: ListedPublication['accountTargets'], channel: string) =>
    accountHandle(targets?.[channel]?.expectedHandle)
  const same = postsWith(drawn, posts)
  const isThere = (post: ListedPublication, channel: string) =>
    isStillOut(post, channel) && handleIn(post.accountTargets, channel) === handleIn(accountTargets, channel)
  const taken = Object.keys(accountTargets ?? {}).filter((channel) =>
    same.some((post) => isThere(post, channel)),
  )
  return shortWithSlides(drawn, posts) ? [...taken, 'youtube'] : taken
}

/** Those of them that may lack the slides: of no post that shows them is it known. */
export function unclearChannels(drawn: DrawnSlides, posts: readonly ListedPublication[]): string[] {
  return channelsWithSlides(drawn, posts).filter((channel) => {
    const states = postsWith(drawn, posts).map((post) => postState({ ...post, trashedAt: null }, channel))
    return states.filter(isOut).every((state) => state === 'unknown' || state === 'manual')
  })
}

/**
 * The names under which logins have posted slides that look so. Each may be the account's own of before, or that of
 * another one: only its owner knows.
 */
export function earlierNames(
  { draftId, drawnHash, accountTargets }: DrawnSlides,
  posts: readonly ListedPublication[],
): Record<string, string> {
  const names = Object.entries(accountTargets ?? {}).flatMap(([channel, target]) => {
    const earlier = posts.find(
      (post) =>
        post.draftId === draftId &&
        post.drawnHash === drawnHash &&
        post.accountTargets?.[channel]?.profileId === target?.profileId &&
        isStillOut(post, channel),
    )
    const name = accountHandle(earlier?.accountTargets?.[channel]?.expectedHandle)
    return name && name !== accountHandle(target?.expectedHandle) ? [[channel, name]] : []
  })
  return Object.fromEntries(names)
}

/** What is ticked at first when somebody posts again: what lacks its post, and nothing that is live or may be. */
export function preselectedRepublishChannels(
  publication: Publication,
  posts: readonly ListedPublication[] = [],
): string[] {
  if (!publication) return []
  // A corrected version has gone where it is "posted".
  const isLacking = (channel: string) => !['inactive', 'posted'].includes(postState(publication, channel))
  // A new attempt with the same slides that came to nothing, too, took nobody's place.
  const rivals = (channel: string) =>
    posts.filter((post) => !showSameSlides(post, publication) || postState(post, channel) === 'planned')
  return republishChannels(publication).filter(
    (channel) =>
      isLacking(channel) &&
      !statesOn(publication, channel, posts).some(isOut) &&
      // Its corrected version is planned there, or on its way.
      !isOvertaken(publication, rivals(channel), [channel]),
  )
}

interface PublishNative extends Publish {
  /** On a phone the computer prepares and sends. */
  __mobileAccessShim?: boolean
  prepareAndPublishPublication?: (request: JsonRecord) => Promise<unknown>
}

interface RepublishDispatch {
  source: ListedPublication
  channels: readonly string[]
  /** The same one again after a lost answer: nothing is then posted twice. */
  requestId: string
  /** What its person chose by. */
  knownUntil?: number | undefined
  /** When they pressed: their device may have slept since, while it looked at the accounts. */
  askedAt?: number | undefined
  workspaceId: string
  instagramMediaType?: InstagramMediaType
  accountTargets?: AccountTargets | null
  /** Where the Short goes, if not to its own channel. */
  youtubeChannelId?: string | undefined
  request: (path: string, body: JsonRecord) => Promise<unknown>
  publishNative?: PublishNative
  /** Whether the brand and the selection are still on screen. */
  isCurrent: () => boolean
}

const sameSet = (a: readonly string[], b: readonly string[]) => [...a].sort().join() === [...b].sort().join()

/** Posts a reviewed publication again, as an attempt of its own. */
export async function dispatchRepublish({
  source,
  channels,
  requestId,
  knownUntil,
  askedAt = Date.now(),
  workspaceId,
  instagramMediaType = 'carousel',
  accountTargets,
  youtubeChannelId,
  request,
  publishNative,
  isCurrent,
}: RepublishDispatch): Promise<ListedPublication> {
  const assertScope = () => {
    if (brandOf(source) === (workspaceId || 'main') && isCurrent()) return
    throw new AppError(
      'Die Marke wurde gewechselt. Öffne den gespeicherten Versuch bei der ursprünglichen Marke.',
    )
  }
  assertScope()
  const usesInstagram = channels.includes('instagram')
  const input = {
    fingerprint: source.fingerprint,
    channels: [...channels],
    requestId,
    confirm: CONFIRMATIONS.republish,
    contentReviewed: true,
    ...(knownUntil && { knownUntil }),
    ...(usesInstagram && { instagramMediaType }),
    ...(youtubeChannelId && { youtubeChannelId }),
    ...(accountTargets && { accountTargets }),
  }
  if (publishNative?.__mobileAccessShim && publishNative.prepareAndPublishPublication) {
    const accepted = await publishNative.prepareAndPublishPublication({
      republish: { sourceId: source.id, input },
      workspaceId,
      askedAt,
    })
    assertScope()
    return accepted as ListedPublication
  }

  refuseAfterSleep(askedAt)
  const path = `publications/${encodeURIComponent(source.id)}/republish`
  const occurrence = (await request(path, input)) as ListedPublication
  assertScope()
  const isExpected =
    Boolean(occurrence?.id && occurrence.fingerprint) &&
    occurrence.republishOf === source.id &&
    occurrence.republishRequestId === requestId &&
    occurrence.republishSourceFingerprint === source.fingerprint &&
    brandOf(occurrence) === (workspaceId || 'main') &&
    sameSet(occurrence.republishChannels ?? [], channels) &&
    (!usesInstagram || (occurrence.instagramMediaType ?? 'carousel') === instagramMediaType)
  if (!isExpected) {
    throw new AppError(
      'Der gespeicherte Versuch passt nicht zu deiner Auswahl. Es wurde kein Upload gestartet.',
    )
  }
  if (channels.join() === 'youtube') return startShort(occurrence, request)
  // The same request was answered before, and its send has begun or ended.
  if (occurrence.status !== 'ready') return occurrence
  try {
    return await handOver(occurrence, workspaceId, publishNative)
  } catch (cause) {
    // It is stored, and goes on from its own page.
    const { code } = cause instanceof AppError ? cause : {}
    throw new AppError(messageOf(cause), { code, cause, details: { publicationId: occurrence.id } })
  }
}

async function startShort(
  occurrence: ListedPublication,
  request: RepublishDispatch['request'],
): Promise<ListedPublication> {
  const short = (await request(`publications/${encodeURIComponent(occurrence.id)}/youtube-start`, {
    fingerprint: occurrence.fingerprint,
    confirm: CONFIRMATIONS.startYoutube,
  })) as ListedPublication['youtube']
  if (short?.publicationId !== occurrence.id) {
    throw new AppError('Der YouTube-Status gehört nicht zu diesem Versuch.')
  }
  return { ...occurrence, youtube: short }
}

async function handOver(
  occurrence: ListedPublication,
  workspaceId: string,
  publishNative: PublishNative | undefined,
): Promise<ListedPublication> {
  if (!occurrence.reviewToken) {
    throw new AppError('Die Freigabe des gespeicherten Versuchs fehlt. Es wurde kein Upload gestartet.')
  }
  if (!publishNative) {
    throw new AppError('Öffne Radarez auf deinem Mac, um den gespeicherten Versuch zu starten.')
  }
  const started = await startPublication(publishNative, sendRequest(occurrence, workspaceId))
  if (started?.status !== 'publishing' || started.publicationId !== occurrence.id) {
    throw new AppError(
      'Der Start konnte nicht bestätigt werden. Prüfe den gespeicherten Versuch; ein neuer Klick verwendet denselben Auftrag.',
    )
  }
  return { ...occurrence, status: 'publishing' }
}

/** What the desktop program needs to send a prepared publication. */
export function sendRequest(
  { id, reviewToken, accountTargets }: ListedPublication,
  workspaceId: string,
): JsonRecord {
  return {
    workspaceId,
    publicationId: id,
    reviewToken,
    confirm: CONFIRMATIONS.publish,
    // Whoever presses can be asked whether they have posted it by hand.
    isAtDesk: true,
    ...(accountTargets && { accountTargets }),
  }
}
