import './TimelineView.css'
import {
  Captions,
  GalleryVerticalEnd,
  Keyboard,
  Magnet,
  Maximize2,
  Mic,
  Music,
  Scissors,
  ZoomIn,
  ZoomOut,
} from 'lucide'
import {
  type JSX,
  type KeyboardEvent,
  type PointerEvent,
  type RefObject,
  useEffect,
  useRef,
  useState,
} from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { shortcut } from '../../clients/platform.ts'
import { Button } from '../../kit/Button.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { MenuButton } from '../../kit/menus.tsx'
import { ShortcutSheet } from '../../kit/ShortcutSheet.tsx'
import type { Slide } from '../../models/slide/slide-types.ts'
import { plainText } from '../../models/slide/text-spans.ts'
import { leftOutSlides, takeBackSlide } from '../../models/video/project-reconcile.ts'
import {
  adjacentEdge,
  type CopiedStyle,
  canSplitAt,
  copyStyle,
  formatTimecode,
  moveShot,
  pasteStyle,
  removeShot,
  rulerStepMs,
  splitAt,
  trimToPlayhead,
} from '../../models/video/timeline-operations.ts'
import {
  beatsOf,
  projectDurationMs,
  shotLayout,
  type VideoProject,
} from '../../models/video/video-project.ts'
import { type Playhead, usePlayhead } from './playhead.ts'
import { type StudioSelection, selectedCaptionId, selectedShotId } from './studio-selection.ts'
import { AudioTrack, BeatTicks, CaptionTrack, CutMarker, ShotClip, type Waveform } from './TimelineTracks.tsx'
import { TIMELINE_SHORTCUTS, type TimelineCommand, timelineCommand } from './timeline-keys.ts'
import { shotAt, useTimelineDrag } from './use-timeline-drag.ts'
import { useTimelineScale } from './use-timeline-scale.ts'

interface TimelineViewProps {
  project: VideoProject
  slides: readonly Slide[]
  thumbnails: ReadonlyMap<number, string>
  playhead: Playhead
  isPlaying: boolean
  onTogglePlay: () => void
  onShuttle: (key: string) => void
  onSeek: (ms: number) => void
  onChange: (project: VideoProject) => void
  onUndo: () => void
  onRedo: () => void
  selection: StudioSelection
  onSelect: (selection: StudioSelection) => void
  waveform: Waveform | null
  /** Captions of slides whose length has changed since. */
  hasStaleCaptions: boolean
  onRetime: () => void
  musicTitle: string
  onAddMusic: () => void
  /** Every new number opens the list of shortcuts. */
  shortcutRequest: number
}

/** Without a chosen shot, these keys mean nothing here. */
const needsShot: readonly TimelineCommand[] = ['remove', 'move-back', 'move-on']

/** Whoever went there by keyboard doesn't mean the chosen shot. */
const OTHERS = '.timeline-clip:not([data-selected]), .timeline-captions, .timeline-audio'

const isInside = (target: EventTarget, selector: string): boolean =>
  target instanceof Element && target.closest(selector) !== null
const isTyping = (target: EventTarget): boolean => isInside(target, 'input, textarea, select')

