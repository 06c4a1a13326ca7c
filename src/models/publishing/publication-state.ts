import { platformName } from './channel-capabilities.ts'
import {
  channelHasReceipt,
  channelsWithShort,
  failedBeforeUpload,
  isVerifiedPendingReview,
  isWeakPublishedRecord,
  storedChannels,
} from './publication-evidence.ts'
import { publicationBlockReason } from './publication-issues.ts'
import type { ChannelRecord, PublicationRecord } from './publication-types.ts'

// Reads stored publications for the screens, and for the service's refusal of a second attempt. It never decides
// that something may be sent again, and takes nothing but stored proof for a confirmation.

type Publication = PublicationRecord | null | undefined

export type ChannelRowKind =
  | 'confirmed'
  | 'review'
  | 'checking'
  | 'sending'
  | 'preparing'
  | 'rendering'
  | 'waiting'
  | 'blocked'
  | 'unknown'
  | 'manual'
  | 'historical'
  | 'inactive'

/** What one line about a channel shows. */
export interface ChannelRow {
  channel: string
  name: string
  kind: ChannelRowKind
  status: string
  /** What happens next or what to do. */
  next: string
  /** The label of the row's action, or empty. */
  action: string
  confirmed: boolean
  /** Work on the channel is under way. */
  active: boolean
}

/** Everything delivered, some of it by hand and without a link to the post. */
export function isManuallyDelivered(publication: Publication): boolean {
  const states = storedChannels(publication).map(([, { status }]) => status)
  return (
    publication?.status === 'uncertain' &&
    states.includes('reported') &&
    states.every((status) => status === 'published' || status === 'reported')
  )
}

export function hasManualDeliveryReport(publication: Publication): boolean {
  return storedChannels(publication).some(([, { status }]) => status === 'reported')
}

export function hasOpenYoutube(publication: Publication): boolean {
  const hasShort = publication?.youtubeEnabled === true || Boolean(publication?.youtube)
  return hasShort && publication?.youtube?.status !== 'published'
}

type RowText = Pick<ChannelRow, 'kind' | 'status' | 'next'> & Partial<Pick<ChannelRow, 'action' | 'active'>>

const CHECK_EXISTING_POST =
  'Prüfe den bestehenden Beitrag im Konto. Dieser Versuch wird nicht automatisch wiederholt.'

const unclearSend: RowText = {
  kind: 'unknown',
  status: 'Versand ungeklärt',
  next: CHECK_EXISTING_POST,
  action: 'Beitrag prüfen',
}

const underWay = (kind: ChannelRowKind, status: string, next: string): RowText => ({
  kind,
  status,
  next,
  action: 'Fortschritt ansehen',
  active: true,
})

function uncertainRow({ autoConfirm }: ChannelRecord): RowText {
  if (autoConfirm?.status === 'checking')
    return {
      kind: 'checking',
      status: 'Wird automatisch bestätigt',
      next: 'Die App sucht den Beitrag selbst im Konto und bestätigt ihn. Nichts wird erneut gesendet.',
      active: true,
    }
  if (autoConfirm?.status === 'stopped')
    return {
      kind: 'unknown',
      status: 'Prüfung beendet',
      next: 'Sieh im Konto nach, ob der Beitrag online ist. Nichts wird erneut gesendet.',
      action: 'Beitrag prüfen',
    }
  return unclearSend
}

function unsentVideoRow({ failurePhase, authFailure }: ChannelRecord): RowText {
  if (failurePhase)
    return {
      kind: 'blocked',
      status: 'Upload nicht gestartet',
      next: authFailure
        ? 'YouTube hat die Anmeldung vor dem Upload abgewiesen. Prüfe die Verbindung in den Einstellungen und starte YouTube danach einzeln erneut.'
        : 'YouTube hat den Upload vor der Videoübertragung abgebrochen. Die Details zeigen den Grund; du kannst YouTube einzeln erneut starten.',
      action: 'YouTube erneut starten',
    }
  return {
    kind: 'blocked',
    status: 'Vor dem Senden gestoppt',
    next: 'Das YouTube-Konto konnte vor dem Upload nicht bestätigt werden. Konto prüfen und den Short danach ausdrücklich fortsetzen.',
    action: 'Konto prüfen',
  }
}

const attemptEnded = ['ready', 'blocked', 'published', 'pending-review', 'uncertain', 'reported']

function renderedVideoRow(publication: Publication): RowText {
  const states = storedChannels(publication)
  const canContinue =
    states.length > 0 && states.every(([, { status = '' }]) => attemptEnded.includes(status))
  return {
    kind: 'waiting',
    status: 'Vorbereitet',
    next: canContinue
      ? 'Das vorbereitete Video kann jetzt ausdrücklich fortgesetzt werden.'
      : 'Das Video ist vorbereitet und wartet auf den Abschluss der Social-Versuche.',
  }
}

