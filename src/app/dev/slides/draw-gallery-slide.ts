import type { SlideCanvasElement } from '../../../render/canvas.ts'
import { drawInstagramSlide, drawPublishSlide, drawSlide } from '../../../render/slide-renderer.ts'
import type { GallerySlide } from './gallery-slides.ts'

/** Draws a gallery slide the way its format is drawn in the product. */
export async function drawGallerySlide(canvas: SlideCanvasElement, entry: GallerySlide): Promise<void> {
  const { slide, index = 0, total = 6, theme, image, language } = entry
  const draw = { tiktok: drawPublishSlide, instagram: drawInstagramSlide, draft: drawSlide }
  await draw[entry.format ?? 'draft'](canvas, slide, index, total, theme, 'Ruruzavo', image, language)
}
