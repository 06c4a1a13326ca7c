/*
 * Takes reports about the channels of one desktop publication and turns each into stored state. A
 * report with the current token is a step of the running claim; one whose token matches only the
 * stored recovery hash is a late result, and fewer changes are accepted from it. A post made by
 * hand comes in separately and leaves its channel as reported. Each way works out the new channel
 * state first and saves the publication afterwards, so an error thrown by a check leaves the
 * stored record as it was. Within a running claim, submitting must be stored before a success is
 * accepted.
 */
import { AppError } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { SlideshowChannelId } from '../../src/models/publishing/channel-capabilities.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import type {
  PlatformReceipt,
  ProgressEvent,
  ProgressStatus,
  ResultRefusal,
} from '../../src/models/publishing/desktop-run.ts'
import { isBeforeUpload } from '../../src/models/publishing/publication-evidence.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { ChannelState } from '../../src/models/publishing/publication-types.ts'
import { secretMatches } from '../core/callers.ts'
import { assertReceiptAccount, boundHandle, validatePostUrl } from './account-binding.ts'
import { channelStatusFor } from './channels/contract.ts'
import { channelAdapter, isSlideshowChannel } from './channels/registry.ts'
import { claimedChannels, isRetryable, isSettled, stoppedStatus } from './desktop-claim.ts'
import {
  boundedDiagnostics,
  followUpFields,
  isStrongProof,
  maxError,
  maxPhase,
  newConfirmation,
  pendingPhase,
  pendingState,
  validatePendingReceipt,
} from './platform-receipts.ts'
import { assertNoPriorDelivery, assertOwnPost } from './prior-delivery.ts'
import { type PublicPublication, publicView } from './public-view.ts'
import { tokenHash } from './publication-recovery.ts'
import type { PublisherParts } from './publisher.ts'

// The stored `submitting` of a channel is the only sign that its final click may have happened. Before it, a stop
// is `blocked` and nothing was sent; after it, whatever isn't proven is `uncertain` and never sent again.

const eventStatuses: readonly unknown[] = [
  'preparing',
  'submitting',
  'published',
  'pending-review',
  'blocked',
  'uncertain',
] satisfies ProgressStatus[]

const alreadySettled = 'Dieser Kanal hat bereits einen dauerhaften Plattformstatus. Kein erneuter Versand.'

/** Of a reel, two lists of twelve. */
const maxEarlierPosts = 24

/**
 * The code lets the sender tell a result that is already decided (result-known) from one to bring
 * again once another run has ended (result-later).
 */
function refusal(message: string, code: ResultRefusal): AppError {
  return new AppError(message, { code })
}

/** A result that is still believed after its run was cut off, by the state that its channel has meanwhile. */
const lateResults: Readonly<Partial<Record<ProgressStatus, readonly string[]>>> = {
  published: ['uncertain', 'reported', 'ready', 'preparing', 'blocked'],
  'pending-review': ['uncertain', 'reported', 'ready', 'preparing', 'blocked'],
  // The person may have posted by hand after the service took the channel for unsent.
  uncertain: ['uncertain', 'ready', 'preparing', 'blocked'],
  blocked: ['ready', 'preparing', 'blocked'],
}