function waitingVideoRow({ status }: ChannelRecord, publication: Publication): RowText {
  const notStarted = (next: string): RowText => ({ kind: 'waiting', status: 'Noch nicht gestartet', next })
  if (status === 'queued' && publication?.youtubeOnlyPreparation)
    return notStarted('Bereit für den ausdrücklichen YouTube-Start.')
  return notStarted(
    publication?.youtubeStartPolicy === 'after-social-attempts'
      ? 'Startet, sobald alle ausgewählten Social-Versuche beendet sind.'
      : 'Start kann nach der offenen Social-Prüfung einzeln erfolgen.',
  )
}

function rowText(state: ChannelRecord, channel: string, name: string, publication: Publication): RowText {
  const { status, deletionState } = state
  const isYoutube = channel === 'youtube'
  if (deletionState === 'historical')
    return {
      kind: 'historical',
      status: 'Als gelöscht gemeldet',
      next: 'Der frühere Nachweis bleibt im Verlauf erhalten.',
      action: 'Verlauf ansehen',
    }
  if (status === 'not-selected')
    return {
      kind: 'inactive',
      status: 'Nicht in diesem Versuch',
      next: 'Kann in einem eigenen Versuch veröffentlicht werden.',
    }
  if (deletionState === 'unknown' || status === 'deletion-unknown')
    return { ...unclearSend, next: 'Prüfe den Löschstatus des bestehenden Beitrags im Konto.' }

  // Its video is still made, but goes nowhere.
  if (isYoutube && state.cancelled)
    return {
      kind: 'waiting',
      status: 'Noch nicht gestartet',
      next: 'Für diesen ausgewählten Kanal wurde noch nichts gesendet.',
    }

  switch (status) {
    case 'reported':
      return {
        kind: 'manual',
        status: 'Manuell gemeldet',
        next: 'Nachweis fehlt noch; der manuelle Bericht bleibt erhalten.',
        action: 'Nachweis prüfen',
      }
    case 'published':
      return channelHasReceipt(channel, state)
        ? {
            kind: 'confirmed',
            status: 'Bestätigt',
            next: 'Nachweis gespeichert.',
            action: 'Beitrag öffnen',
          }
        : unclearSend
    case 'rendering':
      return underWay('rendering', 'Video wird erstellt', 'Das Video wird lokal erstellt.')
    case 'uploading':
      if (state.stopping)
        return underWay('sending', 'Wird abgebrochen …', 'YouTube wird gefragt, was schon angekommen ist.')
      return underWay('sending', 'Wird hochgeladen', `Das Video wird zu ${name} hochgeladen.`)
    case 'preparing':
      return underWay('preparing', 'Wird vorbereitet', 'Der Versand wird vorbereitet.')
    case 'submitting':
    case 'publishing':
      return underWay('sending', 'Wird gesendet', 'Der Versand läuft. Warte auf den gespeicherten Status.')
    case 'processing':
      return underWay('review', 'In Prüfung', `${name} verarbeitet den Versand noch.`)
    case 'pending-review':
    case 'uploaded':
      return !isYoutube && isVerifiedPendingReview(state)
        ? {
            kind: 'review',
            status: 'Angenommen · Prüfung läuft',
            next: `${name} prüft die öffentliche Sichtbarkeit des angenommenen Beitrags.`,
            action: 'Beitrag prüfen',
          }
        : {
            kind: 'review',
            status: 'In Prüfung',
            next: `${name} verarbeitet den bereits gesendeten Beitrag noch.`,
            action: 'Fortschritt ansehen',
          }
    case 'blocked':
      return {
        kind: 'blocked',
        status: 'Vor dem Senden gestoppt',
        next: publicationBlockReason(state, channel),
        action: 'Konto prüfen oder fortsetzen',
      }
    case 'failed':
      return isYoutube && failedBeforeUpload(state)
        ? unsentVideoRow(state)
        : { ...unclearSend, status: 'Gestoppt' }
    case 'uncertain':
    case 'upload-ambiguous':
      return uncertainRow(state)
    case 'rendered-waiting-social':
      return isYoutube
        ? renderedVideoRow(publication)
        : {
            kind: 'waiting',
            status: 'Vorbereitet',
            next: 'Das Video ist vorbereitet und wartet auf die Social-Versuche.',
          }
    case 'queued':
    case 'waiting-social':
      if (isYoutube) return waitingVideoRow(state, publication)
      if (status === 'queued')
        return { kind: 'waiting', status: 'Noch nicht gestartet', next: 'Wartet auf den Videostart.' }
      break
    case 'ready':
    case 'scheduled':
      return {
        kind: 'waiting',
        status: status === 'scheduled' ? 'Geplant · vor dem Posten bestätigen' : 'Noch nicht gestartet',
        next: 'Für diesen ausgewählten Kanal wurde noch nichts gesendet.',
        action: 'Im Entwurf prüfen',
      }
  }
  return {
    kind: 'unknown',
    status: 'Status unbekannt',
    next: `Der Status von ${name} muss geprüft werden.`,
    action: 'Status prüfen',
  }
}

