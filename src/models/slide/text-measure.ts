import { clipText } from '../core/clip-text.ts'
import { plainText } from './text-spans.ts'

/** Measures text: a canvas context, or an estimate of widths where there is no canvas. */
export interface MeasureContext {
  font: string
  letterSpacing?: string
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
/** A word may shrink the text to this share of its size before it is broken instead. */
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

/** Joined emoji are the longest characters; looking no further keeps endless words fast. */
const LONGEST_CHARACTER = 40
/** Below it lie the letters, digits and marks that never join the character before them. */
const FIRST_JOINING_CODE = 0x300

/** How many code units of a word fit the width: all of them, or whole characters; 0 when two are too many. */
function fittingLength(ctx: MeasureContext, word: string, width: number): number {
  const fits = (length: number) => ctx.measureText(word.slice(0, length)).width <= width
  if (word.length < 2) return fits(word.length) ? word.length : 0
  let low = 0
  let high = 2
  while (fits(high)) {
    if (high === word.length) return high
    low = high
    high = Math.min(high * 2, word.length)
  }
  while (high - low > 1 && high > 2) {
    const middle = (low + high) >> 1
    if (fits(middle)) low = middle
    else high = middle
  }
  return breakBefore(word, low)
}

/** Marks, closing brackets and small kana belong to the letter before them. */
const NEVER_FIRST_IN_LINE = /[\p{Pe}\p{Pf}\p{Po}ー々ぁぃぅぇぉっゃゅょァィゥェォッャュョ]/u

/** The last place up to a position where a long word may be broken. */
function breakBefore(word: string, position: number): number {
  const earliest = Math.max(1, position - 3)
  let place = position
  while (place > earliest && NEVER_FIRST_IN_LINE.test(word.charAt(place))) place--
  if (NEVER_FIRST_IN_LINE.test(word.charAt(place))) place = position
  if (word.charCodeAt(place) < FIRST_JOINING_CODE) return place
  return clipText(word.slice(0, place + LONGEST_CHARACTER), place).length
}

export interface WrapStats {
  /** A word was wider than a line. */
  cut: boolean
  /** How wide the widest such word is. */
  cutWidth?: number
  /** Not even two of its characters fit, so it sticks out. */
  sticksOut?: boolean
}

/** Wraps the visible text and notes in `stats` what happened to long words. */
export function wrapLines(ctx: MeasureContext, text: unknown, width: number, stats?: WrapStats): string[] {
  const wrapped: string[] = []
  for (const paragraph of plainText(text).split('\n')) {
    let line = ''
    for (const word of paragraph.trim().split(/\s+/)) {
      const joined = line ? `${line} ${word}` : word
      if (ctx.measureText(joined).width <= width) {
        line = joined
        continue
      }
      if (line) wrapped.push(line)
      let rest = word
      let length = fittingLength(ctx, rest, width)
      if (stats && length < rest.length) {
        stats.cut = true
        stats.cutWidth = Math.max(stats.cutWidth ?? 0, ctx.measureText(word).width)
      }
      while (length > 0 && length < rest.length) {
        wrapped.push(rest.slice(0, length))
        rest = rest.slice(length)
        length = fittingLength(ctx, rest, width)
      }
      if (stats && length === 0) stats.sticksOut = true
      line = rest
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
 * The first size whose lines fit the height; up to 30 % smaller when that keeps a long word whole.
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

  // A word that is far too wide stays broken: as in Japanese, where a whole sentence is one word.
  const { cut, cutWidth = 0 } = wrapAt(chosen)
  const canBeWhole = cutWidth * SMALLEST_SHARE_FOR_WHOLE_WORDS <= request.width * ROUNDING_OF_WIDTHS
  if (chosen < preferred && cut && canBeWhole) {
    const smallest = sizes[chosen]! * SMALLEST_SHARE_FOR_WHOLE_WORDS
    for (let index = chosen + 1; index < preferred && sizes[index]! >= smallest; index++) {
      const { fits, cut } = wrapAt(index)
      if (fits && !cut) return finish(index, false)
    }
  }
  return finish(chosen, false)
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

function memoKey(request: FitRequest): string | undefined {
  const { text, width, maxSize, minSize, weight, family, maxHeight, leading, letterSpacing } = request
  const ordinary = [width, maxSize, minSize, maxHeight, leading].every(Number.isFinite)
  if (!ordinary) return undefined
  const parts = [text, width, maxSize, minSize, weight, family, maxHeight, leading]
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
  const key = memory?.covers(ctx) ? memoKey(request) : undefined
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
