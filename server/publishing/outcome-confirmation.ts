import { AppError } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { SlideshowChannelId } from '../../src/models/publishing/channel-capabilities.ts'
import type { PlatformReceipt } from '../../src/models/publishing/desktop-run.ts'
import { attemptStart } from '../../src/models/publishing/publication-evidence.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { AutoConfirmation, ChannelState } from '../../src/models/publishing/publication-types.ts'
import { belongsToWorkspace, LEGACY_WORKSPACE_ID } from '../../src/models/workspace/workspaces.ts'
import { assertReceiptAccount, boundHandle, validatePostUrl } from './account-binding.ts'
import { channelAdapter, isSlideshowChannel } from './channels/registry.ts'
import { pendingPhase, pendingState, validatePendingReceipt } from './platform-receipts.ts'
import { assertOwnPost, olderThanAttempt } from './prior-delivery.ts'
import { type PublicPublication, publicView } from './public-view.ts'
import type { PublisherParts } from './publisher.ts'

// An unclear post is settled by reading the platform, never by sending again. Nothing here can open a channel.

const olderThanAttemptMs = 10 * 60_000
const withoutSlash = (url: unknown) => textForm(url).replace(/\/$/, '')

/** When TikTok made a post: its id begins with the seconds since 1970. */
function tiktokPostTime(url: string): number {
  const id = withoutSlash(url).split('/').at(-1) ?? ''
  return /^\d{1,20}$/.test(id) ? Number(BigInt(id) >> 32n) * 1000 : Number.NaN
}

/** Its other channels may have been taken up again meanwhile: they wait to be sent, or for their time. */
const isWaiting = ({ status }: StoredPublication) => status === 'ready' || status === 'scheduled'

const takesProof = (publication: StoredPublication | null, fingerprint: unknown) =>
  publication?.transport === 'desktop' &&
  (isWaiting(publication) || ['blocked', 'uncertain'].includes(publication.status)) &&
  publication.fingerprint === fingerprint

export function createOutcomeConfirmation({ publications, queue, supersedePreviews }: PublisherParts) {
  function reconciled(
    id: string,
    { platform, fingerprint, receipt }: { platform: unknown; fingerprint: unknown; receipt: PlatformReceipt },
  ): StoredPublication {
    const publication = publications.find(id)
    const state = isSlideshowChannel(platform) ? publication?.channels[platform] : undefined
    if (!publication || !state || !takesProof(publication, fingerprint) || !isSlideshowChannel(platform)) {
      throw new AppError('Kein passender offener Plattformabgleich.')
    }
    if (queue.busy || queue.runningBeside(id)) throw new AppError('Eine Veröffentlichung läuft.')
    assertReceiptAccount(publication, platform, receipt)
    const isPending = receipt.signal === 'verified-pending-post'
    if (isPending && platform !== 'tiktok') {
      throw new AppError(
        'Eine angenommene, aber noch nicht öffentliche Plattformprüfung kann nur für TikTok gespeichert werden.',
      )
    }
    if (!(isPending || receipt.signal === 'verified-post') || receipt.contentMatched !== true) {
      throw new AppError('Konto und Inhalt müssen am bestehenden Beitrag geprüft sein.')
    }
    const url = validatePostUrl(publication, platform, receipt.url, { required: true })
    if (!['blocked', 'reported', 'uncertain', 'pending-review', 'submitting'].includes(state.status)) {
      throw new AppError('Dieser Kanal ist nicht zum Abgleich offen.')
    }
    assertOwnPost(publications, publication, url)
    const now = publications.now()
    const next = isPending
      ? pendingChannel(publication, platform, state, receipt, now)
      : publishedChannel(receipt, url, now)
    const channels = { ...publication.channels, [platform]: next }
    const saved = publications.save({
      ...publication,
      channels,
      ...(!isWaiting(publication) && {
        ...settledBy(channels, isPending),
        retryablePreUpload: false,
        desktopToken: null,
        reviewToken: null,
      }),
    })
    if (saved.status === 'published') supersedePreviews([saved])
    return saved
  }

  function reconcile(id: string, input: JsonRecord): PublicPublication {
    const { platform, fingerprint } = input
    return publicView(reconciled(id, { platform, fingerprint, receipt: readReceipt(input) }))
  }

  /** The person shows which post it is. */
  function linkPost(id: string, input: JsonRecord): PublicPublication {
    const publication = publications.find(id)
    if (!publication || !belongsToWorkspace(publication, input.workspaceId)) {
      throw new AppError('Veröffentlichung nicht gefunden.')
    }
    const { platform, fingerprint, source } = input
    const state = isSlideshowChannel(platform) ? publication.channels[platform] : undefined
    if (!state || !takesProof(publication, fingerprint) || !isSlideshowChannel(platform)) {
      throw new AppError('Kein passender offener Beitrag zum Verknüpfen.')
    }
    if (state.status !== 'uncertain' && state.status !== 'reported') {
      throw new AppError('Nur ein Kanal mit ungeklärtem Versand kann mit einem Beitrag verknüpft werden.')
    }
    if (source !== 'pasted' && source !== 'recent') {
      throw new AppError('Wähle einen Beitrag aus der Liste oder füge seinen Link ein.')
    }
    const receipt = readReceipt(input)
    assertLinkedReceipt(receipt)
    assertReceiptAccount(publication, platform, receipt)
    const url = validatePostUrl(publication, platform, receipt.url, { required: true })
    const pasted = () =>
      channelAdapter(platform)?.pastedUrl?.(input.url, boundHandle(publication, platform)) ?? null
    if (source === 'pasted' && withoutSlash(pasted()) !== withoutSlash(url)) {
      throw new AppError('Der geprüfte Beitrag ist nicht der eingefügte Link.')
    }
    const isTikTok = platform === 'tiktok'
    // The clock of this computer may be ahead. What TikTok had before is refused by its number.
    const earlier = isTikTok ? (state.earlierPosts ?? []).map(tiktokPostTime) : []
    const since = Math.min(attemptStart(publication, platform) - olderThanAttemptMs, ...earlier)
    assertNewer(isTikTok ? tiktokPostTime(url) : receipt.verification?.postedAt, since)
    const settled = reconciled(id, { platform, fingerprint, receipt: { ...receipt, url } })
    const linked: ChannelState = {
      ...(settled.channels[platform] as ChannelState),
      linked: { source, at: publications.now() },
    }
    return publicView(
      publications.save({ ...settled, channels: { ...settled.channels, [platform]: linked } }),
    )
  }

  /** How far the desktop program's own search for a post is. */
  function autoConfirmStatus(id: string, input: JsonRecord): PublicPublication {
    const publication = publications.find(id)
    const { platform, fingerprint, status } = input
    if (
      publication?.transport !== 'desktop' ||
      !belongsToWorkspace(publication, input.workspaceId ?? LEGACY_WORKSPACE_ID) ||
      publication.fingerprint !== fingerprint
    ) {
      throw new AppError('Kein passender Plattformabgleich.')
    }
    const state = isSlideshowChannel(platform) ? publication.channels[platform] : undefined
    if (state?.status !== 'uncertain' || !state.autoConfirm) {
      throw new AppError('Für diesen Kanal läuft keine automatische Bestätigung.')
    }
    if (status !== 'checking' && status !== 'not-found' && status !== 'stopped') {
      throw new AppError('Unbekannter Bestätigungsstatus.')
    }
    // Whoever ended the search doesn't want it back.
    if (state.autoConfirm.status === 'stopped' && status !== 'stopped') return publicView(publication)
    const now = publications.now()
    const autoConfirm = nextConfirmation(state.autoConfirm, { ...input, status }, now)
    const channels = { ...publication.channels, [String(platform)]: { ...state, autoConfirm } }
    return publicView(publications.save({ ...publication, channels, updatedAt: now }))
  }

  return { reconcile, linkPost, autoConfirmStatus }
}

