import { AppError } from '../core/app-error.ts'
import { isRecord, listOf, recordOf } from '../core/json.ts'
import { clamp } from '../core/numbers.ts'
import { textForm } from '../core/text.ts'
import {
  normalizeVideoTransition,
  VIDEO_DURATION_MAX_SECONDS,
  VIDEO_DURATION_MIN_SECONDS,
  VIDEO_DURATION_STEP_SECONDS,
  VIDEO_MAX_TOTAL_SECONDS,
  type VideoTransition,
} from './slide-timing.ts'

const paces = {
  fast: { wordsPerSecond: 3.4, emptySeconds: 2.5, word: 'schnellem' },
  balanced: { wordsPerSecond: 2.7, emptySeconds: 2.5, word: 'ausgewogenem' },
  slow: { wordsPerSecond: 2.15, emptySeconds: 3, word: 'ruhigem' },
}

export type ReadingPace = keyof typeof paces

/** A reason that can be shown in the user's language: a German text with places, and what stands in them. */
export interface ReasonCopy {
  key: string
  values: Record<string, string | number>
  capped?: boolean
}

export interface SlideSuggestion {
  reason: string
  reasonCopy: ReasonCopy
  wordCount: number
  warnings: string[]
}

export type SuggestedSlide<Slide> = Slide & {
  videoDurationSeconds: number
  videoTransition: VideoTransition
  videoSuggestion: SlideSuggestion
  videoTimingReason: string
  videoWordCount: number
  videoWarnings: string[]
}

/** The slides with a length each; what holds for the whole film stands beside them. */
export type VideoSuggestion<Slide> = SuggestedSlide<Slide>[] & {
  videoSuggestion: {
    pace: ReadingPace
    transition: VideoTransition
    totalSeconds: number
    warnings: string[]
  }
  totalDurationSeconds: number
  warnings: string[]
}

export function buildVideoSuggestion<Slide extends object>(
  slides: readonly Slide[],
  { pace = 'balanced', transition }: { pace?: ReadingPace; transition?: unknown } = {},
): VideoSuggestion<Slide> {
  if (!Array.isArray(slides) || slides.length === 0) {
    throw new AppError('Für den Videovorschlag werden Slides benötigt.')
  }
  if (!Object.hasOwn(paces, pace)) {
    throw new AppError('Das Tempo muss „fast“, „balanced“ oder „slow“ sein.')
  }
  const into = normalizeVideoTransition(transition)
  const timings = slides.map((slide: Slide) => proposedTiming(visibleText(slide), pace))
  const totalSeconds = timings.reduce((total, { seconds }) => total + seconds, 0)
  const totalWarnings = totalSeconds > VIDEO_MAX_TOTAL_SECONDS ? [totalWarning(totalSeconds)] : []

  const suggested = slides.map((slide: Slide, index): SuggestedSlide<Slide> => {
    const { words, seconds, isCapped } = timings[index] as ProposedTiming
    const reasonCopy = proposalReasonCopy(words, seconds, pace, isCapped)
    const reason = germanReason(reasonCopy)
    const warnings = [
      ...(isCapped ? ['Der Text ist sehr lang; bitte vor dem Veröffentlichen prüfen.'] : []),
      ...totalWarnings,
    ]
    return {
      ...slide,
      videoDurationSeconds: seconds,
      videoTransition: index === slides.length - 1 ? 'cut' : into,
      videoSuggestion: { reason, reasonCopy, wordCount: words, warnings },
      videoTimingReason: reason,
      videoWordCount: words,
      videoWarnings: warnings,
    }
  })
  const summary = { pace, transition: into, totalSeconds, warnings: totalWarnings }
  // Not enumerable: whoever copies or stores the list gets the slides alone.
  return Object.defineProperties(suggested, {
    videoSuggestion: { value: summary },
    totalDurationSeconds: { value: totalSeconds },
    warnings: { value: totalWarnings },
  }) as VideoSuggestion<Slide>
}

interface ProposedTiming {
  words: number
  seconds: number
  /** The text would need more time than a slide can have. */
  isCapped: boolean
}

