import type { JsonRecord } from '../core/json.ts'
import { textForm } from '../core/text.ts'
import { parseWebAddress } from '../core/web-address.ts'
import { CHANNEL_CAPABILITIES, platformName } from './channel-capabilities.ts'
import type { ChannelRecord, PublicationRecord } from './publication-types.ts'

// What counts as proof that a post is live. Everything else says "unclear".

const { instagram, tiktok, youtube } = CHANNEL_CAPABILITIES

/**
 * Whether an address leads to a post and not to a profile or start page. It isn't compared with the bound account;
 * the address rule of the channel table does that before an address is stored.
 */
export function isCanonicalPlatformPostUrl(url: unknown, channel: string): boolean {
  const address = parseWebAddress(url)
  if (!address) return false
  return channel === 'instagram'
    ? address.origin === instagram.postUrl.origin && /^\/(?:p|reel)\/[^/?#]+\/?$/.test(address.pathname)
    : address.origin === tiktok.postUrl.origin &&
        /^\/@[A-Za-z0-9_.]+\/(?:photo|video)\/\d+\/?$/.test(address.pathname)
}

/** Platforms show the same post under several addresses, as a post or photo and as a reel or video. */
export const isSamePost = (a: unknown, b: unknown): boolean => nameIn(a) === nameIn(b)

const nameIn = (address: unknown) => publicName(textForm(address).replace(/\/$/, '').split('/').at(-1) ?? '')

/** As long as an Instagram account is private, the names of its posts have 28 more letters. */
export const publicName = (name: string): string => name.replace(/^([\w-]{5,12})[\w-]{28}$/, '$1')

const outStates: readonly unknown[] = [
  'published',
  'submitting',
  'publishing',
  'pending-review',
  'uncertain',
  'reported',
]

/** Whether a channel has its post, or may have it. */
export const mayBeOut = (state: ChannelRecord | null | undefined): boolean =>
  outStates.includes(state?.status)

/** Since when a post may be out on a channel, in milliseconds. Its other channels may have been sent later. */
export function attemptStart({ startedAt, createdAt, channels }: PublicationRecord, channel: string): number {
  const lastRun = Date.parse(startedAt ?? '')
  const wasBefore = Date.parse(channels?.[channel]?.updatedAt ?? '') < lastRun
  return wasBefore || Number.isNaN(lastRun) ? Date.parse(createdAt ?? '') : lastRun
}

/** When a post was last sent to a channel, or found to be live there, in milliseconds. */
export function lastNews(post: PublicationRecord, channel: string): number {
  const { completedAt, foundAt } = post.channels?.[channel] ?? {}
  const settledAt = Math.max(Date.parse(completedAt ?? '') || 0, Date.parse(foundAt ?? '') || 0)
  return Math.max(attemptStart(post, channel) || 0, settledAt, post.newsAt ?? 0)
}

/**
 * The last news among these posts. Whoever posts again names it: the service refuses when the same slides went out since,
 * as from the computer while a phone lay there with the choice on it.
 */
export function newsUntil(posts: readonly PublicationRecord[]): number {
  let latest = 0
  for (const post of posts) {
    for (const channel of ['youtube', ...Object.keys(post.channels ?? {})]) {
      latest = Math.max(latest, lastNews(post, channel))
    }
  }
  return latest
}

const strongProof = ['explicit-success', 'verified-post']

export function hasStrongPublicationProof(state: ChannelRecord | null | undefined): boolean {
  if (!state) return false
  const { confirmation, signal, confirmed, receipt } = state
  const kind = confirmation || signal || receipt?.signal
  if (!kind || !strongProof.includes(kind)) return false
  return receipt?.confirmed === true || confirmed === true || confirmation === kind
}

export function hasPublicationEvidence(state: ChannelRecord | null | undefined, channel: string): boolean {
  return (
    state?.status === 'published' &&
    (isCanonicalPlatformPostUrl(state.url, channel) || hasStrongPublicationProof(state))
  )
}

/** TikTok took the post, and the account's own list shows it with the reviewed caption, still under review. */
export function isVerifiedPendingReview(state: ChannelRecord | null | undefined): boolean {
  if (!state) return false
  const { verification, url } = state
  return (
    state.status === 'pending-review' &&
    state.confirmation === 'verified-pending-post' &&
    state.contentMatched === true &&
    verification?.source === 'tiktok-studio-row' &&
    verification.captionMatched === true &&
    verification.underReview === true &&
    isCanonicalPlatformPostUrl(url, 'tiktok') &&
    (!verification.url || verification.url === url)
  )
}

/** Letter for letter, unlike the posts of the other channels: YouTube's address comes from our own upload. */
export function isYoutubeShortAddress(address: unknown): boolean {
  const { origin } = youtube.postUrl
  return (
    typeof address === 'string' &&
    address.startsWith(origin) &&
    /^\/shorts\/[A-Za-z0-9_-]+$/.test(address.slice(origin.length))
  )
}

function hasYoutubeReceipt(state: ChannelRecord | null | undefined): boolean {
  return (
    state?.status === 'published' &&
    (Boolean(state.providerVideoId) || isYoutubeShortAddress(state.url || state.videoUrl))
  )
}

/** Whether the post of a channel, YouTube included, is proven. */
export function channelHasReceipt(channel: string, state: ChannelRecord | null | undefined): boolean {
  return channel === 'youtube' ? hasYoutubeReceipt(state) : hasPublicationEvidence(state, channel)
}

const beforeUpload: readonly unknown[] = ['waiting-social', 'queued', 'rendering', 'rendered-waiting-social']

/** Nothing of a Short has left, and it still may. */
export const isBeforeUpload = ({ status }: { status?: unknown }): boolean => beforeUpload.includes(status)

interface ShortState {
  status?: unknown
  cancelled?: unknown
}

/** Its owner stopped a Short once it was made, and it waits for nothing but their word. */
export const isStoppedOnceMade = ({ status, cancelled }: ShortState): boolean =>
  status === 'rendered-waiting-social' && cancelled === true

const underWay: readonly unknown[] = [
  'queued',
  'rendering',
  'rendered-waiting-social',
  'uploading',
  'processing',
]

/** Whether the video of a post is being made or uploaded, or goes out next. */
export const isShortUnderWay = (short: ShortState): boolean =>
  underWay.includes(short.status) && !isStoppedOnceMade(short)

/** Its owner has sent a Short by itself, whatever becomes of its post. */
export const isReleasedAlone = ({ youtubeStartApproval, cancelled }: JsonRecord): boolean =>
  Boolean(youtubeStartApproval) && cancelled !== true

/** Whether a failed Short never left this computer. Only where a record doesn't say how far it got, its texts tell. */
export function failedBeforeUpload({ failurePhase, phase, error }: ChannelRecord): boolean {
  if (failurePhase) return failurePhase === 'before-upload'
  const nothingSent = /kein upload|vor dem senden|preflight|konto nicht bestätigt|login-required/i
  return nothingSent.test(`${phase ?? ''} ${error ?? ''}`)
}

/** The channels that a publication holds, in its own order. */
export function storedChannels(
  publication: PublicationRecord | null | undefined,
): (readonly [string, ChannelRecord])[] {
  return Object.entries(publication?.channels ?? {}).filter(
    (entry): entry is [string, ChannelRecord] => entry[1] !== null && entry[1] !== undefined,
  )
}

/** The stored channels, with the Short that is kept beside them. */
export function channelsWithShort(
  publication: PublicationRecord | null | undefined,
): (readonly [string, ChannelRecord])[] {
  const channels = storedChannels(publication)
  const short = publication?.youtube
  return short && !channels.some(([channel]) => channel === 'youtube')
    ? [...channels, ['youtube', short]]
    : channels
}

/** Marked as published although at least one post lacks its proof. */
export function isWeakPublishedRecord(publication: PublicationRecord | null | undefined): boolean {
  if (publication?.status !== 'published') return false
  const channels = storedChannels(publication)
  return (
    channels.length === 0 ||
    channels.some(([channel, state]) => state.status === 'published' && !channelHasReceipt(channel, state))
  )
}

export function publicationEvidenceGuidance(
  state: ChannelRecord | null | undefined,
  channel: string,
): string {
  if (state?.status !== 'published' || channelHasReceipt(channel, state)) return ''
  return `Öffne ${platformName(channel)} und prüfe den konkreten Beitrag im Profil. Eine Startseite oder fehlender Link bestätigt den Beitrag nicht.`
}
