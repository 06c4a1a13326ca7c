import { type JSX, useEffect, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { recommendMusic } from '../../clients/music-client.ts'
import type { OwnVideo } from '../../clients/video-exporter.ts'
import { Button } from '../../kit/Button.tsx'

/** What is heard in the draft's own video. It is changed where the video is made. */
export function FilmMusic({
  draftId,
  film: { music, voiceOver, warnings },
  onOpenVideo,
}: {
  draftId: string
  film: OwnVideo
  onOpenVideo: () => void
}): JSX.Element {
  const { t } = useLocale()
  const title = useTrackTitle(draftId, music?.trackId)
  const withoutMusic = voiceOver
    ? 'In deinem Video ist nur deine Aufnahme zu hören.'
    : 'Dein Video hat keine eigene Musik.'
  return (
    <section className="film-music" aria-label={t('Musik deines Videos')}>
      <p>
        {music ? t('Musik deines Videos') : t(withoutMusic)}
        {title && <b> · {title}</b>}
        {warnings.map((warning) => (
          <small key={warning}>{t(warning)}</small>
        ))}
      </p>
      <Button size="compact" onClick={onOpenVideo}>
        {t('Im Video-Studio ändern')}
      </Button>
    </section>
  )
}

function useTrackTitle(draftId: string, trackId: string | undefined): string {
  const [titles, setTitles] = useState<ReadonlyMap<string, string>>(new Map())
  useEffect(() => {
    const abort = new AbortController()
    recommendMusic(draftId, null, abort.signal).then(
      ({ tracks }) => setTitles(new Map(tracks.map(({ id, title }) => [id, title]))),
      () => {
        // It plays without its name, too.
      },
    )
    return () => abort.abort()
  }, [draftId])
  return titles.get(trackId ?? '') ?? ''
}
