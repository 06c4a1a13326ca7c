import { AppError } from '../core/app-error.ts'
import { isRecord, recordOf } from '../core/json.ts'
import { clamp, smoothstep } from '../core/numbers.ts'
import { type VideoTransition, validateVideoDuration, validateVideoTransition } from './stored-timing.ts'

export {
  VIDEO_DURATION_MAX_SECONDS,
  VIDEO_DURATION_MIN_SECONDS,
  VIDEO_DURATION_STEP_SECONDS,
  VIDEO_TRANSITIONS,
  type VideoTransition,
  validateVideoDuration,
  validateVideoTransition,
} from './stored-timing.ts'

export const VIDEO_MAX_TOTAL_SECONDS = 180

/** One slide of a slideshow video, in seconds. Order and values of its fields enter publication fingerprints. */
export interface TimedSlide {
  index: number
  start: number
  duration: number
  words: number
  videoTransition?: VideoTransition
}

/** A missing value gives the fallback. */
export function normalizeVideoTransition(
  value: unknown,
  fallback: unknown = 'fade',
  index = 0,
): VideoTransition {
  const fallbackTransition = validateVideoTransition(fallback, index)
  const isMissing = value === undefined || value === null || value === ''
  return isMissing ? fallbackTransition : validateVideoTransition(value, index)
}

/** Without blanks between words, three signs of Chinese or Japanese are read in the time of one, and five of Thai. */
const SPACELESS = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}ー]{1,3}|\p{Script=Thai}{1,5}/gu

/** How long a slide without a stored duration is shown so that its words can be read. */
export function automaticSlideTiming(slide: unknown, index = 0): { duration: number; words: number } {
  const { title, body, layers } = recordOf(slide)
  const layerTexts = (Array.isArray(layers) ? layers : [])
    .filter((layer) => isRecord(layer) && layer.type === 'text' && layer.visible !== false)
    .map((layer) => layer.text)
  const shown = [title, body, ...layerTexts].filter(Boolean).join(' ').replace(/[*_#]/g, '')
  const text = shown.replace(SPACELESS, '$& ').trim()
  const words = text === '' ? 0 : text.split(/\s+/).length
  return { duration: Math.max(index === 0 ? 4 : 5, Math.ceil(1.5 + words / 2.6)), words }
}

export function slideshowTiming(slides: unknown): TimedSlide[] {
  if (!Array.isArray(slides) || slides.length < 2 || slides.length > 35) {
    throw new AppError('Das Video benötigt 2–35 vollständige Slides.')
  }
  let start = 0
  return slides.map((slide: unknown, index) => {
    const fields = recordOf(slide)
    const automatic = automaticSlideTiming(fields, index)
    const duration = Object.hasOwn(fields, 'videoDurationSeconds')
      ? validateVideoDuration(fields.videoDurationSeconds, index)
      : automatic.duration
    const timed: TimedSlide = { index, start, duration, words: automatic.words }
    if (Object.hasOwn(fields, 'videoTransition')) {
      const transition = validateVideoTransition(fields.videoTransition, index)
      timed.videoTransition = index === slides.length - 1 ? 'cut' : transition
    }
    start += duration
    return timed
  })
}

export function totalSlideshowDuration(timeline: readonly TimedSlide[] | null | undefined): number {
  const last = timeline?.at(-1)
  return last ? Number(last.start) + Number(last.duration) : 0
}

export { totalSlideshowDuration as slideshowTotalDuration, totalSlideshowDuration as totalVideoDuration }

const transitionWindowSeconds = 0.3

/** What a slideshow video shows at one moment. */
export interface VideoFrameLookup<Slide> {
  currentIndex: number
  /** -1 without a next slide. */
  nextIndex: number
  /** How far the transition into the next slide has come, 0 to 1. */
  blend: number
  current: Slide | null
  next: Slide | null
  currentSlide?: Slide | null
  nextSlide?: Slide | null
  progress?: number
  transitionProgress?: number
  transition?: VideoTransition
}

export function getVideoFrame<Slide = unknown>(
  timeline: readonly TimedSlide[] | null | undefined,
  positionSeconds: unknown,
  slides: readonly Slide[] = [],
): VideoFrameLookup<Slide> {
  if (!timeline?.length) return { currentIndex: -1, nextIndex: -1, blend: 0, current: null, next: null }
  const position = Number(positionSeconds)
  const time = clamp(Number.isFinite(position) ? position : 0, 0, totalSlideshowDuration(timeline))
  const found = timeline.findIndex(({ start, duration }) => start + duration > time)
  const currentIndex = found === -1 ? timeline.length - 1 : found
  const nextIndex = currentIndex + 1 < timeline.length ? currentIndex + 1 : -1
  const current = slides[currentIndex] ?? null
  const next = slides[nextIndex] ?? null
  const entry = timeline[currentIndex] as TimedSlide
  const stored = recordOf(current).videoTransition ?? entry.videoTransition ?? recordOf(entry).transition
  const transition = nextIndex === -1 ? 'cut' : normalizeVideoTransition(stored, 'cut', currentIndex)
  const windowStart = entry.start + entry.duration - transitionWindowSeconds
  const blend = transition === 'cut' ? 0 : clamp((time - windowStart) / transitionWindowSeconds, 0, 1)
  return {
    currentIndex,
    nextIndex,
    blend,
    current,
    next,
    currentSlide: current,
    nextSlide: next,
    progress: blend,
    transitionProgress: blend,
    transition,
  }
}

/** Shares of the outgoing image, the ground and the incoming image; they add up to 1. */
export interface FadeWeights {
  current: number
  black: number
  next: number
}

/** A fade through black exactly as ffmpeg's `xfade` computes it; `progress` runs from 0 to 1. */
export function fadeBlackWeights(progress: unknown): FadeWeights {
  const left = 1 - clamp(Number(progress) || 0, 0, 1)
  const outgoing = smoothstep(0.8, 1, left)
  const ground = smoothstep(0.2, 1, left)
  return {
    current: left * outgoing,
    black: left * (1 - outgoing) + (1 - left) * ground,
    next: (1 - left) * (1 - ground),
  }
}
