import { deepFreeze } from '../core/deep-freeze.ts'
import { clamp, smoothstep } from '../core/numbers.ts'
import { fadeBlackWeights, type VideoTransition } from './slide-timing.ts'

/** In the order of the pickers. `xfade` is ffmpeg's name for the same movement. */
export const TRANSITIONS = deepFreeze([
  { id: 'cut', label: 'Schnitt', xfade: null, ms: 0 },
  { id: 'fade', label: 'Überblenden', xfade: 'fade', ms: 500 },
  { id: 'fadeblack', label: 'Schwarz', xfade: 'fadeblack', ms: 500 },
  { id: 'fadewhite', label: 'Weiß', xfade: 'fadewhite', ms: 500 },
  { id: 'push', label: 'Schieben', xfade: 'slideleft', ms: 400 },
  { id: 'slide', label: 'Hereingleiten', xfade: 'coverleft', ms: 400 },
  { id: 'wipeleft', label: 'Wischen ←', xfade: 'wipeleft', ms: 400 },
  { id: 'wipeup', label: 'Wischen ↑', xfade: 'wipeup', ms: 400 },
  { id: 'zoom', label: 'Zoom', xfade: 'zoomin', ms: 500 },
  { id: 'blur', label: 'Unschärfe', xfade: 'hblur', ms: 500 },
  { id: 'whip', label: 'Schwung', xfade: 'slideleft', ms: 250 },
] as const)

export type TransitionInfo = (typeof TRANSITIONS)[number]
export type TransitionId = TransitionInfo['id']

export const TRANSITION_IDS: readonly TransitionId[] = Object.freeze(TRANSITIONS.map(({ id }) => id))
export const DEFAULT_TRANSITION = 'fade' satisfies TransitionId
export const DEFAULT_TRANSITION_MS = 500
export const TRANSITION_MIN_MS = 200
export const TRANSITION_MAX_MS = 1200

const defaultInfo = TRANSITIONS[1]

export function isTransition(id: unknown): id is TransitionId {
  return TRANSITIONS.some((known) => known.id === id)
}

export function transitionInfo(id: unknown): TransitionInfo {
  return TRANSITIONS.find((known) => known.id === id) ?? defaultInfo
}

export function defaultTransitionMs(id: unknown): number {
  return transitionInfo(id).ms || DEFAULT_TRANSITION_MS
}

export function clampTransitionMs(value: unknown): number {
  return clamp(Math.round(Number(value) || DEFAULT_TRANSITION_MS), TRANSITION_MIN_MS, TRANSITION_MAX_MS)
}

const slideshowTransitions: Partial<Record<TransitionId, VideoTransition>> = {
  cut: 'cut',
  wipeup: 'wipeup',
  wipeleft: 'wipeleft',
  fadeblack: 'fadeblack',
  fadewhite: 'fadeblack',
  push: 'wipeleft',
  slide: 'wipeleft',
  whip: 'wipeleft',
}

/** The nearest transition that a slide itself can store. */
export function legacyTransition(id: unknown): VideoTransition {
  return (isTransition(id) && slideshowTransitions[id]) || 'fade'
}

/** Where and how a layer is drawn during a transition, in output pixels. What is absent leaves it as it is. */
export interface LayerTransform {
  /** Multiplies the layer's opacity. */
  alpha: number
  /** To the right when positive. */
  dx?: number
  /** The visible part: x, y, width, height. */
  clip?: [x: number, y: number, width: number, height: number]
  /** The layer is magnified by 1 / zoom about the centre of the frame. */
  zoom?: number
  /** Strength of a horizontal blur. */
  hblur?: number
}

const smallestZoom = 0.002

/**
 * The outgoing layer is drawn first, the incoming one over it; `progress` runs from 0 to 1. The same formulas
 * as in ffmpeg's `xfade`, so that texts move with their slide in the exported film, too.
 */
export function layerTransform(
  id: string,
  role: 'out' | 'in',
  progress: number,
  width: number,
  height: number,
): LayerTransform {
  const isOutgoing = role === 'out'
  const left = 1 - progress
  switch (id) {
    case 'fade':
      return { alpha: isOutgoing ? 1 : progress }
    case 'fadeblack':
    case 'fadewhite': {
      const { current, next } = fadeBlackWeights(progress)
      return { alpha: isOutgoing ? current : next }
    }
    case 'push':
    case 'whip':
      return { alpha: 1, dx: (isOutgoing ? -progress : left) * width }
    case 'slide':
      return isOutgoing ? { alpha: 1, clip: [0, 0, left * width, height] } : { alpha: 1, dx: left * width }
    case 'wipeleft':
      return isOutgoing
        ? { alpha: 1, clip: [0, 0, width * left, height] }
        : { alpha: 1, clip: [width * left, 0, width * progress, height] }
    case 'wipeup':
      return isOutgoing
        ? { alpha: 1, clip: [0, 0, width, height * left] }
        : { alpha: 1, clip: [0, height * left, width, height * progress] }
    case 'zoom':
      return isOutgoing
        ? { alpha: 1, zoom: Math.max(smoothstep(0.5, 1, left), smallestZoom) }
        : { alpha: 1 - smoothstep(0, 0.5, left) }
    case 'blur':
      return { alpha: isOutgoing ? 1 : progress, hblur: ((1 - Math.abs(1 - 2 * progress)) * width) / 2 }
    default:
      return { alpha: isOutgoing ? 1 : 0 }
  }
}
