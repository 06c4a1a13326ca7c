import { clamp, isFiniteNumber } from '../core/numbers.ts'
import { isColor } from '../slide/colors.ts'
import { type LuminanceSample, pixelLuminance } from '../slide/contrast-sampling.ts'
import { OVERLAY_STEPS, type OverlayStep, overlayAlpha } from '../slide/photo-overlay.ts'

/** The smallest contrast that text on a slide may have; a shadow makes up for some of it. */
export const LINT_MIN_CONTRAST = 3
export const SHADOW_CONTRAST_BONUS = 0.6

export const LIGHT_INK = '#ffffff'
export const DARK_INK = '#111118'

/** From 0 (black) to 1 (white); `null` for anything that isn't `#rrggbb`. */
export function relativeLuminance(color: unknown): number | null {
  const hex = typeof color === 'string' ? color.trim() : ''
  if (!isColor(hex)) return null
  const channel = (position: number) => Number.parseInt(hex.slice(position, position + 2), 16)
  return pixelLuminance(channel(1), channel(3), channel(5))
}

/** From 1 to 21, between two luminances. */
export function contrastRatio(a: number | null, b: number | null): number | null {
  if (!isFiniteNumber(a) || !isFiniteNumber(b)) return null
  return (Math.max(a, b) + 0.05) / (Math.min(a, b) + 0.05)
}

export function readableInk(backgroundLuminance: number | null): string {
  const ratio = (ink: string) => contrastRatio(relativeLuminance(ink), backgroundLuminance) ?? 0
  return ratio(LIGHT_INK) >= ratio(DARK_INK) ? LIGHT_INK : DARK_INK
}

/** The ink of a slide, or white, as words on photos mostly are, unless it would be lost on this one. */
export function inkOnPhoto({ mean }: LuminanceSample, ink = LIGHT_INK): string {
  const contrast = contrastRatio(relativeLuminance(ink), mean) ?? 0
  return contrast >= LINT_MIN_CONTRAST ? ink : readableInk(mean)
}

/** Whether letters are too dark to stand out from a dark shadow or ground. */
export function isDarkInk(luminance: number | null): boolean {
  const ratio = contrastRatio(luminance, relativeLuminance(DARK_INK))
  return ratio !== null && ratio < LINT_MIN_CONTRAST
}

export interface OverlaySearch {
  /** Already part of the measured background. */
  overlay?: unknown
  /** The luminance behind the text that makes it hardest to read. */
  worst: number
  textL: number
  threshold?: number
  /** Luminance of the colour that lies over the photo. */
  tint?: number
  glass?: boolean
}

/** The lightest stronger overlay that makes a text readable. */
export function overlayStepFor({
  overlay = 'medium',
  worst,
  textL,
  threshold = LINT_MIN_CONTRAST,
  tint = 0,
  glass = false,
}: OverlaySearch): OverlayStep {
  const current = OVERLAY_STEPS.find((step) => step === overlay) ?? 'none'
  const covered = overlayAlpha(current, glass)
  const photo = clamp((worst - covered * tint) / (1 - covered), 0, 1)
  const stronger = OVERLAY_STEPS.slice(OVERLAY_STEPS.indexOf(current) + 1)
  const readable = stronger.find((step) => {
    const alpha = overlayAlpha(step, glass)
    const ratio = contrastRatio(textL, (1 - alpha) * photo + alpha * tint)
    return ratio !== null && ratio >= threshold
  })
  return readable ?? 'strong'
}