/** The video on one time axis, edited by pointer and keyboard. */
export function TimelineView(props: TimelineViewProps): JSX.Element {
  const { project, slides, thumbnails, playhead, onChange, onSeek, selection, onSelect } = props
  const { t } = useLocale()
  const section = useRef<HTMLElement>(null)
  const scroller = useRef<HTMLDivElement>(null)
  const [isSnapping, setIsSnapping] = useState(true)
  const [isSheetOpen, setIsSheetOpen] = useState(false)
  const [editingId, setEditingId] = useState<string | null>(null)
  const [copied, setCopied] = useState<CopiedStyle | null>(null)
  const [seenRequest, setSeenRequest] = useState(0)
  if (props.shortcutRequest !== seenRequest) {
    setSeenRequest(props.shortcutRequest)
    setIsSheetOpen(true)
  }

  const { music, voiceOver } = project.audio
  const beats = beatsOf(project)
  const scale = useTimelineScale(scroller, projectDurationMs(project))
  const drag = useTimelineDrag({ project, playhead, beats, scale, isSnapping, onChange, onSelect, onSeek })
  const shown = drag.preview?.kind === 'edit' ? drag.preview.project : project
  const shots = shotLayout(shown)
  const totalMs = projectDurationMs(shown)
  const heardBeats = beats.filter((beat) => beat < totalMs).length
  const { pxPerMs, width } = scale
  const contentWidth = Math.max(width, Math.ceil(totalMs * pxPerMs) + 2)
  const shotId = selectedShotId(selection)
  const layerKeysOf = (index: number) => {
    const layers = (slides[index]?.layers ?? []).filter(({ type }) => type === 'text')
    return ['title', 'body', ...layers.map(({ id }) => id)]
  }

  const canSplit = usePlayhead(playhead, (ms) => canSplitAt(project, ms))
  const leftOut = leftOutSlides(project, slides)
  const slideName = (index: number) => {
    const title = plainText(slides[index]?.title).trim()
    return `Slide ${index + 1}${title && ` · ${title}`}`
  }

  // What was pressed may move or go; the keys must still reach the timeline then.
  const takeFocus = (event: PointerEvent) => {
    if (!isTyping(event.target)) section.current?.focus({ preventScroll: true })
  }
  const pressed = (event: KeyboardEvent<HTMLElement>) => {
    if (isTyping(event.target)) return
    const command = timelineCommand(event)
    if (!command) return
    if (needsShot.includes(command) && (!shotId || isInside(event.target, OTHERS))) return
    event.preventDefault()
    event.stopPropagation()
    const now = playhead.ms
    const styled = shotId ?? shotAt(project, now)?.id
    switch (command) {
      case 'toggle-play':
        return props.onTogglePlay()
      case 'shuttle':
        return props.onShuttle(event.key.toLowerCase())
      case 'next-edge':
        return onSeek(adjacentEdge(project, now, 1))
      case 'previous-edge':
        return onSeek(adjacentEdge(project, now, -1))
      case 'start':
        return onSeek(0)
      case 'end':
        return onSeek(projectDurationMs(project))
      case 'split':
        return onChange(splitAt(project, now))
      case 'trim-left':
        return onChange(trimToPlayhead(project, now, 'left'))
      case 'trim-right':
        return onChange(trimToPlayhead(project, now, 'right'))
      case 'toggle-snapping':
        return setIsSnapping(!isSnapping)
      case 'fit':
        return scale.fit()
      case 'zoom-in':
        return scale.zoom(1, now)
      case 'zoom-out':
        return scale.zoom(-1, now)
      case 'copy-style':
        return styled ? setCopied(copyStyle(project, styled)) : undefined
      case 'paste-style':
        return styled ? onChange(pasteStyle(project, [styled], copied, layerKeysOf)) : undefined
      case 'undo':
        return props.onUndo()
      case 'redo':
        return props.onRedo()
      case 'remove':
        // The focus may stand on the clip that goes.
        section.current?.focus({ preventScroll: true })
        return onChange(removeShot(project, shotId ?? ''))
      case 'move-back':
      case 'move-on': {
        section.current?.focus({ preventScroll: true })
        const index = project.shots.findIndex(({ id }) => id === shotId)
        return onChange(moveShot(project, shotId ?? '', command === 'move-back' ? index - 1 : index + 2))
      }
      case 'help':
        return setIsSheetOpen(!isSheetOpen)
      case 'escape':
        return isSheetOpen ? setIsSheetOpen(false) : onSelect(null)
    }
  }

  return (
    <section
      ref={section}
      className="timeline"
      aria-label={t('Zeitleiste')}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the whole timeline is edited by keyboard
      tabIndex={0}
      data-modal-escape={isSheetOpen || drag.preview || selection ? 'stop' : undefined}
      onKeyDown={pressed}
    >
      <header className="timeline-head">
        <h2 className="timeline-title">{t('Zeitleiste')}</h2>
        {heardBeats > 0 && <small>{t('{count} Beats', { count: heardBeats })}</small>}
        <span className="timeline-gap" />
        {leftOut.length > 0 && (
          <MenuButton
            label={t('Szene zurückholen')}
            className="button button-neutral button-compact"
            items={leftOut.map((index) => ({
              label: slideName(index),
              onSelect: () => onChange(takeBackSlide(project, slides, index)),
            }))}
          >
            {t('Szene zurückholen')}
          </MenuButton>
        )}
        {props.hasStaleCaptions && (
          <Button size="compact" onClick={props.onRetime}>
            {t('Untertitel anpassen')}
          </Button>
        )}
        <IconButton
          icon={Scissors}
          label={t('Szene teilen')}
          keys={[shortcut('B')]}
          disabled={!canSplit}
          onClick={() => onChange(splitAt(project, playhead.ms))}
        />
        <IconButton
          icon={Magnet}
          label={t('Einrasten')}
          keys={['N']}
          aria-pressed={isSnapping}
          onClick={() => setIsSnapping(!isSnapping)}
        />
        <span className="timeline-line" />
        <IconButton
          icon={ZoomOut}
          label={t('Verkleinern')}
          keys={[shortcut('−')]}
          disabled={scale.isFitted}
          onClick={() => scale.zoom(-1, playhead.ms)}
        />
        <IconButton
          icon={Maximize2}
          label={t('Alles zeigen')}
          keys={['⇧Z']}
          aria-pressed={scale.isFitted}
          onClick={scale.fit}
        />
        <IconButton
          icon={ZoomIn}
          label={t('Vergrößern')}
          keys={[shortcut('+')]}
          onClick={() => scale.zoom(1, playhead.ms)}
        />
        <span className="timeline-line" />
        <IconButton
          icon={Keyboard}
          label={t('Tastenkürzel')}
          keys={['?']}
          aria-pressed={isSheetOpen}
          onClick={() => setIsSheetOpen(!isSheetOpen)}
        />
      </header>
      <div className="timeline-rows">
        <div className="timeline-gutter" aria-hidden="true">
          <span />
          {[
            GalleryVerticalEnd,
            Captions,
            ...(music || !voiceOver ? [Music] : []),
            ...(voiceOver ? [Mic] : []),
          ].map((icon, row) => (
            <span key={row}>
              <Icon icon={icon} size={14} />
            </span>
          ))}
        </div>
        <div ref={scroller} className="timeline-scroll">
          {/* biome-ignore lint/a11y/noStaticElementInteractions: follows what is dragged inside it */}
          <div
            className="timeline-content"
            style={{ width: contentWidth }}
            onPointerDownCapture={takeFocus}
            onMouseDown={(event) => isTyping(event.target) || event.preventDefault()}
            onPointerMove={drag.move}
            onPointerUp={drag.release}
            onPointerCancel={drag.cancel}
          >
            <Ruler totalMs={totalMs} pxPerMs={pxPerMs} beats={beats} onPointerDown={drag.pressRuler} />
            <ul className="timeline-slides" aria-label={t('Slides')}>
              {shots.map((shot) => (
                <ShotClip
                  key={shot.id}
                  shot={shot}
                  isLast={shot.index === shots.length - 1}
                  slide={slides[shot.slideIndex]}
                  thumbnail={thumbnails.get(shot.slideIndex)}
                  animations={shown.textAnimations[shot.slideKey]}
                  pxPerMs={pxPerMs}
                  isSelected={shot.id === shotId}
                  isLifted={drag.preview?.kind === 'reorder' && drag.preview.shotId === shot.id}
                  drag={drag}
                  onOpen={() => onSelect({ shotId: shot.id, open: true })}
                  onSeek={onSeek}
                />
              ))}
            </ul>
            {shots.slice(0, -1).map((shot) => (
              <CutMarker
                key={shot.id}
                shot={shot}
                project={project}
                pxPerMs={pxPerMs}
                onSelect={() => onSelect({ shotId: shot.id })}
                onChange={onChange}
              />
            ))}
            <CaptionTrack
              project={shown}
              pxPerMs={pxPerMs}
              selectedId={selectedCaptionId(selection)}
              editingId={editingId}
              drag={drag}
              onSelect={(captionId) => onSelect({ captionId })}
              onEdit={setEditingId}
              onChange={onChange}
            />
            <AudioTrack
              project={shown}
              totalMs={totalMs}
              pxPerMs={pxPerMs}
              waveform={props.waveform}
              beats={beats}
              musicTitle={props.musicTitle}
              onAddMusic={props.onAddMusic}
            />
            {drag.preview?.kind === 'reorder' && (
              <span className="timeline-insert" style={{ left: drag.preview.insertMs * pxPerMs }} />
            )}
            {drag.preview?.kind === 'edit' && drag.preview.snapMs !== null && (
              <span className="timeline-snap" style={{ left: drag.preview.snapMs * pxPerMs }} />
            )}
            <PlayheadLine
              playhead={playhead}
              totalMs={totalMs}
              pxPerMs={pxPerMs}
              follows={props.isPlaying}
              scroller={scroller}
            />
          </div>
        </div>
      </div>
      <ShortcutSheet
        open={isSheetOpen}
        groups={[{ title: '', shortcuts: TIMELINE_SHORTCUTS }]}
        onClose={() => setIsSheetOpen(false)}
      />
    </section>
  )
}

