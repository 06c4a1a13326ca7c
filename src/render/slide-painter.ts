import { SLIDE_WIDTH } from '../models/slide/render-formats.ts'
import type { Slide } from '../models/slide/slide-types.ts'
import { borrowCanvas, returnCanvas, showDrawing } from './canvas.ts'
import { fontLoadRevision, subscribeFontLoads } from './page-fonts.ts'
import { backgroundRenderKey, slideRenderKey } from './slide-render-key.ts'
import { drawSlide } from './slide-renderer.ts'
import { queuePreviewRender } from './thumbnail-queue.ts'

export interface SlidePicture {
  slide: Slide
  /** Zero-based. */
  index?: number
  total?: number
  /** Of slides without a design, as brand and image are. */
  theme?: string
  brand?: string
  image?: string
  language?: string
  hideText?: boolean
  hideLayers?: boolean
  hideMarks?: boolean
  /** Drawn small, and in turn with all other thumbnails. */
  thumbnail?: boolean
  onError?: (message: string) => void
}

export interface SlidePainter {
  /** Takes the newest picture and redraws when it looks different. */
  show(picture: SlidePicture): void
  stop(): void
}

/** Quick edits of a thumbnail are gathered into one redraw. */
const THUMBNAIL_DELAY_MS = 140

/** The background alone: what the editor shows under the texts it lets people edit. */
function isBackgroundOnly({ slide, hideText, hideLayers }: SlidePicture): boolean {
  return Boolean(hideText && hideLayers && slide.design)
}

function looksOf(picture: SlidePicture): unknown[] {
  const { slide, index, total, theme, brand, image, language, thumbnail } = picture
  const backgroundOnly = isBackgroundOnly(picture)
  return [
    backgroundOnly ? backgroundRenderKey(slide) : slideRenderKey(slide),
    backgroundOnly && fontLoadRevision(),
    ...[theme, brand, image].map(slideRenderKey),
    index,
    total,
    language,
    ...[picture.hideText, picture.hideLayers, picture.hideMarks].map(Boolean),
    Boolean(thumbnail),
  ]
}

/** Twice as sharp as the element is wide, and never larger than the slide. */
function thumbnailScale(element: HTMLCanvasElement): number {
  const width = element.getBoundingClientRect().width || element.clientWidth
  const wanted = Math.max(160, Math.ceil((Math.max(width, 80) * 2) / 4) * 4)
  return Math.min(1, wanted / SLIDE_WIDTH)
}

/** Keeps a canvas showing the newest picture: one draw at a time, and the last change is always drawn. */
export function createSlidePainter(element: HTMLCanvasElement): SlidePainter {
  let latest: SlidePicture
  let looks: unknown[] = []
  let requested = 0
  let running = false
  let drawn = false
  let stopped = false
  let frame = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  let stopWatchingFonts: (() => void) | undefined

  function unschedule(): void {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
    frame = 0
    timer = undefined
  }

  function schedule(): void {
    if (frame || timer) return
    // Hidden pages get no frames.
    if (document.visibilityState === 'visible') frame = requestAnimationFrame(draw)
    else timer = setTimeout(draw, 0)
  }

  async function draw(): Promise<void> {
    unschedule()
    if (stopped || running) return
    running = true
    let covered = requested
    const paint = async () => {
      covered = requested
      if (stopped) return
      const { slide, index = 0, total = 1, theme, brand, image, language } = latest
      const { hideText, hideLayers, hideMarks } = latest
      const drawing = borrowCanvas()
      try {
        const scale = latest.thumbnail ? thumbnailScale(element) : 1
        const options = { hideText, hideLayers, hideMarks, scale }
        await drawSlide(drawing, slide, index, total, theme, brand, image, language, options)
        if (stopped) return
        showDrawing(drawing, element)
        drawn = true
      } finally {
        returnCanvas(drawing)
      }
    }
    try {
      await (latest.thumbnail ? queuePreviewRender(paint) : paint())
    } catch (error) {
      const isNewest = !stopped && covered === requested
      if (isNewest) latest.onError?.(error instanceof Error && error.message ? error.message : String(error))
    }
    running = false
    if (!stopped && requested > covered) schedule()
  }

  function request(): void {
    requested++
    if (latest.thumbnail && drawn) {
      unschedule()
      timer = setTimeout(draw, THUMBNAIL_DELAY_MS)
    } else {
      schedule()
    }
  }

  function show(picture: SlidePicture): void {
    latest = picture
    const newLooks = looksOf(picture)
    const isSame = looks.length > 0 && newLooks.every((look, index) => Object.is(look, looks[index]))
    looks = newLooks
    if (!isSame) request()
    if (!isBackgroundOnly(picture)) {
      stopWatchingFonts?.()
      stopWatchingFonts = undefined
    } else {
      stopWatchingFonts ??= subscribeFontLoads(() => show(latest))
    }
  }

  return {
    show,
    stop() {
      stopped = true
      unschedule()
      stopWatchingFonts?.()
    },
  }
}
