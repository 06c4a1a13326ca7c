import { clamp } from '../core/numbers.ts'
import type { Frame, Slide } from './slide-types.ts'

/** How light the picture behind a text is, from 0 (black) to 1 (white). */
export interface LuminanceSample {
  mean: number
  low: number
  high: number
}

/** A bright patch behind white text counts even where the mean looks fine. */
export const SAMPLE_PERCENTILES = Object.freeze({ low: 0.1, high: 0.9 })

/** Linear light of each sRGB channel value. */
const LINEAR = Float64Array.from({ length: 256 }, (_, value) => {
  const channel = value / 255
  return channel <= 0.03928 ? channel / 12.92 : ((channel + 0.055) / 1.055) ** 2.4
})

/** Channel values from 0 to 255. */
export function pixelLuminance(red: number, green: number, blue: number): number {
  return 0.2126 * LINEAR[red]! + 0.7152 * LINEAR[green]! + 0.0722 * LINEAR[blue]!
}

/** The luminance under a box, given as fractions of an RGBA raster; `null` when it covers no pixel. */
export function regionLuminance(
  data: ArrayLike<number> | null | undefined,
  width: number,
  height: number,
  box: Frame,
): LuminanceSample | null {
  if (!data || data.length < width * height * 4) return null
  const left = clamp(Math.floor(box.x * width), 0, width)
  const right = clamp(Math.ceil((box.x + box.width) * width), 0, width)
  const top = clamp(Math.floor(box.y * height), 0, height)
  const bottom = clamp(Math.ceil((box.y + box.height) * height), 0, height)
  const count = Math.max(0, right - left) * Math.max(0, bottom - top)
  if (!count) return null

  const samples = new Float64Array(count)
  let index = 0
  let sum = 0
  for (let y = top; y < bottom; y++) {
    for (let x = left; x < right; x++) {
      const pixel = (y * width + x) * 4
      const luminance = pixelLuminance(data[pixel]!, data[pixel + 1]!, data[pixel + 2]!)
      samples[index++] = luminance
      sum += luminance
    }
  }
  samples.sort()
  const mean = sum / count
  const percentile = (share: number) => samples[Math.round(share * (count - 1))]!
  // A few extreme pixels can pull the mean past a percentile.
  return {
    mean,
    low: Math.min(mean, percentile(SAMPLE_PERCENTILES.low)),
    high: Math.max(mean, percentile(SAMPLE_PERCENTILES.high)),
  }
}

/** The same text for two slides exactly when they draw the same background, whatever their texts. */
export function backgroundSignature(
  slide: Partial<Slide>,
  { theme = 'paper', studioImage = '' }: { theme?: string; studioImage?: string } = {},
): string {
  const { design } = slide
  const parts = design
    ? [
        slide.image || '',
        design.background,
        design.overlay,
        design.imagePlacement,
        design.imageFocal,
        design.imageCrop,
        design.layout,
        design.ink,
        design.accent,
        design.brandPlacement,
        design.progressStyle,
      ]
    : ['legacy', theme, slide.image || studioImage || '']
  return JSON.stringify(parts.map((part) => part ?? null))
}
