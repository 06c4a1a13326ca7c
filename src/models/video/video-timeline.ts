import { type PlacedShot, shotLayout, transitionTailMs, type VideoProject } from './video-project.ts'
import type { TransitionId } from './video-transitions.ts'

// Shots as whole frames of the film. The preview and the exported file both follow this, frame by frame.

/** A shot as an export asks for it. */
export interface PlanShot {
  slideIndex: number
  durationMs: number
  transition: TransitionId
  transitionMs: number
  id?: string
}

export interface TimelineEntry extends PlanShot {
  startFrame: number
  frames: number
  /** How many of its last frames carry the transition into the next shot. */
  tailFrames: number
}

/** What the slide images show at one frame. */
export interface BaseState {
  /** Position of the shot in the timeline. */
  index: number
  /** Slide of that shot. */
  current: number
  /** Slide of the following shot, -1 after the last. */
  next: number
  /** Progress of the transition, 0 to below 1. */
  blend: number
  transition: TransitionId
  shotId: string | undefined
}

export function frameTimeMs(frame: number, fps: number): number {
  return Math.round((frame * 1000) / fps)
}

export function frameAtMs(timeMs: number, fps: number): number {
  return Math.max(0, Math.round((timeMs * fps) / 1000))
}

export function planShots(project: Pick<VideoProject, 'shots'>): PlanShot[] {
  const shots = shotLayout(project)
  return shots.map((shot: PlacedShot) => {
    const isLast = shot.index === shots.length - 1
    return {
      slideIndex: shot.slideIndex,
      durationMs: shot.durationMs,
      transition: isLast ? 'cut' : shot.transition,
      transitionMs: isLast ? 0 : transitionTailMs(shot),
      ...(shot.id ? { id: shot.id } : {}),
    }
  })
}

export function transitionFrameCount({ transition, transitionMs }: PlanShot, fps: number): number {
  return transition === 'cut' || !transitionMs ? 0 : Math.round((transitionMs * fps) / 1000)
}

/** Borders are rounded from the running total, so that many shots never drift away from the sound. */
export function timelineFrames(shots: readonly PlanShot[], fps: number): TimelineEntry[] {
  let startMs = 0
  return shots.map((shot, index) => {
    const startFrame = Math.round((startMs * fps) / 1000)
    startMs += shot.durationMs
    const frames = Math.round((startMs * fps) / 1000) - startFrame
    const tail = index === shots.length - 1 ? 0 : transitionFrameCount(shot, fps)
    return { ...shot, startFrame, frames, tailFrames: frames > tail ? tail : 0 }
  })
}

export function timelineTotalFrames(shots: readonly PlanShot[], fps: number): number {
  return Math.round((shots.reduce((total, { durationMs }) => total + durationMs, 0) * fps) / 1000)
}

export function baseAtFrame(timeline: readonly TimelineEntry[], frame: number): BaseState | null {
  const found = timeline.findIndex(({ startFrame, frames }) => frame < startFrame + frames)
  const index = found === -1 ? timeline.length - 1 : found
  const entry = timeline[index]
  if (!entry) return null
  const { startFrame, frames, tailFrames, slideIndex, id } = entry
  const position = frame - (startFrame + frames - tailFrames)
  const isBlending = found !== -1 && tailFrames > 0 && position >= 0
  return {
    index,
    current: slideIndex,
    next: timeline[index + 1]?.slideIndex ?? -1,
    blend: isBlending ? Math.round((position / tailFrames) * 1000) / 1000 : 0,
    transition: isBlending ? entry.transition : 'cut',
    shotId: id,
  }
}

/** No beats at all where they would lie too close together on screen to aim at one. */
export function snappableBeats(beatsMs: readonly number[], pxPerMs: number, minPx = 12): readonly number[] {
  if (beatsMs.length < 2) return beatsMs
  const gaps = beatsMs.slice(1).map((beat, index) => beat - (beatsMs[index] ?? 0))
  return Math.min(...gaps) * pxPerMs >= minPx ? beatsMs : []
}
