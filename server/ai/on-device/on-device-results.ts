import { AppError } from '../../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord, listOf, recordOf } from '../../../src/models/core/json.ts'
import { endingWords } from '../../../src/models/core/sentence-ends.ts'
import { textForm } from '../../../src/models/core/text.ts'

// What the Mac's own recognition gives, in the form that the rest of the service works with.

/** Fractions of the picture, from its top left corner. */
interface Box {
  x: number
  y: number
  w: number
  h: number
}

interface OcrLine {
  text: string
  box: Box
  /** 0 to 1. */
  confidence: number
  /** How many. */
  words: number
  fontSizePx: number
  angle: number
  colors: JsonRecord | null
}

/** Lines that belong together. */
interface TextBlock {
  text: string
  box: Box
  zone: 'top' | 'middle' | 'bottom'
  align: 'left' | 'center' | 'right'
  fontSizePx: number
  colors: JsonRecord | null
  lineCount: number
}

export interface ReadSlide {
  ok: true
  path: string
  width: number
  height: number
  text: string
  lines: OcrLine[]
  blocks: TextBlock[]
  wordCount: number
  meanConfidence: number
  /** Too much or too twisted to be told in plain lines. */
  complex: boolean
  ms: number
}

export type OcrSlide = ReadSlide | { ok: false; code: string; path: string | null }

const maxPlainLines = 14
const minConfidence = 0.8
/** The width of an average character, in font sizes. */
const emPerCharacter = 0.5

export function normalizeOcrSlide(slide: unknown): OcrSlide {
  const raw = recordOf(slide)
  const path = textForm(raw.path)
  if (raw.ok !== true) return { ok: false, code: textForm(raw.code) || 'failed', path: path || null }
  const width = Number(raw.width) || 1080
  const height = Number(raw.height) || 1350
  const lines = listOf(raw.lines).map((line) => readLine(line, width, height))
  const confidences = lines.reduce((sum, { confidence }) => sum + confidence, 0)
  return {
    ok: true,
    path,
    width,
    height,
    text: lines.map(({ text }) => text).join('\n'),
    lines,
    blocks: textBlocks(lines, width, height),
    wordCount: Number(raw.wordCount) || 0,
    meanConfidence: lines.length ? confidences / lines.length : 0,
    complex: lines.length > maxPlainLines || raw.rotated === true,
    ms: Number(raw.ms) || 0,
  }
}

function readLine(value: unknown, width: number, height: number): OcrLine {
  const raw = recordOf(value)
  const { box, colors } = raw
  if (!isRecord(box)) throw new AppError('A recognised line has no place on its slide.')
  const line = {
    text: textForm(raw.text),
    box: { x: Number(box.x), y: Number(box.y), w: Number(box.w), h: Number(box.h) },
  }
  return {
    ...line,
    confidence: Number(raw.confidence) || 0,
    words: Number(raw.words) || 0,
    fontSizePx: fontSizeOf(line, width, height),
    angle: Number(raw.angle) || 0,
    colors: isRecord(colors) ? colors : null,
  }
}

type PlacedText = Pick<OcrLine, 'text' | 'box'>

/** The font size that the width of a line speaks for. */
function sizeByWidth({ text, box }: PlacedText, width: number): number {
  const characters = [...text].length
  return characters ? (box.w * width) / characters / emPerCharacter : 0
}

function fontSizeOf(line: PlacedText, width: number, height: number): number {
  const byHeight = line.box.h * height
  const byWidth = sizeByWidth(line, width)
  if (byHeight === 0) return Math.round(byWidth)
  const saysLittle = byWidth === 0 || [...line.text].length < 3
  return Math.round(saysLittle ? byHeight : Math.sqrt(byHeight * byWidth))
}

export function textBlocks(lines: readonly OcrLine[], width: number, height: number): TextBlock[] {
  const groups: OcrLine[][] = []
  for (const line of lines) {
    const group = groups.at(-1)
    const previous = group?.at(-1)
    if (group && previous && continues(previous.box, line.box)) group.push(line)
    else groups.push([line])
  }
  return groups.map((group) => textBlock(group, width, height))
}

function continues(previous: Box, next: Box): boolean {
  const gap = next.y - (previous.y + previous.h)
  return (
    gap >= -0.3 * previous.h &&
    gap <= 0.9 * previous.h &&
    Math.abs(next.h - previous.h) <= 0.35 * previous.h &&
    next.x < previous.x + previous.w &&
    previous.x < next.x + next.w
  )
}