export function projectPublicationChannel(
  state: ChannelRecord | null | undefined,
  channel: string,
  publication?: Publication,
): ChannelRow {
  const name = platformName(channel)
  const text = rowText(state ?? {}, channel, name, publication)
  return { action: '', active: false, ...text, channel, name, confirmed: text.kind === 'confirmed' }
}

export function projectPublicationChannels(publication: Publication): ChannelRow[] {
  return channelsWithShort(publication).map(([channel, state]) =>
    projectPublicationChannel(state, channel, publication),
  )
}

export interface PublicationSummary {
  channels: ChannelRow[]
  /** The rows that count: neither deleted nor left out of this attempt. */
  current: ChannelRow[]
  confirmed: number
  unknown: number
  running: boolean
  sending: boolean
  allConfirmed: boolean
  label: string
}

export function projectPublicationSummary(publication: Publication): PublicationSummary {
  const channels = projectPublicationChannels(publication)
  const current = channels.filter(({ kind }) => kind !== 'historical' && kind !== 'inactive')
  const confirmed = current.filter((row) => row.confirmed).length
  const unknown = current.filter(({ kind }) => kind === 'unknown').length
  const running = publication?.status === 'publishing' || current.some(({ active }) => active)
  const allConfirmed = current.length > 0 && confirmed === current.length
  return {
    channels,
    current,
    confirmed,
    unknown,
    running,
    sending: running,
    allConfirmed,
    label: summaryLabel({ running, allConfirmed, unknown }),
  }
}

function summaryLabel({
  running,
  allConfirmed,
  unknown,
}: Pick<PublicationSummary, 'running' | 'allConfirmed' | 'unknown'>): string {
  if (running) return 'Fortschritt'
  if (allConfirmed) return 'Alle Kanäle bestätigt'
  return unknown > 0 ? 'Ergebnis prüfen' : 'Veröffentlichung prüfen'
}

/** The attempt about to start. */
export interface PublicationAttempt {
  draftId?: string | null
  imageHashes?: readonly string[]
  channels?: readonly string[]
}

const openOutcome = ['publishing', 'submitting', 'uncertain', 'reported']

const isSameList = (a: readonly string[], b: readonly string[]) =>
  a.length === b.length && a.every((value, index) => value === b[index])

/**
 * Whether a stored publication holds back a new attempt. A running one always does, an unresolved one only an
 * attempt that could repeat it.
 */
export function blocksPublicationQueue(
  publication: Publication,
  attempt?: PublicationAttempt | null,
): boolean {
  if (publication?.status === 'publishing') return true
  if (publication?.status !== 'uncertain' || hasManualDeliveryReport(publication)) return false
  if (!attempt) return true
  const { draftId, imageHashes, channels } = attempt
  if (draftId && publication.draftId && draftId !== publication.draftId) return false
  if (imageHashes && publication.imageHashes && !isSameList(imageHashes, publication.imageHashes))
    return false
  return (
    !channels ||
    channels.some((channel) => openOutcome.includes(publication.channels?.[channel]?.status ?? ''))
  )
}

const changedAt = ({ updatedAt, createdAt }: PublicationRecord) =>
  Date.parse(updatedAt ?? '') || Date.parse(createdAt ?? '') || 0

const openStatuses = ['publishing', 'blocked', 'uncertain', 'ready']

/** The newest publication that still needs the user, unless a newer one of the same draft went out. */
export function publicationNeedingAttention<Record extends PublicationRecord>(
  publications: readonly Record[] | null | undefined,
): Record | undefined {
  const newestFirst = [...(publications ?? [])].sort((a, b) => changedAt(b) - changedAt(a))
  const isSettled = (publication: Record) =>
    newestFirst.some(
      (other) =>
        other !== publication &&
        Boolean(other.draftId) &&
        other.draftId === publication.draftId &&
        other.status === 'published' &&
        !hasOpenYoutube(other) &&
        !isWeakPublishedRecord(other) &&
        changedAt(other) >= changedAt(publication),
    )
  return newestFirst.find(
    (publication) =>
      (openStatuses.includes(publication.status ?? '') || hasOpenYoutube(publication)) &&
      !isSettled(publication),
  )
}
