import { appearanceOf, type findSlides, isSameText } from './known-slides.ts'
import {
  freeId,
  type GoneSlide,
  type KnownSlide,
  MOST_GONE_SLIDES,
  type Shot,
  type VideoProject,
} from './video-project.ts'

// A film remembers the slides that were deleted, so that whoever takes that back has their scenes and captions again.

/** Takes one after the other out of the film. Whoever puts them back begins with the last. */
export function rememberGone(
  { shots, captions, gone = [] }: VideoProject,
  known: readonly KnownSlide[],
  places: readonly number[],
): GoneSlide[] {
  let left: readonly Shot[] = shots
  const added = places.map((place): GoneSlide => {
    const isInOrder = left.every(({ slideIndex }, at) => slideIndex >= (left[at - 1]?.slideIndex ?? 0))
    const own = left.flatMap((shot, at) =>
      shot.slideIndex === place
        ? [{ at: isInOrder ? null : at, shot, into: left[at - 1]?.transition ?? 'cut' }]
        : [],
    )
    left = left.filter(({ slideIndex }) => slideIndex !== place)
    const items = captions.items.filter(
      (item) => item.anchor === 'shot' && own.some(({ shot }) => shot.id === item.shotId),
    )
    const isSilent = items.length === 0 && captions.source === 'slides' && captions.items.length > 0
    return { slide: known[place]!, shots: own, captions: items, ...(isSilent ? { isSilent } : {}) }
  })
  return [...gone, ...added].slice(-MOST_GONE_SLIDES)
}

/** The film with all slides that are there again, as if they had never been gone. */
export function withReturned(
  project: VideoProject,
  slides: readonly unknown[],
  find: typeof findSlides,
): VideoProject {
  const looks = slides.map((slide) => appearanceOf(slide).look)
  return (project.gone ?? []).reduceRight((film, gone) => {
    const known = film.slides?.map(({ look }) => look) ?? []
    const { look } = gone.slide
    const countIn = (all: readonly string[]) => all.filter((other) => other === look).length
    // A copy of it may have stayed.
    const now = countIn(looks) > countIn(known) ? look : correctedLook(film, gone.slide, slides)
    return now === undefined ? film : putBack(film, gone, placeFor(now, film, slides, find))
  }, project)
}

/** It may have been corrected before it was deleted, which the film never saw. */
function correctedLook(
  { slides: known = [], gone = [] }: VideoProject,
  deleted: KnownSlide,
  slides: readonly unknown[],
): string | undefined {
  if (slides.length <= known.length) return undefined
  const returned = slides.find((slide) => {
    const { look, picture } = appearanceOf(slide)
    // In a list of alike lines, the photo tells.
    const isShown = picture === deleted.picture && !known.some((other) => other.picture === picture)
    return (
      isSameText(deleted, slide) &&
      (isShown || !known.some((other) => isSameText(other, slide))) &&
      !gone.some((other) => other.slide.look === look)
    )
  })
  return returned ? appearanceOf(returned).look : undefined
}

/** Behind the slide before it, also if that was edited since. Others that are yet to be put back don't count. */
function placeFor(
  look: string,
  { slides: known = [], gone = [], shots }: VideoProject,
  slides: readonly unknown[],
  find: typeof findSlides,
): number {
  const looks = slides.map((slide) => appearanceOf(slide).look)
  const own = looks.lastIndexOf(look)
  const present = new Set(known.map((slide) => slide.look))
  const awaited = new Set(gone.map(({ slide }) => slide.look).filter((other) => !present.has(other)))
  const others = [...slides.keys()].filter((index) => index !== own && !awaited.has(looks[index]!))
  const there = others.map((index) => slides[index])
  const found = find(known, there, shots)
  return (found.findLast((place, at) => place !== -1 && others[at]! < own) ?? -1) + 1
}

function putBack(film: VideoProject, gone: GoneSlide, place: number): VideoProject {
  const { captions } = film
  const shots = film.shots.map((shot) =>
    shot.slideIndex < place ? shot : { ...shot, slideIndex: shot.slideIndex + 1 },
  )
  const shotIds = new Set(shots.map(({ id }) => id))
  const captionIds = new Set(captions.items.map(({ id }) => id))
  const names = new Map(gone.shots.map(({ shot }) => [shot.id, freeId(shot.id, shotIds)]))
  for (const { at: own, shot, into } of gone.shots) {
    const at = own ?? shots.findLastIndex(({ slideIndex }) => slideIndex <= place) + 1
    const before = shots.at(-1)
    if (before && at >= shots.length) shots.splice(-1, 1, { ...before, transition: into })
    shots.splice(at, 0, { ...shot, id: names.get(shot.id)!, slideIndex: place })
  }
  // By now the captions may say what is spoken, or have been taken away.
  const own = captions.source === 'slides' ? gone.captions : []
  const items = own.map((item) => ({
    ...item,
    id: freeId(item.id, captionIds),
    ...(item.anchor === 'shot' ? { shotId: names.get(item.shotId) ?? item.shotId } : {}),
  }))
  // In their old order: a post that is planned with this film tells it by that, too.
  const lastOwn = shots.findLastIndex(({ slideIndex }) => slideIndex === place)
  const later = new Set(shots.slice(lastOwn + 1).map(({ id }) => id))
  const next = captions.items.findIndex((item) => item.anchor === 'shot' && later.has(item.shotId))
  return {
    ...film,
    shots,
    slides: film.slides?.toSpliced(place, 0, gone.slide),
    gone: film.gone?.filter((other) => other !== gone),
    captions: {
      ...captions,
      items: captions.items.toSpliced(next < 0 ? captions.items.length : next, 0, ...items),
    },
  }
}
