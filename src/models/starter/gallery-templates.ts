import { STARTER_TEMPLATES } from './starter-templates.ts'
import type { StarterTemplate } from './starter-types.ts'

/** A template with its first slide only. */
export interface GalleryTemplate {
  template: StarterTemplate
  slideCount: number
}

function withCoverOnly({ slides, design, stickerDesign, caption: _caption, ...rest }: StarterTemplate) {
  const { all, hook } = design ?? {}
  return {
    ...rest,
    caption: { en: '', de: '' },
    // The cover is judged without the other slides' stickers, which decide whether this design applies.
    ...(all && { design: { all, hook: { ...hook, ...stickerDesign } } }),
    slides: slides.slice(0, 1),
  }
}

/**
 * What the gallery shows of every template. The built interface gets the finished list in place of this
 * module, so that a page with covers doesn't load the texts of 400 slides.
 */
export const GALLERY_TEMPLATES: readonly GalleryTemplate[] = STARTER_TEMPLATES.map((template) => ({
  template: withCoverOnly(template),
  slideCount: template.slides.length,
}))