export function createDesktopProgress(parts: PublisherParts) {
  const { publications, queue, video } = parts

  /** Whether a stop still keeps its Short from going out. */
  function mayHoldShort({ id, youtubeEnabled }: StoredPublication): boolean {
    // A Short without any entry in the video history can still be held, and so can one whose
    // upload is under way.
    const work = video.history().find(({ publicationId }) => publicationId === id)
    return youtubeEnabled === true && (!work || isBeforeUpload(work) || work.status === 'uploading')
  }

  // The order of the checks matters: a repeated event first, then a stop, then a late result, and
  // only then the steps that need the current token. The first three must work after the token has
  // been cleared.
  function desktopProgress(id: string, input: JsonRecord): PublicPublication & { holdsShort?: boolean } {
    const publication = publications.findOwn(id, input.workspaceId)
    const event = input as unknown as Partial<ProgressEvent>
    const hash = tokenHash(event.desktopToken)
    const last = publication?.lastDesktopEvent
    // Closing a run clears its token, so a repeat of its last event would otherwise be refused. Id
    // and token hash must both match, and only the latest event is remembered.
    if (publication && event.eventId && last?.id === event.eventId && last.tokenHash === hash) {
      return publicView(publication)
    }
    if (!publication) throw refusal('Veröffentlichung nicht gefunden.', 'result-known')
    // A stop arrives as preparing with cancelled set. It is taken before the token and status
    // checks because the run may already have ended, and it is no step of the channel's progress.
    if (event.status === 'preparing' && event.cancelled === true && isOfItsRun(publication, event)) {
      return { ...publicView(noteStop(publication, event)), holdsShort: mayHoldShort(publication) }
    }

    const channel = event.platform
    const state = isSlideshowChannel(channel) ? publication.channels[channel] : undefined
    const isOpen = secretMatches(event.desktopToken, publication.desktopToken ?? '')
    const isLate = !isOpen && publication.recoveryDesktopTokenHash === hash
    // A late event that takesLate turns down falls through to the token check below, where isLate
    // makes it a result-known refusal.
    if (isLate && isSlideshowChannel(channel) && state && takesLate(publication, event, state)) {
      return publicView(takeLateResult(publication, channel, event))
    }
    if (!isOpen) {
      const message = 'Ungültige native Veröffentlichungsfreigabe.'
      // Whoever still reports to a settled channel, or to one that was opened again, has nothing to add.
      const isKnown = isSettled(state) || isLate
      throw isKnown ? refusal(message, 'result-known') : new AppError(message)
    }
    if (publication.status !== 'publishing' || publication.transport !== 'desktop') {
      throw new AppError('Der native Versuch ist nicht mehr aktiv.')
    }
    // The event names its own channel, so it must be one that this run has claimed. Otherwise a
    // valid token could change a channel that the run was never given.
    const claimed = claimedChannels(publication)
    if (!isSlideshowChannel(channel) || !state || !claimed.includes(channel)) {
      throw new AppError('Der gewählte Kanal gehört nicht zu dieser Veröffentlichung.')
    }
    // The input was only cast to an event, so its status is checked at runtime. outcomeOf has no
    // default case and would return nothing for an unknown status, leaving the channel's old
    // status in place.
    if (!eventStatuses.includes(event.status)) throw new AppError('Unbekannter Veröffentlichungsstatus.')
    if (isSettled(state)) throw refusal(alreadySettled, 'result-known')
    return publicView(takeEvent(publication, channel, state, event as ProgressEvent))
  }

  /** Counts at any moment: what runs beside the channel, or would come after it, has yet to be held back. */
  function noteStop(publication: StoredPublication, { platform, phase }: Partial<ProgressEvent>) {
    const updatedAt = publications.now()
    const state = isSlideshowChannel(platform) ? publication.channels[platform] : undefined
    // Only a channel still at preparing gets the new phase. One at submitting keeps its state,
    // because its final click may already have happened.
    const isPrepared = publication.status === 'publishing' && state?.status === 'preparing'
    // The status and the token stay untouched, so the run can still report how it ended. An
    // attention that was set becomes stopped, while an empty one stays empty.
    return publications.save({
      ...publication,
      ...(isPrepared && {
        channels: {
          ...publication.channels,
          [String(platform)]: {
            ...state,
            phase: textForm(phase).slice(0, maxPhase),
            attention: state.attention && 'stopped',
            updatedAt,
          },
        },
      }),
      cancelledAt: updatedAt,
      updatedAt,
    })
  }

  /** A post that was only found again, not confirmed by the platform itself, may be an earlier attempt's. */
  function assertReadBack(publication: StoredPublication, { status, confirmation, url }: ChannelState): void {
    const isFound = status === 'published' || status === 'pending-review'
    if (isFound && confirmation !== 'explicit-success') assertOwnPost(publications, publication, url)
  }

  /** One step of the run that holds the publication. */
  function takeEvent(
    publication: StoredPublication,
    channel: SlideshowChannelId,
    state: ChannelState,
    event: ProgressEvent,
  ): StoredPublication {
    const now = publications.now()
    // Read from the stored state, not from the event: a run can't claim a send and its proof in
    // one report.
    const isSubmitting = state.status === 'submitting'
    // Going back to preparing would wipe the stored sign of the click and open the way to a second
    // post.
    if (event.status === 'preparing' && isSubmitting) {
      throw new AppError('Nach dem Senden darf kein zweiter Versuch beginnen.')
    }
    if (event.status === 'submitting' && isSubmitting) {
      throw new AppError('Der Sendeversuch wurde schon gestartet.')
    }
    // The order of the spreads counts. outcomeOf comes last so that it can replace the defaults
    // for phase and autoConfirm, and so that a published address can clear the list that
    // earlierPostsOf has just added.
    const next: ChannelState = {
      ...state,
      ...boundedDiagnostics(event.diagnostics),
      phase: textForm(event.phase).slice(0, maxPhase),
      updatedAt: now,
      attention: event.status === 'preparing' && event.attention === 'music' ? 'music' : null,
      autoConfirm: null,
      ...earlierPostsOf(publication, channel, event),
      ...outcomeOf(publication, channel, event, { isSubmitting, now }),
    }
    // Runs before the save: if the post turns out not to be this attempt's own, the channel stays
    // at submitting.
    assertReadBack(publication, next)
    const channels = { ...publication.channels, [channel]: next }
    // With two claimed channels, settling the first leaves the publication at publishing; settling
    // the second closes it, and its status is then derived from all channels together.
    const isClosed = claimedChannels(publication).every((claimed) => isSettled(channels[claimed]))
    const status = isClosed ? stoppedStatus(channels) : 'publishing'
    const hasStopped = next.status === 'blocked' || next.status === 'uncertain'
    const saved = publications.save({
      ...publication,
      channels,
      status,
      retryablePreUpload: isRetryable(status, channels),
      updatedAt: now,
      ...noteEvent(event),
      ...(isClosed ? closedRun(now) : {}),
      ...(hasStopped ? { error: next.error ?? null } : {}),
      ...(next.cancelled ? { cancelledAt: now } : {}),
    })
    // The queue is released only after the save has succeeded and only when no claimed channel is
    // open. An event for one channel of several leaves it taken.
    if (isClosed) {
      queue.busy = false
      parts.supersedePreviews([saved])
    }
    return saved
  }

  /** A result of a run that was cut off. It may prove a post, but never makes one possible that wasn't. */
  function takeLateResult(
    publication: StoredPublication,
    channel: SlideshowChannelId,
    event: Partial<ProgressEvent>,
  ): StoredPublication {
    // Nothing is stored here and the recovery hash stays, so the same result can be brought again
    // later.
    if (queue.runningBeside(publication.id)) {
      throw refusal(
        'Eine andere Veröffentlichung läuft. Warte, bevor der gespeicherte Plattformnachweis übernommen wird.',
        'result-later',
      )
    }
    const now = publications.now()
    const state: ChannelState = {
      ...(publication.channels[channel] as ChannelState),
      ...lateOutcome(publication, channel, event, now),
      updatedAt: now,
      attention: null,
    }
    assertReadBack(publication, state)
    const channels = { ...publication.channels, [channel]: state }
    const stopped = stoppedStatus(channels)
    // Still carries the old publication status. mayContinue relies on that to see whether the run
    // had been stopped.
    const updated: StoredPublication = {
      ...publication,
      channels,
      updatedAt: now,
      ...noteEvent(event),
      ...(state.cancelled ? { cancelledAt: now } : {}),
    }
    // Channels that are claimed but unsent. If the publication is ready or scheduled again,
    // resumeChannels shrinks to these: with two claimed channels, one now proven and one ready,
    // only the ready one is left to go out. If none is left, the publication is closed or
    // continued further down.
    const left = claimedChannels(publication).filter((claimed) => channels[claimed]?.status === 'ready')
    // What its owner has let go on since does so, and at its time.
    if (isOpenAgain(publication) && left.length > 0) {
      const waiting = publications.save({ ...updated, resumeChannels: left })
      parts.supersedePreviews([waiting])
      return waiting
    }
    // Makes the late run the current one again: its token is stored as the open token and the
    // recovery hash is dropped, so its next events go through takeEvent like those of any running
    // claim.
    if (stopped !== 'published' && mayContinue(updated, event)) {
      return publications.save({
        ...updated,
        status: 'publishing',
        desktopToken: textForm(event.desktopToken),
        recoveryDesktopTokenHash: null,
        error: null,
      })
    }
    // The run can't go on, so the publication rests at the status that its channels add up to.
    // Only a full success clears the recovery hash and the error.
    const saved = publications.save({
      ...updated,
      status: stopped,
      retryablePreUpload: isRetryable(stopped, channels),
      // Kept: the same run may have more to report.
      recoveryDesktopTokenHash: stopped === 'published' ? null : updated.recoveryDesktopTokenHash,
      desktopToken: null,
      reviewToken: null,
      error:
        stopped === 'published'
          ? null
          : 'Später bestätigter Kanal gespeichert. Nur ungesendete Kanäle fortsetzen.',
    })
    parts.supersedePreviews([saved])
    return saved
  }

  /** Only a run that still goes on may send what it has left: what nobody has sent, replaced or thrown away meanwhile. */
  function mayContinue(
    publication: StoredPublication,
    { status, runEnded }: Partial<ProgressEvent>,
  ): boolean {
    const isProof = status === 'published' || status === 'pending-review'
    const wasStopped = publication.status === 'uncertain' || publication.status === 'blocked'
    const isSetAside = publication.trashedAt || publication.replacedBy
    // Each of these alone rules out going on: an event that proves no post, a run that has ended,
    // a publication that wasn't stopped, a busy queue, or one that was trashed or replaced.
    if (!isProof || runEnded === true || !wasStopped || queue.busy || isSetAside) return false
    const open = claimedChannels(publication).filter((channel) =>
      ['ready', 'preparing'].includes(String(publication.channels[channel]?.status)),
    )
    if (!open.length) return false
    // A throw here only denies the continuation. The late proof itself is still saved by the
    // caller.
    try {
      assertNoPriorDelivery(publications, publication, open)
      return true
    } catch {
      return false
    }
  }

  /** The person posted a channel by hand. That counts as a post until its proof is found. */
  function reportManual(id: string, input: JsonRecord): PublicPublication {
    const publication = publications.find(id)
    const { platform } = input
    const state = isSlideshowChannel(platform) ? publication?.channels[platform] : undefined
    // The report must name the desktop transport, this publication's fingerprint and the fixed
    // confirmation, so that it can't be booked on another attempt by mistake.
    const isNamed =
      publication?.transport === 'desktop' &&
      input.fingerprint === publication.fingerprint &&
      input.confirm === CONFIRMATIONS.postedByHand
    if (!publication || !state || !isNamed || !isSlideshowChannel(platform)) {
      throw new AppError('Die manuelle Veröffentlichung muss dem konkreten Versuch zugeordnet sein.')
    }
    // A running claim still writes to its channels, and a published channel already has the proof
    // that a report by hand lacks.
    if (['publishing', 'published'].includes(publication.status) || state.status === 'published') {
      throw new AppError('Der Versuch läuft oder ist bereits bestätigt.')
    }
    const reported: ChannelState = {
      ...state,
      status: 'reported',
      reportedAt: publications.now(),
      phase: 'Manuell gepostet · Plattformnachweis ausstehend',
    }
    // The desktop token goes but the recovery hash stays. Together with the status uncertain, this
    // lets the stopped run still deliver proof for the reported channel, while its late blocked or
    // uncertain no longer counts there.
    const saved = publications.save({
      ...publication,
      status: 'uncertain',
      channels: { ...publication.channels, [platform]: reported },
      reviewToken: null,
      desktopToken: null,
      retryablePreUpload: false,
      error: 'Manueller Beitrag gemeldet. Beitragsadresse und Plattformstatus prüfen; nicht erneut senden.',
    })
    return publicView(saved)
  }

  return { desktopProgress, reportManual }
}

