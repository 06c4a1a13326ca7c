import type { JsonRecord } from '../core/json.ts'
import { placeGeneratedText } from '../slide/text-placement.ts'
import { starterImageUrl } from '../starter/starter-pictures.ts'
import { type PreparedSlide, prepareCreatorSlides } from './art-direction.ts'
import { creatorStyleHasNoImages, normalizeCreatorOptions } from './creator-looks.ts'
import { NOTES_TOP } from './creator-slide-design.ts'
import { outlineOf } from './offline-outline.ts'

interface DeckRequest extends JsonRecord {
  topic: string
  slideCount: number
  language?: string
}

interface OfflineDeck extends JsonRecord {
  slides: PreparedSlide[]
  /** The one that the idea is written in. */
  language: string
}

/** A whole slideshow on an idea without any AI, in the chosen look and with photos that come with the program. */
export function offlineDeck(request: DeckRequest): OfflineDeck {
  const { slides: texts, language, photos } = outlineOf(request)
  // The photos are calm above what they show.
  const cards = texts.map((card) => ({ ...card, visual: { textPosition: 'upper' } }))
  const slides = prepareCreatorSlides({ slides: cards }, { ...request, language, isApproved: true })
  if (creatorStyleHasNoImages(normalizeCreatorOptions(request.creatorOptions).style)) {
    return { slides: slides.map(filledPage), language }
  }
  const shown = slides.map(({ design, ...slide }, index) => ({
    ...slide,
    image: starterImageUrl(photos[index % photos.length]),
    // So they may keep their colours, too.
    design: design.overlay === 'medium' ? { ...design, overlay: 'light' } : design,
  }))
  return { slides: shown as PreparedSlide[], language }
}

const PAGE_BOTTOM = 0.84

/** A page without a photo has nothing but its words, so they take the room. */
function filledPage(slide: PreparedSlide): PreparedSlide {
  const isList = slide.body.includes('\n')
  const page = isList ? { ...slide, body: slide.body.replaceAll('\n', '\n\n') } : slide
  const { titleFontSize = 0, bodyFontSize = 0 } = slide.design
  for (let scale = 1; scale > 0.5; scale -= 0.05) {
    const design = {
      ...slide.design,
      titleFontSize: Math.round(titleFontSize * 2 * scale),
      bodyFontSize: Math.round(bodyFontSize * (isList ? 1.6 : 2.3) * scale),
    }
    const placed = placeGeneratedText({ ...page, design }, { anchor: 'upper', minTop: NOTES_TOP, gap: 0.04 })
    const { textY = 0, textHeight = 1 } = placed.design
    if (textY + textHeight <= PAGE_BOTTOM) return placed
  }
  return slide
}
