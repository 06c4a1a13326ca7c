import { textForm } from '../core/text.ts'
import { plainText } from '../slide/text-spans.ts'
import { GALLERY_TEMPLATES } from './gallery-templates.ts'
import { STARTER_FORMATS } from './starter-formats.ts'
import { STARTER_NICHES } from './starter-niches.ts'
import { starterImageUrl } from './starter-pictures.ts'
import { fillBrand, starterBrandName, starterLanguage } from './starter-texts.ts'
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
  return GALLERY_TEMPLATES.map(
    ({ id, format, look, tone, niche, premium, title, hook, photo, slideCount }) => ({
      id,
      format,
      look,
      tone,
      niche,
      formatLabel: STARTER_FORMATS[format]?.[label] ?? format,
      nicheLabel: STARTER_NICHES[niche]?.[label] ?? niche,
      premium: premium === true,
      title: title[text],
      hook: plainText(fillBrand(hook[text], brandName)),
      slideCount,
      cover: starterImageUrl(photo, { thumb: true }),
      coverFull: starterImageUrl(photo),
    }),
  )
}

export function isStarterTemplate(id: unknown): boolean {
  return GALLERY_TEMPLATES.some(({ id: known }) => known === textForm(id))
}
