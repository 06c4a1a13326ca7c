import { graphemesOf } from '../core/graphemes.ts'
import { spokenLanguage, syllablesOf } from './hyphenation.ts'
import { plainText } from './text-spans.ts'

/** Measures text: a canvas context, or an estimate of widths where there is no canvas. */
export interface MeasureContext {
  font: string
  letterSpacing?: string
  /** Of the slideshow whose texts are measured: its long words break by the rules of this language. */
  textLanguage?: string
  measureText(text: string): {
    width: number
    fontBoundingBoxAscent?: number
    fontBoundingBoxDescent?: number
  }
}

export interface TextFit {
  /** Pixels of the 1080-wide canvas. */
  size: number
  /** Visible text, without colour markup. */
  lines: string[]
  /** True when not even the smallest size fits. */
  overflows: boolean
}

/** Slide texts shrink down to the smallest size; the editor offers sizes of the whole range. */
export const FONT_SIZE_RANGE = Object.freeze({ min: 8, max: 160 })

const LARGEST_SIZE = 2000
const SMALLEST_SIZE = 2
const SIZE_STEP = 2

/** Widths don't grow quite evenly with the font size. */
const ROUNDING_OF_WIDTHS = 1.02
/** Long words may shrink the text to this share of its size before they are broken instead. */
const SMALLEST_SHARE_FOR_WHOLE_WORDS = 0.7

export function fontDescription(weight: number | string, size: number, family: string): string {
  return `${weight} ${size}px ${family}`
}

export function setCanvasLetterSpacing(ctx: MeasureContext, px: number): void {
  const spacing = `${Math.round(px * 100) / 100}px`
  if (spacing === '0px' && !ctx.letterSpacing) return
  try {
    ctx.letterSpacing = spacing
  } catch {
    // Drawn without spacing.
  }
}

/*
 * Wrapping
 */

/** A part of a word after which a line may end. `ending` is what is then written at the line's end. */
interface WordPart {
  text: string
  ending: string
}

/**
 * Everything but the spaces that hold two words together, and those that French writes before a mark and inside quotes:
 * no line begins with a question mark. German quotes point the other way, and have none.
 */
const BREAKING_SPACE =
  /(?<!(?:^|\s)«|[^\S\u00a0\u2007\u202f])[^\S\u00a0\u2007\u202f]+(?![!?:;]|»(?![\p{L}\p{N}])|[^\S\u00a0\u2007\u202f])/u

const SOFT_HYPHEN = '\u00ad'
const MAY_BREAK_INSIDE = /[-\u2010\u2013\u2014/\u00ad\u0e00-\u0eff\u1000-\u109f\u1780-\u17ff\u2e80-\uffef]/

/** After a hyphen, dash or slash with a whole word on each side, where the whole doesn't fit on one line. */
const AFTER_HYPHEN = /(?<=\p{L}{2}[-\u2010\u2013/])(?=\p{L}{3})|(?<=\u2014)(?=.)/u

// Beside emoji and characters of scripts without spaces, except where marks belong to their neighbour.
const WITHOUT_SPACES =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Extended_Pictographic}\p{Regional_Indicator}ー、。，．！？：；」』）】〉》…]/u
const NEVER_FIRST_IN_LINE = /^[\p{Pe}\p{Pf}\p{Po}©®™ー々〜～…ぁぃぅぇぉっゃゅょァィゥェォッャュョ]/u
const NEVER_LAST_IN_LINE = /[\p{Ps}\p{Pi}]$/u
const SPOKEN_WORDS_JOINED = /[\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]/u

