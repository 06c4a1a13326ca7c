import './recovery.css'
import { type JSX, useState } from 'react'
import { apiRequest } from '../../../clients/json-request.ts'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { invalidatePublicationHistory } from '../../../clients/publication-history-client.ts'
import { Button } from '../../../kit/Button.tsx'
import { Checkbox } from '../../../kit/Checkbox.tsx'
import { CONFIRMATIONS } from '../../../models/publishing/confirmations.ts'
import type { ListedPublication } from '../../../models/publishing/listed-publication.ts'
import { isYoutubeShortAddress } from '../../../models/publishing/publication-evidence.ts'
import type { MusicPick } from '../../music/use-music-choice.ts'
import { YouTubeMusicPicker } from '../../music/YouTubeMusicPicker.tsx'
import { gotNoAnswer } from '../unclear-outcome.ts'

/** The newest version of the Short, which may itself be one that was made again. */
function shortOf({ id, fingerprint, youtube }: ListedPublication) {
  return {
    publicationId: youtube?.publicationId || id,
    fingerprint: youtube?.fingerprint || fingerprint,
    videoId: youtube?.providerVideoId,
    isLive: youtube?.status === 'published' && isYoutubeShortAddress(youtube.url?.split('?')[0]),
  }
}

/** Whether a deleted Short can be made again. */
export function canRecreateYoutube(job: ListedPublication): boolean {
  const { fingerprint, videoId, isLive } = shortOf(job)
  return Boolean(job.draftId && fingerprint && videoId && isLive)
}

/** Makes a deleted Short again from the reviewed slides, with new music. Nothing else is sent. */
export function YoutubeRecreatePanel({ job }: { job: ListedPublication }): JSX.Element | null {
  const { t } = useLocale()
  const [isOpen, setIsOpen] = useState(false)
  const [phase, setPhase] = useState<'idle' | 'sending' | 'started' | 'unclear'>('idle')
  const [isDeleted, setIsDeleted] = useState(false)
  const [music, setMusic] = useState<MusicPick | null>(null)
  const [isMusicReady, setIsMusicReady] = useState(false)
  const [error, setError] = useState('')
  if (!canRecreateYoutube(job)) return null

  async function send(): Promise<void> {
    if (!music) return
    const { publicationId, fingerprint, videoId } = shortOf(job)
    setError('')
    setPhase('sending')
    try {
      await apiRequest(
        `publications/${encodeURIComponent(publicationId)}/youtube-recreate`,
        {
          fingerprint,
          confirm: CONFIRMATIONS.recreateYoutube,
          deletedConfirmed: true,
          youtubeReceiptId: videoId,
          youtubeMusicTrackId: music.track.id,
          youtubeMusicExcerptStart: music.excerptStart,
        },
        { timeoutMs: 15_000, failure: 'Der YouTube-Short konnte nicht neu erstellt werden.' },
      )
      setPhase('started')
      invalidatePublicationHistory(job.workspaceId)
    } catch (failure) {
      // A second request could make a second Short.
      const isUnclear = gotNoAnswer(failure)
      setPhase(isUnclear ? 'unclear' : 'idle')
      setError(
        isUnclear
          ? 'Unklar, ob der neue YouTube-Upload gestartet ist. Prüf den gespeicherten Status, bevor du erneut sendest.'
          : (failure as Error).message,
      )
    }
  }

  const isLocked = phase !== 'idle'
  if (!isOpen) {
    return (
      <Button disabled={phase === 'sending' || phase === 'unclear'} onClick={() => setIsOpen(true)}>
        {t('Neue Version erstellen …')}
      </Button>
    )
  }
  return (
    <div className="recreate">
      <p>
        {t(
          'Erstelle den gelöschten Short mit den geprüften Slides und neuer Musik erneut. Instagram und TikTok bleiben unverändert.',
        )}
      </p>
      <YouTubeMusicPicker
        draftId={job.draftId ?? ''}
        busy={isLocked}
        onPick={setMusic}
        onState={(state) => setIsMusicReady(state === 'ready')}
      />
      <Checkbox checked={isDeleted} disabled={isLocked} onChange={setIsDeleted}>
        {t('Ich habe den bisherigen YouTube-Short auf YouTube gelöscht.')}
      </Checkbox>
      {error && (
        <p className="recovery-error" role="alert">
          {t(error)}
        </p>
      )}
      {phase === 'started' && (
        <p role="status">{t('Der neue YouTube-Upload läuft. Der Status wird gleich aktualisiert.')}</p>
      )}
      <div className="recreate-actions">
        <Button
          disabled={phase === 'sending' || phase === 'started'}
          onClick={() => {
            setIsOpen(false)
            setError('')
          }}
        >
          {t('Abbrechen')}
        </Button>
        <Button
          look="primary"
          busy={phase === 'sending'}
          disabled={!isDeleted || !isMusicReady || !music || phase === 'started' || phase === 'unclear'}
          onClick={() => void send()}
        >
          {t(
            phase === 'started'
              ? 'YouTube-Upload gestartet'
              : phase === 'sending'
                ? 'Short wird neu erstellt …'
                : 'Nur YouTube neu veröffentlichen',
          )}
        </Button>
      </div>
    </div>
  )
}
