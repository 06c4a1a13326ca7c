import { releaseCanvas, type SlideCanvasElement, showDrawing } from './canvas.ts'

/** Much longer than any picture takes in a page that rests. */
const PATIENCE_MS = 1000
const BUSY_MS = 10_000

let busyUntil = 0

function encodeAtRest(canvas: SlideCanvasElement, type: string, quality?: number): Promise<Blob | null> {
  if (canvas instanceof OffscreenCanvas) return canvas.convertToBlob({ type, quality })
  return new Promise((resolve) => canvas.toBlob(resolve, type, quality))
}

/** Holds up the page for as long as it takes. */
function encodeAtOnce(drawing: SlideCanvasElement, type: string, quality?: number): Blob | null {
  const canvas = drawing instanceof OffscreenCanvas ? document.createElement('canvas') : drawing
  if (drawing instanceof OffscreenCanvas) showDrawing(drawing, canvas)
  const [kind = '', data] = canvas.toDataURL(type, quality).split(';base64,')
  if (canvas !== drawing) releaseCanvas(canvas)
  if (!data) return null
  const letters = atob(data)
  const bytes = new Uint8Array(letters.length)
  // `Uint8Array.from` takes longer than the encoding.
  for (let at = 0; at < letters.length; at++) bytes[at] = letters.charCodeAt(at)
  return new Blob([bytes], { type: kind.replace('data:', '') })
}

/**
 * The canvas as a picture file. Chromium encodes while a page rests: in one that nobody sees, each picture waits for a
 * second, and in one that always has something to do, for seven. A post may need seventy, and a film a thousand.
 */
export async function encodePicture(
  canvas: SlideCanvasElement,
  type = 'image/png',
  quality?: number,
): Promise<Blob | null> {
  if (document.hidden || performance.now() < busyUntil) return encodeAtOnce(canvas, type, quality)
  let clock: ReturnType<typeof setTimeout> | undefined
  const late = new Promise<'late'>((resolve) => {
    clock = setTimeout(resolve, PATIENCE_MS, 'late')
  })
  const picture = await Promise.race([encodeAtRest(canvas, type, quality), late])
  clearTimeout(clock)
  if (picture !== 'late') return picture
  busyUntil = performance.now() + BUSY_MS
  return encodeAtOnce(canvas, type, quality)
}
