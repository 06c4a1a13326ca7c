import type { Slide } from '../../slide/slide-types.ts'
import {
  type CaptionItem,
  commit,
  freeId,
  type Shot,
  type ShotCaption,
  textKey,
  type VideoProject,
} from '../video-project.ts'
import { captionsFromSlides } from './caption-sources.ts'
import { joinWords, slideCaptionText, splitWords, timeWords, unphrasedSlideText } from './caption-text.ts'
import { shotRuns } from './shot-runs.ts'

interface SlideCaptions {
  slideIndex: number
  /** In the order in which they are read. */
  items: ShotCaption[]
  text: string
  /** What their slide says now. */
  said: string
  /** Whether they were made from that, or written for it. */
  isFollowed: boolean
}

/** The captions that were made from slides, together for each stretch of the film that shows one. */
function captionsBySlide(project: VideoProject, slides: readonly unknown[]): SlideCaptions[] {
  const own = project.captions.items.filter((item) => item.anchor === 'shot')
  return shotRuns(project).flatMap((run) => {
    const items = run.flatMap(({ id }) =>
      own.filter(({ shotId }) => shotId === id).sort((a, b) => a.startMs - b.startMs),
    )
    const slideIndex = run[0]!.slideIndex
    const slide = slides[slideIndex] as Slide | undefined
    const said = slideCaptionText(slide)
    const knownKey = knownKeyOf(items)
    const isFollowed = [said, unphrasedSlideText(slide)].some((text) => textKey(text) === knownKey)
    return items.length > 0 ? [{ slideIndex, items, text: joinWords(items), said, isFollowed }] : []
  })
}

const takenIds = ({ captions }: VideoProject) => new Set(captions.items.map(({ id }) => id))

const knownKeyOf = (items: readonly ShotCaption[]) => items.find(({ saidKey }) => saidKey)?.saidKey

/** The shots with captions that somebody wrote: they say something else than the slides that they were made from. */
export function writtenShotIds(project: VideoProject): Set<string> {
  const written = captionsBySlide(project, []).filter(
    ({ items, text }) => textKey(text) !== knownKeyOf(items),
  )
  return new Set(written.flatMap(({ items }) => items.map(({ shotId }) => shotId)))
}

/** After a slide was corrected, its captions say the same. Those that somebody wrote on stay as they are. */
export function followSlideTexts(project: VideoProject, slides: readonly unknown[]): VideoProject {
  const changes = new Map<string, CaptionItem[]>()
  for (const captions of captionsBySlide(project, slides)) {
    const { items, text, said, isFollowed } = captions
    if (isFollowed) continue
    const saidKey = textKey(said)
    // Those of earlier versions don't tell what they were made from.
    const isWrittenOn = text !== said && textKey(text) !== knownKeyOf(items)
    if (isWrittenOn) continue
    const renewed = text === said ? items : retold(items, said)
    const next = renewed?.map((item) => ({ ...item, saidKey })) ?? anew(project, slides, items)
    for (const { id } of items) changes.set(id, [])
    changes.set(items[0]!.id, next)
  }
  if (changes.size === 0) return project
  const items = project.captions.items.flatMap((item) => changes.get(item.id) ?? [item])
  return { ...project, captions: { ...project.captions, items } }
}

/** As many words as before keep their lines, times and looks. */
function retold(items: readonly ShotCaption[], said: string): ShotCaption[] | null {
  const words = splitWords(said)
  const counts = items.map(({ text }) => splitWords(text).length)
  if (counts.reduce((sum, count) => sum + count, 0) !== words.length) return null
  return items.map((item, index) => {
    const line = words.splice(0, counts[index])
    return { ...item, text: joinWords(line), words: timeWords(line, item.startMs, item.endMs) }
  })
}

/** Where slides are captioned, new scenes are, too. */
export function withNewCaptions(
  project: VideoProject,
  slides: readonly unknown[],
  before: readonly Shot[],
): VideoProject {
  const { source, items } = project.captions
  if (source !== 'slides' || items.length === 0) return project
  const known = new Set(before.map(({ id }) => id))
  const added = captionsFromSlides(project, slides as Slide[]).filter(
    (item) => item.anchor === 'shot' && !known.has(item.shotId),
  )
  const taken = takenIds(project)
  const named = added.map((item) => ({ ...item, id: freeId(item.id, taken) }))
  return added.length > 0
    ? { ...project, captions: { ...project.captions, items: [...items, ...named] } }
    : project
}

function anew(
  project: VideoProject,
  slides: readonly unknown[],
  items: readonly ShotCaption[],
): CaptionItem[] {
  const shotIds = items.map(({ shotId }) => shotId)
  const run = shotRuns(project).find((shots) => shots.some(({ id }) => shotIds.includes(id)))
  const made = captionsFromSlides(project, slides as Slide[]).filter(
    (item) => item.anchor === 'shot' && item.shotId === run?.[0]?.id,
  )
  const taken = takenIds(project)
  // Whoever has one selected, or is writing on it, still has it.
  return made.map((item, index) => ({ ...item, id: items[index]?.id ?? freeId(item.id, taken) }))
}

/** The slides that say something else now than the captions that somebody wrote for them. */
export function outdatedCaptionSlides(project: VideoProject, slides: readonly unknown[]): number[] {
  const outdated = captionsBySlide(project, slides).filter(
    ({ text, said, isFollowed }) => text !== said && !isFollowed,
  )
  return [...new Set(outdated.map(({ slideIndex }) => slideIndex))]
}

/** Gives up what was written, for what the slides say now. */
export function retakeSlideTexts(
  project: VideoProject,
  slides: readonly unknown[],
  slideIndexes: readonly number[],
): VideoProject {
  const renewed = captionsBySlide(project, slides).filter(({ slideIndex }) =>
    slideIndexes.includes(slideIndex),
  )
  const old = new Set(renewed.flatMap(({ items }) => items.map(({ id }) => id)))
  const items = [
    ...project.captions.items.filter(({ id }) => !old.has(id)),
    ...renewed.flatMap((captions) => anew(project, slides, captions.items)),
  ]
  return commit(project, { captions: { ...project.captions, items } })
}
