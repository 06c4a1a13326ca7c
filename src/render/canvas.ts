export type SlideCanvasElement = HTMLCanvasElement | OffscreenCanvas
export type SlideContext = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D

/** The context to draw on, after giving the canvas its size, which also clears it. */
export function sizedContext(canvas: SlideCanvasElement, width: number, height: number): SlideContext {
  canvas.width = width
  canvas.height = height
  const ctx = canvas.getContext('2d') as SlideContext | null
  if (!ctx) throw new Error('The canvas has no drawing context.')
  // Photos are usually several times larger than the slide.
  ctx.imageSmoothingQuality = 'high'
  return ctx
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