/** The last run of a publication, which may have ended a moment ago. */
function isOfItsRun(publication: StoredPublication, { desktopToken }: Partial<ProgressEvent>): boolean {
  // While a token is open, only that token counts. Afterwards the run is recognised by hash; once
  // it has closed normally the recovery hash is gone too, and the hash kept with its last event is
  // what remains.
  const { desktopToken: open, recoveryDesktopTokenHash, lastDesktopEvent } = publication
  if (open) return secretMatches(desktopToken, open)
  return [recoveryDesktopTokenHash, lastDesktopEvent?.tokenHash].includes(tokenHash(desktopToken))
}

/** Remembered, so that an event whose answer was lost is taken once. */
function noteEvent({
  eventId,
  desktopToken,
}: Partial<ProgressEvent>): Pick<StoredPublication, 'lastDesktopEvent'> {
  // An event without an id leaves the remembered one in place. Only the hash of the token is kept
  // here.
  return eventId ? { lastDesktopEvent: { id: eventId, tokenHash: tokenHash(desktopToken) } } : {}
}

/**
 * Clearing both the token and the recovery hash ends the run for good: afterwards only a repeat of
 * its last event or a stop is still answered.
 */
function closedRun(now: string): Partial<StoredPublication> {
  return {
    completedAt: now,
    desktopToken: null,
    recoveryDesktopTokenHash: null,
    reviewToken: null,
    resumeImmutable: null,
    resumeChannels: null,
  }
}