function textBlock(lines: OcrLine[], width: number, height: number): TextBlock {
  const boxes = lines.map(({ box }) => box)
  const x = Math.min(...boxes.map((box) => box.x))
  const y = Math.min(...boxes.map((box) => box.y))
  const box = {
    x,
    y,
    w: Math.max(...boxes.map((each) => each.x + each.w)) - x,
    h: Math.max(...boxes.map((each) => each.y + each.h)) - y,
  }
  const centre = box.y + box.h / 2
  const byWidth = lines
    .filter(({ text }) => [...text].length >= 3)
    .map((line) => sizeByWidth(line, width))
    .sort((a, b) => a - b)
  const middle = byWidth[Math.floor(byWidth.length / 2)]
  const byHeight = Math.min(...boxes.map(({ h }) => h)) * height
  return {
    text: lines.map(({ text }) => text).join('\n'),
    box,
    zone: centre < 0.34 ? 'top' : centre < 0.66 ? 'middle' : 'bottom',
    align: alignOf(boxes),
    fontSizePx: Math.round(middle === undefined ? byHeight : Math.sqrt(byHeight * middle)),
    colors: lines[0]?.colors ?? null,
    lineCount: lines.length,
  }
}

/** The edge that the lines share best; centred where nothing speaks for a side. */
function alignOf(boxes: Box[]): TextBlock['align'] {
  const spread = (edge: (box: Box) => number) => {
    const values = boxes.map(edge)
    return Math.max(...values) - Math.min(...values)
  }
  const center = spread(({ x, w }) => x + w / 2)
  const left = spread(({ x }) => x)
  const right = spread(({ x, w }) => x + w)
  if (boxes.length < 2 || (center <= left && center <= right)) return 'center'
  return left <= right ? 'left' : 'right'
}

/** One text per slide, or null when a model had better look at the pictures itself. */
export function confidentSlideTexts(slides: readonly OcrSlide[]): string[] | null {
  const read = slides.filter((slide) => slide.ok)
  const isSure = ({ complex, lines, meanConfidence }: ReadSlide) =>
    !complex && (lines.length === 0 || meanConfidence >= minConfidence)
  const accepted =
    read.length === slides.length && read.every(isSure) && read.some(({ lines }) => lines.length > 0)
  return accepted ? read.map(({ text }) => text) : null
}

/** Words that a viewer notices: not the small print of a photo. */
export function overlayWords(slide: OcrSlide): number {
  if (!slide.ok) return 0
  return slide.lines
    .filter(({ box, confidence }) => box.h >= 0.03 && confidence >= 0.5)
    .reduce((sum, { words }) => sum + words, 0)
}

export interface SpokenWord {
  text: string
  /** In seconds. */
  start: number
  end: number
}

export interface CaptionSegment extends SpokenWord {
  /** From 1. */
  index: number
}

const maxPause = 0.6
/** How far the last word of a sentence may run over, so that it doesn't stand alone. */
const closingSlack = 10

/** Cuts spoken words into lines that can be read along. */
export function captionSegments(words: readonly SpokenWord[], maxCharacters = 32): CaptionSegment[] {
  const spoken = words
    .map((word) => ({ ...word, text: word.text.trim() }))
    .filter(({ text, start, end }) => text && Number.isFinite(start) && Number.isFinite(end))
  const ends = endingWords(spoken.map(({ text }) => text))
  const segments: SpokenWord[] = []
  for (const [position, word] of spoken.entries()) {
    const open = segments.at(-1)
    const closes = ends[position] || position === spoken.length - 1
    const limit = maxCharacters + (closes ? closingSlack : 0)
    const joined = `${open?.text} ${word.text}`
    if (open && word.start - open.end <= maxPause && !ends[position - 1] && joined.length <= limit) {
      open.text = joined
      open.end = word.end
    } else {
      segments.push({ ...word })
    }
  }
  return segments.map(({ text, start, end }, index) => ({ index: index + 1, start, end, text }))
}

export function toSrt(segments: readonly CaptionSegment[]): string {
  return segments
    .map(({ index, start, end, text }) => `${index}\n${srtTime(start)} --> ${srtTime(end)}\n${text}\n`)
    .join('\n')
}

function srtTime(seconds: number): string {
  const ms = Math.max(0, Math.round(seconds * 1000))
  const digits = (value: number, length = 2) => String(Math.floor(value)).padStart(length, '0')
  const clock = [ms / 3_600_000, (ms / 60_000) % 60, (ms / 1000) % 60].map((part) => digits(part))
  return `${clock.join(':')},${digits(ms % 1000, 3)}`
}
