import { type JSX, type ReactNode, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { mayAsk } from '../../clients/may-ask.ts'
import type { PublicationHistory } from '../../clients/publication-history-client.ts'
import { mayBeLiveUnseen } from '../../clients/publication-recovery.ts'
import { userTimeZone } from '../../clients/user-time-zone.ts'
import { Button } from '../../kit/Button.tsx'
import { Checkbox } from '../../kit/Checkbox.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { Modal } from '../../kit/Modal.tsx'
import { StatusChip } from '../../kit/status/StatusChip.tsx'
import { TextField } from '../../kit/TextField.tsx'
import { recordOf } from '../../models/core/json.ts'
import { slotTime } from '../../models/planning/slot-time.ts'
import type { ListedChannel, ListedPublication } from '../../models/publishing/listed-publication.ts'
import {
  channelSteps,
  postState,
  postSteps,
  renewal,
  showsEarlier,
} from '../../models/publishing/post-steps.ts'
import {
  isCanonicalPlatformPostUrl,
  publicationEvidenceGuidance,
} from '../../models/publishing/publication-evidence.ts'
import { publicationChannels } from '../../models/publishing/publication-history.ts'
import { isKnownIssue, publicationIssue } from '../../models/publishing/publication-issues.ts'
import { shortDescription, shortTitle } from '../../models/publishing/short-texts.ts'
import { publicationChannelStatus } from '../../models/status/publication-status.ts'
import { PublicationResultCard } from '../publications/PublicationResultCard.tsx'
import { PlatformFormatPreview } from '../publications/recovery/PlatformFormatPreview.tsx'
import { useCorrected } from '../publications/use-corrected.ts'
import { namesOf, type Publishing } from './create-publishing.ts'
import { EarlierAttempts } from './EarlierAttempts.tsx'
import type { panelAbilities } from './use-compose.ts'
import type { Operations } from './use-operations.ts'
import { plannableTimes } from './views/SchedulePicker.tsx'

interface ReviewViewProps {
  shown: ListedPublication
  blocker: ListedPublication | undefined
  publications: PublicationHistory
  /** The latest attempt of the open draft. */
  own: ListedPublication | null
  draftId: string | null
  abilities: ReturnType<typeof panelAbilities>
  operations: Operations
  message: string
  historyReady: boolean
  historyNote: ReactNode
  publishing: Publishing
  /** Null for the draft itself. */
  onShow: (publication: ListedPublication | null) => void
  onStartAnew: () => void
  /** It is gone from these channels, and a new one is to take its place. */
  onDeleted: (channels: readonly string[]) => void
  onRetry: () => void
  onCheckAccount?: (channel: string, profileId: string) => Promise<unknown>
  onClose: () => void
}

const names = new Map([
  ['tiktok', 'TikTok'],
  ['instagram', 'Instagram'],
])
const nameOf = (channel: string) => names.get(channel) ?? 'YouTube'
const inPreparation = ['ready', 'scheduled']

/** A prepared, planned or finished attempt, and the ways on from it. */
export function ReviewView(props: ReviewViewProps): JSX.Element {
  const { shown, blocker, publications, own, draftId, operations, message, publishing, onShow, onClose } =
    props
  const { t } = useLocale()
  const { busy, error } = operations
  const isOwn = shown.draftId === draftId
  const cardActions = (publication: ListedPublication) => ({
    inDialog: true,
    isStarting: busy && publication.id === shown.id,
    onCheckAccount: props.onCheckAccount,
    onRepublishResult: onShow,
    onResumeChannel:
      busy || !props.historyReady || publication.id !== shown.id
        ? undefined
        : (channel: string) => publishing.resume(publication, channel),
  })
  const steps = postSteps(shown)
  /** Its slideshow may go to another channel or account, too, at a time of its own. */
  const isPlanned = shown.status === 'scheduled' && !steps.includes('renew')
  const shortSteps = channelSteps(shown, 'youtube')
  /** It goes out by itself, and would do so beside that of a new version. */
  const isShortComing = shortSteps.includes('stop') && !shortSteps.includes('send')
  // Another window may have thrown it away, and nothing else leads on from here.
  const isLeft = Boolean(shown.trashedAt) || isPlanned || !inPreparation.includes(shown.status ?? '')
  const canStartAnew = isOwn && !isShortComing && isLeft
  const [isDeleted, setIsDeleted] = useState(false)
  const channels = [...Object.keys(shown.channels ?? {}), ...(shown.youtubeEnabled ? ['youtube'] : [])]
  /** A Short alone isn't reported as deleted: YouTube is asked once it is to be sent again. */
  const isLive =
    shown.status === 'published' && channels.every((channel) => postState(shown, channel) === 'confirmed')
  const startAnew = () =>
    isLive && isDeleted
      ? publishing.reportDeleted(shown, () => props.onDeleted(channels))
      : props.onStartAnew()
  const mayBeLive = [...Object.keys(shown.channels ?? {}), 'youtube'].some((channel) =>
    mayBeLiveUnseen(shown, channel, publications),
  )
  /** Whoever has edited it since it stopped wants the new version. */
  const isCorrected =
    !mayBeLive &&
    channels.some(
      (channel) =>
        ['blocked', 'cancelled'].includes(postState(shown, channel)) && showsEarlier(shown, channel),
    )
  const canRetry =
    !props.abilities.native && isOwn && shown.status === 'blocked' && shown.retryablePreUpload === true

  return (
    <Modal
      title={t('Deine Veröffentlichung')}
      className="publication-review-modal w720"
      onClose={onClose}
      actions={<Actions {...props} />}
    >
      <div className="publishing-notes">
        {props.historyNote}
        {blocker?.id !== shown.id && <PublicationResultCard job={shown} {...cardActions(shown)} />}
        {blocker && (
          <PublicationResultCard
            job={blocker}
            {...cardActions(blocker)}
            onDetails={blocker.id === shown.id ? undefined : () => onShow(blocker)}
          />
        )}
        {recordOf(shown.channels?.instagram?.music).omitted === true && (
          <p>{t('Instagram: ohne Musik, da der Foto-Upload keine Musikauswahl angeboten hat.')}</p>
        )}
        {error ? (
          <ErrorBanner
            title={t(publicationIssue(error))}
            details={t(error)}
            detailsLabel={t('Fehlerdetails')}
            detailsOpen={!isKnownIssue(error)}
          />
        ) : (
          message && <p role="status">{message}</p>
        )}
        <When {...props} />
        {canStartAnew && (
          <div className="publishing-notes">
            {mayBeLive && (
              <p>
                {t(
                  'Dieser Beitrag kann schon online sein. Sieh zuerst im Konto nach, damit er nicht doppelt erscheint.',
                )}
              </p>
            )}
            {isLive && (
              <>
                <p>
                  {t(
                    shown.isEarlierVersion
                      ? 'Dieser Beitrag zeigt noch die frühere Version. Er bleibt online, bis du ihn im Konto löschst.'
                      : 'Neu vorbereitet gehen dieselben Slides nur dann an denselben Kanal, wenn der bisherige Beitrag gelöscht ist.',
                  )}
                </p>
                {mayAsk(`publications/${shown.id}/report-deleted`) ? (
                  <Checkbox checked={isDeleted} disabled={busy} onChange={setIsDeleted}>
                    {t('Ich habe diesen Beitrag auf allen Kanälen gelöscht.')}
                  </Checkbox>
                ) : (
                  <p>{t('Hast du ihn gelöscht, dann melde das auf dem Mac.')}</p>
                )}
              </>
            )}
            <div>
              <Button look={isCorrected ? 'primary' : 'neutral'} disabled={busy} onClick={startAnew}>
                {t('Neuen Beitrag mit aktuellem Entwurf vorbereiten')}
              </Button>
            </div>
          </div>
        )}
        {!isOwn && (
          <Button disabled={busy} onClick={() => onShow(own)}>
            {t('Zurück zum aktuellen Entwurf')}
          </Button>
        )}
        {canRetry && (
          <div>
            <p>{t('Das Senden hatte noch nicht begonnen. Du kannst diesen Versuch neu starten.')}</p>
            <Button disabled={busy} onClick={props.onRetry}>
              {t('Angaben prüfen und erneut versuchen')}
            </Button>
          </div>
        )}
        <details>
          <summary>{t('Slides & Beschreibungen ansehen')}</summary>
          <PlatformFormatPreview job={shown} />
          <Texts job={shown} />
        </details>
        <EarlierAttempts publications={publications} busy={busy} onShow={onShow} />
      </div>
    </Modal>
  )
}

function Texts({ job }: { job: ListedPublication }) {
  const { t } = useLocale()
  return publicationChannels(job).map(([channel, state]) => {
    const guidance = publicationEvidenceGuidance(state, channel)
    const isShort = channel === 'youtube'
    const title = isShort ? shortTitle(job) : channel === 'tiktok' && job.tiktokTitle
    const { metadataWarning } = state as ListedChannel
    const status = state.status === 'unknown' ? null : publicationChannelStatus(state, channel, job)
    return (
      <div key={channel}>
        <p>
          <b>{nameOf(channel)}</b> <StatusChip status={status} hidePlatform />
        </p>
        {state.phase && <p>{t(state.phase)}</p>}
        {guidance && <p>{t(guidance)}</p>}
        {typeof metadataWarning === 'string' && <p className="recovery-error">{t(metadataWarning)}</p>}
        {title && (
          <p>
            {t('Titel:')} {title}
          </p>
        )}
        <p className="result-caption">{isShort ? shortDescription(job) : job.captions?.[channel]}</p>
        {isCanonicalPlatformPostUrl(state.url, channel) && (
          <a href={state.url ?? ''} target="_blank" rel="noreferrer">
            {t('Plattform öffnen')}
          </a>
        )}
      </div>
    )
  })
}

/** When a prepared post goes out, or should be looked at again. */
function When({ shown, operations: { busy }, publishing }: ReviewViewProps) {
  const { t } = useLocale()
  const [reviewAt, setReviewAt] = useState('')
  if (shown.status === 'scheduled') {
    const zone = userTimeZone()
    const when = slotTime(shown.scheduledAt ?? '')
    const isAutomatic = shown.scheduleMode === 'auto-at-slot'
    // One that waits for its owner says above what it needs.
    const isDue = publicationChannels(shown).some(([channel]) => postState(shown, channel) === 'planned')
    return (
      <div className="publishing-notes">
        {isAutomatic && isDue && (
          <p>
            {t('Geht automatisch raus: {when}', { when })}
            {/* Whoever has just planned their first post closes the computer otherwise. */}
            {` · ${t('Lass Radarez offen und deinen Mac wach')}`}
          </p>
        )}
        {!isAutomatic && (
          <p>
            {`${t('Termin:')} ${when} (${zone}${t('). Zum Termin ist die Vorschau wieder bereit und du bestätigst den Beitrag noch einmal.')}`}
          </p>
        )}
        {postSteps(shown).includes('cancel') && (
          <div>
            <Button disabled={busy} onClick={() => publishing.unschedule(shown)}>
              {t('Termin aufheben')}
            </Button>
          </div>
        )}
      </div>
    )
  }
  const isOffered = postSteps(shown).includes('plan') && mayAsk(`publications/${shown.id}/schedule`)
  if (shown.status !== 'ready' || !isOffered) return null
  return (
    <details>
      <summary>{t('Wann möchtest du den Beitrag prüfen?')}</summary>
      <div className="publishing-later">
        <TextField
          type="datetime-local"
          label={t('Datum und Uhrzeit')}
          value={reviewAt}
          {...plannableTimes()}
          onChange={setReviewAt}
        />
        <Button
          disabled={busy || !reviewAt}
          onClick={() => publishing.schedule(shown, new Date(reviewAt).toISOString())}
        >
          {t('Termin speichern')}
        </Button>
      </div>
      <p>
        {t(
          'Nichts wird im Hintergrund automatisch veröffentlicht. Prüfe zum Termin dein Konto und veröffentliche dann.',
        )}
      </p>
    </details>
  )
}

function Actions({
  shown,
  blocker,
  abilities,
  operations: { busy },
  historyReady,
  publishing,
  onStartAnew,
  onClose,
}: ReviewViewProps) {
  const { t } = useLocale()
  const isShortCorrected = useCorrected(shown).includes('youtube')
  if (!postSteps(shown).includes('send') || isShortCorrected) {
    return (
      <>
        <Button onClick={onClose}>{t('Schließen')}</Button>
        {postSteps(shown).includes('renew') && (
          <Button look="primary" disabled={busy} onClick={onStartAnew}>
            {t(renewal(shown).label)}
          </Button>
        )}
      </>
    )
  }
  const isHeld = !historyReady || blocker !== undefined || (abilities.native && !abilities.nativePublishing)
  return (
    <>
      <Button disabled={busy} onClick={onStartAnew}>
        {t('Zurück zur Bearbeitung')}
      </Button>
      <Button look="primary" busy={busy} disabled={isHeld} onClick={() => publishing.send(shown)}>
        {t('Jetzt auf {v0} veröffentlichen', { v0: namesOf(shown).join(' + ') })}
      </Button>
    </>
  )
}
