import { drawGallerySlide } from './slides/draw-gallery-slide.ts'
import { GALLERY_SLIDES, type GallerySlide } from './slides/gallery-slides.ts'

/** Slides that between them use every font, look, layer and format. */
export function SlideGallery() {
  return (
    <div className="dev-slides">
      {GALLERY_SLIDES.map((entry) => (
        <figure key={entry.name}>
          <canvas ref={(canvas) => draw(canvas, entry)} />
          <figcaption>{entry.name}</figcaption>
        </figure>
      ))}
    </div>
  )
}

function draw(canvas: HTMLCanvasElement | null, entry: GallerySlide): void {
  if (!canvas || canvas.dataset.drawn) return
  canvas.dataset.drawn = 'yes'
  void drawGallerySlide(canvas, entry)
}
