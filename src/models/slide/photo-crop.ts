import { isRecord } from '../core/json.ts'
import { clamp, isFiniteNumber, roundTo } from '../core/numbers.ts'
import type { Frame, PhotoCrop, Slide, SlideDesign } from './slide-types.ts'

export const CROP_ZOOM = Object.freeze({ min: 1, max: 5 })

/** The part of an image that its frame shows, in image pixels; `scale` is frame pixels per image pixel. */
export interface CropWindow {
  sx: number
  sy: number
  sw: number
  sh: number
  scale: number
}

const CENTERED: Readonly<PhotoCrop> = Object.freeze({ x: 0.5, y: 0.5, zoom: 1 })

const IMAGE_FRAMES: Readonly<Record<string, Readonly<Frame>>> = Object.freeze({
  full: { x: 0, y: 0, width: 1, height: 1 },
  top: { x: 0, y: 0, width: 1, height: 500 / 1350 },
  bottom: { x: 0, y: 850 / 1350, width: 1, height: 500 / 1350 },
  left: { x: 0, y: 0, width: 470 / 1080, height: 1 },
  right: { x: 610 / 1080, y: 0, width: 470 / 1080, height: 1 },
})

/** `null` when the stored value is no crop: the photo then keeps its focal preset. */
export function normalizeCrop(crop: unknown): PhotoCrop | null {
  if (!isRecord(crop)) return null
  const { x, y, zoom } = crop
  if (!isFiniteNumber(x) || !isFiniteNumber(y) || !isFiniteNumber(zoom)) return null
  return {
    x: roundTo(clamp(x, 0, 1), 4),
    y: roundTo(clamp(y, 0, 1), 4),
    zoom: roundTo(clamp(zoom, CROP_ZOOM.min, CROP_ZOOM.max), 4),
  }
}

/** The slide with this photo in place of its own, which its crop was made for. */
export function withPhoto<Slide extends { image: string; design?: SlideDesign | null }>(
  slide: Slide,
  image: string,
): Slide {
  if (image === slide.image) return slide
  if (!slide.design) return { ...slide, image }
  const { imageCrop, ...design } = slide.design
  return { ...slide, image, design }
}

/**
 * For a photo that a slide has just been given: it begins without the crop of the one before. Where the design leaves
 * photos out, it shows below the text of a note, else behind the text.
 */
export function showPhoto(slide: Slide): Slide {
  if (!slide.design) return slide
  const { imageCrop, ...design } = slide.design
  if (design.imagePlacement !== 'none') return imageCrop ? { ...slide, design } : slide
  const isNote = slide.layers.some((layer) => 'purpose' in layer && layer.purpose === 'notes-header-rule')
  return { ...slide, design: { ...design, imagePlacement: isNote ? 'bottom' : 'full' } }
}

/** Whether a slide shows its photo, if it has one. */
export const showsPhoto = ({ design }: { design?: SlideDesign | null }): boolean =>
  design?.imagePlacement !== 'none'

/** Gives slides photos in turn. Those of text alone leave them to the others. */
export function dealPhotos(photos: readonly string[]) {
  let dealt = 0
  return <Slide extends { image: string; design?: SlideDesign | null }>(slide: Slide): Slide =>
    withPhoto(slide, showsPhoto(slide) ? (photos[dealt++ % photos.length] ?? '') : '')
}

/**
 * Whether the photo fills the slide, uncropped. New texts are made readable on such photos alone: everywhere else,
 * they need the colours that were chosen for what they stand on.
 */
export const hasWholePhoto = ({ design, image }: Pick<Slide, 'design' | 'image'>): boolean =>
  Boolean(design && image) && (design?.imagePlacement ?? 'full') === 'full' && !design?.imageCrop

/** A crop that shows exactly what the focal preset shows. */
export function cropFromFocal(focal: SlideDesign['imageFocal'] = 'center'): PhotoCrop {
  return {
    x: focal === 'left' ? 0 : focal === 'right' ? 1 : 0.5,
    y: focal === 'top' ? 0 : focal === 'bottom' ? 1 : 0.5,
    zoom: 1,
  }
}

/** The crop that a photo is shown with, whether anybody chose one or not. */
export const shownCrop = ({ imageCrop, imageFocal }: SlideDesign): PhotoCrop =>
  normalizeCrop(imageCrop) ?? cropFromFocal(imageFocal)

