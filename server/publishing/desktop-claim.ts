import { randomBytes } from 'node:crypto'
import { AppError } from '../../src/models/core/app-error.ts'
import { type JsonRecord, listOf } from '../../src/models/core/json.ts'
import {
  SLIDESHOW_CHANNELS,
  type SlideshowChannelId,
} from '../../src/models/publishing/channel-capabilities.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import type { DesktopClaim } from '../../src/models/publishing/desktop-run.ts'
import { isBeforeUpload } from '../../src/models/publishing/publication-evidence.ts'
import type { NativeOptions, StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { ChannelState, PublicationStatus } from '../../src/models/publishing/publication-types.ts'
import { belongsToWorkspace, LEGACY_WORKSPACE_ID } from '../../src/models/workspace/workspaces.ts'
import { secretMatches } from '../core/callers.ts'
import { boundHandle, normalizeAccountTargets, sameAccountTargets } from './account-binding.ts'
import { assertNoPriorDelivery } from './prior-delivery.ts'
import { type PublicPublication, publicView } from './public-view.ts'
import { withShorts } from './publication-glue.ts'
import { mayHaveBegun, recoverInterrupted, tokenHash } from './publication-recovery.ts'
import { newReviewToken } from './publication-store.ts'
import type { PublisherParts } from './publisher.ts'
import { assertRepublishLineage } from './republish-lineage.ts'
import { hasShortSince, isHeldBack } from './short-since.ts'

const settledStates: readonly unknown[] = ['published', 'blocked', 'uncertain', 'pending-review', 'reported']

/** The channel has its result: nothing may be sent there any more in this run. */
export function isSettled(state: ChannelState | undefined): boolean {
  return settledStates.includes(state?.status)
}

/** What a run sends, or would send, in its order. */
export function claimedChannels({
  resumeChannels,
  channels,
}: Pick<StoredPublication, 'resumeChannels' | 'channels'>): SlideshowChannelId[] {
  if (resumeChannels?.length) return SLIDESHOW_CHANNELS.filter((channel) => resumeChannels.includes(channel))
  return SLIDESHOW_CHANNELS.filter((channel) => {
    const state = channels?.[channel]
    return state !== undefined && state.status !== 'published'
  })
}

/** These may still be sent: nothing has begun there. */
export function unsentChannels({ channels }: Pick<StoredPublication, 'channels'>): SlideshowChannelId[] {
  return SLIDESHOW_CHANNELS.filter((channel) =>
    ['blocked', 'ready'].includes(String(channels?.[channel]?.status)),
  )
}

/** What becomes of a publication when its run has ended. */
export function stoppedStatus(
  channels: StoredPublication['channels'],
): Extract<PublicationStatus, 'published' | 'uncertain' | 'blocked'> {
  const states = Object.values(channels).map(({ status }) => status)
  if (states.every((status) => status === 'published')) return 'published'
  const isOpen = states.some((status) =>
    ['uncertain', 'pending-review', 'reported', 'submitting'].includes(status),
  )
  return isOpen ? 'uncertain' : 'blocked'
}

/** Whether the whole attempt may be prepared anew: nothing was sent anywhere. */
export function isRetryable(status: PublicationStatus, channels: StoredPublication['channels']): boolean {
  return (
    status === 'blocked' &&
    Object.values(channels).every((state) => state.status === 'ready' || state.status === 'blocked')
  )
}

const mustBeChecked = 'Die Plattform muss geprüft werden.'
const stoppedByOwner = 'Von dir abgebrochen'
const cancelled = 'Von dir abgebrochen. Nichts wurde gesendet.'

/** The desktop program's longest watch after a final click, with room to spare. */
const longestSendMs = 15 * 60_000

export function createDesktopClaims({ store, publications, queue, video, takePlaces }: PublisherParts) {
  function assertBinding(
    publication: StoredPublication,
    input: JsonRecord,
    sent: SlideshowChannelId[],
  ): void {
    if (sent.some((channel) => !boundHandle(publication, channel))) {
      throw new AppError(
        'Die gespeicherte Freigabe hat kein eindeutiges Zielkonto. Bitte den Beitrag mit dem gewünschten Kontoprofil neu vorbereiten.',
        { code: 'account-mismatch' },
      )
    }
    const bound = Object.keys(publication.accountTargets ?? {}) as SlideshowChannelId[]
    const named = normalizeAccountTargets(input.accountTargets, [...new Set([...sent, ...bound])], {
      allowMissing: false,
    })
    if (!sameAccountTargets(named, publication.accountTargets)) {
      throw new AppError('Die ausgewählten Kontoprofile stimmen nicht mit der Freigabe überein.', {
        code: 'account-mismatch',
      })
    }
  }

  /** Hands a reviewed publication to one run of the desktop program. */
  function desktopStart(id: string, input: JsonRecord): DesktopClaim {
    const publication = publications.findOwn(id, input.workspaceId)
    if (publication?.transport !== 'desktop') throw new AppError('Eine native Freigabe ist erforderlich.')
    if (publication.status !== 'ready') {
      throw new AppError('Dieser Versuch läuft bereits oder muss geprüft werden. Kein erneuter Versand.')
    }
    const channels = claimedChannels(publication).filter(
      (channel) => publication.channels[channel]?.status === 'ready',
    )
    if (!channels.length) {
      throw new AppError('Es gibt keinen sicheren, ungesendeten Kanal für diesen Versuch.')
    }
    assertRepublishLineage(publications, publication, channels)
    assertBinding(publication, input, channels)
    queue.assertAvailable({ ...publication, channels })
    assertNoPriorDelivery(publications, publication, channels)
    if (
      !secretMatches(input.reviewToken, publication.reviewToken ?? '') ||
      input.confirm !== CONFIRMATIONS.publish
    ) {
      throw new AppError('Die konkrete Veröffentlichung wurde nicht freigegeben.')
    }
    if (!publications.isStillReviewed(publication, channels)) {
      throw new AppError('Der Entwurf wurde geändert. Bitte neu vorbereiten.', { code: 'draft-changed' })
    }
    // YouTube would take the same video twice from a repetition, and what has waited may be older than what went out.
    const isShortOut = hasShortSince(publication, publications.all(), video.history)
    const desktopToken = randomBytes(32).toString('hex')
    queue.busy = true
    try {
      const claimed: StoredPublication = {
        ...publication,
        nativeOptions: publication.nativeOptions
          ? { ...publication.nativeOptions, disclosureMode: 'label' }
          : null,
        status: 'publishing',
        desktopToken,
        startedAt: publications.now(),
        error: null,
        resumeChannels: channels,
        ...(isShortOut && { youtubeEnabled: false }),
      }
      store.transaction(() => takePlaces(publications.save(claimed)))
    } catch (error) {
      queue.busy = false
      throw error
    }
    return {
      publicationId: id,
      workspaceId: publication.workspaceId ?? String(input.workspaceId ?? LEGACY_WORKSPACE_ID),
      desktopToken,
      channels,
      accountTargets: publication.accountTargets ?? null,
    }
  }

  function resumeList(publication: StoredPublication, input: JsonRecord): SlideshowChannelId[] {
    const unsent: readonly string[] = unsentChannels(publication)
    const named = listOf(input.channels ?? input.platforms).map(String)
    const channels = named.length ? named : unsent
    const isUnsent = channels.every((channel) => unsent.includes(channel))
    if (!channels.length || new Set(channels).size !== channels.length || !isUnsent) {
      throw new AppError('Wähle nur Kanäle, deren Versand nachweislich noch nicht begonnen hat.')
    }
    return channels as SlideshowChannelId[]
  }

  /** Opens channels again that were never sent. The draft may have changed: the reviewed files go out. */
  function desktopResume(id: string, input: JsonRecord): PublicPublication {
    const publication = publications.findOwn(id, input.workspaceId)
    if (
      publication?.transport !== 'desktop' ||
      !['blocked', 'uncertain'].includes(publication.status) ||
      input.confirm !== CONFIRMATIONS.resume ||
      input.fingerprint !== publication.fingerprint
    ) {
      throw new AppError('Dieser Versuch kann nicht fortgesetzt werden.')
    }
    const resumed = resumeList(publication, input)
    queue.assertAvailable({ ...publication, channels: resumed })
    return publicView(publications.save(reopened(publication, resumed, input)))
  }

  /** Two devices may ask for the same at once: the second goes on from what the first has opened. */
  function openedJustNow(id: string, input: JsonRecord): PublicPublication | null {
    const publication = publications.findOwn(id, input.workspaceId)
    const asked = listOf(input.channels ?? input.platforms).map(String)
    const isSame =
      publication?.status === 'ready' &&
      publication.resumeImmutable === true &&
      input.confirm === CONFIRMATIONS.resume &&
      input.fingerprint === publication.fingerprint &&
      asked.toSorted().join() === publication.resumeChannels?.toSorted().join()
    return isSame ? publicView(publication) : null
  }

  /** The post, if all that was asked for is being sent, or is out. */
  function begun(id: string, channels?: readonly string[]): PublicPublication | null {
    const publication = publications.find(id)
    if (!publication) return null
    const claimed = claimedChannels(publication)
    const isBegun = (channel: SlideshowChannelId) => {
      const state = publication.channels?.[channel]
      const isUnderWay = publication.status === 'publishing' && claimed.includes(channel) && !isSettled(state)
      return isUnderWay || ['submitting', 'published', 'pending-review'].includes(state?.status ?? '')
    }
    const asked = (channels ?? claimed) as readonly SlideshowChannelId[]
    const isOut = asked.length > 0 ? asked.every(isBegun) : publication.status === 'published'
    return isOut ? publicView(publication) : null
  }

  function reopened(
    publication: StoredPublication,
    resumed: SlideshowChannelId[],
    input: JsonRecord,
  ): StoredPublication {
    const channels = { ...publication.channels }
    for (const channel of resumed) {
      const state = channels[channel] as ChannelState
      const { status, phase, error, cancelled } = state
      channels[channel] = {
        ...state,
        status: 'ready',
        phase: undefined,
        error: null,
        cancelled: undefined,
        stoppedAs: { status, phase, error, cancelled },
      }
    }
    const nativeOptions = publication.nativeOptions && {
      ...publication.nativeOptions,
      ...(input.instagramMusicOptional === true ? { instagramMusicOptional: true } : {}),
      ...(input.disclosureMode === 'label' ? { disclosureMode: 'label' as const } : {}),
    }
    return {
      ...publication,
      channels,
      nativeOptions: nativeOptions as NativeOptions | null,
      status: 'ready',
      desktopToken: null,
      reviewToken: newReviewToken(),
      error: null,
      retryablePreUpload: false,
      resumeImmutable: true,
      resumedHash: null,
      resumeChannels: resumed,
    }
  }

  /** Whoever let it go on, and thought better of it before anything began, finds it as it had stopped. */
  function callOff(id: string, input: JsonRecord): PublicPublication {
    const publication = publications.findOwn(id, input.workspaceId)
    if (!publication) throw new AppError('Veröffentlichung nicht gefunden.')
    if (publication.status !== 'ready' || !publication.resumeImmutable) return publicView(publication)
    const channels = { ...publication.channels }
    for (const channel of claimedChannels(publication)) {
      const state = channels[channel]
      if (state) channels[channel] = { ...state, ...state.stoppedAs }
    }
    const stopped = stoppedStatus(channels)
    const saved: StoredPublication = {
      ...publication,
      channels,
      status: stopped,
      retryablePreUpload: isRetryable(stopped, channels),
      reviewToken: null,
      resumeImmutable: null,
      resumeChannels: null,
    }
    return publicView(publications.save(saved))
  }

  /** A post that had stopped, with all that it has yet to send; other posts have taken the rest. */
  function reopen(publication: StoredPublication, taken: readonly string[] = []): StoredPublication {
    const channels = unsentChannels(publication).filter((channel) => !taken.includes(channel))
    return reopened(publication, resumeList(publication, { channels }), {})
  }

  /** The Short may outlive the run that it belongs to. Once it is replaced, its newest one is meant. */
  function stopShort(publication: StoredPublication): PublicPublication {
    const [listed] = withShorts([publicView(publication)], video.history())
    const owner = publications.find(listed?.youtube?.publicationId) ?? publication
    publications.save({ ...owner, cancelledAt: publications.now() })
    return publicView(publications.find(publication.id) ?? publication)
  }

  /**
   * In a copy of the library, Shorts that would soon go out by themselves wait for their owner. What was being sent when
   * it was made has gone on elsewhere, so the repair of interrupted posts calls it unclear. What had yet to be sent is
   * looked for before it goes out. Returns how many Shorts wait.
   */
  function holdBack(): number {
    for (const publication of publications.all().filter(({ status }) => status === 'publishing')) {
      const channels = { ...publication.channels }
      for (const channel of claimedChannels(publication)) {
        const state = channels[channel]
        if (state && !isSettled(state)) channels[channel] = { ...state, status: 'submitting' }
      }
      publications.save({ ...publication, channels })
    }
    for (const publication of publications.all()) {
      const isUnsent = publication.status === 'ready' || publication.status === 'scheduled'
      if (isUnsent) publications.save({ ...publication, isOfCopy: true })
    }
    const next = video.history().filter(isBeforeUpload)
    const held = next.flatMap((work) => {
      const publication = publications.find(work.publicationId)
      const isReleased = publication?.startedAt || work.youtubeStartApproval
      return publication && isReleased && !isHeldBack(publication, work) ? [publication] : []
    })
    for (const publication of held) publications.save({ ...publication, cancelledAt: publications.now() })
    return held.length
  }

  /**
   * Ends a run that the desktop program no longer knows, and holds back the Short. What the program may still report is
   * taken as a late result.
   */
  function abandonDesktop(id: string, input: JsonRecord): PublicPublication {
    const publication = publications.find(id)
    if (!publication || !belongsToWorkspace(publication, input.workspaceId)) {
      throw new AppError('Veröffentlichung nicht gefunden.')
    }
    const isRunning = publication.transport === 'desktop' && publication.status === 'publishing'
    if (!isRunning && !input.isUnclaimed) return stopShort(publication)
    if (!isRunning) throw new AppError('Diese Veröffentlichung läuft nicht mehr.')
    const now = publications.now()
    if (input.isUnclaimed) {
      // Nobody stopped it: the desktop program never heard that it may begin.
      const ended = publications.save(recoverInterrupted(publication, now) ?? publication)
      queue.busy = false
      return publicView(ended)
    }
    const channels = { ...publication.channels }
    if (Object.values(channels).some((state) => isBeingSent(state, now))) {
      if (publication.youtubeEnabled) publications.save({ ...publication, cancelledAt: now })
      throw new AppError('Wird gerade gesendet und lässt sich nicht mehr abbrechen.')
    }
    for (const channel of claimedChannels(publication)) {
      const state = channels[channel]
      if (!state || isSettled(state)) continue
      channels[channel] = abandoned(state, now)
    }
    const status = stoppedStatus(channels)
    const wasSending = Object.values(publication.channels).some(mayHaveBegun)
    const { desktopToken, recoveryDesktopTokenHash } = publication
    const stopped: StoredPublication = {
      ...publication,
      channels,
      status,
      retryablePreUpload: isRetryable(status, channels),
      updatedAt: now,
      completedAt: now,
      cancelledAt: now,
      desktopToken: null,
      recoveryDesktopTokenHash: desktopToken ? tokenHash(desktopToken) : recoveryDesktopTokenHash,
      error: wasSending ? mustBeChecked : cancelled,
    }
    publications.save(stopped)
    queue.busy = false
    return publicView(stopped)
  }

  return { desktopStart, desktopResume, openedJustNow, begun, callOff, reopen, holdBack, abandonDesktop }
}

/** No send takes longer. Without this, a crash of the desktop program would leave the person nothing to do. */
const isBeingSent = ({ status, updatedAt }: ChannelState, now: string) =>
  status === 'submitting' && Math.abs(Date.parse(now) - Date.parse(updatedAt ?? '')) <= longestSendMs

function abandoned(state: ChannelState, now: string): ChannelState {
  if (!mayHaveBegun(state)) {
    return {
      ...state,
      status: 'blocked',
      phase: stoppedByOwner,
      cancelled: true,
      error: cancelled,
      attention: null,
      updatedAt: now,
    }
  }
  return {
    ...state,
    status: 'uncertain',
    phase: stoppedByOwner,
    recoveryPreviousStatus: state.status,
    error: mustBeChecked,
    attention: null,
    updatedAt: now,
  }
}
