import { AppError } from '../models/core/app-error.ts'

/** One entry for each logo of this page's life; a logo that can't be trimmed keeps its own address. */
const copies = new Map<string, Promise<string>>()

/** A small copy of a logo without its white or transparent margin, which would read as a frame. Never rejects. */
export function trimmedLogoUrl(address: string): Promise<string> {
  if (!address || typeof document === 'undefined') return Promise.resolve(address)
  const known = copies.get(address)
  if (known) return known
  const copy = copyOf(address).catch(() => address)
  copies.set(address, copy)
  return copy
}

async function copyOf(address: string): Promise<string> {
  const image = new Image()
  image.decoding = 'async'
  image.src = address
  const [{ trimLogoPixels }] = await Promise.all([import('../models/slide/logo-trim.ts'), image.decode()])
  const { naturalWidth: width, naturalHeight: height } = image
  const { canvas, ctx } = drawSmall(image, { width, height, longestSidePx: 256 })

  const pixels = ctx.getImageData(0, 0, canvas.width, canvas.height).data
  const trimmed = trimLogoPixels(pixels, canvas.width, canvas.height)
  if (!trimmed.changed) return address
  canvas.width = trimmed.width
  canvas.height = trimmed.height
  ctx.putImageData(new ImageData(trimmed.data, trimmed.width), 0, 0)
  return canvas.toDataURL('image/png')
}

/** A picture from this device as a brand keeps its logo: a small PNG, as text. White words on clear ground stay. */
export async function readLogo(file: File): Promise<string> {
  const picture = await createImageBitmap(file).catch((cause) => {
    throw new AppError('Dein Bild konnte nicht gelesen werden.', { cause })
  })
  const { width, height } = picture
  const { canvas } = drawSmall(picture, { width, height, longestSidePx: 512 })
  picture.close()
  return canvas.toDataURL('image/png')
}

function drawSmall(
  picture: CanvasImageSource,
  { width, height, longestSidePx }: { width: number; height: number; longestSidePx: number },
): { canvas: HTMLCanvasElement; ctx: CanvasRenderingContext2D } {
  const scale = Math.min(1, longestSidePx / Math.max(width || 1, height || 1))
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(width * scale))
  canvas.height = Math.max(1, Math.round(height * scale))
  const ctx = canvas.getContext('2d', { willReadFrequently: true })!
  ctx.drawImage(picture, 0, 0, canvas.width, canvas.height)
  return { canvas, ctx }
}
