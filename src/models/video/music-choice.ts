import { isFiniteNumber } from '../core/numbers.ts'
import { commit, SHOT_MAX_MS, SHOT_MIN_MS, type VideoProject } from './video-project.ts'
import { buildVideoSuggestion, type ReadingPace } from './video-suggestion.ts'

const halfSecondBelow = (seconds: number) => Math.max(0, Math.floor(seconds * 2) / 2)

/** Where the music of a film begins, in seconds: as near to the curated start as the film fits into the track. */
export function recommendMusicExcerpt(
  catalogStart: unknown,
  trackDuration: unknown,
  videoDuration: unknown,
): number {
  const [start, track, video] = [catalogStart, trackDuration, videoDuration].map(Number) as [
    number,
    number,
    number,
  ]
  const desired = Math.max(0, Number.isFinite(start) ? start : 0)
  if (!(Number.isFinite(track) && track > 0)) return desired
  if (!(Number.isFinite(video) && video > 0)) return desired < track ? desired : Math.max(0, track - 0.5)
  return halfSecondBelow(Math.min(desired, Math.max(0, track - video)))
}

/** The latest start that can be chosen: the last half second before the end of the track. */
export function musicExcerptMax(track: { duration?: unknown } | null | undefined): number {
  const duration = Number(track?.duration)
  return Number.isFinite(duration) && duration > 0 ? halfSecondBelow(duration - 0.001) : 0
}

export function normalizeMusicExcerpt(
  value: unknown,
  track: { duration?: unknown } | null | undefined,
): number {
  const seconds = Number(value)
  const rounded = Number.isFinite(seconds) ? Math.round(seconds * 2) / 2 : 0
  return Math.min(Math.max(0, rounded), musicExcerptMax(track))
}

/** A cut may fall on every so many beats. */
export const PACE_STRIDE: Readonly<Record<ReadingPace, number>> = Object.freeze({
  slow: 4,
  balanced: 2,
  fast: 1,
})

/** The beats in their order, going on at their own pace until a time. */
export function extendBeats(beatsMs: readonly number[], untilMs: number): number[] {
  const beats = beatsMs.toSorted((a, b) => a - b)
  if (beats.length < 2) return beats
  const gaps = beats.slice(1).map((beat, index) => beat - (beats[index] ?? 0))
  const period = gaps.sort((a, b) => a - b)[Math.floor(gaps.length / 2)] ?? 0
  if (period <= 0) return beats
  for (let next = (beats.at(-1) ?? 0) + period; next <= untilMs; next += period) beats.push(next)
  return beats
}

/** How long each shot wants to be seen: the shots of one slide share the time that its words need. */
export function desiredDurations(
  project: Pick<VideoProject, 'shots'>,
  slides: readonly object[],
  pace: ReadingPace,
): number[] {
  const proposal = buildVideoSuggestion(slides, { pace })
  return project.shots.map(({ slideIndex, durationMs }) => {
    const seconds = proposal[slideIndex]?.videoDurationSeconds
    if (!isFiniteNumber(seconds)) return durationMs
    const shownMs = project.shots
      .filter((shot) => shot.slideIndex === slideIndex)
      .reduce((total, shot) => total + shot.durationMs, 0)
    return Math.round((seconds * 1000 * durationMs) / shownMs)
  })
}

/** Moves every cut onto a beat, near the time at which its slide has been read. */
export function fitToBeats(
  project: VideoProject,
  slides: readonly object[],
  beatsMs: readonly number[],
  pace: ReadingPace = 'balanced',
): VideoProject {
  if (beatsMs.length === 0 || project.shots.length === 0) return project
  const desired = desiredDurations(project, slides, pace)
  const totalMs = desired.reduce((total, durationMs) => total + durationMs, 0)
  const stride = PACE_STRIDE[pace] ?? PACE_STRIDE.balanced
  const cuts = extendBeats(beatsMs, 2 * totalMs + 10_000)
    .filter((beat) => beat > 0)
    .filter((_beat, index) => index % stride === 0)

  let startMs = 0
  const shots = project.shots.map((shot, index) => {
    const durationMs = nearestCut(cuts, startMs, desired[index] ?? shot.durationMs) - startMs
    startMs += durationMs
    return { ...shot, durationMs }
  })
  return commit(project, { shots })
}

function nearestCut(cuts: readonly number[], startMs: number, desiredMs: number): number {
  const earliest = startMs + Math.max(SHOT_MIN_MS, Math.round(0.85 * desiredMs))
  const latest = startMs + SHOT_MAX_MS
  const target = startMs + desiredMs
  let nearest: number | undefined
  for (const cut of cuts) {
    if (cut < earliest || cut > latest) continue
    if (nearest === undefined || Math.abs(cut - target) < Math.abs(nearest - target)) nearest = cut
  }
  return nearest ?? Math.min(Math.max(target, earliest), latest)
}