function proposedTiming(text: string, pace: ReadingPace): ProposedTiming {
  const words = countVisibleVideoWords(text)
  const { wordsPerSecond, emptySeconds } = paces[pace]
  if (words === 0) return { words, seconds: emptySeconds, isCapped: false }
  const needed = 1.5 + words / wordsPerSecond
  const rounded = Math.round(needed / VIDEO_DURATION_STEP_SECONDS) * VIDEO_DURATION_STEP_SECONDS
  return {
    words,
    seconds: clamp(rounded, VIDEO_DURATION_MIN_SECONDS, VIDEO_DURATION_MAX_SECONDS),
    isCapped: needed > VIDEO_DURATION_MAX_SECONDS,
  }
}

export function proposalReasonCopy(
  words: number,
  seconds: number,
  pace: ReadingPace,
  capped: boolean,
): ReasonCopy {
  if (words === 0)
    return { key: 'Kein sichtbarer Text: {seconds} Sekunden für das Bild.', values: { seconds } }
  return {
    key: '{density} mit {words} {wordLabel}: {seconds} Sekunden bei {pace} Tempo.',
    values: {
      density: words <= 8 ? 'Kurzer Text' : words <= 30 ? 'Mitteldichter Text' : 'Dichter Text',
      words,
      wordLabel: words === 1 ? 'Wort' : 'Wörtern',
      seconds,
      pace: paces[pace].word,
    },
    capped,
  }
}

function germanReason({ key, values, capped }: ReasonCopy): string {
  const text = key.replace(/\{(\w+)\}/g, (_place, name: string) =>
    name === 'seconds' ? germanSeconds(Number(values.seconds)) : String(values[name]),
  )
  return capped ? `${text} Die maximale Slide-Dauer ist erreicht; der Text wird nicht gekürzt.` : text
}

function totalWarning(seconds: number): string {
  return `Gesamtdauer ${germanSeconds(seconds)} Sekunden überschreitet das Limit von ${VIDEO_MAX_TOTAL_SECONDS} Sekunden.`
}

/** Made on first use: that takes 40 ms, and every start reads this file. */
let oneDecimal: Intl.NumberFormat | undefined

function germanSeconds(seconds: number): string {
  oneDecimal ??= new Intl.NumberFormat('de-DE', { minimumFractionDigits: 1, maximumFractionDigits: 1 })
  return oneDecimal.format(seconds)
}

/** What can be read on a slide, in reading order. */
function visibleText(slide: object): string {
  const { title, body, layers, design } = recordOf(slide)
  const { titleVisible, titleOpacity, bodyVisible, bodyOpacity } = recordOf(design)
  return [
    visiblePiece(title, titleVisible, titleOpacity),
    visiblePiece(body, bodyVisible, bodyOpacity),
    ...listOf(layers)
      .filter((layer) => isRecord(layer) && layer.type === 'text')
      .map(recordOf)
      .map(({ text, visible, opacity }) => visiblePiece(text, visible, opacity)),
  ]
    .filter(Boolean)
    .join(' ')
}

function visiblePiece(text: unknown, visible: unknown, opacity: unknown): string {
  const strength = opacity === undefined || opacity === null || opacity === '' ? 1 : Number(opacity)
  const isHidden = visible === false || strength <= 0
  return isHidden ? '' : withoutMarkdown(text)
}

/** The words that remain when somebody reads a Markdown text aloud. */
function withoutMarkdown(value: unknown): string {
  return textForm(value)
    .replace(/```[\s\S]*?```/g, ' ')
    .replace(/!\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/\[([^\]]+)\]\([^)]*\)/g, '$1')
    .replace(/<[^>]*>/g, ' ')
    .replace(/`([^`]*)`/g, '$1')
    .replace(/(^|\s)[>#]+(?=\s)/g, '$1')
    .replace(/(^|\s)(?:[-*+]|\d+[.)])\s/g, '$1')
    .replace(/[*_~]/g, ' ')
    .replace(/https?:\/\/\S+/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
}

let segmenter: Intl.Segmenter | undefined

export function countVisibleVideoWords(text: unknown): number {
  const plain = withoutMarkdown(text)
  if (plain === '') return 0
  segmenter ??= new Intl.Segmenter(undefined, { granularity: 'word' })
  let words = 0
  for (const { isWordLike } of segmenter.segment(plain)) if (isWordLike) words += 1
  return words
}

export { countVisibleVideoWords as countUnicodeWords }
