import type { Draft } from '../models/drafts/draft-types.ts'
import { SLIDE_WIDTH } from '../models/slide/render-formats.ts'
import { releaseCanvas } from '../render/canvas.ts'
import {
  cachedThumbnail,
  queueThumbnailRender,
  storeThumbnail,
  type Thumbnail,
} from '../render/thumbnail-queue.ts'

/** What a preview needs to know of a draft. */
export type PreviewDraft = Partial<Draft> & Pick<Draft, 'slides'>

/** Names everything that a preview shows, so that a changed draft never shows an old picture. */
export function previewKey(draft: PreviewDraft, index: number, maxWidth: number): string {
  const slides = slidesOf(draft)
  const { theme, brand, image, language } = draft
  const content = JSON.stringify([slides[index], slides.length, theme, brand, image, language])
  return `${maxWidth}|${index}|${content}`
}

/** A stored draft may be damaged: without a list it has no slides. */
export function slidesOf(draft: PreviewDraft): Draft['slides'] {
  return Array.isArray(draft.slides) ? draft.slides : []
}

/** Draws one slide small, when its turn has come. Null when nobody wants it any more. */
export function renderPreview({
  draft,
  index,
  maxWidth,
  isWanted,
}: {
  draft: PreviewDraft
  index: number
  maxWidth: number
  isWanted: () => boolean
}): Promise<Thumbnail | null> {
  return queueThumbnailRender(async () => {
    const slides = slidesOf(draft)
    const slide = slides[index]
    if (!slide || !isWanted()) return null
    const key = previewKey(draft, index, maxWidth)
    const known = cachedThumbnail(key)
    if (known) return known
    // The page shows before its pictures: what draws them comes after it.
    const { drawSlide } = await import('../render/slide-renderer.ts')
    const drawing = new OffscreenCanvas(1, 1)
    try {
      const { theme, brand, language } = draft
      const image = slide.image || draft.image
      const scale = Math.min(1, maxWidth / SLIDE_WIDTH)
      await drawSlide(drawing, slide, index, slides.length, theme, brand, image, language, { scale })
      if (!isWanted()) return null
      // Two previews of one slide may draw side by side: replacing the first would blank it before it shows.
      return cachedThumbnail(key) ?? storeThumbnail(key, drawing, drawing.width, drawing.height)
    } finally {
      releaseCanvas(drawing)
    }
  })
}
