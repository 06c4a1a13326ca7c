import { AppError } from '../models/core/app-error.ts'
import { clamp } from '../models/core/numbers.ts'
import { UNREACHABLE, UNREADABLE } from '../models/core/unreachable.ts'
import { cropWindow, normalizeCrop } from '../models/slide/photo-crop.ts'
import { overlayAlpha, overlayStep } from '../models/slide/photo-overlay.ts'
import { type RenderFormat, SLIDE_HEIGHT, SLIDE_WIDTH } from '../models/slide/render-formats.ts'
import type { PhotoCrop, Slide, SlideDesign } from '../models/slide/slide-types.ts'
import { hasCoarsePointer, type SlideContext } from './canvas.ts'

export const DEFAULT_BACKGROUND = '#192922'

interface Rectangle {
  x: number
  y: number
  width: number
  height: number
}

/*
 * Loaded images, by address. Media never change under their address, so nothing goes stale.
 */

const loads = new Map<string, Promise<HTMLImageElement>>()

/** A line that died in silence never answers, and whoever waits for the picture would wait for ever. */
const IMAGE_TIMEOUT_MS = 60_000
const ANSWER_TIMEOUT_MS = 5000

/** Everything else says nothing of the picture. */
const GONE = [404, 410]

async function load(address: string, isSecondTry = false): Promise<HTMLImageElement> {
  const image = new Image()
  // Not `decode()`: it finds no more faults, and drawing on a canvas decodes the picture once more.
  const loaded = new Promise<unknown>((resolve, reject) => {
    image.onload = resolve
    image.onerror = () => reject(new Error('No picture.'))
  })
  image.src = address
  // Loading fails with an address that holds no picture; with none at all, it would go on waiting.
  const timer = setTimeout(() => {
    image.src = 'data:,'
  }, IMAGE_TIMEOUT_MS)
  try {
    await loaded
  } catch (cause) {
    // Where it is there after all, only the line had broken.
    if (!(await isThere(address)) || isSecondTry) throw cause
    return load(address, true)
  } finally {
    clearTimeout(timer)
  }
  return image
}

/** Browsers don't say why there is no picture, and nobody should replace one that only couldn't be had just now. */
async function isThere(address: string): Promise<boolean> {
  if (!address.startsWith('/')) return false
  const signal = AbortSignal.timeout(ANSWER_TIMEOUT_MS)
  const answer = await fetch(address, { method: 'HEAD', cache: 'no-store', signal }).catch((cause) => {
    throw new AppError(UNREACHABLE, { cause })
  })
  if (!answer.ok && !GONE.includes(answer.status)) {
    throw new AppError(answer.status === 503 ? UNREADABLE : UNREACHABLE)
  }
  return answer.ok
}

/** A picture that is gone or ruined, not one that only couldn't be had just now. */
export const isLost = (error: unknown): boolean => !(error instanceof AppError)

/** What is wrong with a slide whose picture couldn't be loaded. */
export function pictureError(message: string, cause: unknown): unknown {
  return isLost(cause) ? new AppError(message, { code: 'slide-image', cause }) : cause
}

/** A loaded image, shared by everything the page draws. A failed address is tried again next time. */
export function loadRenderImage(address: string): Promise<HTMLImageElement> {
  const key = String(address)
  const known = loads.get(key)
  if (known) {
    loads.delete(key)
    loads.set(key, known)
    return known
  }
  const loading = load(key)
  loads.set(key, loading)
  loading.catch(() => {
    if (loads.get(key) === loading) loads.delete(key)
  })
  const capacity = hasCoarsePointer() ? 12 : 24
  while (loads.size > capacity) loads.delete(loads.keys().next().value!)
  return loading
}

/** Fills the rectangle with the image, which may reach beyond it: the caller clips. */
export function drawCover(
  ctx: SlideContext,
  image: HTMLImageElement,
  { x, y, width, height }: Rectangle,
  focal: SlideDesign['imageFocal'] = 'center',
): void {
  const scale = Math.max(width / image.naturalWidth, height / image.naturalHeight)
  const scaledWidth = image.naturalWidth * scale
  const scaledHeight = image.naturalHeight * scale
  const fx = focal === 'left' ? 0 : focal === 'right' ? 1 : 0.5
  const fy = focal === 'top' ? 0 : focal === 'bottom' ? 1 : 0.5
  ctx.drawImage(
    image,
    x + (width - scaledWidth) * fx,
    y + (height - scaledHeight) * fy,
    scaledWidth,
    scaledHeight,
  )
}

function drawCropped(
  ctx: SlideContext,
  image: HTMLImageElement,
  { x, y, width, height }: Rectangle,
  crop: PhotoCrop,
): void {
  const { sx, sy, sw, sh } = cropWindow(image.naturalWidth, image.naturalHeight, width, height, crop)
  ctx.drawImage(image, sx, sy, sw, sh, x, y, width, height)
}

export function hexWithAlpha(color: unknown, alpha: number): string {
  const solid = typeof color === 'string' && /^#[0-9a-f]{6}$/i.test(color) ? color : DEFAULT_BACKGROUND
  const byte = Math.round(clamp(alpha, 0, 1) * 255)
  return solid + byte.toString(16).padStart(2, '0')
}

/*
 * The ground of a designed slide
 */

function photoArea(design: SlideDesign, format: RenderFormat): Rectangle | null {
  const top = format.safe.y
  switch (design.imagePlacement) {
    case 'none':
      return null
    case 'top':
      return { x: 0, y: top, width: SLIDE_WIDTH, height: 500 }
    case 'bottom':
      return { x: 0, y: top + 850, width: SLIDE_WIDTH, height: 500 }
    case 'left':
      return { x: 0, y: top, width: 470, height: SLIDE_HEIGHT }
    case 'right':
      return { x: 610, y: top, width: 470, height: SLIDE_HEIGHT }
    default:
      return { x: 0, y: 0, width: format.width, height: format.height }
  }
}

/** Paints background, photo and wash over the whole picture; answers whether there is a photo. */
export async function drawPhotoGround(
  ctx: SlideContext,
  slide: Pick<Slide, 'image'> & { design: SlideDesign },
  format: RenderFormat,
): Promise<boolean> {
  const { design } = slide
  const background = hexWithAlpha(design.background, 1)
  ctx.fillStyle = background
  ctx.fillRect(0, 0, format.width, format.height)

  const area = photoArea(design, format)
  if (!area || !slide.image) return false
  const image = await loadRenderImage(slide.image).catch((cause: unknown) => {
    throw pictureError('Das Bild dieser Slide fehlt. Wähle ein anderes oder entferne es.', cause)
  })

  ctx.save()
  ctx.beginPath()
  ctx.rect(area.x, area.y, area.width, area.height)
  ctx.clip()
  const crop = normalizeCrop(design.imageCrop)
  if (crop) drawCropped(ctx, image, area, crop)
  else drawCover(ctx, image, area, design.imageFocal)
  ctx.fillStyle = hexWithAlpha(
    design.background,
    overlayAlpha(overlayStep(design.overlay), design.layout === 'glass'),
  )
  ctx.fillRect(area.x, area.y, area.width, area.height)
  ctx.restore()
  return true
}