const isOpenAgain = ({ status }: StoredPublication) => status === 'ready' || status === 'scheduled'

function takesLate(
  publication: StoredPublication,
  event: Partial<ProgressEvent>,
  state: ChannelState,
): boolean {
  const { status, transport } = publication
  const isStopped = status === 'uncertain' || status === 'blocked'
  // Its owner's stop is the reason, not what the run met with afterwards.
  if (event.status === 'blocked' && state.cancelled) return false
  // Whoever was asked for a sound has not posted by hand: the program has looked at their account.
  const isAnswered =
    event.status === 'blocked' && state.status === 'uncertain' && state.recoveryPreviousStatus === 'preparing'
  // A late blocked counts while the publication is stopped, but not once it is ready or scheduled
  // again. Channels at published or pending-review appear in none of the lists, so a late event
  // can't overwrite them. Neither can a late preparing or submitting, which have no list.
  return (
    transport === 'desktop' &&
    (isStopped || (isOpenAgain(publication) && event.status !== 'blocked')) &&
    (isAnswered || Boolean(event.status && lateResults[event.status]?.includes(state.status)))
  )
}

/** What an event of a running claim says about its channel. */
function outcomeOf(
  publication: StoredPublication,
  channel: SlideshowChannelId,
  event: ProgressEvent,
  { isSubmitting, now }: { isSubmitting: boolean; now: string },
): Partial<ChannelState> & Pick<ChannelState, 'status'> {
  const receipt = isRecord(event.receipt) ? event.receipt : undefined
  switch (event.status) {
    case 'preparing':
    case 'submitting':
      return { status: event.status }
    case 'published':
      if (!isSubmitting || !isStrongProof(receipt?.signal)) {
        throw new AppError('Eine echte Plattform-Bestätigung fehlt.')
      }
      return publishedState(publication, channel, receipt as PlatformReceipt, now)
    case 'pending-review': {
      if (!isSubmitting) {
        throw new AppError('Eine angenommene TikTok-Prüfung ist erst nach dem Sendeversuch zulässig.')
      }
      const proof = validatePendingReceipt(publication, channel, receipt, { requireUnderReview: true })
      return {
        ...pendingState(proof, receipt as PlatformReceipt, now),
        status: 'pending-review',
        phase: pendingPhase(receipt as PlatformReceipt, event.phase),
      }
    }
    case 'blocked':
    case 'uncertain': {
      // The adapter may read the event differently, depending on whether submitting was stored
      // before. The lines below therefore go by the resulting status, not the reported one:
      // cancelled is kept only for blocked, an automatic confirmation only for uncertain.
      const outcome = channelAdapter(channel)?.interpretDesktopEvent?.({
        status: event.status,
        sentBefore: isSubmitting,
        error: event.error,
      })
      const status = channelStatusFor(outcome ?? {})
      return {
        status,
        error: (textForm(event.error) || 'Die Plattform muss geprüft werden.').slice(0, maxError),
        ...(status === 'blocked' && event.cancelled === true ? { cancelled: true } : {}),
        ...(status === 'uncertain' ? autoConfirmation(event, now) : {}),
      }
    }
  }
}

