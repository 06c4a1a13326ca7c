import type { PreviewSlide } from '../../models/creator/preview-deck.ts'
import type { Slide } from '../../models/slide/slide-types.ts'

/** A slide that was built to be looked at, as everything that shows slides takes it. */
export function shownSlide({
  title,
  body,
  image,
  design,
  layers,
}: Omit<PreviewSlide, 'position' | 'total'>): Slide {
  return { title, body, image, design, layers, imagePrompt: '' }
}
