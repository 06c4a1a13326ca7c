/*
 * Builds a draft from a title and a photo name, for pages that need one without a stored draft.
 */
import type { PreviewDraft } from '../../kit/draft-preview.ts'
import type { SlideDesign } from '../../models/slide/slide-types.ts'

function aSlide(title: string, photo: string, design: SlideDesign) {
  return {
    schemaVersion: 2,
    title,
    body: '',
    image: `/ui/starter/${photo}.jpg`,
    imagePrompt: '',
    design: { titleX: 0.08, titleY: 0.1, titleWidth: 0.84, titleHeight: 0.24, ...design },
    layers: [],
  }
}

const outlined: SlideDesign = {
  titleTextLook: 'tiktok-classic',
  titleFontWeight: 700,
  titleColor: '#ffffff',
  titleAlign: 'center',
  titleFontSize: 92,
}

/** A slideshow for whatever shows one. */
export function sampleDraft(title: string, photo: string, id = title): PreviewDraft & { id: string } {
  // The same object stands in all three places, so changing one slide in place changes the others.
  // The id defaults to the title.
  const slide = aSlide(title, photo, outlined)
  return { id, title, slides: [slide, slide, slide], brand: 'Loma', language: 'en' }
}
