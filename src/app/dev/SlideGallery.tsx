/*
 * Shows each slide of the gallery list as a captioned figure. An entry with a `format` goes
 * through `drawGallerySlide`, the others through the live `SlideCanvas`. The query is read while
 * rendering, and a caption's link sets it to the entry's place in the full list.
 */
import { useEffect, useRef } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { showDrawing } from '../../render/canvas.ts'
import { SlideCanvas } from '../../render/SlideCanvas.tsx'
import { drawGallerySlide } from './slides/draw-gallery-slide.ts'
import { GALLERY_SLIDES, type GallerySlide } from './slides/gallery-slides.ts'

/** The picture that a channel receives, in its own format. */
function PublishedPicture({ entry }: { entry: GallerySlide }) {
  const element = useRef<HTMLCanvasElement>(null)
  useEffect(() => {
    const drawing = new OffscreenCanvas(1, 1)
    void drawGallerySlide(drawing, entry).then(() => {
      // The drawing finishes later, by which time the figure may have left the page and the ref is
      // null.
      if (element.current) showDrawing(drawing, element.current)
    })
  }, [entry])
  return <canvas ref={element} role="img" aria-label={entry.name} />
}

/** Slides that between them use every font, look, layer and format; `?slide=3` shows one in full size. */
export function SlideGallery() {
  const { t } = useLocale()
  const chosen = new URLSearchParams(location.search).get('slide')
  // Compared as text, so `3` matches the fourth entry while `03` or an unknown number shows
  // nothing.
  const shown = GALLERY_SLIDES.filter((_, index) => chosen === null || String(index) === chosen)
  return (
    <div className="dev-slides" data-single={chosen !== null || undefined}>
      {shown.map((entry) => (
        <figure key={entry.name}>
          {entry.format ? (
            <PublishedPicture entry={entry} />
          ) : (
            <SlideCanvas t={t} {...entry} total={entry.total ?? 6} brand="Ruruzavo" thumbnail />
          )}
          <figcaption>
            <a href={`?tab=slides&slide=${GALLERY_SLIDES.indexOf(entry)}`}>{entry.name}</a>
          </figcaption>
        </figure>
      ))}
    </div>
  )
}
