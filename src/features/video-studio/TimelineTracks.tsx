import { Blend, Plus } from 'lucide'
import { type DragEvent, type JSX, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { getFormattingLocale } from '../../locales/translate.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { plainText } from '../../models/slide/text-spans.ts'
import { editCaptionText, splitCaption } from '../../models/video/captions/caption-edits.ts'
import { type ResolvedCaption, resolveCaptions } from '../../models/video/captions/resolved-captions.ts'
import { setTransition } from '../../models/video/timeline-operations.ts'
import {
  type PlacedShot,
  type ProjectVoiceOver,
  SHOT_MAX_MS,
  SHOT_MIN_MS,
  transitionTailMs,
  type VideoProject,
} from '../../models/video/video-project.ts'
import { isTransition } from '../../models/video/video-transitions.ts'
import { CaptionInput } from './CaptionInput.tsx'
import type { TimelineDrag } from './use-timeline-drag.ts'

/** Carries the id of a transition from the inspector to a cut. */
export const TRANSITION_DRAG_TYPE = 'application/x-radarez-transition'

const seconds = (ms: number, minimumFractionDigits = 0): string =>
  (ms / 1000).toLocaleString(getFormattingLocale(), { minimumFractionDigits, maximumFractionDigits: 1 })

export function ShotClip({
  shot,
  isLast,
  slide,
  thumbnail,
  animations = {},
  pxPerMs,
  isSelected,
  isLifted,
  drag,
  onOpen,
  onSeek,
}: {
  shot: PlacedShot
  isLast: boolean
  slide: Slide | undefined
  thumbnail: string | undefined
  animations: VideoProject['textAnimations'][string] | undefined
  pxPerMs: number
  isSelected: boolean
  isLifted: boolean
  drag: TimelineDrag
  onOpen: () => void
  onSeek: (ms: number) => void
}): JSX.Element {
  const { t } = useLocale()
  const number = shot.slideIndex + 1
  const width = shot.durationMs * pxPerMs
  const tail = isLast ? 0 : transitionTailMs(shot) * pxPerMs
  const slots = Object.values(animations)
  const title = plainText(slide?.title).trim() || `Slide ${number}`
  const name = `Slide ${number} · ${seconds(shot.durationMs)} s`
  return (
    <li
      className="timeline-clip"
      title={name}
      data-selected={isSelected || undefined}
      data-lifted={isLifted || undefined}
      style={{ left: shot.startMs * pxPerMs, width, backgroundImage: thumbnail && `url(${thumbnail})` }}
      onPointerDown={(event) => drag.pressShot(event, shot.id)}
      onDoubleClick={() => onSeek(shot.startMs)}
    >
      <button
        type="button"
        className="timeline-clip-button"
        aria-label={name}
        aria-pressed={isSelected}
        // The pointer chooses on release, since it may be dragging.
        onClick={(event) => event.detail === 0 && onOpen()}
      />
      {tail > 0 && <span className="timeline-clip-tail" style={{ width: tail }} />}
      {width > 30 && (
        <span className="timeline-clip-label">
          {slots.some((slot) => slot.in) && (
            <i role="img" aria-label={t('Rein')}>
              {'▸'}
            </i>
          )}
          <b>{width > 90 ? title : number}</b>
          {width > 56 && <span>{seconds(shot.durationMs, 1)} s</span>}
          {slots.some((slot) => slot.out) && (
            <i role="img" aria-label={t('Raus')}>
              {'◂'}
            </i>
          )}
        </span>
      )}
      <span
        className="timeline-clip-end"
        role="slider"
        tabIndex={-1}
        aria-label={t('Dauer von Slide {v0}', { v0: number })}
        aria-valuenow={shot.durationMs}
        aria-valuemin={SHOT_MIN_MS}
        aria-valuemax={SHOT_MAX_MS}
        onPointerDown={(event) => drag.pressShotEnd(event, shot)}
      />
    </li>
  )
}

/** Stands where a shot leads into the next. Transitions can be dropped on it. */
export function CutMarker({
  shot,
  project,
  pxPerMs,
  onSelect,
  onChange,
}: {
  shot: PlacedShot
  project: VideoProject
  pxPerMs: number
  onSelect: () => void
  onChange: (project: VideoProject) => void
}): JSX.Element {
  const { t } = useLocale()
  const [isTarget, setIsTarget] = useState(false)
  const hasTransition = shot.transition !== 'cut'
  const over = (event: DragEvent) => {
    if (!event.dataTransfer.types.includes(TRANSITION_DRAG_TYPE)) return
    event.preventDefault()
    setIsTarget(true)
  }
  return (
    <button
      type="button"
      className="timeline-cut"
      title={t('Übergang')}
      aria-label={`${t('Übergang')} ${shot.slideIndex + 1}`}
      data-transition={hasTransition || undefined}
      data-target={isTarget || undefined}
      style={{ left: shot.endMs * pxPerMs }}
      onClick={onSelect}
      onDragEnter={over}
      onDragOver={over}
      onDragLeave={() => setIsTarget(false)}
      onDrop={(event) => {
        setIsTarget(false)
        const transition = event.dataTransfer.getData(TRANSITION_DRAG_TYPE)
        if (!isTransition(transition)) return
        event.preventDefault()
        onChange(setTransition(project, [shot.id], transition))
        onSelect()
      }}
    >
      <Icon icon={hasTransition ? Blend : Plus} size={12} />
    </button>
  )
}

/** Narrower captions have no room for a word. */
const MIN_TEXT_PX = 32

export function CaptionTrack({
  project,
  pxPerMs,
  selectedId,
  editingId,
  drag,
  onSelect,
  onEdit,
  onChange,
}: {
  project: VideoProject
  pxPerMs: number
  selectedId: string | null
  editingId: string | null
  drag: TimelineDrag
  onSelect: (captionId: string) => void
  onEdit: (captionId: string | null) => void
  onChange: (project: VideoProject) => void
}): JSX.Element {
  const { t } = useLocale()
  const captions = project.captions.enabled ? resolveCaptions(project) : []
  const edge = (caption: ResolvedCaption, side: 'start' | 'end') => (
    <span
      className="timeline-caption-edge"
      data-side={side}
      onPointerDown={(event) =>
        drag.pressCaptionEdge(event, caption.id, side, side === 'start' ? caption.startMs : caption.endMs)
      }
    />
  )
  return (
    <ul className="timeline-captions" aria-label={t('Untertitel')}>
      {captions.map((caption, index) => (
        <li
          key={caption.id}
          className="timeline-caption"
          title={caption.text}
          data-selected={caption.id === selectedId || undefined}
          data-styled={caption.style ? '' : undefined}
          style={{
            left: caption.startMs * pxPerMs,
            width: Math.max(4, (caption.endMs - caption.startMs) * pxPerMs),
            // A longer one that begins with it would hide it.
            zIndex: captions[index + 1]?.startMs === caption.startMs ? captions.length - index : undefined,
          }}
        >
          {caption.id === editingId ? (
            <CaptionInput
              caption={caption}
              onClose={() => onEdit(null)}
              onText={(text) => onChange(editCaptionText(project, caption.id, text))}
              onSplit={(word) => onChange(splitCaption(project, caption.id, word))}
            />
          ) : (
            <button
              type="button"
              className="timeline-caption-text"
              aria-label={caption.text}
              aria-pressed={caption.id === selectedId}
              onClick={() => onSelect(caption.id)}
              onDoubleClick={() => onEdit(caption.id)}
            >
              {(caption.endMs - caption.startMs) * pxPerMs > MIN_TEXT_PX && caption.text}
            </button>
          )}
          {edge(caption, 'start')}
          {edge(caption, 'end')}
        </li>
      ))}
    </ul>
  )
}

export interface Waveform {
  /** From 0 to 100. */
  peaks: readonly number[]
  perSecond: number
}

export function AudioTrack({
  project,
  totalMs,
  pxPerMs,
  waveform,
  beats,
  musicTitle,
  onAddMusic,
}: {
  project: VideoProject
  totalMs: number
  pxPerMs: number
  waveform: Waveform | null
  beats: readonly number[]
  musicTitle: string
  onAddMusic: () => void
}): JSX.Element {
  const { t } = useLocale()
  const { music, voiceOver } = project.audio
  return (
    <section className="timeline-audio" aria-label={t('Audio')}>
      {music && (
        <button
          type="button"
          className="timeline-music"
          title={t('Musik ändern')}
          style={{ width: totalMs * pxPerMs }}
          onClick={onAddMusic}
        >
          {waveform && <WaveformStrip waveform={waveform} totalMs={totalMs} pxPerMs={pxPerMs} />}
          <BeatTicks beats={beats} totalMs={totalMs} pxPerMs={pxPerMs} height={6} />
          <span>{musicTitle ? `${t('Musik')} · ${musicTitle}` : t('Musik')}</span>
        </button>
      )}
      {!music && !voiceOver && (
        <button type="button" className="timeline-add-music" onClick={onAddMusic}>
          + {t('Musik hinzufügen')}
        </button>
      )}
      {voiceOver && <VoiceOver voiceOver={voiceOver} totalMs={totalMs} pxPerMs={pxPerMs} />}
    </section>
  )
}

function VoiceOver({
  voiceOver: { offsetMs, durationMs, name },
  totalMs,
  pxPerMs,
}: {
  voiceOver: ProjectVoiceOver
  totalMs: number
  pxPerMs: number
}): JSX.Element {
  const length = Math.max(0, Math.min(durationMs, totalMs - offsetMs))
  return (
    <span
      className="timeline-voice"
      title={name}
      style={{ left: offsetMs * pxPerMs, width: length * pxPerMs }}
    >
      {name}
    </span>
  )
}

/** One short line for every beat. */
export function BeatTicks({
  beats,
  totalMs,
  pxPerMs,
  height,
}: {
  beats: readonly number[]
  totalMs: number
  pxPerMs: number
  height: number
}): JSX.Element {
  const ticks = beats
    .filter((beat) => beat <= totalMs)
    .map((beat) => `M${(beat * pxPerMs).toFixed(1)} 0v${height}`)
  return (
    <svg className="timeline-beats" width={Math.ceil(totalMs * pxPerMs)} height={height} aria-hidden="true">
      <path d={ticks.join('')} />
    </svg>
  )
}

function WaveformStrip({
  waveform: { peaks, perSecond },
  totalMs,
  pxPerMs,
}: {
  waveform: Waveform
  totalMs: number
  pxPerMs: number
}): JSX.Element | null {
  if (peaks.length === 0) return null
  const msPerPeak = 1000 / (perSecond || 50)
  const perBar = Math.max(1, Math.floor(1 / Math.max(0.000001, 2 * msPerPeak * pxPerMs)))
  const bars: string[] = []
  for (let i = 0; i < peaks.length && i * msPerPeak < totalMs; i += perBar) {
    const loudest = Math.max(...peaks.slice(i, i + perBar))
    const height = Math.max(1, (loudest / 100) * 30)
    bars.push(`M${(i * msPerPeak * pxPerMs).toFixed(1)} ${(20 - height / 2).toFixed(1)}v${height.toFixed(1)}`)
  }
  return (
    <svg className="timeline-waveform" width={Math.ceil(totalMs * pxPerMs)} height={40} aria-hidden="true">
      <path d={bars.join('')} />
    </svg>
  )
}