function splitJoinedWords(text: string): string[] {
  if (SPOKEN_WORDS_JOINED.test(text)) {
    const words = new Intl.Segmenter(undefined, { granularity: 'word' }).segment(text)
    return Array.from(words, ({ segment }) => segment)
  }
  if (!WITHOUT_SPACES.test(text)) return [text]
  const parts: string[] = []
  for (const { segment: character } of graphemesOf(text)) {
    const last = parts.at(-1)
    const mayBreak =
      last !== undefined &&
      (WITHOUT_SPACES.test(character) || WITHOUT_SPACES.test(last)) &&
      !NEVER_FIRST_IN_LINE.test(character) &&
      !NEVER_LAST_IN_LINE.test(last)
    if (last === undefined || mayBreak) parts.push(character)
    else parts[parts.length - 1] = last + character
  }
  return parts
}

function wordParts(word: string): WordPart[] {
  if (!MAY_BREAK_INSIDE.test(word)) return [{ text: word, ending: '' }]
  const pieces = word.split(SOFT_HYPHEN)
  return pieces.flatMap((piece, index) => {
    const parts = piece
      .split(AFTER_HYPHEN)
      .flatMap(splitJoinedWords)
      .map((text) => ({ text, ending: '' }))
    if (index < pieces.length - 1) parts.at(-1)!.ending = '-'
    return parts
  })
}

/** Whatever is longer is no word: it is cut anywhere. German laws and captains have up to 80 letters. */
const LONGEST_WORD = 80
const IS_WORD = /[\p{L}\p{N}]/u
const HANGUL = /\p{Script=Hangul}/u

/** Makes smaller parts of one that is wider than a line, or answers nothing where that would tear a word. */
function splitPart(ctx: MeasureContext, part: WordPart, text: string): WordPart[] | null {
  const isWord = IS_WORD.test(part.text) && !HANGUL.test(part.text) && part.text.length <= LONGEST_WORD
  const pieces = isWord
    ? syllablesOf(part.text, text, spokenLanguage(ctx))
    : Array.from(graphemesOf(part.text), ({ segment }) => segment)
  if (pieces.length < 2) return null
  return pieces.map((piece, index) => ({
    text: piece,
    ending: index === pieces.length - 1 ? part.ending : isWord ? '-' : '',
  }))
}

export interface WrapStats {
  /** A word was wider than a line. */
  cut: boolean
  /** How wide the widest such word is. */
  cutWidth?: number
  /** How many lines end inside such words. */
  breaks?: number
  /** A word could not be broken, so it sticks out. */
  sticksOut?: boolean
}

/** Wraps the visible text and notes in `stats` what happened to long words. */
export function wrapLines(ctx: MeasureContext, text: unknown, width: number, stats?: WrapStats): string[] {
  const visible = plainText(text)
  const wrapped: string[] = []
  const widthOf = (line: string) => ctx.measureText(line).width

  /** How many parts fit on a line behind what it begins with. */
  function countFitting(beginning: string, parts: readonly WordPart[], from: number): number {
    const fits = (count: number) => {
      const line = parts.slice(from, from + count)
      return widthOf(beginning + line.map((part) => part.text).join('') + line.at(-1)!.ending) <= width
    }
    const most = parts.length - from
    let low = 0
    let high = 1
    while (fits(high)) {
      if (high === most) return most
      low = high
      high = Math.min(high * 2, most)
    }
    while (high - low > 1) {
      const middle = (low + high) >> 1
      if (fits(middle)) low = middle
      else high = middle
    }
    return low
  }

  /** Breaks a word that doesn't fit behind a line; answers the line that it ends on. */
  function breakWord(word: string, line: string): string {
    if (line && AFTER_HYPHEN.test(word) && widthOf(word) <= width) {
      wrapped.push(line)
      return word.replaceAll(SOFT_HYPHEN, '')
    }
    let parts = wordParts(word)
    let from = 0
    let isSplit = AFTER_HYPHEN.test(word)
    let beginning = line && `${line} `
    while (from < parts.length) {
      const count = countFitting(beginning, parts, from)
      const fitting = parts.slice(from, from + count)
      const withFitting = beginning + fitting.map((part) => part.text).join('')
      from += count
      if (from === parts.length) return withFitting
      if (count > 0 || beginning) {
        wrapped.push(count > 0 ? withFitting + fitting.at(-1)!.ending : line)
        if (stats && isSplit) stats.breaks = (stats.breaks ?? 0) + 1
        beginning = ''
        continue
      }
      const part = parts[from]!
      if (stats) {
        stats.cut = true
        stats.cutWidth = Math.max(stats.cutWidth ?? 0, widthOf(part.text))
      }
      const smaller = splitPart(ctx, part, visible)
      if (smaller) {
        parts = [...smaller, ...parts.slice(from + 1)]
        from = 0
        isSplit = true
        continue
      }
      if (stats) stats.sticksOut = true
      from++
      if (from === parts.length) return part.text
      wrapped.push(part.text + part.ending)
    }
    return ''
  }

  for (const paragraph of visible.split('\n')) {
    let line = ''
    for (const word of paragraph.split(BREAKING_SPACE).filter(Boolean)) {
      const joined = (line && `${line} `) + word.replaceAll(SOFT_HYPHEN, '')
      line = widthOf(joined) <= width ? joined : breakWord(word, line)
    }
    wrapped.push(line)
  }
  return wrapped
}