function readReceipt({ receipt }: JsonRecord): PlatformReceipt {
  return (isRecord(receipt) ? receipt : {}) as unknown as PlatformReceipt
}

function assertLinkedReceipt({ signal, contentMatched, verification }: PlatformReceipt): void {
  if (verification?.accountMatched !== true) {
    throw new AppError('Konto und Plattformbestätigung stimmen nicht mit der Freigabe überein.')
  }
  const isRead =
    signal === 'verified-post' &&
    contentMatched === true &&
    verification.source === 'linked-post-readback' &&
    verification.captionMatched === true
  if (!isRead) {
    throw new AppError(
      'Die Beschreibung dieses Beitrags passt nicht zur Freigabe. Wähle den richtigen Beitrag.',
    )
  }
}

function assertNewer(postedAt: unknown, since: number): void {
  const isKnown = typeof postedAt === 'number' && Number.isFinite(postedAt)
  if (!isKnown || postedAt < since) {
    throw new AppError(olderThanAttempt)
  }
}

function publishedChannel(receipt: PlatformReceipt, url: string, now: string): ChannelState {
  return {
    status: 'published',
    url,
    confirmation: 'verified-post',
    completedAt: now,
    music: receipt.music ?? null,
    metadataWarning: receipt.metadataWarning ?? null,
  }
}

function pendingChannel(
  publication: StoredPublication,
  channel: SlideshowChannelId,
  state: ChannelState,
  receipt: PlatformReceipt,
  now: string,
): ChannelState {
  const proof = validatePendingReceipt(publication, channel, receipt)
  const privacy = proof.verification.privacy ?? receipt.privacy
  const verification = { ...proof.verification, ...(privacy ? { privacy } : {}) }
  return {
    ...state,
    ...pendingState({ ...proof, verification }, receipt, now),
    status: 'pending-review',
    phase: pendingPhase(receipt),
    metadataWarning: receipt.metadataWarning ?? null,
  }
}

function settledBy(
  channels: StoredPublication['channels'],
  isPending: boolean,
): Pick<StoredPublication, 'status' | 'error'> {
  const states = Object.values(channels).map(({ status }) => status)
  if (isPending) {
    return {
      status: 'uncertain',
      error: 'TikTok hat den Beitrag angenommen; Plattformprüfung ausstehend. Nicht erneut senden.',
    }
  }
  if (states.every((status) => status === 'published')) return { status: 'published', error: null }
  return states.every((status) => ['published', 'ready', 'blocked'].includes(status))
    ? {
        status: 'blocked',
        error: 'Bestehender Beitrag bestätigt. Nur ungesendete Kanäle fortsetzen.',
      }
    : { status: 'uncertain', error: 'Weitere Plattformzustände müssen geprüft werden.' }
}

function nextConfirmation(
  current: AutoConfirmation,
  input: { status: AutoConfirmation['status']; attempts?: unknown; nextAt?: unknown },
  now: string,
): AutoConfirmation {
  const { status } = input
  const isStopped = status === 'stopped'
  const next = status === 'checking' ? Date.parse(textForm(input.nextAt)) : Number.NaN
  const attempts = Number(isStopped ? current.attempts : input.attempts)
  return {
    ...current,
    status,
    attempts: Number.isNaN(attempts) ? 0 : isStopped ? attempts : Math.min(Math.max(attempts, 0), 50),
    nextAt: Number.isNaN(next) ? null : new Date(next).toISOString(),
    ...(isStopped ? { stoppedAt: now } : { lastCheckedAt: now }),
  }
}
