import { clipText } from '../../../src/models/core/clip-text.ts'
import { deepEqual } from '../../../src/models/core/deep-values.ts'
import type { CreationJob } from '../../../src/models/creation/creation-job.ts'
import { changeTime } from '../../../src/models/drafts/change-time.ts'
import type { Draft } from '../../../src/models/drafts/draft-types.ts'
import {
  hasOwnImage,
  pendingImageJob,
  pendingImageKey,
  withoutPendingImages,
} from '../../../src/models/drafts/pending-images.ts'
import type { Slide } from '../../../src/models/slide/slide-types.ts'
import type { CreationServices } from '../creation-services.ts'

/** Puts pictures into a slideshow that somebody may be editing at the same time. */
export interface LateImages {
  /** The slideshow of a creation, unless it is gone or in the trash. */
  draftOf(job: Pick<CreationJob, 'draftId'>): Draft | null
  /** Marks the slides that still wait for a picture of this creation, and tells their places in it. */
  markOwed(draft: Draft, job: CreationJob): number[]
  /** Whether a slide is still there for that picture, and has no other. */
  isAwaited(draftId: string, job: CreationJob, place: number): boolean
  /** Whether the slide at this position of the slideshow waits for a picture of this creation. */
  owes(job: CreationJob, position: number): boolean
  fill(request: LatePicture): Promise<void>
  /** Nothing is owed any more. */
  clear(draftId: string, jobId: string): void
  change(draftId: string, edit: (slides: Slide[]) => Slide[]): void
}

interface LatePicture {
  draftId: string
  job: CreationJob
  /** In the creation. */
  place: number
  url: string
  darken: boolean
  /** Whether its slide was there before the creation went on. */
  isOwed: boolean
}

export function createLateImages({ core, legible }: Pick<CreationServices, 'core' | 'legible'>): LateImages {
  const { now, store } = core
  const find = (id: string) => store.get<Draft>('draft', id)
  const save = (draft: Draft, fields: Partial<Draft>) =>
    store.put('draft', { ...draft, ...fields, updatedAt: changeTime(now(), draft.updatedAt) })

  const withoutMarker = ({ imagePending: _settled, ...slide }: Slide): Slide => slide

  function mark(draft: Draft, jobId: string, owed: ReadonlyMap<number, number>): void {
    const slides = draft.slides.map((slide, position) => {
      const place = owed.get(position)
      return place === undefined ? slide : { ...slide, imagePending: pendingImageKey(jobId, place) }
    })
    if (!deepEqual(slides, draft.slides)) save(draft, { slides })
  }

  function draftOf({ draftId }: Pick<CreationJob, 'draftId'>): Draft | null {
    const draft = draftId ? find(draftId) : null
    return draft && !draft.trashedAt ? draft : null
  }

  return {
    draftOf,
    owes: (job, position) => owedPlaces(draftOf(job)?.slides ?? [], job).has(position),

    markOwed(draft, job) {
      const owed = owedPlaces(draft.slides, job)
      mark(draft, job.id, owed)
      return [...owed.values()]
    },

    isAwaited(draftId, job, place) {
      const draft = find(draftId)
      return !draft || [...owedPlaces(draft.slides, job).values()].includes(place)
    },

    async fill({ draftId, job, place, url, darken, isOwed }) {
      const key = pendingImageKey(job.id, place)
      const isWaiting = (slide: Slide) => slide.imagePending === key
      const opened = find(draftId)
      const { slides: shown = [], lateImages } = opened ?? {}
      // Whoever is editing would have to join a change that is none.
      const isKnown = lateImages?.[key] === url || shown.some(({ image }) => image === url)
      if (!shown.some(isWaiting) && isKnown) return
      if (opened && isOwed && !shown.some(isWaiting)) {
        // An editor that was open before the creation went on has saved its slides without the marks.
        mark(opened, job.id, new Map([...owedPlaces(shown, job)].filter(([, owed]) => owed === place)))
      }
      const waiting = find(draftId)?.slides.find(isWaiting)
      const illustrated = waiting && !hasOwnImage(waiting) ? { ...withoutMarker(waiting), image: url } : null
      const [readable] = illustrated ? await legible([illustrated], { darken }).catch(() => []) : []

      // It may have been edited meanwhile.
      const draft = find(draftId)
      if (!draft) return
      const slides = draft.slides.map((slide) => {
        if (slide.imagePending !== key) return slide
        const settled = withoutMarker(slide)
        if (hasOwnImage(settled)) return settled
        return readable && deepEqual(slide, waiting) ? readable : { ...settled, image: url }
      })
      save(draft, { slides, lateImages: { ...draft.lateImages, [key]: url } })
    },

    clear(draftId, jobId) {
      const draft = find(draftId)
      const slides = draft && withoutPendingImages({ ...draft }, jobId)
      // Only a marker is gone.
      if (draft && slides) save(draft, { slides: slides as unknown as Slide[] })
    },

    change(draftId, edit) {
      const draft = find(draftId)
      const slides = draft && edit(draft.slides)
      if (draft && slides && !deepEqual(slides, draft.slides)) save(draft, { slides })
    },
  }
}

/** By position in the draft: the place in the creation whose picture is missing there. */
function owedPlaces(slides: readonly Slide[], { id, preparation }: CreationJob): Map<number, number> {
  const prepared = preparation?.slides ?? []
  const owed = new Map<number, number>()
  const free = new Set(prepared.keys())
  const take = (position: number, place: number) => {
    owed.set(position, place)
    free.delete(place)
  }
  slides.forEach(({ imagePending, image }, position) => {
    if (!image && pendingImageJob(imagePending) === id) {
      take(position, Number(imagePending?.slice(id.length + 1)))
    }
  })
  // After an earlier end the marks are gone. A slide is known by its original, by what its picture was to show, or by its
  // place.
  const isEmpty = (slide: Slide) => !hasOwnImage(slide) && slide.design?.imagePlacement !== 'none'
  const shows = (slide: Slide, place: number) =>
    clipText(prepared[place]?.imagePrompt ?? '', 3000) === slide.imagePrompt
  const rules = [
    // Own versions order all of their pictures with the same words.
    ({ sourceIndex }: Slide) =>
      sourceIndex === undefined
        ? undefined
        : [...free, ...prepared.keys()].find((place) => prepared[place]?.sourceIndex === sourceIndex),
    (slide: Slide, position: number) => (free.has(position) && shows(slide, position) ? position : undefined),
    // A copied slide shows the same picture as the other.
    (slide: Slide) =>
      slide.imagePrompt ? [...free, ...prepared.keys()].find((place) => shows(slide, place)) : undefined,
    (_slide: Slide, position: number) =>
      slides.length === prepared.length && free.has(position) ? position : undefined,
  ]
  for (const findPlace of rules) {
    slides.forEach((slide, position) => {
      if (owed.has(position) || !isEmpty(slide)) return
      const place = findPlace(slide, position)
      if (place !== undefined) take(position, place)
    })
  }
  return owed
}
