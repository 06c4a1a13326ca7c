import { textForm } from '../core/text.ts'
import type { Slide } from '../slide/slide-types.ts'
import { plainText } from '../slide/text-spans.ts'
import { GALLERY_TEMPLATES } from './gallery-templates.ts'
import { STARTER_FORMATS } from './starter-formats.ts'
import { STARTER_NICHES } from './starter-niches.ts'
import { starterImageFile, starterImageUrl } from './starter-pictures.ts'
import {
  fillBrand,
  type StarterSlidesOptions,
  starterBrandName,
  starterLanguage,
  starterSlides,
} from './starter-slides.ts'
import type { StarterTemplate } from './starter-types.ts'

// The gallery of starter templates. Pages that show covers import this file; the templates themselves, in
// starter-templates.ts, are loaded when one is looked at.

/** A card of the gallery: its texts in the content language, its labels in that of the interface. */
export interface StarterCard extends Pick<StarterTemplate, 'id' | 'format' | 'look' | 'tone' | 'niche'> {
  formatLabel: string
  nicheLabel: string
  premium: boolean
  title: string
  /** What the first slide says. */
  hook: string
  slideCount: number
  /** Thumbnail and full picture of the first slide; empty for a template without photos. */
  cover: string
  coverFull: string
}

export interface StarterCatalogOptions {
  contentLanguage?: string
  uiLanguage?: string
  brand?: string
}

export function starterCatalog({
  contentLanguage = 'en',
  uiLanguage = contentLanguage,
  brand = '',
}: StarterCatalogOptions = {}): StarterCard[] {
  const text = starterLanguage(contentLanguage)
  const label = starterLanguage(uiLanguage)
  const brandName = starterBrandName(brand, contentLanguage)
  return GALLERY_TEMPLATES.map(({ template, slideCount }) => {
    const { id, format, look, tone, niche, slides } = template
    const file = starterImageFile(template)
    return {
      id,
      format,
      look,
      tone,
      niche,
      formatLabel: STARTER_FORMATS[format]?.[label] ?? format,
      nicheLabel: STARTER_NICHES[niche]?.[label] ?? niche,
      premium: template.premium === true,
      title: template.title[text],
      hook: plainText(fillBrand(slides[0]![text][0], brandName)),
      slideCount,
      cover: starterImageUrl(file, { thumb: true }),
      coverFull: starterImageUrl(file),
    }
  })
}

export function isStarterTemplate(id: unknown): boolean {
  return GALLERY_TEMPLATES.some(({ template }) => template.id === textForm(id))
}

/** The first slide of a template, as `starterSlides` builds it. */
export function starterCoverSlide(
  id: string,
  language: unknown,
  options?: StarterSlidesOptions,
): Slide | null {
  const found = GALLERY_TEMPLATES.find(({ template }) => template.id === id)
  return found ? starterSlides(found.template, language, options)[0]! : null
}
