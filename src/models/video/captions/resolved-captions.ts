import { clamp } from '../../core/numbers.ts'
import {
  type CaptionItem,
  type CaptionMode,
  type CaptionWord,
  commit,
  type VideoProject,
} from '../video-project.ts'
import { MIN_WORD_MS, readingMs, splitWords, timeWords } from './caption-text.ts'
import { captionSpans, shotRuns } from './shot-runs.ts'

export const SHORTEST_SHOWN_MS = 100

/** A caption on the clock of the video. */
export type ResolvedCaption = CaptionItem & {
  /** Where the clock of its stored times begins. */
  offsetMs: number
}

/** Where every caption stands in the video. Those of a slide end with it at the latest. */
export function resolveCaptions(project: VideoProject): ResolvedCaption[] {
  const places = new Map<string, { offsetMs: number; limitMs: number }>()
  for (const run of shotRuns(project)) {
    for (const { id, startMs } of run) {
      if (!places.has(id)) places.set(id, { offsetMs: startMs, limitMs: run.at(-1)!.endMs })
    }
  }
  const anywhere = { offsetMs: 0, limitMs: Number.POSITIVE_INFINITY }
  return project.captions.items
    .flatMap((item): ResolvedCaption[] => {
      const place = item.anchor === 'shot' ? places.get(item.shotId) : anywhere
      if (!place) return []
      const { offsetMs, limitMs } = place
      const startMs = item.startMs + offsetMs
      const endMs = Math.min(item.endMs + offsetMs, limitMs)
      if (endMs - startMs < SHORTEST_SHOWN_MS) return []
      const words = item.words.map((word) => ({
        ...word,
        startMs: Math.min(word.startMs + offsetMs, endMs),
        endMs: Math.min(word.endMs + offsetMs, endMs),
      }))
      return [{ ...item, startMs, endMs, offsetMs, words }]
    })
    .sort((a, b) => a.startMs - b.startMs || a.endMs - b.endMs)
}

/** Shots whose captions were timed for another length. */
export function staleCaptionShots(project: VideoProject): string[] {
  const spans = captionSpans(project)
  const stale = project.captions.items.flatMap((item) => {
    if (item.anchor !== 'shot' || item.spanMs === 0) return []
    const span = spans.get(item.shotId)
    return span === undefined || span === item.spanMs ? [] : [item.shotId]
  })
  return [...new Set(stale)]
}

/** Stretches the captions of slides to the time that their slides now have. */
export function retimeCaptions(project: VideoProject): VideoProject {
  const stale = new Set(staleCaptionShots(project))
  if (stale.size === 0) return project
  const spans = captionSpans(project)
  const items = project.captions.items.map((item) => {
    if (item.anchor !== 'shot' || !item.spanMs || !stale.has(item.shotId)) return item
    const spanMs = spans.get(item.shotId)!
    const factor = spanMs / item.spanMs
    const scaled = <T extends { startMs: number; endMs: number }>(timed: T): T => ({
      ...timed,
      startMs: Math.round(timed.startMs * factor),
      endMs: Math.round(timed.endMs * factor),
    })
    return { ...scaled(item), spanMs, words: item.words.map(scaled) }
  })
  return commit(project, { captions: { ...project.captions, items } })
}

/** What the captions show at one moment. */
export interface CaptionFrame {
  caption: ResolvedCaption
  words: CaptionWord[]
  mode: CaptionMode
  /** How many words, from the first, are there. */
  visibleCount: number
  /** The word being spoken; -1 when none is marked. */
  activeIndex: number
  /** How far the newest word has popped in. */
  pop: number
  /** How far the line has come in. */
  enter: number
}

// Progress moves in steps, so that an export draws few pictures.
const inSteps = (progress: number, steps: number) => Math.round(clamp(progress, 0, 1) * steps) / steps

export function captionFrame(
  captions: readonly ResolvedCaption[],
  timeMs: number,
  mode: CaptionMode = 'line',
  { enterMs = 0 }: { enterMs?: number } = {},
): CaptionFrame | null {
  const caption = captions.find(({ startMs, endMs }) => startMs <= timeMs && timeMs < endMs)
  if (!caption) return null
  const words =
    caption.words.length > 0
      ? caption.words
      : timeWords(splitWords(caption.text), caption.startMs, caption.endMs)
  if (words.length === 0) return null
  const running = words.findIndex(({ endMs }) => endMs > timeMs)
  const spoken = running < 0 ? words.length - 1 : running
  return {
    caption,
    words,
    mode,
    visibleCount: mode === 'word' ? spoken + 1 : words.length,
    activeIndex: mode === 'line' ? -1 : spoken,
    pop: mode === 'word' ? inSteps((timeMs - words[spoken]!.startMs) / MIN_WORD_MS, 8) : 1,
    enter: enterMs <= 0 ? 1 : inSteps((timeMs - caption.startMs) / enterMs, 32),
  }
}

/** Captions that are gone long before they can be read. */
export function captionWarnings(captions: readonly ResolvedCaption[]): string[] {
  return captions
    .filter(({ startMs, endMs, text }) => endMs - startMs < 0.6 * readingMs(splitWords(text).length))
    .map(({ id }) => id)
}
