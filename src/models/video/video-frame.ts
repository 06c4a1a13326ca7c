import { roundTo } from '../core/numbers.ts'
import {
  type CaptionFrame,
  captionFrame,
  type ResolvedCaption,
  resolveCaptions,
} from './captions/resolved-captions.ts'
import { type AnimationState, animationState, type SlideRun, slideRuns, stateKey } from './text-animation.ts'
import { projectDurationMs, shotLayout, type VideoProject } from './video-project.ts'
import {
  type BaseState,
  baseAtFrame,
  frameAtMs,
  frameTimeMs,
  planShots,
  timelineFrames,
} from './video-timeline.ts'
import type { TransitionId } from './video-transitions.ts'

/** What one frame of a video holds. The preview and the export both draw this. */
export interface VideoFrame {
  t: number
  frame: number
  base: Omit<BaseState, 'index'> | null
  texts: FrameText[]
  caption: CaptionFrame | null
  /** Black over everything. */
  fade: number
}

/** A text that moves. */
export interface FrameText {
  slideIndex: number
  key: string
  state: AnimationState
  /** While its slide comes or goes, the text moves with it. */
  mix: { transition: TransitionId; role: 'in' | 'out'; p: number } | null
}

interface FrameOptions {
  /** Resolved once for many frames. */
  captions?: readonly ResolvedCaption[]
  fps?: number
}

export function frameAt(project: VideoProject, timeMs: number, options: FrameOptions = {}): VideoFrame {
  return createFrameReader(project, options)(timeMs)
}

/** Lays the project out once, for many frames. */
export function createFrameReader(
  project: VideoProject,
  { captions, fps = project.export.fps || 30 }: FrameOptions = {},
): (timeMs: number) => VideoFrame {
  const total = projectDurationMs(project)
  const lastFrame = Math.max(0, frameAtMs(total, fps) - 1)
  const shots = shotLayout(project)
  const timeline = timelineFrames(planShots(project), fps)
  const runs = slideRuns(project)
  const runOfShot = runs.flatMap((run, index) => run.shotIds.map(() => index))
  const { enabled, mode, animation } = project.captions
  const resolved = enabled ? (captions ?? resolveCaptions(project)) : []
  const enterMs = animation.preset === 'none' ? 0 : animation.durationMs

  return (timeMs) => {
    const frame = Math.min(lastFrame, frameAtMs(Number(timeMs) || 0, fps))
    const t = Math.min(Math.max(0, total - 1), frameTimeMs(frame, fps))
    const state = baseAtFrame(timeline, frame)
    if (!state) return { t, frame, base: null, texts: [], caption: null, fade: 0 }
    const { index, ...base } = state
    const runIndex = runOfShot[index]!
    const run = runs[runIndex]!
    // Between two shots of one slide only the picture blends; its texts stay.
    const isLeaving = base.blend > 0 && shots[index]!.endMs === run.endMs
    const mix = (role: 'in' | 'out') =>
      isLeaving ? { transition: base.transition, role, p: base.blend } : null
    const next = isLeaving ? runs[runIndex + 1] : undefined
    const texts: FrameText[] = [
      ...runTexts(project, run, t - run.startMs).map((text) => ({ ...text, mix: mix('out') })),
      // A text with an entrance of its own comes when its slide has arrived.
      ...(next ? runTexts(project, next, 0, (slots) => !slots.in) : []).map((text) => ({
        ...text,
        mix: mix('in'),
      })),
    ]
    const caption = enabled ? captionFrame(resolved, t, mode, { enterMs }) : null
    return { t, frame, base, texts, caption, fade: fadeAt(project, t, total) }
  }
}

type Slots = VideoProject['textAnimations'][string][string]

function runTexts(
  project: VideoProject,
  run: SlideRun,
  t: number,
  isShown: (slots: Slots) => boolean = () => true,
): Omit<FrameText, 'mix'>[] {
  const { slideIndex, startMs, endMs, lastShot } = run
  return Object.entries(project.textAnimations[run.slideKey] ?? {}).flatMap(([key, slots]) => {
    const state = isShown(slots) && animationState(slots, t, endMs - startMs, { transition: lastShot })
    return state ? [{ slideIndex, key, state }] : []
  })
}

function fadeAt({ fades }: VideoProject, t: number, total: number): number {
  const { videoInMs, videoOutMs } = fades
  const coming = videoInMs > 0 && t < videoInMs ? 1 - t / videoInMs : 0
  const outStart = total - videoOutMs
  const going = videoOutMs > 0 && t > outStart ? (t - outStart) / videoOutMs : 0
  return roundTo(Math.max(coming, going), 3)
}

/** The texts that move, by slide. They are drawn over the still of the slide, which leaves them out. */
export function animatedLayers(project: VideoProject): Map<number, string[]> {
  const layers = new Map<number, string[]>()
  for (const { slideIndex, slideKey } of project.shots) {
    const animations = project.textAnimations[slideKey]
    if (animations && !layers.has(slideIndex)) layers.set(slideIndex, Object.keys(animations))
  }
  return layers
}

const EMPTY_OVERLAY = '||'

/** Frames with equal keys have the same texts and captions, down to the pixel. */
export function overlayKey({ texts, caption }: VideoFrame, project: VideoProject): string {
  const moving = texts.map(({ slideIndex, key, state, mix }) => {
    const moved = mix ? `${mix.transition}${mix.role}${mix.p}` : ''
    return [slideIndex, key, stateKey(state), moved].join(':')
  })
  if (!caption) return `${moving.join(';')}||`
  const { id, text, style = null } = caption.caption
  const { visibleCount, activeIndex, pop, enter } = caption
  const shown = [id, text, visibleCount, activeIndex, pop, enter, JSON.stringify(style)]
  const { styleId, highlightKeywords } = project.captions
  return `${moving.join(';')}|${shown.join(':')}|${styleId}:${Number(highlightKeywords)}`
}

/** Frames in a row that share one overlay. */
export interface OverlayRun {
  key: string
  startFrame: number
  frames: number
  tMs: number
  empty: boolean
}

export function overlayRuns(project: VideoProject, fps = 30): OverlayRun[] {
  const frameCount = frameAtMs(projectDurationMs(project), fps)
  const readFrame = createFrameReader(project, { fps })
  const runs: OverlayRun[] = []
  for (let frame = 0; frame < frameCount; frame++) {
    const tMs = frameTimeMs(frame, fps)
    const key = overlayKey(readFrame(tMs), project)
    const run = runs.at(-1)
    if (run?.key === key) run.frames++
    else runs.push({ key, startFrame: frame, frames: 1, tMs, empty: key === EMPTY_OVERLAY })
  }
  return runs
}
