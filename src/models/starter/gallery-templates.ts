import { starterImageFile } from './starter-pictures.ts'
import { STARTER_TEMPLATES } from './starter-templates.ts'
import type { StarterTemplate, StarterText } from './starter-types.ts'

/** What the gallery tells of a template. */
export interface GalleryTemplate
  extends Pick<StarterTemplate, 'id' | 'niche' | 'format' | 'look' | 'tone' | 'premium' | 'title'> {
  /** The heading of the first slide, with its colour markup. */
  hook: StarterText
  /** File name of the first slide's photo. */
  photo: string | null
  slideCount: number
}

/**
 * The built interface gets the finished list in place of this module, so that a page with covers doesn't load the
 * texts of 400 slides.
 */
export const GALLERY_TEMPLATES: readonly GalleryTemplate[] = STARTER_TEMPLATES.map((template) => {
  const { id, niche, format, look, tone, premium, title, slides } = template
  const { en, de } = slides[0]!
  return {
    ...{ id, niche, format, look, tone, premium, title },
    hook: { en: en[0], de: de[0] },
    photo: starterImageFile(template),
    slideCount: slides.length,
  }
})
