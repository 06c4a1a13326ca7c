import { dirname, join, resolve } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import { CHANNEL_CAPABILITIES } from '../../src/models/publishing/channel-capabilities.ts'
import type { OptimizedImage, StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { ChannelRecord } from '../../src/models/publishing/publication-types.ts'

// When a Short may go out beside the other channels, read from the stored publication alone. A Short keeps the rule
// under which it was begun, so three of them live side by side.

/** A social channel whose attempt has ended, whatever came of it. */
const endedStatuses: readonly unknown[] = ['published', 'pending-review', 'uncertain', 'blocked', 'reported']
/** After these, nothing of the publication is sent any more. */
const finishedPublications: readonly unknown[] = ['published', 'uncertain', 'blocked']
const sendingStatuses: readonly unknown[] = ['preparing', 'submitting', 'publishing']
const notYetStarted: readonly unknown[] = ['ready', 'scheduled']

export interface Readiness {
  ready: boolean
  channels: string[]
  /** What the Short waits for. */
  unresolved: string[]
  started?: boolean
  activePublication?: boolean
  /** What is being sent right now. */
  active?: string[]
}

const statesOf = ({ channels }: StoredPublication) =>
  Object.entries(channels ?? {}) as [string, ChannelRecord][]
const isAlone = ({ youtubeOnlyRepublish, youtubeOnlyPreparation }: StoredPublication) =>
  youtubeOnlyRepublish === true || youtubeOnlyPreparation === true
const unfinished = (publication: StoredPublication) =>
  statesOf(publication)
    .filter(([, { status }]) => !endedStatuses.includes(status))
    .map(([channel]) => channel)

export function canonicalTikTokUrl(address: unknown, expectedHandle?: string): boolean {
  const url = typeof address === 'string' ? URL.parse(address) : null
  if (url?.origin !== CHANNEL_CAPABILITIES.tiktok.postUrl.origin) return false
  if (!/^\/@[\p{L}\d_.]+\/(?:photo|video)\/\d+\/?$/u.test(url.pathname)) return false
  const handle = expectedHandle?.replace(/^@/, '').toLowerCase()
  return !handle || url.pathname.toLowerCase().startsWith(`/@${handle}/`)
}

/** Whether the post is proven. */
export function socialChannelReady(
  channel: string,
  state: ChannelRecord | null | undefined,
  publication: StoredPublication,
): boolean {
  if (!state) return false
  const { status, confirmation, signal, verification, url } = state
  if (status === 'published') {
    return ['explicit-success', 'verified-post'].includes(confirmation ?? signal ?? '')
  }
  return (
    channel === 'tiktok' &&
    status === 'pending-review' &&
    confirmation === 'verified-pending-post' &&
    state.contentMatched === true &&
    verification?.source === 'tiktok-studio-row' &&
    verification.captionMatched === true &&
    verification.underReview === true &&
    canonicalTikTokUrl(url, publication.accountTargets?.tiktok?.expectedHandle) &&
    (!verification.url || verification.url === url)
  )
}

/** The oldest rule: every other post is proven. */
export function socialReadiness(publication: StoredPublication): Readiness {
  const states = statesOf(publication)
  const unresolved = states
    .filter(([channel, state]) => !socialChannelReady(channel, state, publication))
    .map(([channel]) => channel)
  return {
    ready: states.length > 0 && unresolved.length === 0 && !publication.cancelledAt,
    channels: states.map(([channel]) => channel),
    unresolved,
  }
}

function attemptsEnded(publication: StoredPublication, started: boolean): Readiness {
  const channels = Object.keys(publication.channels ?? {})
  const unresolved = unfinished(publication)
  // Whoever stopped the others stopped the Short, too. It can still be released by itself.
  if (publication.cancelledAt) return { ready: false, channels, unresolved, started }
  const activePublication =
    !finishedPublications.includes(publication.status) || Boolean(publication.deletionReport)
  return {
    ready: started && !activePublication && unresolved.length === 0 && channels.length > 0,
    channels,
    unresolved,
    started,
    activePublication,
  }
}

export function socialAttemptStarted({ transport, startedAt }: StoredPublication): boolean {
  return transport === 'desktop' && Boolean(startedAt)
}

/** The rule of today: every other attempt has ended. */
export function independentSocialReadiness(publication: StoredPublication): Readiness {
  return attemptsEnded(publication, socialAttemptStarted(publication))
}

/** After the person released the Short. */
export function waitingStartReadiness(publication: StoredPublication): Readiness {
  if (!isAlone(publication)) return attemptsEnded(publication, Boolean(publication.startedAt))
  const channels = Object.keys(publication.channels ?? {})
  return { ready: true, channels, unresolved: [], started: true, activePublication: false }
}

/** Whether the person may release the Short by itself: other channels may be unsent, but none may be sending. */
export function youtubeOnlyStartReadiness(publication: StoredPublication): Readiness {
  const states = statesOf(publication)
  const channels = states.map(([channel]) => channel)
  const isSending = sendingStatuses.includes(publication.status)
  if (!states.length && isAlone(publication) && !isSending) {
    return { ready: true, channels, unresolved: [], active: [], started: true }
  }
  const active = states
    .filter(([, { status }]) => sendingStatuses.includes(status))
    .map(([channel]) => channel)
  if (isSending) active.push('publication')
  const unresolved = states
    .filter(([, { status }]) => status !== 'ready' && !endedStatuses.includes(status))
    .map(([channel]) => channel)
  const started = Boolean(publication.startedAt) || isAlone(publication)
  return {
    ready: started && !active.length && !unresolved.length && channels.length > 0,
    channels,
    unresolved,
    active,
    started,
  }
}

/** A reel is sent from the same video as the Short. */
export function needsInstagramVideo({ instagramMediaType, channels }: StoredPublication): boolean {
  return instagramMediaType === 'reel' && Boolean(channels?.instagram)
}

/** Rendering is local, so it may run while the other channels are still being sent. */
export function mayRender(publication: StoredPublication): boolean {
  if (publication.cancelledAt && publication.status !== 'publishing') return false
  return socialAttemptStarted(publication) && !notYetStarted.includes(publication.status)
}

export function selectedSocialAttemptsFinished(publication: StoredPublication): boolean {
  return statesOf(publication).length > 0 && unfinished(publication).length === 0
}

export function youtubeUploadGateOpen(
  { parallelUpload }: { parallelUpload?: boolean },
  publication: StoredPublication,
): boolean {
  if (publication.cancelledAt) return false
  return selectedSocialAttemptsFinished(publication) || (parallelUpload === true && mayRender(publication))
}

export interface VideoImages {
  imagePaths: string[]
  imageHashes: string[]
  /** Missing where the reviewed PNG slides themselves are used. */
  imageFormats?: string[]
}

/** How the publisher made its upload images, and how it checks them. */
export interface UploadImageChecks {
  optimizationVersion: string
  verify: (image: OptimizedImage) => Promise<unknown>
}

/** The pictures a video is rendered from. Each one is checked again: it is about to be posted. */
export async function videoImagesFor(
  publication: StoredPublication,
  checks: UploadImageChecks,
): Promise<VideoImages> {
  const { imagePaths, imageHashes, manifest, optimizedTiktokImages: images } = publication
  const { videoImagePaths: paths, videoImageHashes: hashes } = publication
  const count = manifest?.slides?.length ?? 0
  if (!Array.isArray(images) && !Array.isArray(paths) && !Array.isArray(hashes)) {
    return { imagePaths, imageHashes }
  }
  if (!images || !paths || !hashes || [images, paths, hashes].some((list) => list.length !== count)) {
    throw new AppError('Die optimierten YouTube-Quellen sind unvollständig.')
  }
  const imageFormats: string[] = []
  for (const [index, image] of images.entries()) {
    assertApproved(publication, image, index, checks.optimizationVersion)
    await checks.verify(image)
    const format = (image.format || (image.optimized ? 'jpeg' : 'png')).toLowerCase()
    if (!['jpeg', 'jpg', 'png', 'webp'].includes(format)) {
      throw new AppError('Das Format der optimierten YouTube-Quelle ist ungültig.')
    }
    imageFormats.push(format)
  }
  return { imagePaths: paths, imageHashes: hashes, imageFormats }
}

function assertApproved(
  publication: StoredPublication,
  image: OptimizedImage | undefined,
  index: number,
  currentVersion: string,
): void {
  const { optimizationVersion = currentVersion, videoImagePaths = [], videoImageHashes = [] } = publication
  const approvedPath = resolve(publication.imagePaths[index] ?? '')
  const lower = (value: unknown) => String(value ?? '').toLowerCase()
  const isApproved =
    image &&
    optimizationVersion === currentVersion &&
    typeof image.optimized === 'boolean' &&
    image.sourceSha256 === lower(publication.imageHashes[index]) &&
    image.optimizationVersion === currentVersion &&
    resolve(image.path) === resolve(videoImagePaths[index] ?? '') &&
    lower(image.sha256) === lower(videoImageHashes[index])
  if (!isApproved) {
    throw new AppError(
      'Die optimierte YouTube-Quelle stimmt nicht mit der unveränderlichen Freigabe überein.',
    )
  }
  const expected = image.optimized
    ? join(dirname(approvedPath), 'uploads', 'tiktok', `slide-${index + 1}.jpg`)
    : approvedPath
  if (resolve(image.path) !== expected || image.width !== 1080 || image.height !== 1920) {
    throw new AppError('Der Pfad oder die Größe der optimierten YouTube-Quelle ist ungültig.')
  }
}
