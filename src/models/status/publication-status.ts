import { whyUnsent } from '../planning/schedule-job.ts'
import { platformName } from '../publishing/channel-capabilities.ts'
import { publicationChannelDeletionState } from '../publishing/deletion-state.ts'
import {
  holdWord,
  isTimed,
  isToBeReviewed,
  type ListedPost,
  type PostState,
  postState,
  renewal,
} from '../publishing/post-steps.ts'
import {
  channelHasReceipt,
  channelsWithShort,
  failedBeforeUpload,
  isVerifiedPendingReview,
  isYoutubeShortAddress,
} from '../publishing/publication-evidence.ts'
import { publicationBlockReason, publicationIssue } from '../publishing/publication-issues.ts'
import type { ChannelRecord, PublicationRecord } from '../publishing/publication-types.ts'
import { makeStatus, type StatusExtra } from './status.ts'
import { needsAttention } from './status-states.ts'
import type { StatusRecord, StatusState } from './status-types.ts'

type Publication = PublicationRecord | null | undefined

/** One channel of a publication; null when it was not selected. Only a proven post is a success. */
export function publicationChannelStatus(
  channelState: ChannelRecord | null | undefined,
  channel = 'tiktok',
  publication?: Publication,
): StatusRecord | null {
  const state = channelState ?? {}
  const { status, deletionState } = state
  const values = { platform: platformName(channel) }

  const uncertain = (detail: string, extra: StatusExtra = {}) =>
    makeStatus('uncertain', {
      label: 'Auf {platform} prüfen',
      values,
      detail,
      next: 'Beitrag im Konto prüfen',
      ...extra,
    })
  const canLink =
    (channel === 'tiktok' || channel === 'instagram') && state.autoConfirm?.status !== 'checking'
  const linkable = (detail: string) => uncertain(detail, canLink ? { action: 'link' } : {})

  if (status === 'not-selected') return null
  if (deletionState === 'historical' || status === 'deleted')
    return makeStatus('cancelled', {
      label: 'Als gelöscht gemeldet',
      detail: 'Der frühere Nachweis bleibt im Verlauf erhalten.',
    })
  if (deletionState === 'unknown') return uncertain('Prüfe, ob der Beitrag noch existiert.')

  const told = publication && ownStatus(postState(publication, channel), publication, channel)
  if (told) return told

  switch (status) {
    case 'deletion-unknown':
      return uncertain('Prüfe, ob der Beitrag noch existiert.')
    case 'reported':
      return linkable('Von dir gemeldet · noch kein Link zum Beitrag.')
    case 'published':
      return (
        publishedStatus(state, channel) ??
        uncertain('Es fehlt ein Link zum Beitrag. Nicht erneut senden, bevor du geprüft hast.')
      )
    case 'rendering':
      return makeStatus('running', {
        detail: 'Video wird erstellt',
        count: state.render?.completed ?? state.completed,
        total: state.render?.total ?? state.total,
      })
    case 'uploading':
      if (state.stopping) return makeStatus('running', { detail: 'Wird abgebrochen …' })
      return makeStatus('running', {
        detail: 'Wird zu {platform} hochgeladen',
        values,
        count: state.uploadedBytes,
        total: state.totalBytes,
      })
    case 'preparing':
      return state.attention === 'music'
        ? makeStatus('needs-you', {
            detail: 'Wähle im TikTok-Fenster einen Sound. Danach geht es automatisch weiter.',
            next: 'Sound wählen',
          })
        : makeStatus('running', {
            detail: 'Wird vorbereitet',
            count: state.preparedSlides ?? state.current,
            total: state.slideTotal ?? state.total,
          })
    case 'submitting':
    case 'publishing':
      return makeStatus('running', { detail: 'Wird gesendet' })
    case 'processing':
    case 'uploaded': {
      const address = state.videoUrl || state.url
      return channel === 'youtube' && isYoutubeShortAddress(address)
        ? makeStatus('succeeded', {
            label: 'Hochgeladen · YouTube verarbeitet',
            outline: true,
            evidenceUrl: address ?? '',
            detail: 'Der Short ist hochgeladen. YouTube schließt die Verarbeitung ab.',
          })
        : makeStatus('running', { detail: '{platform} verarbeitet den Beitrag', values })
    }
    case 'pending-review':
      return channel !== 'youtube' && isVerifiedPendingReview(state)
        ? makeStatus('succeeded', {
            label: 'Angenommen · {platform} prüft',
            values,
            outline: true,
            evidenceUrl: evidenceAddress(state),
            detail: '{platform} prüft die öffentliche Sichtbarkeit.',
          })
        : uncertain('{platform} hat den Beitrag noch nicht bestätigt.')
    case 'blocked':
      return makeStatus('needs-you', {
        detail:
          issueText(state) ||
          publicationBlockReason(state, channel) ||
          'Vor dem Senden angehalten. Es wurde nichts gesendet.',
        ...nextStep(state, 'Konto prüfen oder fortsetzen'),
      })
    case 'failed':
      return channel === 'youtube' && failedBeforeUpload(state)
        ? makeStatus('needs-you', {
            detail: uploadStopReason(state),
            ...nextStep(state, 'YouTube erneut starten'),
          })
        : makeStatus('failed', {
            reason:
              issueText(state) ||
              publicationIssue(state.error || state.message) ||
              'Der Versand wurde nicht abgeschlossen.',
            ...nextStep(state, 'Beitrag im Konto prüfen'),
          })
    case 'uncertain':
    case 'upload-ambiguous':
      switch (state.autoConfirm?.status) {
        case 'checking':
          // Whoever got no answer knows nothing of an acceptance.
          return state.autoConfirm.acceptance === 'unconfirmed-after-submit'
            ? makeStatus('running', {
                label: 'Wird automatisch bestätigt',
                detail:
                  'Die App sucht den Beitrag selbst im Konto und bestätigt ihn. Nichts wird erneut gesendet.',
              })
            : makeStatus('running', {
                label: 'Angenommen · Prüfung läuft',
                detail: 'Wird automatisch bestätigt …',
              })
        case 'not-found':
          return linkable('Nicht gefunden – bitte im Konto ansehen.')
        case 'stopped':
          return linkable('Prüfung beendet – bitte im Konto ansehen.')
        default:
          return linkable(
            (state.issue?.code === 'hidden-post' && state.issue.message) ||
              'Vielleicht gesendet. Prüfe zuerst dein Konto, bevor du es erneut versuchst.',
          )
      }
    case 'skipped':
      return makeStatus('cancelled', { label: 'Übersprungen' })
    case 'waiting-social':
    case 'rendered-waiting-social': {
      const isAlone = publication && Object.keys(publication.channels ?? {}).length === 0
      // Released again after a stop, it waits for the one before it.
      if (status === 'rendered-waiting-social' && (isAlone || publication?.cancelledAt))
        return makeStatus('waiting')
      if (isAlone) {
        return makeStatus('waiting', {
          label: 'Noch nicht gesendet',
          detail: 'Bereit für den YouTube-Start.',
        })
      }
      return makeStatus('waiting', {
        label: 'Wartet auf TikTok/Instagram',
        detail:
          status === 'rendered-waiting-social' ? 'Video ist fertig und startet nach TikTok/Instagram.' : '',
      })
    }
    case 'scheduled':
      return makeStatus('waiting', { label: 'Geplant' })
    case 'ready':
    case 'queued':
      // Its turn would come once the channel before it is done, which may take minutes.
      if (publication && isBeingStopped(publication))
        return makeStatus('cancelled', { detail: 'Nichts wurde gesendet.' })
      // Its channels hear of the plan only when the time has come.
      if (publication?.status === 'scheduled') return makeStatus('waiting', { label: 'Geplant' })
      // Its turn never came, and it doesn't come by itself.
      if (publication && channel !== 'youtube' && postState(publication, channel) === 'blocked')
        return publicationChannelStatus({ status: 'blocked' }, channel, publication)
      // A Short that is queued has been sent off, and waits for the one before it.
      if (publication && publication.status !== 'ready' && channel === 'youtube')
        return makeStatus('waiting', { detail: 'Wartet auf den Videostart.' })
      if (publication && isToBeReviewed(publication))
        return makeStatus('needs-you', { detail: 'Nichts wurde gesendet.', next: 'Jetzt senden' })
      return makeStatus('waiting', {
        label: 'Noch nicht gesendet',
        detail: publication?.youtubeOnlyPreparation ? 'Bereit für den YouTube-Start.' : '',
      })
    default:
      return uncertain('Der Status muss geprüft werden.', { next: 'Status prüfen' })
  }
}

