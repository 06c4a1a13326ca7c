import type { MeasureContext } from '../models/slide/text-measure.ts'

export type SlideCanvasElement = HTMLCanvasElement | OffscreenCanvas
export type SlideContext = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D

/**
 * The context to draw on, after giving the canvas its size, which also clears it. With a scale the
 * canvas gets smaller and what is drawn on it stays the same.
 */
export function sizedContext(
  canvas: SlideCanvasElement,
  width: number,
  height: number,
  scale = 1,
): SlideContext {
  const ctx = canvas.getContext('2d') as SlideContext | null
  if (!ctx) throw new Error('The canvas has no drawing context.')
  const [wide, high] = [width, height].map((size) => Math.max(1, Math.round(size * scale)))
  // A new size, even the same one, gets new memory.
  if (canvas.width === wide && canvas.height === high) ctx.reset()
  else Object.assign(canvas, { width: wide, height: high })
  // Photos are usually several times larger than the slide.
  ctx.imageSmoothingQuality = 'high'
  ctx.scale(canvas.width / width, canvas.height / height)
  return ctx
}

/** The language of the slideshow that is drawn. */
export function writeIn(ctx: SlideContext, language: string | undefined): void {
  const measured: MeasureContext = ctx
  measured.textLanguage = language
}

/** Pixels of the canvas per unit that is drawn. */
export function pixelDensity(ctx: SlideContext): number {
  const { a, b } = ctx.getTransform()
  return Math.hypot(a, b) || 1
}

/**
 * Paints what lies on top of each other as one picture. When it is half transparent, a plate or an
 * outline then doesn't shine through the letters that cover it.
 */
export function paintAsOne(ctx: SlideContext, opacity: number, paint: (ctx: SlideContext) => void): void {
  if (opacity >= 1) paint(ctx)
  if (opacity >= 1 || opacity <= 0) return
  const { width, height } = ctx.canvas
  const layer = sizedContext(new OffscreenCanvas(1, 1), width, height)
  layer.setTransform(ctx.getTransform())
  writeIn(layer, (ctx as MeasureContext).textLanguage)
  paint(layer)
  ctx.save()
  ctx.globalAlpha *= opacity
  ctx.resetTransform()
  ctx.drawImage(layer.canvas, 0, 0)
  ctx.restore()
  releaseCanvas(layer.canvas)
}

/** Shows a finished drawing. */
export function showDrawing(drawing: OffscreenCanvas, element: HTMLCanvasElement): void {
  sizedContext(element, drawing.width, drawing.height).drawImage(drawing, 0, 0)
}

/** For the next drawings: getting memory for another canvas takes longer than most of them. */
const spares: OffscreenCanvas[] = []

/** A canvas to draw something on that is shown or copied elsewhere; to be given back. */
export const borrowCanvas = (): OffscreenCanvas => spares.pop() ?? new OffscreenCanvas(1, 1)

export function returnCanvas(canvas: OffscreenCanvas): void {
  if (spares.length < 2) spares.push(canvas)
  else releaseCanvas(canvas)
}

/** Frees the pixels at once: some phone browsers blank canvases when too many exist. */
export function releaseCanvas(canvas: SlideCanvasElement | null | undefined): void {
  if (!canvas) return
  try {
    canvas.width = 0
    canvas.height = 0
  } catch {
    // Detached: its pixels are gone already.
  }
}

/** Phones and tablets have less memory for pictures. */
export function hasCoarsePointer(): boolean {
  try {
    return matchMedia('(pointer: coarse)').matches
  } catch {
    return false
  }
}
