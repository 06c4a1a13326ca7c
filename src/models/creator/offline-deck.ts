import type { JsonRecord } from '../core/json.ts'
import { starterImageUrl } from '../starter/starter-pictures.ts'
import { type PreparedSlide, prepareCreatorSlides } from './art-direction.ts'
import { creatorStyleHasNoImages, normalizeCreatorOptions } from './creator-looks.ts'
import { photosForIdea } from './idea-subjects.ts'
import { outlineOf } from './offline-outline.ts'

interface DeckRequest extends JsonRecord {
  topic: string
  slideCount: number
  language?: string
}

/** A whole slideshow on an idea without any AI, in the chosen look and with photos that come with the program. */
export function offlineDeck(request: DeckRequest): PreparedSlide[] {
  // The photos are calm above what they show.
  const cards = outlineOf(request).map((card) => ({ ...card, visual: { textPosition: 'upper' } }))
  const slides = prepareCreatorSlides({ slides: cards }, { ...request, isApproved: true })
  if (creatorStyleHasNoImages(normalizeCreatorOptions(request.creatorOptions).style)) return slides
  const photos = photosForIdea(request.topic)
  return slides.map(({ design, ...slide }, index) => ({
    ...slide,
    image: starterImageUrl(photos[index % photos.length]),
    // So they may keep their colours, too.
    design: design.overlay === 'medium' ? { ...design, overlay: 'light' } : design,
  })) as PreparedSlide[]
}
