import { platformName } from './channel-capabilities.ts'
import { isAllDeleted } from './deletion-state.ts'
import { isWeakPublishedRecord, storedChannels } from './publication-evidence.ts'
import {
  type ChannelRow,
  isManuallyDelivered,
  type PublicationSummary,
  projectPublicationSummary,
} from './publication-state.ts'
import type { PublicationRecord } from './publication-types.ts'

// The overall state of a publication, short for a list and as a sentence.

type Publication = PublicationRecord | null | undefined

const PROOF_MISSING = 'Veröffentlichung gemeldet · Link nicht bestätigt'

const isSocial = ({ channel }: ChannelRow) => channel !== 'youtube'
const isUnderReview = ({ status }: ChannelRow) => status === 'Angenommen · Prüfung läuft'
const youtubeRow = ({ channels }: PublicationSummary) => channels.find(({ channel }) => channel === 'youtube')
const joinNames = (names: readonly string[]) => names.join(' und ')

/** Whether every photo post of the attempt is proven; an attempt without any has none to speak of. */
function hasConfirmedPhotos({ current }: PublicationSummary): boolean {
  const social = current.filter(isSocial)
  return social.length > 0 && social.every(({ confirmed }) => confirmed)
}

const nothingUnclear = ['confirmed', 'waiting', 'preparing', 'blocked']

/** An attempt that stopped or goes on with its unsent channels may hold one that was perhaps sent to: that counts. */
function shownStatus(publication: Publication, { current }: PublicationSummary): string | undefined {
  const status = publication?.status
  const isIdle = status === 'ready' || status === 'scheduled' || status === 'blocked'
  return isIdle && current.some((row) => isSocial(row) && !nothingUnclear.includes(row.kind))
    ? 'uncertain'
    : status
}

const startsAfterAttempts = (publication: Publication) =>
  publication?.youtubeStartPolicy === 'after-social-attempts'

function openYoutubeLabel(
  { kind }: ChannelRow,
  publication: Publication,
  summary: PublicationSummary,
): string {
  const prefix = hasConfirmedPhotos(summary) ? 'Fotobeiträge bestätigt · ' : ''
  switch (kind) {
    case 'blocked':
      return `${prefix}YouTube-Konto prüfen`
    case 'unknown':
      return `${prefix}YouTube prüfen`
    case 'waiting':
      return startsAfterAttempts(publication)
        ? `${prefix}YouTube wartet auf Social-Versuche`
        : `${prefix}YouTube wartet auf Social-Beiträge`
    default:
      return `${prefix}YouTube läuft`
  }
}

/** The label when some channels are published and others are not. */
function partialLabel({ current }: PublicationSummary): string {
  const social = current.filter(isSocial)
  const unclear = social.filter(({ kind }) => kind === 'unknown' || kind === 'checking')
  if (unclear.length === 0) return 'Teilweise veröffentlicht · ein Kanal offen'
  return social.some(({ confirmed }) => confirmed)
    ? `Teilweise veröffentlicht · ${joinNames(unclear.map(({ name }) => name))} ungeklärt, nicht erneut senden`
    : 'Versand ungeklärt · nicht erneut senden'
}

const statusLabels = new Map<unknown, string>([
  ['scheduled', 'Geplant · vor dem Posten bestätigen'],
  ['ready', 'Bereit zur Freigabe'],
  ['youtube-only', 'Noch nicht gestartet'],
  ['preparing', 'Wird vorbereitet'],
  ['submitting', 'Wird gesendet'],
  ['publishing', 'Veröffentlichung läuft'],
  ['reported', 'Manuell gepostet · Nachweis ausstehend'],
  ['blocked', 'Vor dem Senden gestoppt'],
  ['uncertain', 'Versand ungeklärt · nicht erneut senden'],
])

/** The short label of a publication. */
export function publicationStatusLabel(publication: Publication): string {
  if (!publication) return 'Status unbekannt'
  if (isAllDeleted(publication)) return 'Von dir als gelöscht gemeldet'
  if (isManuallyDelivered(publication)) return 'Manuell veröffentlicht · Nachweis ausstehend'

  const summary = projectPublicationSummary(publication)
  const status = shownStatus(publication, summary)
  const youtube = youtubeRow(summary)
  if (status === 'published') {
    if (summary.channels.some((row) => isSocial(row) && row.kind === 'unknown')) return PROOF_MISSING
    if (youtube && !youtube.confirmed) return openYoutubeLabel(youtube, publication, summary)
    if (!youtube && isWeakPublishedRecord(publication)) return PROOF_MISSING
  }
  if (summary.channels.some(isUnderReview)) return 'TikTok angenommen · Inhalt wird geprüft'
  const states = storedChannels(publication).map(([, state]) => state.status)
  if (
    status !== 'publishing' &&
    states.includes('published') &&
    states.some((state) => state !== 'published')
  )
    return partialLabel(summary)
  if (status === 'published') return summary.allConfirmed ? 'Veröffentlicht und bestätigt' : PROOF_MISSING
  if (status === 'youtube-only' && youtube) return youtube.status
  return statusLabels.get(status) ?? (status || 'Status unbekannt')
}

const YOUTUBE_AFTER_ATTEMPTS =
  'YouTube startet nach dem Ende aller ausgewählten Social-Versuche, auch wenn ein Ergebnis ungeklärt bleibt.'