/** Since its present run began, not in an earlier one. */
const isBeingStopped = ({ status, startedAt, cancelledAt }: ListedPost): boolean =>
  status === 'publishing' && (cancelledAt ?? '') > (startedAt ?? '')

/** What a post's record, its slideshow and the plan say, whatever its channels do. */
function ownStatus(state: PostState, post: ListedPost, channel: string): StatusRecord | null {
  switch (state) {
    case 'replaced':
      return makeStatus('cancelled', {
        label: 'Ersetzt',
        detail: 'Eine neuere Version hat seinen Platz eingenommen.',
      })
    case 'cancelled':
      return makeStatus('cancelled', { detail: 'Nichts wurde gesendet.' })
    case 'signed-out':
      return makeStatus('needs-you', {
        detail:
          channel === 'youtube'
            ? // Nothing else waits for it.
              'Melde das Konto an, sonst geht der Beitrag ohne Short raus.'
            : 'Melde das Konto an, dann geht der Beitrag raus.',
        next: 'Neu verbinden',
        action: 'reconnect',
      })
    case 'exchanged': {
      const { label, reason } = renewal(post)
      return makeStatus('needs-you', { detail: reason, next: label })
    }
    case 'missed':
      if (post.status === 'youtube-only') {
        return makeStatus('needs-you', { detail: 'Bereit für den YouTube-Start.', next: 'Jetzt senden' })
      }
      return makeStatus('needs-you', {
        detail: post.planned
          ? whyUnsent(post.planned)
          : 'Vor dem Senden angehalten. Es wurde nichts gesendet.',
        next: post.hasEarlierTexts ? renewal(post).label : 'Neu planen',
      })
    case 'changed':
    case 'posted': {
      // Its Short alone may be what another post has brought.
      const isSame = state === 'posted' && !post.isEarlierVersion
      const { label, reason } = renewal(isSame ? { ...post, slideshow: 'posted' } : post)
      // Of one that had stopped, nothing is left to send.
      const isOver = post.status !== 'ready' && post.status !== 'scheduled'
      return makeStatus(isOver ? 'cancelled' : isTimed(post) ? 'needs-you' : 'waiting', {
        label: state === 'posted' ? 'Slides schon gepostet' : holdWord(post),
        detail: reason,
        next: label,
      })
    }
    case 'abandoned':
      return makeStatus(isTimed(post) ? 'needs-you' : 'cancelled', {
        label: holdWord(post),
        detail: 'Der Entwurf dieses Beitrags ist gelöscht oder liegt im Papierkorb.',
      })
    default:
      return null
  }
}

