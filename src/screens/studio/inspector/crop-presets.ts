import { clamp } from '../../../models/core/numbers.ts'
import type { SlideDesign } from '../../../models/slide/slide-types.ts'

export type FocalPreset = NonNullable<SlideDesign['imageFocal']>

/** The photo fills a square stage; the frame shows which 4:5 part of it the slide takes. */
export const CROP_STAGE = 280
export const CROP_FRAME = { width: 192, height: 240 }

/** Where the frame stands for each preset. On equal distance the earlier one wins. */
export const PRESET_CORNERS: Readonly<Record<FocalPreset, Readonly<{ x: number; y: number }>>> = {
  left: { x: 0, y: 20 },
  center: { x: 44, y: 20 },
  right: { x: 88, y: 20 },
  top: { x: 44, y: 0 },
  bottom: { x: 44, y: 40 },
}

/** The frame stays on the stage. */
export function draggedCorner(preset: FocalPreset, dx: number, dy: number): { x: number; y: number } {
  const { x, y } = PRESET_CORNERS[preset]
  return {
    x: clamp(x + dx, 0, CROP_STAGE - CROP_FRAME.width),
    y: clamp(y + dy, 0, CROP_STAGE - CROP_FRAME.height),
  }
}

export function nearestPreset(corner: { x: number; y: number }): FocalPreset {
  const distance = (preset: FocalPreset) => {
    const { x, y } = PRESET_CORNERS[preset]
    return Math.hypot(x - corner.x, y - corner.y)
  }
  const presets = Object.keys(PRESET_CORNERS) as FocalPreset[]
  return presets.reduce((nearest, preset) => (distance(preset) < distance(nearest) ? preset : nearest))
}
