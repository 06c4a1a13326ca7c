import type { SlideDesign } from './slide-types.ts'

export type OverlayStep = NonNullable<SlideDesign['overlay']>

/** How strongly the background colour lies over the photo, lightest first. */
export const OVERLAY_STEPS: readonly OverlayStep[] = Object.freeze(['none', 'light', 'medium', 'strong'])
export const OVERLAY_ALPHA: Readonly<Record<OverlayStep, number>> = Object.freeze({
  none: 0,
  light: 0.2,
  medium: 0.48,
  strong: 0.72,
})

export function overlayStep(value: unknown): OverlayStep {
  return OVERLAY_STEPS.find((step) => step === value) ?? 'medium'
}

/** The glass layout brings a panel of its own and needs half the overlay. */
export function overlayAlpha(step: OverlayStep, isGlass: boolean): number {
  return isGlass ? OVERLAY_ALPHA[step] / 2 : OVERLAY_ALPHA[step]
}