function earlierPostsOf(
  publication: StoredPublication,
  channel: SlideshowChannelId,
  { earlierPosts, status }: ProgressEvent,
): Pick<ChannelState, 'earlierPosts'> {
  // Without a list in the event, the stored one stays.
  if (!Array.isArray(earlierPosts)) return {}
  // Its person may have posted by hand since an earlier run stopped.
  if (status === 'blocked' && publication.channels[channel]?.earlierPosts) return {}
  const handle = boundHandle(publication, channel)
  // Entries for which the adapter gives no address under the bound handle are dropped before the
  // cut, so they take up no place: of 30 entries with 4 unusable, the first 24 of the remaining 26
  // are kept.
  const addresses = earlierPosts.flatMap(
    (url) => channelAdapter(channel)?.postUrl(textForm(url), handle) ?? [],
  )
  return { earlierPosts: addresses.slice(0, maxEarlierPosts) }
}

function publishedState(
  publication: StoredPublication,
  channel: SlideshowChannelId,
  receipt: PlatformReceipt,
  now: string,
): Partial<ChannelState> & Pick<ChannelState, 'status'> {
  // Account and address are checked before any state is built. A mismatch throws, and the channel
  // is not marked as published.
  assertReceiptAccount(publication, channel, receipt)
  const url = validatePostUrl(publication, channel, receipt.url)
  const { verification, signal } = receipt
  // The stored verification is written out field by field rather than copied, so nothing else from
  // the receipt gets in. A missing underReview passes and is stored as false.
  const isPublicRow =
    channel === 'tiktok' &&
    signal === 'verified-post' &&
    verification?.source === 'tiktok-studio-row' &&
    verification.captionMatched === true &&
    verification.public === true &&
    verification.underReview !== true
  return {
    status: 'published',
    url,
    confirmation: signal,
    completedAt: now,
    music: receipt.music ?? null,
    ...followUpFields(receipt, url, now),
    // Without an address, it might still be taken for one that went out before it.
    ...(url ? { earlierPosts: undefined } : {}),
    ...(isPublicRow
      ? {
          verification: {
            source: 'tiktok-studio-row',
            captionMatched: true,
            public: true,
            underReview: false,
          },
        }
      : {}),
  }
}

