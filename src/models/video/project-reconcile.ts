import { recordOf } from '../core/json.ts'
import { clamp } from '../core/numbers.ts'
import { followSlideTexts, withNewCaptions, writtenShotIds } from './captions/followed-captions.ts'
import { rememberGone, withReturned } from './gone-slides.ts'
import {
  appearanceOf,
  areReworded,
  findNumbered,
  findSlides,
  hasStoredDuration,
  isSameContent,
  rememberedFrom,
} from './known-slides.ts'
import {
  automaticSlideTiming,
  VIDEO_DURATION_MAX_SECONDS,
  VIDEO_DURATION_MIN_SECONDS,
} from './slide-timing.ts'
import {
  commit,
  DEFAULT_SLIDE_MS,
  emptyProject,
  endingWithCut,
  freeId,
  type KnownSlide,
  SHOT_MAX_MS,
  SHOT_MIN_MS,
  type Shot,
  slideFingerprint,
  type TextAnimations,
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
  const keys = keysFor(slides, [])
  project.slides = knownSlides(slides, keys)
  project.shots = source.map((slide: object, index): Shot => {
    const { videoTransition, videoDurationSeconds } = recordOf(slide)
    const transition = videoTransition ?? (isTimed ? 'cut' : DEFAULT_TRANSITION)
    return {
      id: `shot-${keys[index]}`,
      slideIndex: index,
      slideKey: keys[index] ?? '',
      durationMs: isTimed
        ? legacyDurationMs(slide, index)
        : clamp(Math.round(Number(videoDurationSeconds) * 1000), DEFAULT_SLIDE_MS, SHOT_MAX_MS),
      transition: isTransition(transition) ? transition : DEFAULT_TRANSITION,
      transitionMs: isTimed && videoTransition ? slideshowTransitionMs : defaultTransitionMs(transition),
    }
  })
  return { ...project, shots: endingWithCut(project.shots) }
}

/** How long a scene is that nobody has timed: its words can be read. */
function readableMs({ text }: Pick<KnownSlide, 'text'>): number {
  const { totalDurationSeconds } = buildVideoSuggestion([{ title: text }], { pace: 'fast' })
  return clamp(totalDurationSeconds * 1000, DEFAULT_SLIDE_MS, SHOT_MAX_MS)
}

/** Whether somebody has set a time, or made the film to what is heard in it. */
function isTimedByHand(
  { shots, slides = [], audio, captions }: VideoProject,
  written: ReadonlySet<string>,
): boolean {
  return (
    audio.voiceOver !== null ||
    captions.items.some(({ anchor }) => anchor === 'audio') ||
    shots.some(({ id, slideIndex, durationMs }) => {
      const slide = slides[slideIndex]
      return !slide || (durationMs !== readableMs(slide) && !written.has(id))
    })
  )
}

/** The slide's stored length, else the time it takes to read it. */
export function legacyDurationMs(slide: unknown, index: number): number {
  const stored = hasStoredDuration(slide) ? Number(recordOf(slide).videoDurationSeconds) : Number.NaN
  const seconds = Number.isFinite(stored) ? stored : automaticSlideTiming(slide, index).duration
  return clamp(Math.round(seconds * 1000), SHOT_MIN_MS, SHOT_MAX_MS)
}

/**
 * Shots stay with their slides after these were moved, edited, added or deleted elsewhere, and captions that nobody
 * wrote on say what their slide says. The film keeps its own order, and what was taken out of it stays out. Where nobody
 * has set a time, its scenes last as long as their new words need: many only look at it before they go on writing.
 */
export function reconcileWithSlides(
  stored: VideoProject,
  slides: readonly unknown[] | null | undefined,
  { asEarlier = false } = {},
): VideoProject {
  if (!Array.isArray(slides) || slides.length === 0) {
    return stored.shots.length === 0 ? stored : { ...stored, shots: [] }
  }
  if (isUnchanged(stored.slides, slides)) return stored
  const find = asEarlier ? findNumbered : findSlides
  const project = withReturned(stored, slides, find)
  const known = project.slides ?? rememberedFrom(project.shots)
  const found = find(known, slides, project.shots)
  const keys = keysFor(
    slides,
    found.map((place) => known[place]?.key),
  )
  const kept = project.shots.flatMap((shot): Shot[] => {
    const slideIndex = found.indexOf(shot.slideIndex)
    return slideIndex === -1 ? [] : [{ ...shot, slideIndex, slideKey: keys[slideIndex] ?? '' }]
  })
  const shown = new Set(kept.map(({ slideIndex }) => slideIndex))
  // Of earlier versions only this is known: where no other slide has moved, a gap was made by its owner.
  const isUnmoved = found.every((place, index) => place === index || known[index] === undefined)
  const isReworded = areReworded(project.slides ?? [], slides)
  const isLeftOut = (index: number) => {
    // A film of one slide is none.
    if (shown.size < 2) return false
    if (!project.slides) return isUnmoved && (index < known.length || wasInFilm(slides, index))
    const remembered = project.slides[found[index] ?? -1]
    return remembered !== undefined && (isReworded || isSameContent(remembered, slides[index], slides))
  }
  const added = [...slides.keys()].filter((index) => !shown.has(index) && !isLeftOut(index))
  const newMs = asEarlier ? DEFAULT_SLIDE_MS : undefined
  const all = endingWithCut(
    added.reduce((others, index) => withShotFor(others, slides, index, keys[index], newMs), kept),
  )
  // Captions that somebody wrote need their time, also where the slide says less now.
  const written = writtenShotIds(project)
  const shots =
    asEarlier || isTimedByHand(project, written)
      ? all
      : all.map((shot) =>
          written.has(shot.id)
            ? shot
            : { ...shot, durationMs: readableMs(appearanceOf(slides[shot.slideIndex])) },
        )
  // A new shot may have the id of one that is gone.
  const shotIds = new Set(kept.map(({ id }) => id))
  const items = project.captions.items.filter(
    (caption) => caption.anchor === 'audio' || shotIds.has(caption.shotId),
  )
  const lost = project.slides ? [...known.keys()].filter((place) => !found.includes(place)) : []
  const gone = rememberGone(project, project.slides ?? [], lost)
  const { gone: _, ...film } = project
  const joined = {
    ...film,
    ...(gone.length > 0 ? { gone } : {}),
    shots,
    slides: knownSlides(slides, keys),
    textAnimations: withCopiedAnimations(project.textAnimations, known, found, keys),
    captions: { ...project.captions, items },
  }
  // What comes back without captions, though the others have some by now, gets them as a new one does.
  const stayed = new Set(stored.shots.map(({ id }) => id))
  const captionedIds = new Set(items.map((item) => (item.anchor === 'shot' ? item.shotId : '')))
  const captioned = new Set(kept.flatMap(({ id, slideKey }) => (captionedIds.has(id) ? [slideKey] : [])))
  const silent = stored.gone?.flatMap(({ slide, isSilent }) => (isSilent ? [slide.key] : []))
  const before = kept.filter(
    ({ id, slideKey }) => stayed.has(id) || captioned.has(slideKey) || silent?.includes(slideKey),
  )
  return followSlideTexts(withNewCaptions(joined, slides, before), slides)
}