const evidenceAddress = (state: ChannelRecord) => state.url || state.videoUrl || ''

function publishedStatus(state: ChannelRecord, channel: string): StatusRecord | null {
  if (!channelHasReceipt(channel, state)) return null
  const proof = {
    values: { platform: platformName(channel) },
    evidenceUrl: evidenceAddress(state),
    next: 'Beitrag öffnen',
  }
  return state.followUp?.status === 'failed'
    ? makeStatus('succeeded', {
        ...proof,
        label: 'Live, aber Nachschritt fehlgeschlagen',
        outline: true,
        detail:
          'Der Beitrag ist online. Ein späterer Schritt hat nicht geklappt; er wird nicht erneut gesendet.',
      })
    : makeStatus('succeeded', {
        ...proof,
        label: 'Live · {platform}',
        detail: proof.evidenceUrl ? 'Link zum Beitrag gespeichert.' : 'Nachweis gespeichert.',
      })
}

const issueText = ({ issue }: ChannelRecord) => (issue && issue.kind !== 'unknown' && issue.message) || ''

const nextStep = ({ issue }: ChannelRecord, next: string): StatusExtra =>
  issue?.kind === 'reconnect' ? { next: 'Neu verbinden', action: 'reconnect' } : { next }

function uploadStopReason(state: ChannelRecord): string {
  const signInRefused = 'YouTube hat die Anmeldung abgewiesen. Es wurde nichts hochgeladen.'
  if (state.issue?.kind === 'reconnect') return issueText(state) || signInRefused
  if (state.authFailure) return signInRefused
  return issueText(state) || 'YouTube wurde vor dem Upload gestoppt. Es wurde nichts hochgeladen.'
}

