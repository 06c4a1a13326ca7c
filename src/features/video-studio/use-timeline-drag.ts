import { type PointerEvent, useRef, useState } from 'react'
import { setCaptionEdge } from '../../models/video/captions/caption-edits.ts'
import { resolveCaptions } from '../../models/video/captions/resolved-captions.ts'
import {
  insertionIndex,
  insertionTime,
  moveShot,
  rippleResize,
  type SnapTarget,
  snapTargets,
  snapTime,
} from '../../models/video/timeline-operations.ts'
import { type PlacedShot, shotLayout, type VideoProject } from '../../models/video/video-project.ts'
import { snappableBeats } from '../../models/video/video-timeline.ts'
import type { Playhead } from './playhead.ts'
import type { StudioSelection } from './studio-selection.ts'
import type { TimelineScale } from './use-timeline-scale.ts'

/** A hand that only clicks moves a little, too. */
const CLICK_PX = 4

type Drag = { pointerId: number; startX: number } & (
  | { kind: 'press'; shotId: string }
  | { kind: 'reorder'; shotId: string; index: number }
  | { kind: 'resize'; shotId: string; startMs: number; endMs: number; targets: SnapTarget[] }
  | { kind: 'caption'; captionId: string; edge: 'start' | 'end'; edgeMs: number; targets: SnapTarget[] }
  | { kind: 'scrub'; targets: SnapTarget[] }
)

/** What is shown while something is dragged. The project changes only on release. */
export type DragPreview =
  | { kind: 'reorder'; shotId: string; insertMs: number }
  | { kind: 'edit'; project: VideoProject; snapMs: number | null }

interface DragContext {
  project: VideoProject
  playhead: Playhead
  beats: readonly number[]
  scale: TimelineScale
  isSnapping: boolean
  onChange: (project: VideoProject) => void
  onSelect: (selection: StudioSelection) => void
  onSeek: (ms: number) => void
}

export function useTimelineDrag(context: DragContext) {
  const { project, playhead, beats, scale, isSnapping, onChange, onSelect, onSeek } = context
  const drag = useRef<Drag | null>(null)
  /** What the drag does to the film, which may have got its beats or a recording meanwhile. */
  const edit = useRef<((film: VideoProject) => VideoProject) | null>(null)
  const [preview, setPreview] = useState<DragPreview | null>(null)

  const snap = (ms: number, targets: readonly SnapTarget[], event: PointerEvent) =>
    snapTime(ms, targets, {
      pxPerMs: scale.pxPerMs,
      enabled: isSnapping,
      override: event.metaKey || event.ctrlKey,
    })
  const beatTargets = () => snappableBeats(beats, scale.pxPerMs)

  function start(event: PointerEvent): { pointerId: number; startX: number } | null {
    if (event.button !== 0) return null
    event.stopPropagation()
    event.currentTarget.setPointerCapture(event.pointerId)
    return { pointerId: event.pointerId, startX: event.clientX }
  }
  function end(): void {
    drag.current = null
    edit.current = null
    setPreview(null)
  }

  return {
    preview,
    pressShot(event: PointerEvent, shotId: string) {
      const pointer = start(event)
      if (pointer) drag.current = { ...pointer, kind: 'press', shotId }
    },
    pressShotEnd(event: PointerEvent, { id, startMs, endMs }: PlacedShot) {
      const pointer = start(event)
      if (!pointer) return
      onSelect({ shotId: id })
      const targets = snapTargets(project, {
        playheadMs: playhead.ms,
        beats: beatTargets(),
        captions: resolveCaptions(project).filter(({ anchor }) => anchor === 'audio'),
        exclude: [`end:${id}`],
      })
      // What stands behind the shot moves with its end.
      const still = targets.filter(({ kind, ms }) => kind !== 'slide' || ms <= startMs)
      drag.current = { ...pointer, kind: 'resize', shotId: id, startMs, endMs, targets: still }
    },
    pressCaptionEdge(event: PointerEvent, captionId: string, edge: 'start' | 'end', edgeMs: number) {
      const pointer = start(event)
      if (!pointer) return
      onSelect({ captionId })
      const targets = snapTargets(project, {
        playheadMs: playhead.ms,
        beats: beatTargets(),
        captions: resolveCaptions(project),
        exclude: [`caption:${captionId}`],
      })
      drag.current = { ...pointer, kind: 'caption', captionId, edge, edgeMs, targets }
    },
    pressRuler(event: PointerEvent) {
      const pointer = start(event)
      if (!pointer) return
      const targets = snapTargets(project, { beats: beatTargets() })
      drag.current = { ...pointer, kind: 'scrub', targets }
      onSeek(snap(scale.timeAt(event.clientX), targets, event).ms)
    },
    move(event: PointerEvent) {
      const now = drag.current
      if (now?.pointerId !== event.pointerId) return
      if (now.kind === 'scrub') {
        onSeek(snap(scale.timeAt(event.clientX), now.targets, event).ms)
        return
      }
      const movedPx = event.clientX - now.startX
      const isDragged = now.kind === 'reorder' || edit.current !== null
      if (!isDragged && Math.abs(movedPx) <= CLICK_PX) return
      if (now.kind === 'press' || now.kind === 'reorder') {
        const index = insertionIndex(project, scale.timeAt(event.clientX))
        drag.current = { ...now, kind: 'reorder', index }
        setPreview({ kind: 'reorder', shotId: now.shotId, insertMs: insertionTime(project, index) })
      } else {
        const edgeMs = now.kind === 'resize' ? now.endMs : now.edgeMs
        const { ms, target } = snap(edgeMs + movedPx / scale.pxPerMs, now.targets, event)
        edit.current = (film) =>
          now.kind === 'resize'
            ? rippleResize(film, now.shotId, ms - now.startMs)
            : setCaptionEdge(film, now.captionId, now.edge, ms)
        setPreview({ kind: 'edit', project: edit.current(project), snapMs: target?.ms ?? null })
      }
    },
    release(event: PointerEvent) {
      const now = drag.current
      if (now?.pointerId !== event.pointerId) return
      if (now.kind === 'press') onSelect({ shotId: now.shotId, open: true })
      if (now.kind === 'reorder') onChange(moveShot(project, now.shotId, now.index))
      if (edit.current) onChange(edit.current(project))
      end()
    },
    cancel(event: PointerEvent) {
      if (drag.current?.pointerId === event.pointerId) end()
    },
  }
}

export type TimelineDrag = ReturnType<typeof useTimelineDrag>

/** The shot that a moment belongs to. */
export function shotAt(project: VideoProject, ms: number): PlacedShot | undefined {
  const shots = shotLayout(project)
  return shots.find(({ endMs }) => ms < endMs) ?? shots.at(-1)
}