export function lines(ctx: MeasureContext, text: unknown, width: number): string[] {
  return wrapLines(ctx, text, width)
}

/*
 * Fitting
 */

/** The sizes to try, in this order. Those below the smallest preferred size are the last resort. */
export function fitCandidates(maxSize: number, minSize: number): { sizes: number[]; preferred: number } {
  const largest = Math.min(maxSize, LARGEST_SIZE)
  const floor = Math.max(SMALLEST_SIZE, Math.min(minSize, largest))
  const sizes = [largest]
  let size = largest - SIZE_STEP
  for (; size >= floor; size -= SIZE_STEP) sizes.push(size)
  const preferred = sizes.length
  while (size > SMALLEST_SIZE) {
    size = Math.max(SMALLEST_SIZE, size - SIZE_STEP)
    sizes.push(size)
  }
  return { sizes, preferred }
}

interface FitRequest {
  text: string
  width: number
  maxSize: number
  minSize: number
  weight: number | string
  family: string
  maxHeight: number
  leading: number
  letterSpacing: number
}

interface Wrapping extends WrapStats {
  lines: string[]
  fits: boolean
}

/**
 * The first size whose lines fit the height; up to 30 % smaller when that breaks fewer words.
 * Wrapping is slow, so each size is wrapped at most once and most are never tried.
 */
function searchFittedText(ctx: MeasureContext, request: FitRequest): TextFit {
  const { sizes, preferred } = fitCandidates(request.maxSize, request.minSize)
  const tried = new Map<number, Wrapping>()

  function setSize(index: number): void {
    ctx.font = fontDescription(request.weight, sizes[index]!, request.family)
    if (request.letterSpacing) setCanvasLetterSpacing(ctx, request.letterSpacing * sizes[index]!)
  }

  function wrapAt(index: number): Wrapping {
    const known = tried.get(index)
    if (known) return known
    setSize(index)
    const stats: WrapStats = { cut: false }
    const wrapped = wrapLines(ctx, request.text, request.width, stats)
    const height = wrapped.length * sizes[index]! * (1 + request.leading)
    const wrapping = { ...stats, lines: wrapped, fits: height <= request.maxHeight && !stats.sticksOut }
    tried.set(index, wrapping)
    return wrapping
  }

  function finish(index: number, overflows: boolean): TextFit {
    const { lines } = wrapAt(index)
    setSize(index)
    if (request.letterSpacing) setCanvasLetterSpacing(ctx, 0)
    return { size: overflows ? SMALLEST_SIZE : sizes[index]!, lines, overflows }
  }

  /** A broken word alone fills at least its width in lines, which rules out sizes without wrapping them. */
  function largestSizeFor(cutWidth: number, size: number): number {
    const { width, maxHeight, leading } = request
    return Math.sqrt((maxHeight * width * size) / (cutWidth * (1 + leading))) * ROUNDING_OF_WIDTHS
  }

  const last = sizes.length - 1
  // While words are broken, a smaller size may need more lines: one is tried after the other.
  let chosen = 0
  while (chosen < last && wrapAt(chosen).cut && !wrapAt(chosen).fits) {
    const largest = largestSizeFor(wrapAt(chosen).cutWidth!, sizes[chosen]!)
    do chosen++
    while (chosen < last && sizes[chosen]! > largest)
  }
  if (!wrapAt(chosen).fits) {
    if (!wrapAt(last).fits) return finish(last, true)
    let low = chosen + 1
    let high = last
    while (low < high) {
      const middle = (low + high) >> 1
      if (wrapAt(middle).fits) high = middle
      else low = middle + 1
    }
    chosen = low
  }

  let best = chosen
  const smallest = sizes[chosen]! * SMALLEST_SHARE_FOR_WHOLE_WORDS
  const breaksAt = (index: number) => wrapAt(index).breaks ?? 0
  for (let index = chosen + 1; index < preferred && sizes[index]! >= smallest; index++) {
    if (breaksAt(best) === 0) break
    if (wrapAt(index).fits && breaksAt(index) < breaksAt(best)) best = index
  }
  return finish(best, false)
}

