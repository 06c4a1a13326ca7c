/*
 * Offers one recommended track for a short video, with a list of the others, a button for the next
 * one, a preview and a slider for the start. The choice hook loads the tracks and owns the pick;
 * each change here goes through its choose function, which reports to the caller. The preview is
 * stopped before every such change, so it does not go on with a track or start that no longer
 * counts. Until there is a pick, just the loading note or the error shows.
 */
import './YouTubeMusicPicker.css'
import { Pause, Play, Shuffle } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { RangeRow } from '../../kit/inspector/SliderNumberField.tsx'
import { Select } from '../../kit/Select.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { musicExcerptMax } from '../../models/video/music-choice.ts'
import { musicErrorText } from './music-labels.ts'
import { type MusicPickerProps, useMusicChoice } from './use-music-choice.ts'
import { useTrackPreview } from './use-track-preview.ts'

/**
 * The longest a preview runs, in seconds.
 */
const PREVIEW_SECONDS = 20

/** Recommends music for a short video, and lets people choose another track or another part of it. */
export function YouTubeMusicPicker({
  hidePreview = false,
  ...props
}: MusicPickerProps & { hidePreview?: boolean }): JSX.Element {
  const { busy = false, draft } = props
  const { t } = useLocale()
  const { tracks, isLoading, error, pick, choose } = useMusicChoice(props)
  const preview = useTrackPreview({ busy, maxSeconds: PREVIEW_SECONDS })
  const isLocked = busy || isLoading
  // Adds up the slides' video lengths; a slide without one counts as 0, and so does a missing
  // draft.
  const videoSeconds = (draft?.slides ?? []).reduce(
    (total, { videoDurationSeconds = 0 }) => total + videoDurationSeconds,
    0,
  )
  // With an id, from the list, it takes that track; without one, from the button, the track after
  // the current pick.
  const chooseAnother = (trackId?: string) => {
    const index = tracks.findIndex(({ id }) => id === (trackId ?? pick?.track.id))
    // The remainder leads from the last track back to the first: of three tracks, index 2 gives 3
    // % 3 = 0. An unknown id gives -1 and an empty list NaN, both without a track, so nothing is
    // chosen then.
    const track = tracks[trackId ? index : (index + 1) % tracks.length]
    preview.stop()
    if (track) choose(track)
  }
  const isPlaying = preview.playingId !== null
  // Compares what is left of the track with the film. A track of 60 seconds that starts at 45 has
  // 15 left, so a film of 20 seconds gets the note about the loop, and one of 15 does not.
  const repeats = pick !== null && pick.track.duration - pick.excerptStart < videoSeconds
  return (
    <section className="music-picker" aria-label={t('YouTube-Musik')}>
      <header>
        <h3>{t('Musik für deinen Short')}</h3>
        <small>{t('Nach Stimmung empfohlen · passend zur Videolänge')}</small>
        {isLoading && <Spinner size={14} />}
      </header>
      {isLoading && <p role="status">{t('Musik wird vorgeschlagen …')}</p>}
      {error && <ErrorBanner title={t(musicErrorText(error))} />}
      {pick && (
        <>
          <Select
            label={t('Titel')}
            hint={`${pick.track.artist} · ${pick.track.license}`}
            options={tracks.map(({ id, title, mood }) => ({ value: id, label: `${title} · ${t(mood)}` }))}
            value={pick.track.id}
            disabled={isLocked}
            onChange={chooseAnother}
          />
          <div className="music-picker-actions">
            {!hidePreview && (
              <Button
                icon={isPlaying ? Pause : Play}
                disabled={isLocked}
                onClick={() => preview.toggle(pick.track, pick.excerptStart)}
              >
                {t(isPlaying ? 'Pause' : 'Anhören')}
              </Button>
            )}
            <Button icon={Shuffle} disabled={isLocked || tracks.length < 2} onClick={() => chooseAnother()}>
              {t('Andere Musik')}
            </Button>
          </div>
          {preview.error && <ErrorBanner title={t(preview.error)} />}
          <RangeRow
            label={t('Musikstart')}
            ariaLabel={t('Start des Musikausschnitts')}
            display={`${pick.excerptStart} s`}
            min={0}
            max={musicExcerptMax(pick.track)}
            step={0.5}
            disabled={isLocked}
            value={pick.excerptStart}
            onChange={(start) => {
              // A running preview began at the old start and would no longer match the slider.
              preview.stop()
              choose(pick.track, start)
            }}
          />
          <small>
            {t('Auf Videolänge geschnitten, mit sanftem Anfang und Ende.')}
            {repeats && ` ${t('Der Ausschnitt läuft in Schleife, bis das Video endet.')}`}
          </small>
        </>
      )}
    </section>
  )
}
