import { deepCopy } from '../core/deep-values.ts'
import { clamp, isFiniteNumber } from '../core/numbers.ts'
import { captionSpans } from './captions/shot-runs.ts'
import { VIDEO_DURATION_MIN_SECONDS } from './stored-timing.ts'
import {
  type AnimationSlots,
  commit,
  endingWithCut,
  MAX_SHOTS,
  makeId,
  type PlacedShot,
  PROJECT_MAX_MS,
  projectDurationMs,
  SHOT_MAX_MS,
  SHOT_MIN_MS,
  type Shot,
  shotLayout,
  type VideoProject,
} from './video-project.ts'
import { clampTransitionMs, defaultTransitionMs, type TransitionId } from './video-transitions.ts'

/*
 * What the timeline does to a project. An edit that changes nothing gives back the same project, so that
 * neither an undo step nor a save follows.
 */

export const SNAP_PX = 8
export const ZOOM_STEP = 1.5
export const MAX_PX_PER_MS = 0.6

const RULER_STEPS_MS = [250, 500, 1000, 2000, 5000, 10_000, 15_000, 30_000, 60_000]
const MIN_LABEL_GAP_PX = 70

/** Pixels per millisecond at which the whole video fills the width. */
export function fitZoom(totalMs: number, width: number): number {
  return width > 0 ? width / Math.max(1000, totalMs) : 0.05
}

export function clampZoom(pxPerMs: number, totalMs: number, width: number): number {
  return Math.max(fitZoom(totalMs, width), Math.min(MAX_PX_PER_MS, pxPerMs))
}

export function zoomBy(pxPerMs: number, direction: number, totalMs: number, width: number): number {
  return clampZoom(direction > 0 ? pxPerMs * ZOOM_STEP : pxPerMs / ZOOM_STEP, totalMs, width)
}

/** Keeps a moment where it was on the screen. */
export function scrollForAnchor(anchorMs: number, anchorPx: number, pxPerMs: number): number {
  return Math.max(0, anchorMs * pxPerMs - anchorPx)
}

export function rulerStepMs(pxPerMs: number): number {
  return RULER_STEPS_MS.find((step) => step * pxPerMs >= MIN_LABEL_GAP_PX) ?? RULER_STEPS_MS.at(-1)!
}

export function formatTimecode(
  ms: number,
  { frames = false, fps = 30 }: { frames?: boolean; fps?: number } = {},
): string {
  const time = Math.max(0, Math.round(ms))
  const twoDigits = (value: number) => String(value).padStart(2, '0')
  const clock = `${Math.floor(time / 60_000)}:${twoDigits(Math.floor(time / 1000) % 60)}`
  const rest = time % 1000
  return frames
    ? `${clock}:${twoDigits(Math.floor((rest * fps) / 1000))}`
    : `${clock}.${Math.floor(rest / 100)}`
}

/** The earlier a kind stands here, the more it attracts. */
const SNAP_KINDS = ['playhead', 'slide', 'beat', 'caption'] as const

export interface SnapTarget {
  ms: number
  kind: (typeof SNAP_KINDS)[number]
}

interface SnapSources {
  playheadMs?: number
  beats?: readonly number[]
  captions?: readonly { id: string; startMs: number; endMs: number }[]
  /** "start:" or "end:" with the id of a shot, "caption:" with that of a caption. */
  exclude?: readonly string[]
}

export function snapTargets(
  project: VideoProject,
  { playheadMs, beats = [], captions = [], exclude = [] }: SnapSources = {},
): SnapTarget[] {
  const left = new Set(exclude)
  const edges = shotLayout(project).flatMap(({ id, startMs, endMs }) => [
    { key: `start:${id}`, ms: startMs },
    { key: `end:${id}`, ms: endMs },
  ])
  return [
    ...(isFiniteNumber(playheadMs) ? [{ ms: playheadMs, kind: 'playhead' as const }] : []),
    ...edges.filter(({ key }) => !left.has(key)).map(({ ms }) => ({ ms, kind: 'slide' as const })),
    ...beats.map((ms) => ({ ms, kind: 'beat' as const })),
    ...captions
      .filter(({ id }) => !left.has(`caption:${id}`))
      .flatMap(({ startMs, endMs }) => [startMs, endMs])
      .map((ms) => ({ ms, kind: 'caption' as const })),
  ]
}