/*
 * Remembered fits. A page asks for the same fits at every repaint; its widths change only when a
 * font finishes loading, and the page says so.
 */

export interface FitMemory {
  /** Whether widths of this context stay the same until the fits are forgotten. */
  covers(ctx: MeasureContext): boolean
  /** False while a stand-in is measured because the font hasn't loaded. */
  isFontReady(weight: number | string, family: string): boolean
}

const FIT_CACHE_LIMIT = 600
const rememberedFits = new Map<string, TextFit & { font: string }>()
let memory: FitMemory | undefined

export function rememberFits(pageMemory: FitMemory): void {
  memory = pageMemory
}

export function forgetFits(): void {
  rememberedFits.clear()
}

function memoKey(ctx: MeasureContext, request: FitRequest): string | undefined {
  const { text, width, maxSize, minSize, weight, family, maxHeight, leading, letterSpacing } = request
  const ordinary = [width, maxSize, minSize, maxHeight, leading].every(Number.isFinite)
  if (!ordinary) return undefined
  const language = spokenLanguage(ctx)
  const parts = [language, text, width, maxSize, minSize, weight, family, maxHeight, leading]
  return (letterSpacing ? [...parts, letterSpacing] : parts).join('\u0001')
}

/**
 * The largest size at which a text fits its frame, with its lines. `leading` is the line height
 * minus 1, `letterSpacing` in em. The context keeps the font of the returned lines.
 */
export function fittedText(
  ctx: MeasureContext,
  text: string,
  width: number,
  maxSize: number,
  minSize: number,
  weight: number | string,
  family: string,
  maxHeight: number,
  leading = 0.12,
  letterSpacing = 0,
): TextFit {
  const spacing = Number.isFinite(letterSpacing) ? letterSpacing : 0
  const request = {
    text,
    width,
    maxSize,
    minSize,
    weight,
    family,
    maxHeight,
    leading,
    letterSpacing: spacing,
  }
  const key = memory?.covers(ctx) ? memoKey(ctx, request) : undefined
  if (!memory || !key) return searchFittedText(ctx, request)

  const known = rememberedFits.get(key)
  if (known) {
    rememberedFits.delete(key)
    rememberedFits.set(key, known)
    ctx.font = known.font
    return { size: known.size, lines: [...known.lines], overflows: known.overflows }
  }
  const fit = searchFittedText(ctx, request)
  if (memory.isFontReady(weight, family)) {
    rememberedFits.set(key, { ...fit, lines: [...fit.lines], font: ctx.font })
    if (rememberedFits.size > FIT_CACHE_LIMIT) rememberedFits.delete(rememberedFits.keys().next().value!)
  }
  return fit
}
