import { recordOf } from '../core/json.ts'
import { clamp } from '../core/numbers.ts'
import {
  automaticSlideTiming,
  VIDEO_DURATION_MAX_SECONDS,
  VIDEO_DURATION_MIN_SECONDS,
} from './slide-timing.ts'
import {
  DEFAULT_SLIDE_MS,
  emptyProject,
  endingWithCut,
  makeId,
  SHOT_MAX_MS,
  SHOT_MIN_MS,
  type Shot,
  slideFingerprint,
  type VideoProject,
} from './video-project.ts'
import { buildVideoSuggestion, type ReadingPace } from './video-suggestion.ts'
import {
  DEFAULT_TRANSITION,
  defaultTransitionMs,
  isTransition,
  legacyTransition,
} from './video-transitions.ts'

// A draft's slides and its video project: the first project, slides that change elsewhere, and the way back.

/** The transition of the older slideshow video, which knew one length only. */
const slideshowTransitionMs = 300

/** The first project of a draft: its stored slide timing where there is one, else a proposal by reading pace. */
export function projectFromSlides(
  slides?: readonly object[] | null,
  { pace = 'fast' }: { pace?: ReadingPace } = {},
): VideoProject {
  const project = emptyProject()
  if (!Array.isArray(slides) || slides.length === 0) return project
  const isTimed = slides.some(hasStoredDuration)
  const source = isTimed
    ? slides
    : buildVideoSuggestion(slides, { pace, transition: recordOf(slides[0]).videoTransition })
  project.shots = source.map((slide: object, index): Shot => {
    const { videoTransition, videoDurationSeconds } = recordOf(slide)
    const transition = videoTransition ?? (isTimed ? 'cut' : DEFAULT_TRANSITION)
    return {
      id: makeId('shot'),
      slideIndex: index,
      slideKey: slideFingerprint(slide),
      durationMs: isTimed
        ? legacyDurationMs(slide, index)
        : clamp(Math.round(Number(videoDurationSeconds) * 1000), DEFAULT_SLIDE_MS, SHOT_MAX_MS),
      transition: isTransition(transition) ? transition : DEFAULT_TRANSITION,
      transitionMs: isTimed && videoTransition ? slideshowTransitionMs : defaultTransitionMs(transition),
    }
  })
  return { ...project, shots: endingWithCut(project.shots) }
}

function hasStoredDuration(slide: unknown): boolean {
  return Object.hasOwn(recordOf(slide), 'videoDurationSeconds')
}

/** The slide's stored length, else the time it takes to read it. */
export function legacyDurationMs(slide: unknown, index: number): number {
  const stored = hasStoredDuration(slide) ? Number(recordOf(slide).videoDurationSeconds) : Number.NaN
  const seconds = Number.isFinite(stored) ? stored : automaticSlideTiming(slide, index).duration
  return clamp(Math.round(seconds * 1000), SHOT_MIN_MS, SHOT_MAX_MS)
}

/**
 * Shots stay with their slides after these were moved, edited, added or deleted elsewhere. The film keeps its
 * own order.
 */
export function reconcileWithSlides(
  project: VideoProject,
  slides: readonly unknown[] | null | undefined,
): VideoProject {
  if (!Array.isArray(slides) || slides.length === 0) return { ...project, shots: [] }
  const keys = slides.map(slideFingerprint)
  const claimedKeys = project.shots.map(({ slideKey }) => slideKey)
  const kept = project.shots.flatMap((shot): Shot[] => {
    const slideIndex = slideOfShot(shot, keys, claimedKeys)
    return slideIndex === -1 ? [] : [{ ...shot, slideIndex, slideKey: keys[slideIndex] ?? '' }]
  })
  const shots = endingWithCut(withShotsForNewSlides(kept, slides, keys))
  const shotIds = new Set(shots.map(({ id }) => id))
  const items = project.captions.items.filter(
    (caption) => caption.anchor === 'audio' || shotIds.has(caption.shotId),
  )
  return { ...project, shots, captions: { ...project.captions, items } }
}

/** -1 when the slide was deleted. */
function slideOfShot({ slideIndex, slideKey }: Shot, keys: string[], claimedKeys: string[]): number {
  const keyThere = keys[slideIndex]
  if (slideKey) {
    if (keyThere === slideKey) return slideIndex
    const movedTo = keys.indexOf(slideKey)
    if (movedTo !== -1) return movedTo
  }
  if (keyThere === undefined) return -1
  // Edited in place, unless the slide that stands there now belongs to another shot.
  return !slideKey || !claimedKeys.includes(keyThere) ? slideIndex : -1
}

function withShotsForNewSlides(kept: Shot[], slides: readonly unknown[], keys: string[]): Shot[] {
  const shots = [...kept]
  const shown = new Set(kept.map(({ slideIndex }) => slideIndex))
  for (const [slideIndex, slide] of slides.entries()) {
    if (shown.has(slideIndex)) continue
    const before = shots.findLastIndex((shot) => shot.slideIndex < slideIndex)
    shots.splice(before + 1, 0, {
      id: makeId('shot'),
      slideIndex,
      slideKey: keys[slideIndex] ?? '',
      durationMs: hasStoredDuration(slide) ? legacyDurationMs(slide, slideIndex) : DEFAULT_SLIDE_MS,
      transition: DEFAULT_TRANSITION,
      transitionMs: defaultTransitionMs(DEFAULT_TRANSITION),
    })
  }
  return shots
}

/** Copies of the slides with the project's timing, in the half seconds and transitions that slides can store. */
export function toLegacySlides<Slide extends object>(
  project: Pick<VideoProject, 'shots'>,
  slides: readonly Slide[],
): Slide[] {
  return slides.map((slide, index) => {
    const shots = project.shots.filter(({ slideIndex }) => slideIndex === index)
    const last = shots.at(-1)
    if (!last) return slide
    const totalMs = shots.reduce((total, { durationMs }) => total + durationMs, 0)
    return {
      ...slide,
      videoDurationSeconds: clamp(
        Math.round(totalMs / 500) / 2,
        VIDEO_DURATION_MIN_SECONDS,
        VIDEO_DURATION_MAX_SECONDS,
      ),
      videoTransition: index === slides.length - 1 ? 'cut' : legacyTransition(last.transition),
    }
  })
}