export function cropWindow(
  imageWidth: number,
  imageHeight: number,
  frameWidth: number,
  frameHeight: number,
  crop: unknown,
): CropWindow {
  const { x, y, zoom } = normalizeCrop(crop) ?? CENTERED
  const scale = Math.max(frameWidth / imageWidth, frameHeight / imageHeight) * zoom
  const sw = Math.min(imageWidth, frameWidth / scale)
  const sh = Math.min(imageHeight, frameHeight / scale)
  return {
    sx: clamp(x * imageWidth - sw / 2, 0, imageWidth - sw),
    sy: clamp(y * imageHeight - sh / 2, 0, imageHeight - sh),
    sw,
    sh,
    scale,
  }
}

/** Pulls the centre inwards until no space outside the image would show. */
export function clampCrop(
  crop: unknown,
  imageWidth: number,
  imageHeight: number,
  frameWidth: number,
  frameHeight: number,
): PhotoCrop {
  const { sx, sy, sw, sh } = cropWindow(imageWidth, imageHeight, frameWidth, frameHeight, crop)
  return {
    x: roundTo((sx + sw / 2) / imageWidth, 4),
    y: roundTo((sy + sh / 2) / imageHeight, 4),
    zoom: (normalizeCrop(crop) ?? CENTERED).zoom,
  }
}

/** The photo follows the pointer by (dx, dy) frame pixels. */
export function panCrop(
  crop: unknown,
  dx: number,
  dy: number,
  imageWidth: number,
  imageHeight: number,
  frameWidth: number,
  frameHeight: number,
): PhotoCrop {
  const { x, y, zoom } = normalizeCrop(crop) ?? CENTERED
  const { scale } = cropWindow(imageWidth, imageHeight, frameWidth, frameHeight, crop)
  const panned = { x: x - dx / scale / imageWidth, y: y - dy / scale / imageHeight, zoom }
  return clampCrop(panned, imageWidth, imageHeight, frameWidth, frameHeight)
}

/** Zooms about a point of the frame, given as fractions of it: what lies under the point stays there. */
export function zoomCrop(
  crop: unknown,
  factor: number,
  imageWidth: number,
  imageHeight: number,
  frameWidth: number,
  frameHeight: number,
  { ax = 0.5, ay = 0.5 }: { ax?: number; ay?: number } = {},
): PhotoCrop {
  const before = cropWindow(imageWidth, imageHeight, frameWidth, frameHeight, crop)
  const oldZoom = (normalizeCrop(crop) ?? CENTERED).zoom
  const zoom = clamp(oldZoom * factor, CROP_ZOOM.min, CROP_ZOOM.max)
  const scale = Math.max(frameWidth / imageWidth, frameHeight / imageHeight) * zoom
  const sw = Math.min(imageWidth, frameWidth / scale)
  const sh = Math.min(imageHeight, frameHeight / scale)
  const sx = before.sx + ax * before.sw - ax * sw
  const sy = before.sy + ay * before.sh - ay * sh
  const zoomed = { x: (sx + sw / 2) / imageWidth, y: (sy + sh / 2) / imageHeight, zoom }
  return clampCrop(zoomed, imageWidth, imageHeight, frameWidth, frameHeight)
}

/** Where the whole image lies around the frame, as fractions of the frame's size. */
export function imagePlacementInFrame(
  imageWidth: number,
  imageHeight: number,
  frameWidth: number,
  frameHeight: number,
  crop: unknown,
): { left: number; top: number; width: number; height: number } {
  const { sx, sy, scale } = cropWindow(imageWidth, imageHeight, frameWidth, frameHeight, crop)
  return {
    left: (-sx * scale) / frameWidth,
    top: (-sy * scale) / frameHeight,
    width: (imageWidth * scale) / frameWidth,
    height: (imageHeight * scale) / frameHeight,
  }
}

/** The photo's frame on the 4:5 canvas, in fractions of it; `null` where the placement shows no photo. */
export function imageFrame(placement = 'full'): Frame | null {
  return Object.hasOwn(IMAGE_FRAMES, placement) ? { ...IMAGE_FRAMES[placement]! } : null
}