export interface Snapped {
  ms: number
  target: SnapTarget | null
}

const SAME_DISTANCE_PX = 0.01

/** The nearest target within reach. `override` is the key that turns snapping round while it is held. */
export function snapTime(
  ms: number,
  targets: readonly SnapTarget[],
  {
    pxPerMs,
    enabled = true,
    override = false,
    thresholdPx = SNAP_PX,
  }: { pxPerMs: number; enabled?: boolean; override?: boolean; thresholdPx?: number },
): Snapped {
  let best: { target: SnapTarget; px: number } | null = null
  const rank = ({ kind }: SnapTarget) => SNAP_KINDS.indexOf(kind)
  for (const target of enabled !== override && pxPerMs > 0 ? targets : []) {
    const px = Math.abs(target.ms - ms) * pxPerMs
    if (px > thresholdPx) continue
    const isNearer = !best || px < best.px - SAME_DISTANCE_PX
    const isStronger = best && px <= best.px + SAME_DISTANCE_PX && rank(target) < rank(best.target)
    if (isNearer || isStronger) best = { target, px }
  }
  return best ? { ms: best.target.ms, target: best.target } : { ms, target: null }
}

const withShot = (project: VideoProject, id: string, change: Partial<Shot>): VideoProject => {
  const index = project.shots.findIndex((shot) => shot.id === id)
  return commit(project, { shots: project.shots.with(index, { ...project.shots[index]!, ...change }) })
}

/** A new length for a shot; those after it move along. No video grows beyond its limit, and a longer one can shrink. */
export function rippleResize(project: VideoProject, shotId: string, durationMs: number): VideoProject {
  const shot = project.shots.find(({ id }) => id === shotId)
  if (!shot) return project
  const others = projectDurationMs(project) - shot.durationMs
  const wanted = clamp(Math.round(durationMs), SHOT_MIN_MS, SHOT_MAX_MS)
  const length = Math.min(wanted, Math.max(shot.durationMs, PROJECT_MAX_MS - others))
  return length === shot.durationMs ? project : withShot(project, shotId, { durationMs: length })
}

/**
 * Shortens all shots alike, as far as a film that grew too long needs it. They end at half seconds, and none gets shorter
 * than a slide may be: by what their slides store, the video that a phone makes of them would be too long again.
 */
export function shortenToLimit(project: VideoProject): VideoProject {
  const least = project.shots.map(({ durationMs }) => Math.min(durationMs, 1000 * VIDEO_DURATION_MIN_SECONDS))
  const leastMs = least.reduce((total, length) => total + length, 0)
  const share = (PROJECT_MAX_MS - leastMs) / (projectDurationMs(project) - leastMs)
  let [wantedMs, endMs] = [0, 0]
  const shots = project.shots.map((shot, index) => {
    wantedMs += least[index]! + (shot.durationMs - least[index]!) * Math.min(1, share)
    const durationMs = 500 * Math.floor((Math.round(wantedMs) - endMs) / 500)
    endMs += durationMs
    return { ...shot, durationMs }
  })
  return commit(project, { shots })
}

export function resizeToEnd(project: VideoProject, shotId: string, endMs: number): VideoProject {
  const shot = shotLayout(project).find(({ id }) => id === shotId)
  return shot ? rippleResize(project, shotId, endMs - shot.startMs) : project
}

/** Where a shot that is dragged there would land. */
export function insertionIndex(project: VideoProject, pointerMs: number): number {
  const shots = shotLayout(project)
  const index = shots.findIndex(({ startMs, durationMs }) => startMs + durationMs / 2 > pointerMs)
  return index < 0 ? shots.length : index
}

export function insertionTime(project: VideoProject, index: number): number {
  const shots = shotLayout(project)
  return shots[index]?.startMs ?? shots.at(-1)?.endMs ?? 0
}

