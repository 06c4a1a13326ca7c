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
  return clipText(word.slice(0, low + LONGEST_CHARACTER), low).length
}

export interface WrapStats {
  /** A word was wider than a line. */
  cut: boolean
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
      if (stats && length < rest.length) stats.cut = true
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

interface Wrapping {
  lines: string[]
  cut: boolean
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
    const wrapping = { lines: wrapped, cut: stats.cut, fits: height <= request.maxHeight && !stats.sticksOut }
    tried.set(index, wrapping)
    return wrapping
  }

  function finish(index: number, overflows: boolean): TextFit {
    const { lines } = wrapAt(index)
    setSize(index)
    if (request.letterSpacing) setCanvasLetterSpacing(ctx, 0)
    return { size: overflows ? SMALLEST_SIZE : sizes[index]!, lines, overflows }
  }

  const last = sizes.length - 1
  // While words are broken, a smaller size may need more lines: one is tried after the other.
  let chosen = 0
  while (chosen < last && wrapAt(chosen).cut && !wrapAt(chosen).fits) chosen++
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

  if (chosen < preferred && wrapAt(chosen).cut) {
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
