/*
 * Shows the play button, the current time and a slider over the length of the film, and holds no
 * playback state of its own. The position is read from the playhead, while isPlaying and isReady
 * come from the parent. Clicks and drags go out through onToggle and onSeek, and the slider
 * follows once the playhead has moved.
 */
import { Pause, Play } from 'lucide'
import type { CSSProperties, JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { formatTimecode } from '../../models/video/timeline-operations.ts'
import { EXPORT_PRESETS, projectDurationMs, type VideoProject } from '../../models/video/video-project.ts'
import { frameTimeMs } from '../../models/video/video-timeline.ts'
import { type Playhead, usePlayhead } from './playhead.ts'

/** Plays the preview, and leads to any frame of it. */
export function Transport({
  project,
  playhead,
  isPlaying,
  isReady,
  onToggle,
  onSeek,
}: {
  project: VideoProject
  playhead: Playhead
  isPlaying: boolean
  isReady: boolean
  onToggle: () => void
  onSeek: (ms: number) => void
}): JSX.Element {
  const { t } = useLocale()
  const now = usePlayhead(playhead, (ms) => ms)
  const totalMs = projectDurationMs(project)
  // Feeds the filled part of the slider to the stylesheet: 2500 of 10000 ms gives 25%. Math.max
  // keeps an empty project from dividing by zero, so 0 of 0 gives 0%.
  const filled = { '--slider-filled': `${(100 * now) / Math.max(1, totalMs)}%` } as CSSProperties
  return (
    <div className="video-transport">
      <IconButton
        icon={isPlaying ? Pause : Play}
        label={t(isPlaying ? 'Pause' : 'Abspielen')}
        keys={[t('Leertaste')]}
        aria-pressed={isPlaying}
        disabled={!isReady}
        onClick={onToggle}
      />
      <span className="video-time">
        {formatTimecode(now)} <small>/ {formatTimecode(totalMs)}</small>
      </span>
      <input
        type="range"
        className="slider-field-range"
        style={filled}
        aria-label={t('Abspielposition')}
        aria-valuetext={formatTimecode(now)}
        min={0}
        max={totalMs}
        step={frameTimeMs(1, project.export.fps)}
        value={now}
        onChange={(event) => onSeek(event.target.valueAsNumber)}
      />
      <small>{EXPORT_PRESETS[project.export.preset].label}</small>
    </div>
  )
}