export function moveShot(project: VideoProject, shotId: string, toIndex: number): VideoProject {
  const { shots } = project
  const from = shots.findIndex(({ id }) => id === shotId)
  const insertAt = clamp(toIndex, 0, shots.length)
  const landing = insertAt > from ? insertAt - 1 : insertAt
  if (from < 0 || landing === from) return project
  let moved = shots[from]!
  // The last shot leads nowhere: away from there, it takes over how the video went on to it.
  if (from === shots.length - 1) {
    const { transition } = shots[from - 1]!
    moved = { ...moved, transition: transition === 'cut' ? 'fade' : transition }
  }
  return commit(project, { shots: shots.toSpliced(from, 1).toSpliced(landing, 0, moved) })
}

/** Whether a film shows slides in another order than their slideshow. */
export const isReordered = (shown: readonly number[]): boolean =>
  shown.some((slideIndex, at) => slideIndex < (shown[at - 1] ?? 0))

export const inSlideOrder = (project: VideoProject): VideoProject =>
  project.shots
    .toSorted((a, b) => a.slideIndex - b.slideIndex)
    .reduce((film, { id }, place) => moveShot(film, id, place), project)

const shotAround = (project: VideoProject, timeMs: number): PlacedShot | undefined =>
  shotLayout(project).find(({ startMs, endMs }) => startMs < timeMs && timeMs < endMs)

/** The shot that can be cut there, and how long both halves get. */
function cutAt(project: VideoProject, timeMs: number) {
  const placed = shotAround(project, timeMs)
  if (!placed || project.shots.length >= MAX_SHOTS) return undefined
  const leftMs = Math.round(timeMs - placed.startMs)
  const rightMs = placed.durationMs - leftMs
  return Math.min(leftMs, rightMs) < SHOT_MIN_MS ? undefined : { placed, leftMs, rightMs }
}

export const canSplitAt = (project: VideoProject, timeMs: number): boolean =>
  cutAt(project, timeMs) !== undefined

/** Cuts a shot in two. Captions that begin behind the cut go with the second half. */
export function splitAt(project: VideoProject, timeMs: number): VideoProject {
  const cut = cutAt(project, timeMs)
  if (!cut) return project
  const { placed, leftMs, rightMs } = cut

  const shot = project.shots[placed.index]!
  const first: Shot = {
    ...shot,
    durationMs: leftMs,
    transition: 'cut',
    transitionMs: defaultTransitionMs('cut'),
  }
  const second: Shot = { ...shot, id: makeId('shot'), durationMs: rightMs }
  const earlier = <T extends { startMs: number; endMs: number }>(timed: T): T => ({
    ...timed,
    startMs: timed.startMs - leftMs,
    endMs: timed.endMs - leftMs,
  })
  const items = project.captions.items.map((item) =>
    item.anchor === 'shot' && item.shotId === shot.id && item.startMs >= leftMs
      ? {
          ...earlier(item),
          shotId: second.id,
          spanMs: Math.max(0, item.spanMs - leftMs),
          words: item.words.map(earlier),
        }
      : item,
  )
  return commit(project, {
    shots: project.shots.toSpliced(placed.index, 1, first, second),
    captions: { ...project.captions, items },
  })
}

/** Keeps what is on one side of the playhead. */
export function trimToPlayhead(project: VideoProject, timeMs: number, side: 'left' | 'right'): VideoProject {
  const shot = shotAround(project, timeMs)
  if (!shot) return project
  return rippleResize(project, shot.id, side === 'left' ? shot.endMs - timeMs : timeMs - shot.startMs)
}