function autoConfirmation(
  { autoConfirm, acceptance }: Partial<ProgressEvent>,
  now: string,
): Pick<ChannelState, 'autoConfirm'> {
  if (autoConfirm !== true) return {}
  // The acceptance text is cut to 40 characters, and an empty one is passed on as undefined.
  return {
    autoConfirm: newConfirmation(now, textForm(acceptance).slice(0, 40) || undefined),
  }
}

function lateOutcome(
  publication: StoredPublication,
  channel: SlideshowChannelId,
  event: Partial<ProgressEvent>,
  now: string,
): Partial<ChannelState> {
  // A missing receipt becomes an empty record, so that the checks below can read its fields and
  // refuse it with their own message.
  const receipt = (isRecord(event.receipt) ? event.receipt : {}) as unknown as PlatformReceipt
  if (event.status === 'pending-review') {
    const proof = validatePendingReceipt(publication, channel, receipt, { requireUnderReview: true })
    return { ...pendingState(proof, receipt, now), phase: pendingPhase(receipt, event.phase) }
  }
  if (event.status === 'published') {
    // A late verified-post must also bring its address; other strong signals may come without one.
    const isComplete =
      isStrongProof(receipt.signal) && (receipt.signal !== 'verified-post' || Boolean(receipt.url))
    const incomplete = 'Die verspätete Plattformbestätigung ist unvollständig.'
    if (!isComplete) throw new AppError(incomplete)
    // publishedState checks the account again. Checking it here first gives a mismatch the message
    // for late results, with the original error as its cause.
    try {
      assertReceiptAccount(publication, channel, receipt)
    } catch (cause) {
      throw new AppError(incomplete, { cause })
    }
    // This is merged over the state of a stopped channel, so its old error and planned
    // confirmation have to be cleared explicitly.
    const proven = publishedState(publication, channel, receipt, now)
    return { ...proven, autoConfirm: null, error: null, phase: 'Auf der Plattform bestätigt' }
  }
  // takesLate has let only four statuses through and two are handled above, so whatever isn't
  // blocked here is uncertain. An uncertain event without autoConfirm leaves the stored
  // confirmation as it is, whereas a blocked one removes it.
  return {
    status: event.status === 'blocked' ? 'blocked' : 'uncertain',
    completedAt: now,
    ...boundedDiagnostics(event.diagnostics),
    ...(event.status === 'uncertain' ? autoConfirmation(event, now) : { autoConfirm: null }),
    error: (textForm(event.error) || 'Plattformstatus ungeklärt.').slice(0, maxError),
    ...(event.status === 'blocked' && event.cancelled === true ? { cancelled: true } : {}),
  }
}
