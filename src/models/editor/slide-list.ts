import { deepCopy } from '../core/deep-values.ts'
import { MAX_SLIDES } from '../drafts/slide-mapping.ts'
import type { Slide } from '../slide/slide-types.ts'

// How the slide list of an open draft changes. What is not possible gives back the very same list, so that nothing is
// drawn or saved again.

export const EDITOR_MAX_SLIDES = MAX_SLIDES

export interface SlideLimit {
  maxSlides?: number
}

function isFull(slides: readonly Slide[], { maxSlides = EDITOR_MAX_SLIDES }: SlideLimit): boolean {
  return slides.length >= Math.max(1, Math.floor(maxSlides))
}

/** An empty slide in the style of another one. Nothing of that slide's content comes along. */
export function createManualSlide(template?: Partial<Slide> | null): Slide {
  const { design, nativeTypography } = template ?? {}
  // The crop belongs to the photo.
  const { imageCrop, ...look } = design ?? {}
  const slide = {
    title: '',
    body: '',
    image: '',
    layers: [],
    design: design ? deepCopy(look) : null,
    ...(nativeTypography && { nativeTypography: deepCopy(nativeTypography) }),
  }
  // The service fills in what a new slide doesn't have yet when it is saved.
  return slide as unknown as Slide
}

/** After a position; -1 puts the slide first. */
export function insertManualSlide(
  slides: Slide[],
  position: number,
  template?: Partial<Slide> | null,
  limit: SlideLimit = {},
): Slide[] {
  const deck = Array.isArray(slides) ? slides : []
  if (isFull(deck, limit)) return slides
  const after = Number.isInteger(position) ? Math.min(Math.max(position, -1), deck.length - 1) : -1
  return deck.toSpliced(after + 1, 0, createManualSlide(template))
}

/** The copy stands for no original slide of a captured post. */
export function duplicateSlideAt(slides: Slide[], position: number, limit: SlideLimit = {}): Slide[] {
  const slide = slides[position]
  if (!slide || isFull(slides, limit)) return slides
  const { sourceIndex, sourceSlide, ...copy } = deepCopy(slide)
  return slides.toSpliced(position + 1, 0, copy)
}

export function removeSlideAt(slides: Slide[], position: number): Slide[] {
  return slides.length > 1 && slides[position] ? slides.toSpliced(position, 1) : slides
}