const LABEL_PX = 36

function Ruler({
  totalMs,
  pxPerMs,
  beats,
  onPointerDown,
}: {
  totalMs: number
  pxPerMs: number
  beats: readonly number[]
  onPointerDown: ReturnType<typeof useTimelineDrag>['pressRuler']
}): JSX.Element {
  const step = rulerStepMs(pxPerMs)
  const times = Array.from({ length: Math.floor(totalMs / step) + 1 }, (_, index) => index * step)
  // At the very end there is no room for a label.
  const labels = times.filter((ms) => ms === 0 || (totalMs - ms) * pxPerMs > LABEL_PX)
  return (
    <div className="timeline-ruler" onPointerDown={onPointerDown}>
      {labels.map((ms) => (
        // Beside the playhead, which rests at the very start.
        <span key={ms} style={{ left: ms * pxPerMs || 8 }}>
          {formatTimecode(ms).replace(/\.0$/, '')}
        </span>
      ))}
      <BeatTicks beats={beats} totalMs={totalMs} pxPerMs={pxPerMs} height={4} />
    </div>
  )
}

/** Moves without React, with every frame. While the video plays, the view follows it. */
function PlayheadLine({
  playhead,
  totalMs,
  pxPerMs,
  follows,
  scroller,
}: {
  playhead: Playhead
  totalMs: number
  pxPerMs: number
  follows: boolean
  scroller: RefObject<HTMLDivElement | null>
}): JSX.Element {
  const line = useRef<HTMLSpanElement>(null)
  useEffect(() => {
    const place = () => {
      const x = Math.min(playhead.ms, totalMs) * pxPerMs
      if (line.current) line.current.style.translate = `${x}px`
      const view = scroller.current
      if (!follows || !view || view.scrollWidth <= view.clientWidth) return
      const isVisible = x >= view.scrollLeft && x <= view.scrollLeft + view.clientWidth
      if (!isVisible) view.scrollLeft = Math.max(0, x - 40)
    }
    place()
    return playhead.subscribe(place)
  }, [playhead, totalMs, pxPerMs, follows, scroller])
  return <span ref={line} className="timeline-playhead" />
}
