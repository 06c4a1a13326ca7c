import { endingWords } from '../../core/sentence-ends.ts'
import { isNotesHeader } from '../../slide/notes-header.ts'
import type { Slide } from '../../slide/slide-types.ts'
import { plainText } from '../../slide/text-spans.ts'
import type { CaptionWord } from '../video-project.ts'
import { isSpaceless, phrasesOf } from './spaceless-phrases.ts'

export const READING_WPM = 180
export const MIN_CAPTION_MS = 600
/** How long a newly spoken word takes to pop in. */
export const MIN_WORD_MS = 120

type Word = string | Pick<CaptionWord, 'text'>

const textOf = (word: Word): string => (typeof word === 'string' ? word : word.text)

export const joinWords = (words: readonly Word[]): string => words.map(textOf).join(' ')

/** What can be read aloud: without colours, markup and web addresses, and with spaces between Japanese phrases. */
export const captionText = (value: unknown): string =>
  unphrasedText(value).split(' ').flatMap(phrasesOf).join(' ')

function unphrasedText(value: unknown): string {
  return plainText(value)
    .replace(/```[\s\S]*?```/g, ' ')
    .replace(/!\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/\[([^\]]+)\]\([^)]*\)/g, '$1')
    .replace(/<[a-z/!][^>]*>/gi, ' ')
    .replace(/[*_~`#>]/g, ' ')
    .replace(/https?:\/\/\S+/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
}

export const splitWords = (value: unknown): string[] => captionText(value).split(' ').filter(Boolean)

/** The texts that a slide shows, in reading order. */
export function slideCaptionText(
  slide: Partial<Slide> | null | undefined,
  { read = captionText, withHeader = false } = {},
): string {
  const { title, body, design, layers = [] } = slide ?? {}
  const texts = [
    design?.titleVisible === false ? '' : title,
    design?.bodyVisible === false ? '' : body,
    ...layers.map((layer) =>
      layer.type === 'text' && layer.visible !== false && (withHeader || !isNotesHeader(layer))
        ? layer.text
        : '',
    ),
  ]
  return texts.map(read).filter(Boolean).join(' ')
}

/** The texts of a slideshow, as a recording may read them out. */
export const spokenText = (slides: readonly unknown[]): string =>
  slides
    .map((slide) => slideCaptionText(slide as Partial<Slide>))
    .join(' ')
    .slice(0, 3000)

/** The same as earlier versions captioned it, without phrases, and with the header of a page of notes. */
export const unphrasedSlideText = (slide: Partial<Slide> | null | undefined): string =>
  slideCaptionText(slide, { read: unphrasedText, withHeader: true })

/** The word that a line is about: the longest number, else the longest word; -1 without one. */
export function keywordIndex(words: readonly Word[]): number {
  const scores = words.map((word) => {
    if (isSpaceless(textOf(word))) return 0
    const letters = textOf(word).replace(/[^\p{L}\p{N}%€$]/gu, '')
    if (/[0-9]/.test(letters)) return 100 + letters.length
    return letters.length >= 6 ? letters.length : 0
  })
  const best = Math.max(0, ...scores)
  return best > 0 ? scores.indexOf(best) : -1
}

/** Long enough to read that many words. */
export function readingMs(words: number): number {
  return Math.max(MIN_CAPTION_MS, Math.round((words * 60_000) / READING_WPM))
}

/** Spreads words over a time, long ones longer. */
export function timeWords(texts: readonly string[], startMs: number, endMs: number): CaptionWord[] {
  const pieces = spread(
    texts.map((text) => Math.max(2, text.length) + 1),
    startMs,
    endMs,
  )
  return texts.map((text, i) => ({ text, ...pieces[i]! }))
}

/** Cuts a time into pieces by weight, without gaps. */
export function spread(
  weights: readonly number[],
  startMs: number,
  endMs: number,
): { startMs: number; endMs: number }[] {
  const total = weights.reduce((sum, weight) => sum + weight, 0) || 1
  let passed = 0
  let start = startMs
  return weights.map((weight, i) => {
    passed += weight
    const end = i === weights.length - 1 ? endMs : Math.round(startMs + ((endMs - startMs) * passed) / total)
    const piece = { startMs: start, endMs: end }
    start = end
    return piece
  })
}

/** Cuts words into lines. A line ends with its sentence or a Japanese phrase, and no last word stands alone. */
export function chunkWords<W extends Word>(words: readonly W[], wordsPerLine: number): W[][] {
  const size = Math.max(1, Math.floor(Number(wordsPerLine) || 0))
  const ends = endingWords(words.map(textOf))
  const lines: W[][] = []
  let sentence: W[] = []
  const close = () => {
    const pieces: W[][] = []
    for (let i = 0; i < sentence.length; i += size) pieces.push(sentence.slice(i, i + size))
    if (size > 1 && pieces.length > 1 && pieces.at(-1)!.length === 1) {
      const [lonely] = pieces.pop()!
      pieces.at(-1)!.push(lonely!)
    }
    lines.push(...pieces)
    sentence = []
  }
  for (const [index, word] of words.entries()) {
    sentence.push(word)
    if (isSpaceless(textOf(word)) || ends[index]) close()
  }
  close()
  return lines
}
