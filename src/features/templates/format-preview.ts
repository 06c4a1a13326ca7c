/*
 * Turns a saved format into a slideshow object that can be drawn like a draft, on copies of its
 * preview slides.
 */
import type { SlideFormat } from '../../models/decks/slide-format.ts'
import type { Slide } from '../../models/slide/slide-types.ts'

/** Slides to look at; never stored. */
export interface PreviewDeck {
  id: string
  title: string
  language: string
  theme: 'photo'
  brand: string
  image: string
  slides: Slide[]
}

/** A saved format as a slideshow. */
export function formatPreviewDraft(format: SlideFormat, language = 'de'): PreviewDeck {
  // The format's own language wins; the argument only fills in when it is empty.
  return {
    id: `format-${format.id}`,
    title: format.name,
    language: format.language || language,
    theme: 'photo',
    brand: '',
    image: '',
    slides: format.preview.map((slide) => ({ ...slide, imagePrompt: '', layers: [] })),
  }
}
