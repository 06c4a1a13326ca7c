import { type CaptionItem, makeId, type VideoProject } from '../video-project.ts'
import { captionText, chunkWords, joinWords, MIN_CAPTION_MS, splitWords, timeWords } from './caption-text.ts'
import { type ResolvedCaption, resolveCaptions } from './resolved-captions.ts'

const twoDigits = (value: number) => String(value).padStart(2, '0')

function stamp(time: number): string {
  const ms = Math.max(0, Math.round(time))
  const clock = [Math.floor(ms / 3_600_000), Math.floor(ms / 60_000) % 60, Math.floor(ms / 1000) % 60]
  return `${clock.map(twoDigits).join(':')},${String(ms % 1000).padStart(3, '0')}`
}

export function toSrt(captions: readonly ResolvedCaption[]): string {
  return captions
    .map(({ startMs, endMs, text }, i) => `${i + 1}\n${stamp(startMs)} --> ${stamp(endMs)}\n${text}\n`)
    .join('\n')
}

/** Whoever has captions beside the film may not want them in it, too. */
export const subtitleFile = (project: VideoProject): string | null =>
  (project.export.srt && toSrt(resolveCaptions(project))) || null

function readStamp(text = ''): number | null {
  const match = text.match(/(\d{1,3}):(\d{1,2}):(\d{1,2})[,.](\d{1,3})/)
  if (!match) return null
  const [hours, minutes, seconds] = match.slice(1, 4).map(Number) as [number, number, number]
  return ((hours * 60 + minutes) * 60 + seconds) * 1000 + Number(match[4]!.padEnd(3, '0'))
}

/** Signs as web pages write them, which programs that take subtitles from there leave in. */
const WEB_SIGNS: Readonly<Record<string, string>> = {
  '&amp;': '&',
  '&quot;': '"',
  '&lt;': '<',
  '&gt;': '>',
  '&#39;': "'",
  '&apos;': "'",
  '&nbsp;': ' ',
}

/** Programs part their lines in many ways: only the times tell where one begins. What can't be read is left out. */
export function parseSrt(text: string, { wordsPerLine = 0 }: { wordsPerLine?: number } = {}): CaptionItem[] {
  return text
    .replace(/\r{0,2}\n|\r/g, '\n')
    .split(/\n(?=(?:\d+ *\n)?.*:\d+[,.]\d+ *-->)/)
    .flatMap((block) => readBlock(block))
    .sort((first, second) => first.startMs - second.startMs)
    .flatMap((block, index, all) => cutIntoLines(beforeNext(block, all[index + 1]), wordsPerLine))
}

interface Block {
  startMs: number
  endMs: number
  words: string[]
}

function readBlock(block: string): Block[] {
  const [times = '', ...lines] = block.split('\n')
  const [startMs, endMs] = times.split('-->').map((piece) => readStamp(piece))
  if (typeof startMs !== 'number' || typeof endMs !== 'number' || endMs <= startMs) return []

  // Many files also say where on the picture a line stands: {\an8}.
  const [said = ''] = lines
    .join('\n')
    .trim()
    .split(/\n\s*\n/)
  const written = said.replace(/\{\\[^}]*\}/g, '').replace(/&[#\w]+;/g, (sign) => WEB_SIGNS[sign] ?? sign)
  const words = splitWords(captionText(written))
  return words.length > 0 ? [{ startMs, endMs, words }] : []
}

/**
 * YouTube leaves each line on the picture while the next one is spoken already. A film shows one at a time: cut into
 * shorter lines, the words of both would take turns.
 */
function beforeNext(block: Block, next: Block | undefined): Block {
  const isReadable = next && next.startMs - block.startMs >= MIN_CAPTION_MS
  return isReadable ? { ...block, endMs: Math.min(block.endMs, next.startMs) } : block
}

function cutIntoLines({ startMs: start, endMs: end, words }: Block, wordsPerLine: number): CaptionItem[] {
  let read = 0
  const timeAfter = (count: number) => Math.round(start + ((end - start) * count) / words.length)
  return (wordsPerLine ? chunkWords(words, wordsPerLine) : [words]).map((line): CaptionItem => {
    const startMs = timeAfter(read)
    read += line.length
    const endMs = timeAfter(read)
    return {
      id: makeId('cap'),
      anchor: 'audio',
      startMs,
      endMs,
      text: joinWords(line),
      words: timeWords(line, startMs, endMs),
    }
  })
}
