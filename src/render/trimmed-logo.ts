const longestSidePx = 256

/** One entry for each logo of this page's life; a logo that can't be trimmed keeps its own address. */
const copies = new Map<string, Promise<string>>()

/** A small copy of a logo without its white or transparent margin, which would read as a frame. Never rejects. */
export function trimmedLogoUrl(address: string): Promise<string> {
  if (!address || typeof document === 'undefined') return Promise.resolve(address)
  const known = copies.get(address)
  if (known) return known
  const copy = trimLogo(address).catch(() => address)
  copies.set(address, copy)
  return copy
}

async function trimLogo(address: string): Promise<string> {
  const image = new Image()
  image.decoding = 'async'
  image.src = address
  const [{ trimLogoPixels }] = await Promise.all([import('../models/slide/logo-trim.ts'), image.decode()])

  const { naturalWidth, naturalHeight } = image
  const scale = Math.min(1, longestSidePx / Math.max(naturalWidth || 1, naturalHeight || 1))
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(naturalWidth * scale))
  canvas.height = Math.max(1, Math.round(naturalHeight * scale))
  const ctx = canvas.getContext('2d', { willReadFrequently: true })!
  ctx.drawImage(image, 0, 0, canvas.width, canvas.height)

  const pixels = ctx.getImageData(0, 0, canvas.width, canvas.height).data
  const trimmed = trimLogoPixels(pixels, canvas.width, canvas.height)
  if (!trimmed.changed) return address
  canvas.width = trimmed.width
  canvas.height = trimmed.height
  ctx.putImageData(new ImageData(trimmed.data, trimmed.width), 0, 0)
  return canvas.toDataURL('image/png')
}