export interface ChannelStatusRecord {
  channel: string
  status: StatusRecord
}

// The most pressing state speaks for the whole publication.
const PRIORITY: readonly StatusState[] = [
  'running',
  'needs-you',
  'failed',
  'uncertain',
  'waiting',
  'succeeded',
  'cancelled',
]

function channelStatuses(publication: Publication): ChannelStatusRecord[] {
  return channelsWithShort(publication).flatMap(([channel, state]) => {
    const deletionState = publicationChannelDeletionState(publication, channel, state)
    const status = publicationChannelStatus({ ...state, deletionState }, channel, publication)
    return status ? [{ channel, status }] : []
  })
}

// The detail of the leading channel may still name its platform.
const detailValues = ({ detail, values }: StatusRecord) => (detail.includes('{') ? values : {})

function leadingStatus(channels: readonly ChannelStatusRecord[], live: number): StatusRecord {
  const leadState = PRIORITY.find((state) => channels.some(({ status }) => status.state === state))
  const group = channels.filter(({ status }) => status.state === leadState)
  const [lead] = group as [ChannelStatusRecord, ...ChannelStatusRecord[]]
  const { status } = lead
  switch (leadState) {
    case 'succeeded':
      return makeStatus('succeeded', {
        ...(live > 1
          ? { label: 'Live · {count} Kanäle', values: { count: live } }
          : { label: status.label, values: status.values }),
        evidenceUrl: status.evidenceUrl,
        outline: group.every((channel) => channel.status.outline),
      })
    case 'running':
      return makeStatus('running', {
        ...(group.length > 1
          ? { label: 'Läuft · {count} Kanäle', values: { ...detailValues(status), count: group.length } }
          : { label: 'Läuft · {platform}', values: { platform: platformName(lead.channel) } }),
        detail: status.detail,
        count: status.count ?? undefined,
        total: status.total ?? undefined,
      })
    case 'uncertain':
      if (group.length > 1)
        return {
          ...status,
          label: 'Unklar · {count} Kanäle prüfen',
          values: { ...detailValues(status), count: group.length },
        }
  }
  return { ...status }
}

function statusWithoutChannels(publication: Publication): StatusRecord {
  if (publication?.deletionReport) return makeStatus('cancelled', { label: 'Als gelöscht gemeldet' })
  // Its Short gets a state of its own only when the user starts it.
  const status = publication?.status === 'youtube-only' ? 'queued' : publication?.status
  return publicationChannelStatus({ status }, 'tiktok', publication) ?? makeStatus('waiting')
}

/** Where earlier posts of a slideshow are live, besides the channels of its latest. */
function liveSince(latest: readonly ChannelStatusRecord[], earlier: readonly Publication[]) {
  const live = new Map<string, ChannelStatusRecord>()
  for (const entry of earlier.flatMap(channelStatuses)) {
    const isKnown = live.has(entry.channel) || latest.some(({ channel }) => channel === entry.channel)
    if (entry.status.state === 'succeeded' && !isKnown) live.set(entry.channel, entry)
  }
  return [...live.values()]
}

