import { clamp } from '../../../models/core/numbers.ts'
import { cropFromFocal, cropWindow, imageFrame } from '../../../models/slide/photo-crop.ts'
import { SLIDE_HEIGHT, SLIDE_WIDTH } from '../../../models/slide/render-formats.ts'
import type { Frame, PhotoCrop, SlideDesign } from '../../../models/slide/slide-types.ts'

export type FocalPreset = NonNullable<SlideDesign['imageFocal']>

/** A photo in the area of the slide that it fills. */
export interface PlacedPhoto {
  width: number
  height: number
  placement: SlideDesign['imagePlacement']
}

/** The part of the photo that the slide shows, in fractions of the photo; `null` where the slide shows none. */
export function shownPart({ width, height, placement }: PlacedPhoto, crop: PhotoCrop): Frame | null {
  const area = imageFrame(placement)
  if (!area) return null
  const { sx, sy, sw, sh } = cropWindow(
    width,
    height,
    area.width * SLIDE_WIDTH,
    area.height * SLIDE_HEIGHT,
    crop,
  )
  return { x: sx / width, y: sy / height, width: sw / width, height: sh / height }
}

/** The frame stays on the photo. */
export function movedPart(part: Frame, dx: number, dy: number): Frame {
  return { ...part, x: clamp(part.x + dx, 0, 1 - part.width), y: clamp(part.y + dy, 0, 1 - part.height) }
}

/** On equal distance the present one stays, else the earlier one wins. */
export function nearestPreset(photo: PlacedPhoto, part: Frame, present: FocalPreset): FocalPreset {
  const distance = (preset: FocalPreset) => {
    const other = shownPart(photo, cropFromFocal(preset)) ?? part
    const dx = other.x + other.width / 2 - part.x - part.width / 2
    const dy = other.y + other.height / 2 - part.y - part.height / 2
    return Math.round(Math.hypot(dx * photo.width, dy * photo.height))
  }
  const presets: FocalPreset[] = [present, 'left', 'center', 'right', 'top', 'bottom']
  return presets.reduce((nearest, preset) => (distance(preset) < distance(nearest) ? preset : nearest))
}