function underReviewMessage(publication: PublicationRecord, remaining: string, hasYoutube: boolean): string {
  const open = remaining
    ? `${remaining} kann jetzt fortgesetzt werden; der Kanal bleibt separat steuerbar. `
    : ''
  const youtube = startsAfterAttempts(publication)
    ? `${YOUTUBE_AFTER_ATTEMPTS} `
    : 'YouTube bleibt bis zur offenen Social-Prüfung separat startbar. '
  return `TikTok hat den Beitrag angenommen, aber die öffentliche Sichtbarkeit wird noch geprüft. ${open}${hasYoutube ? youtube : ''}Der angenommene TikTok-Beitrag wird nicht erneut gesendet.`
}

function openYoutubeMessage(
  { kind, next }: ChannelRow,
  publication: PublicationRecord,
  summary: PublicationSummary,
): string {
  const social = hasConfirmedPhotos(summary)
  switch (kind) {
    case 'blocked':
      return social ? `Die Fotobeiträge sind bestätigt. ${next}` : next
    case 'unknown':
      return social
        ? 'Die Fotobeiträge sind bestätigt. Für YouTube ist noch eine Prüfung nötig; bereits gesendete Inhalte werden nicht erneut hochgeladen.'
        : 'Für YouTube ist noch eine Prüfung nötig; der Short wurde nicht bestätigt.'
    case 'waiting':
      if (startsAfterAttempts(publication))
        return `${social ? 'Die Social-Versuche sind beendet. ' : ''}YouTube kann jetzt unabhängig von einem ungeklärten Social-Ergebnis starten.`
      return social
        ? 'Die Fotobeiträge sind bestätigt. YouTube startet nach den bestätigten Social-Belegen.'
        : 'YouTube wartet auf den ausdrücklichen Start.'
    default:
      return social
        ? 'Die Fotobeiträge sind bestätigt. Der YouTube-Short wird noch fertiggestellt und separat bestätigt.'
        : 'YouTube wird noch fertiggestellt.'
  }
}

/** A sentence on the publication's state; the service refuses a second attempt with it. */
export function publicationQueueMessage(publication: Publication): string {
  const job = publication ?? {}
  const title = job.title || 'Gespeicherter Beitrag'
  const summary = projectPublicationSummary(job)
  const status = shownStatus(job, summary)
  const youtube = youtubeRow(summary)
  const hasYoutube = job.youtubeEnabled === true || Boolean(job.youtube)
  const unsent = storedChannels(job).filter(
    ([, state]) => state.status === 'ready' || state.status === 'blocked',
  )
  const remaining = joinNames(unsent.map(([channel]) => platformName(channel)))

  if (isAllDeleted(job))
    return 'Du hast diesen Beitrag auf allen Kanälen als gelöscht gemeldet. Die damaligen Bestätigungen bleiben im Verlauf. Eine neue Veröffentlichung verwendet deinen aktuellen Entwurf.'
  const proofMissing =
    'Für mindestens einen Kanal fehlt ein eindeutiger Beitragsnachweis. Prüfe die einzelnen Kanäle in den Details.'
  if (status === 'published' && summary.channels.some((row) => isSocial(row) && row.kind === 'unknown'))
    return proofMissing
  if (summary.channels.some(isUnderReview)) return underReviewMessage(job, remaining, hasYoutube)
  if (status === 'uncertain' && remaining) {
    const youtubeStart = hasYoutube && startsAfterAttempts(job) ? ` ${YOUTUBE_AFTER_ATTEMPTS}` : ''
    return `Ein Kanalergebnis für „${title}“ muss noch geprüft werden. ${remaining} ist separat fortsetzbar.${youtubeStart}`
  }
  if (status === 'blocked') {
    if (unsent.length > 1)
      return `${remaining} wurden vor dem Senden angehalten. Die freigegebenen Slides sind gespeichert und können für diese Kanäle fortgesetzt werden.`
    return remaining
      ? `${remaining} wurde vor dem Senden angehalten. Die freigegebenen Slides sind gespeichert und können für diesen Kanal fortgesetzt werden.`
      : 'Die Vorbereitung wurde angehalten. Die gespeicherten Inhalte bleiben erhalten.'
  }
  if (status === 'published') {
    if (youtube && !youtube.confirmed) return openYoutubeMessage(youtube, job, summary)
    return summary.allConfirmed
      ? 'Die Veröffentlichung ist abgeschlossen. Die Bestätigungen findest du bei den einzelnen Kanälen.'
      : proofMissing
  }
  if (status === 'ready')
    return 'Die Slides sind vorbereitet. Ein Klick startet die Veröffentlichung auf den ausgewählten Kanälen.'
  if (status === 'scheduled') return 'Geplant · vor dem Posten bestätigen'
  if (status === 'youtube-only') return youtube?.next ?? 'Bereit für den ausdrücklichen YouTube-Start.'
  if (status === 'publishing')
    return `„${title}“ wird gerade veröffentlicht. Öffne den Fortschritt; ein zweiter Versand wird nicht gestartet.`
  return `Der Versand von „${title}“ ist ungeklärt. Es läuft kein bestätigter Auftrag. Öffne die Details und prüfe den bestehenden Beitrag, bevor erneut gesendet wird.`
}