/** A short video keeps every slide. */
export function removeShot(project: VideoProject, shotId: string): VideoProject {
  const { shots, captions } = project
  const shot = shots.find(({ id }) => id === shotId)
  if (!shot || shots.length === 1) return project
  const isOnlyOfSlide = shots.filter(({ slideIndex }) => slideIndex === shot.slideIndex).length === 1
  if (isOnlyOfSlide && shots.length <= 2) return project
  const rest = shots.filter((other) => other !== shot)
  const [before, after] = [captionSpans(project), captionSpans({ shots: endingWithCut(rest) })]
  const items = captions.items
    .filter((item) => item.anchor !== 'shot' || item.shotId !== shotId)
    .map((item) => {
      if (item.anchor !== 'shot' || item.spanMs !== before.get(item.shotId)) return item
      // The other half of its slide keeps its captions as they are: those of this one went with it.
      const isOther = rest.some(({ id, slideIndex }) => id === item.shotId && slideIndex === shot.slideIndex)
      return isOther ? { ...item, spanMs: after.get(item.shotId) ?? 0 } : item
    })
  return commit(project, { shots: rest, captions: { ...captions, items } })
}

/** How shots lead to the next. A shot too short for it is made longer. */
export function setTransition(
  project: VideoProject,
  shotIds: readonly string[],
  transition: TransitionId,
  transitionMs?: number,
): VideoProject {
  const length = transitionMs ? clampTransitionMs(transitionMs) : defaultTransitionMs(transition)
  const shots = project.shots.map((shot) => {
    if (!shotIds.includes(shot.id)) return shot
    const shortest = transition === 'cut' ? 0 : length + 300
    const durationMs = Math.min(SHOT_MAX_MS, Math.max(shot.durationMs, shortest))
    return { ...shot, transition, transitionMs: length, durationMs }
  })
  return commit(project, { shots })
}

export interface CopiedStyle {
  transition: TransitionId
  transitionMs: number
  animations: Record<string, AnimationSlots> | null
}

export function copyStyle(project: VideoProject, shotId: string): CopiedStyle | null {
  const shot = project.shots.find(({ id }) => id === shotId)
  if (!shot) return null
  const { transition, transitionMs, slideKey } = shot
  return {
    transition,
    transitionMs,
    animations: deepCopy(project.textAnimations[slideKey] ?? null),
  }
}

/** Gives shots the transition, and their texts the movements, of another. */
export function pasteStyle(
  project: VideoProject,
  shotIds: readonly string[],
  style: CopiedStyle | null,
  layerKeysFor: (slideIndex: number) => readonly string[] = () => ['title', 'body'],
): VideoProject {
  if (!style) return project
  const pasted = project.shots.filter(({ id }) => shotIds.includes(id))
  const textAnimations = { ...project.textAnimations }
  for (const { slideKey, slideIndex } of style.animations ? pasted : []) {
    textAnimations[slideKey] = animationsFor(layerKeysFor(slideIndex), style.animations ?? {})
  }
  const { transition } = style
  const transitionMs = style.transitionMs || defaultTransitionMs(transition)
  const shots = project.shots.map((shot) =>
    pasted.includes(shot) ? { ...shot, transition, transitionMs } : shot,
  )
  return commit(project, { shots, textAnimations })
}

/** Texts that the other slide has too move as there; when there are none, all move as its first one. */
function animationsFor(
  layerKeys: readonly string[],
  animations: Record<string, AnimationSlots>,
): Record<string, AnimationSlots> {
  const shared = layerKeys.filter((key) => animations[key])
  const [first] = Object.values(animations)
  const moved = shared.length > 0 || !first ? shared : layerKeys
  return Object.fromEntries(moved.map((key) => [key, deepCopy(animations[key] ?? first!)]))
}

/** The next or previous place where a shot ends. */
export function adjacentEdge(project: VideoProject, timeMs: number, direction: number): number {
  const edges = [0, ...shotLayout(project).map(({ endMs }) => endMs)]
  return direction > 0
    ? (edges.find((edge) => edge > timeMs + 1) ?? edges.at(-1)!)
    : (edges.findLast((edge) => edge < timeMs - 1) ?? 0)
}

/** The speed that J, K and L give: each press of one key doubles it, up to four times. */
export function shuttle(rate: number, key: string): number {
  if (key === 'k') return 0
  if (key === 'l') return rate > 0 ? Math.min(4, rate * 2) : 1
  if (key === 'j') return rate < 0 ? Math.max(-4, rate * 2) : -1
  return rate
}
