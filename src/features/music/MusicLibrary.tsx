/*
 * Lists the offered tracks with a mood filter, a short preview for each and a slider for where the
 * chosen music starts. Tracks and the current pick come from the choice hook, while playback
 * belongs to the preview hook; the component holds just the mood. Listening leaves the choice
 * alone, and choosing stops the preview first. The film beside it takes part through the extra
 * props, so that the two are not heard together.
 */
import './MusicLibrary.css'
import { Check, Pause, Play } from 'lucide'
import { type JSX, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { MusicTrack } from '../../clients/music-client.ts'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { RangeRow } from '../../kit/inspector/SliderNumberField.tsx'
import { Pills } from '../../kit/Pills.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { musicExcerptMax } from '../../models/video/music-choice.ts'
import { licenseLabel, moodLabel, musicErrorText } from './music-labels.ts'
import { type MusicPickerProps, useMusicChoice } from './use-music-choice.ts'
import { useTrackPreview } from './use-track-preview.ts'

/**
 * The longest a preview runs, in seconds.
 */
const PREVIEW_SECONDS = 15

/** What is heard of the film beside the library: one of both plays at a time. */
export interface FilmSound {
  /** It has no music. */
  isUnused?: boolean
  isFilmPlaying?: boolean
  /** A track begins to play. */
  onListen?: () => void
}

/** All tracks that may go with a video, to listen to and to choose from. */
export function MusicLibrary(props: MusicPickerProps & FilmSound): JSX.Element {
  // An unused pick is hidden, not dropped: the check mark and the slider go away, but the hook
  // keeps the track and its start, and both show again once the music is in use.
  const { busy = false, isUnused = false, isFilmPlaying = false, onListen } = props
  const { t } = useLocale()
  const { tracks, isLoading, error, pick, choose } = useMusicChoice(props)
  // A playing film counts as busy for the preview alone. It does not lock the rows or the slider,
  // so a track can still be chosen meanwhile.
  const preview = useTrackPreview({ busy: busy || isFilmPlaying, maxSeconds: PREVIEW_SECONDS })
  const [mood, setMood] = useState('')
  // Each mood once, in the order the tracks bring them: warm and chill, then warm again, give warm
  // and chill. With fewer than two there is nothing to filter, and the pills stay away.
  const moods = [...new Set(tracks.flatMap((track) => track.moods ?? []))]
  // The empty mood is the first pill and means no filter. The filter touches what is listed, so
  // the chosen track stays chosen even when its row is gone.
  const shown = mood ? tracks.filter((track) => track.moods?.includes(mood)) : tracks
  const isLocked = busy || isLoading
  return (
    <section className="music-library" aria-label={t('Musik')}>
      <header>
        <h3>{t('Musik')}</h3>
        {isLoading ? (
          <Spinner size={14} />
        ) : (
          <small>{t('{count} geprüfte Stücke', { count: tracks.length })}</small>
        )}
      </header>
      {error && <ErrorBanner title={t(musicErrorText(error))} />}
      {moods.length > 1 && (
        <Pills
          quiet
          label={t('Stimmung')}
          options={[
            { value: '', label: t('Passend') },
            ...moods.map((value) => ({ value, label: t(moodLabel(value)) })),
          ]}
          value={mood}
          onChange={setMood}
        />
      )}
      <ul>
        {shown.map((track) => (
          <TrackRow
            key={track.id}
            track={track}
            isPicked={track.id === pick?.track.id && !isUnused}
            isPlaying={track.id === preview.playingId}
            isLocked={isLocked}
            onListen={() => {
              // Told before the preview is toggled, so the owner of the film can react first.
              onListen?.()
              // Previews start where the track itself proposes, or at 0, even if the user moved
              // the slider for this track.
              preview.toggle(track, track.excerptStart || 0)
            }}
            onPick={() => {
              preview.stop()
              // Without a start the hook takes the one this track last had, and else the track's
              // own. Pressing the chosen track again therefore keeps the slider where it was.
              choose(track)
            }}
          />
        ))}
      </ul>
      {pick && !isUnused && (
        <div title={t('Automatisch auf Videolänge geschnitten und ausgeblendet.')}>
          <RangeRow
            label={t('Musikausschnitt')}
            ariaLabel={t('Start des Musikausschnitts')}
            display={`${pick.excerptStart} s`}
            min={0}
            max={musicExcerptMax(pick.track)}
            step={0.5}
            disabled={isLocked}
            value={pick.excerptStart}
            onChange={(start) => choose(pick.track, start)}
          />
        </div>
      )}
    </section>
  )
}

/**
 * The lock holds for choosing alone; the listen button stays enabled while tracks load.
 */
function TrackRow({
  track,
  isPicked,
  isPlaying,
  isLocked,
  onListen,
  onPick,
}: {
  track: MusicTrack
  isPicked: boolean
  isPlaying: boolean
  isLocked: boolean
  onListen: () => void
  onPick: () => void
}): JSX.Element {
  const { t } = useLocale()
  // The row names the first mood only, though the filter goes through all of them. A track without
  // moods shows just its artist.
  const [mood] = track.moods ?? []
  return (
    <li className="music-track" data-picked={isPicked || undefined}>
      <IconButton
        size="compact"
        icon={isPlaying ? Pause : Play}
        label={t(isPlaying ? 'Vorhören stoppen' : 'Vorhören')}
        aria-pressed={isPlaying}
        onClick={onListen}
      />
      <button
        type="button"
        className="music-track-pick"
        aria-pressed={isPicked}
        disabled={isLocked}
        onClick={onPick}
      >
        <b>{track.title}</b>
        <small>{mood ? `${track.artist} · ${t(moodLabel(mood))}` : track.artist}</small>
      </button>
      {isPicked && <Icon icon={Check} size={14} />}
      <small title={track.license}>{t(licenseLabel(track.license))}</small>
    </li>
  )
}
