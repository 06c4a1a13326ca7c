import { AppError } from '../core/app-error.ts'

// What may be stored of a slide's time. How a whole slideshow runs is needed later than this.

export const VIDEO_DURATION_MIN_SECONDS = 2
export const VIDEO_DURATION_MAX_SECONDS = 30
export const VIDEO_DURATION_STEP_SECONDS = 0.5
export const VIDEO_TRANSITIONS = Object.freeze(['fade', 'cut', 'wipeleft', 'wipeup', 'fadeblack'] as const)

export type VideoTransition = (typeof VIDEO_TRANSITIONS)[number]

export function validateVideoDuration(value: unknown, index = 0): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) {
    throw new AppError(`Slide ${index + 1} hat eine ungültige Videodauer.`)
  }
  const inRange = value >= VIDEO_DURATION_MIN_SECONDS && value <= VIDEO_DURATION_MAX_SECONDS
  if (!inRange || !Number.isInteger(value / VIDEO_DURATION_STEP_SECONDS)) {
    throw new AppError(
      `Slide ${index + 1} muss zwischen ${VIDEO_DURATION_MIN_SECONDS} und ${VIDEO_DURATION_MAX_SECONDS} Sekunden in ${VIDEO_DURATION_STEP_SECONDS}-Sekunden-Schritten liegen.`,
    )
  }
  return value
}

export function validateVideoTransition(value: unknown, index = 0): VideoTransition {
  const transition = VIDEO_TRANSITIONS.find((known) => known === value)
  if (!transition) {
    throw new AppError(
      `Slide ${index + 1} benötigt einen gültigen Übergang (${VIDEO_TRANSITIONS.join(', ')}).`,
    )
  }
  return transition
}