/** Slides got their time from the film. A copy has it from the slide that it was made of. */
function wasInFilm(slides: readonly unknown[], index: number): boolean {
  const { look } = appearanceOf(slides[index])
  return (
    hasStoredDuration(slides[index]) &&
    slides.findIndex((slide) => appearanceOf(slide).look === look) === index
  )
}

function isUnchanged(known: readonly KnownSlide[] | undefined, slides: readonly unknown[]): boolean {
  return (
    known?.length === slides.length &&
    slides.every((slide, index) => known[index]?.look === appearanceOf(slide).look)
  )
}

const knownSlides = (slides: readonly unknown[], keys: readonly string[]): KnownSlide[] =>
  slides.map((slide, index) => ({ key: keys[index] ?? '', ...appearanceOf(slide) }))

/** A slide keeps its key. A new one gets one that no other has. */
function keysFor(slides: readonly unknown[], known: readonly (string | undefined)[]): string[] {
  const keys: string[] = []
  for (const [index, slide] of slides.entries()) {
    const own = known[index]
    const fingerprint = slideFingerprint(slide)
    const keepsOwn = own && !keys.includes(own)
    let key = keepsOwn ? own : fingerprint
    for (let copy = 2; !keepsOwn && (known.includes(key) || keys.includes(key)); copy++) {
      key = `${fingerprint}-${copy}`
    }
    keys.push(key)
  }
  return keys
}

/** In earlier versions, slides with the same texts shared their animations. */
function withCopiedAnimations(
  animations: TextAnimations,
  known: readonly ({ key: string } | undefined)[],
  found: readonly number[],
  keys: readonly string[],
): TextAnimations {
  const copies = keys.flatMap((key, index) => {
    const shared = animations[known[found[index] ?? -1]?.key ?? '']
    return shared && !animations[key] ? [[key, shared] as const] : []
  })
  return copies.length > 0 ? { ...animations, ...Object.fromEntries(copies) } : animations
}

function withShotFor(
  shots: readonly Shot[],
  slides: readonly unknown[],
  slideIndex: number,
  slideKey = '',
  untimedMs = readableMs(appearanceOf(slides[slideIndex])),
): Shot[] {
  const before = shots.findLastIndex((shot) => shot.slideIndex < slideIndex)
  const slide = slides[slideIndex]
  return shots.toSpliced(before + 1, 0, {
    id: freeId(`shot-${slideKey}`, new Set(shots.map(({ id }) => id))),
    slideIndex,
    slideKey,
    durationMs: hasStoredDuration(slide) ? legacyDurationMs(slide, slideIndex) : untimedMs,
    transition: DEFAULT_TRANSITION,
    transitionMs: defaultTransitionMs(DEFAULT_TRANSITION),
  })
}

/** The slides that were taken out of the film. */
export function leftOutSlides({ shots }: VideoProject, slides: readonly unknown[]): number[] {
  return [...slides.keys()].filter((index) => !shots.some(({ slideIndex }) => slideIndex === index))
}

export function takeBackSlide(
  project: VideoProject,
  slides: readonly unknown[],
  slideIndex: number,
): VideoProject {
  const shots = withShotFor(project.shots, slides, slideIndex, project.slides?.[slideIndex]?.key)
  const place = shots.findIndex((shot) => shot.slideIndex === slideIndex)
  const [before, last] = shots.slice(-3)
  // The scene before it ended with a cut only as the film's last one.
  if (before && last && place === shots.length - 1 && place > 1) {
    shots[place - 1] = { ...last, transition: before.transition }
  }
  const film = withNewCaptions(commit(project, { shots }), slides, project.shots)
  const { items } = project.captions
  const added = film.captions.items.slice(items.length)
  // In their old order: a post that is planned with this film tells it by that, too.
  const later = shots.slice(place + 1).map(({ id }) => id)
  const next = items.findIndex((item) => item.anchor === 'shot' && later.includes(item.shotId))
  return {
    ...film,
    captions: { ...film.captions, items: items.toSpliced(next < 0 ? items.length : next, 0, ...added) },
  }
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