/** Stopping a post takes nothing back: whoever thinks of it sees where it went already. */
function naming(sent: readonly ChannelStatusRecord[], status: StatusRecord): StatusRecord {
  if (status.state !== 'running' || sent.length === 0) return status
  return {
    ...status,
    detail: 'Schon gesendet: {sent} · der Rest läuft noch',
    values: { ...status.values, sent: sent.map(({ channel }) => platformName(channel)).join(', ') },
  }
}

/**
 * A publication as one status, with the status of every channel that takes part. With the earlier ones of its
 * slideshow, it speaks for all of them; of channels that are settled, it says nothing.
 */
export function publicationStatus(
  publication: Publication,
  earlier: readonly Publication[] = [],
  settled: readonly string[] = [],
): {
  status: StatusRecord
  channels: ChannelStatusRecord[]
} {
  const own = channelStatuses(publication).filter(({ channel }) => !settled.includes(channel))
  const channels = [...own, ...liveSince(own, earlier)]
  const isSending = publication?.status === 'publishing'
  const sent = isSending ? own.filter(({ status }) => status.state === 'succeeded') : []
  const asking =
    isSending && own.find(({ channel }) => publication.channels?.[channel]?.attention === 'music')
  // What goes on by itself says nothing of it.
  if (asking) return { status: makeStatus('running', { detail: asking.status.detail }), channels }
  if (isSending && !channels.some(({ status }) => status.state === 'running'))
    return { status: naming(sent, makeStatus('running', { detail: 'Wird gesendet' })), channels }
  if (channels.length === 0) return { status: statusWithoutChannels(publication), channels }
  const live = channels.filter(({ status }) => status.state === 'succeeded').length
  const total = channels.filter(({ status }) => status.state !== 'cancelled').length
  const isLookedFor = ({ channel, status }: ChannelStatusRecord) =>
    status.state === 'running' && publication?.channels?.[channel]?.autoConfirm?.status === 'checking'
  // The search for a post may take a day. Meanwhile, what never left on another channel waits for its owner.
  const isAsking = !isSending && channels.some(({ status }) => status.state === 'needs-you')
  const telling = isAsking ? channels.filter((entry) => !isLookedFor(entry)) : channels
  return {
    status: {
      ...naming(sent, leadingStatus(telling, live)),
      summary: total > 0 ? { live, total } : null,
    },
    channels,
  }
}

/** The channels that what is said of the post holds for, where it has others, and the text doesn't name them. */
export function troubledChannels({ status: told, channels }: ReturnType<typeof publicationStatus>): string {
  const textOf = ({ status }: ChannelStatusRecord) => status.reason || status.detail
  const lead = channels.find(({ status }) => status.state === told.state)
  if (!lead || !needsAttention(lead.status)) return ''
  const text = textOf(lead)
  const alike = channels.filter((each) => needsAttention(each.status) && textOf(each) === text)
  const names = alike.map(({ channel }) => platformName(channel))
  const isNamed = text.includes('{platform}') || names.some((name) => text.includes(name))
  return isNamed || alike.length === channels.length ? '' : names.join(', ')
}

interface ChannelPostFields {
  status?: string
  deletionReport?: object | null
  channel?: string
}

/** A post on a channel that the service itself posts to. */
export function channelPostStatus({ status, deletionReport, channel }: ChannelPostFields): StatusRecord {
  if (deletionReport) {
    // Of an unclear one, nobody knows that it was ever there.
    const label = status === 'uncertain' ? 'Dort nicht zu finden' : 'Als gelöscht gemeldet'
    return makeStatus('cancelled', { label })
  }
  if (status === 'published') return makeStatus('succeeded', { label: 'Live' })
  const values = { platform: platformName(channel ?? '') }
  if (status === 'sending') {
    return makeStatus('running', { label: 'Wird gesendet', detail: 'Wird an {platform} gesendet', values })
  }
  return status === 'uncertain'
    ? makeStatus('uncertain', { detail: '{platform} hat den Beitrag noch nicht bestätigt.', values })
    : makeStatus('failed', { label: 'Nicht gesendet' })
}
