import { isRecord, type JsonRecord, recordOf, recordsOf } from '../core/json.ts'

// A slide whose image a running creation still owes carries `imagePending`: the creation's id, a colon and
// the slide's position in it. Images that arrive after the first save are noted on the draft by that marker.

export function pendingImageKey(jobId: string, index: number): string {
  return `${jobId}:${index}`
}

export function pendingImageJob(marker: unknown): string | null {
  const end = typeof marker === 'string' ? marker.lastIndexOf(':') : -1
  return end > 0 ? String(marker).slice(0, end) : null
}

export function hasOwnImage(slide: unknown): boolean {
  return isRecord(slide) && typeof slide.image === 'string' && slide.image.trim() !== ''
}

/** Whether any slide still waits for its image. */
export function hasPendingImages(slides: readonly unknown[]): boolean {
  return slides.some((slide) => isRecord(slide) && Boolean(slide.imagePending) && !hasOwnImage(slide))
}

/**
 * What is stored when an editor saves slides over a draft that got images meanwhile: the editor's copy may
 * still wait for an image that has long arrived.
 */
export function mergePendingImages<Slides>(incoming: Slides, stored: JsonRecord | null): Slides {
  if (!Array.isArray(incoming) || !stored) return incoming
  const storedSlides = recordsOf(stored.slides)
  const stillWaiting = new Set(storedSlides.map((slide) => slide.imagePending))
  const lateImages = recordOf(stored.lateImages)
  return incoming.map((slide: unknown) => {
    if (!isRecord(slide) || !('imagePending' in slide)) return slide
    const { imagePending, ...settled } = slide
    if (hasOwnImage(slide) || typeof imagePending !== 'string') return settled
    if (stillWaiting.has(imagePending)) return slide
    const image = Object.hasOwn(lateImages, imagePending) ? lateImages[imagePending] : null
    return image ? { ...settled, image } : settled
  }) as Slides
}

/** The positions of slides whose image a running creation still makes for this draft. */
export function pendingImageSlides(
  draft: JsonRecord,
  findJob: (id: string) => JsonRecord | null | undefined,
): number[] {
  const slides = Array.isArray(draft.slides) ? draft.slides : []
  return slides.flatMap((slide, index) => {
    const jobId = isRecord(slide) && !hasOwnImage(slide) ? pendingImageJob(slide.imagePending) : null
    const job = jobId ? findJob(jobId) : null
    return job?.status === 'running' && job.draftId === draft.id ? [index] : []
  })
}

/** The slides without the markers of one creation, or null when there are none. */
export function withoutPendingImages(draft: JsonRecord, jobId: string): JsonRecord[] | null {
  const slides = Array.isArray(draft.slides) ? draft.slides : []
  const isOwed = (slide: JsonRecord) => String(slide.imagePending ?? '').startsWith(`${jobId}:`)
  if (!slides.some(isOwed)) return null
  return slides.map((slide) => {
    if (!isOwed(slide)) return slide
    const { imagePending: _settled, ...rest } = slide
    return rest
  })
}

export function missingImageIndexes(slides: unknown): number[] {
  return Array.isArray(slides) ? slides.flatMap((slide, index) => (hasOwnImage(slide) ? [] : [index])) : []
}

/** Gives every slide without an image one of these photos, first those that the deck doesn't show yet. */
export function fillMissingImages<Slide extends { image?: unknown; design?: unknown }>(
  slides: readonly Slide[],
  photos: readonly string[],
): { slides: Slide[]; filled: number[] } {
  const shown = new Set(slides.filter(hasOwnImage).map(({ image }) => image))
  const offered = [...new Set(photos)].filter(Boolean)
  const unseen = offered.filter((photo) => !shown.has(photo))
  const source = unseen.length ? unseen : offered
  const filled = source.length ? missingImageIndexes(slides) : []
  return {
    filled,
    slides: slides.map((slide, index) => {
      const turn = filled.indexOf(index)
      if (turn < 0) return slide
      const design = isRecord(slide.design) ? slide.design : null
      return {
        ...slide,
        image: source[turn % source.length],
        ...(design?.imagePlacement === 'none' ? { design: { ...design, imagePlacement: 'full' } } : {}),
      }
    }),
  }
}

/**
 * The positions of slides that show no photo though they have room for one. The background for all slides shows on
 * those without a design.
 */
export function photoGaps(
  slides: readonly { image?: unknown; design?: unknown }[],
  background = '',
): number[] {
  return missingImageIndexes(slides).filter((index) => {
    const design = slides[index]?.design
    return design ? recordOf(design).imagePlacement !== 'none' : !background
  })
}
