import { listOf, recordOf, recordsOf } from '../../core/json.ts'
import { textForm } from '../../core/text.ts'
import type { Slide } from '../../slide/slide-types.ts'
import { type CaptionItem, type CaptionWord, makeId, textKey, type VideoProject } from '../video-project.ts'
import { chunkWords, joinWords, slideCaptionText, splitWords, spread, timeWords } from './caption-text.ts'
import { polishWords } from './polish-words.ts'
import { captionSpans, shotRuns } from './shot-runs.ts'
import { spokenPhrases } from './spaceless-phrases.ts'

/** What the slides say, spread over the time that each is shown. */
export function captionsFromSlides(
  project: VideoProject,
  slides: readonly Slide[],
  { wordsPerLine = project.captions.wordsPerLine }: { wordsPerLine?: number } = {},
): CaptionItem[] {
  const spans = captionSpans(project)
  return shotRuns(project).flatMap(([first]) => {
    const said = slideCaptionText(slides[first!.slideIndex])
    const lines = chunkWords(splitWords(said), wordsPerLine)
    const spanMs = spans.get(first!.id) ?? 0
    const times = spread(
      lines.map((words) => joinWords(words).length + 4),
      0,
      spanMs,
    )
    return lines.map((words, i): CaptionItem => {
      const { startMs, endMs } = times[i]!
      return {
        id: `cap-${first!.id}-${i}`,
        anchor: 'shot',
        shotId: first!.id,
        spanMs,
        saidKey: textKey(said),
        startMs,
        endMs,
        text: joinWords(words),
        words: timeWords(words, startMs, endMs),
      }
    })
  })
}

/** A piece of recognised speech. */
export interface Segment {
  start: number
  end: number
  text: string
  words?: readonly { start: number; end: number; text: string }[]
}

const MIN_SPOKEN_MS = 200

export function captionsFromTranscript(
  segments: readonly Segment[] | null | undefined,
  {
    wordsPerLine = 4,
    unit = 'ms',
    language = 'de',
  }: { wordsPerLine?: number; unit?: 'ms' | 's'; language?: string } = {},
): CaptionItem[] {
  const scale = unit === 's' ? 1000 : 1
  const ms = (time: unknown) => Math.round(Number(time) * scale)
  return (segments ?? []).flatMap((segment) => {
    const [start, end] = [ms(segment.start), ms(segment.end)]
    if (!Number.isFinite(start) || !Number.isFinite(end) || end <= start) return []
    const heard = (segment.words ?? [])
      .map(
        (word): CaptionWord => ({
          text: textForm(word.text).trim(),
          startMs: ms(word.start),
          endMs: ms(word.end),
        }),
      )
      .filter(({ text, startMs }) => text && Number.isFinite(startMs))
    const words = segment.words?.length ? heard : timeWords(splitWords(segment.text), start, end)
    return chunkWords(spokenPhrases(polishWords(words, { language })), wordsPerLine).map((line) => ({
      ...spokenLine(line),
      endMs: Math.max(line.at(-1)!.endMs, line[0]!.startMs + MIN_SPOKEN_MS),
    }))
  })
}

function spokenLine(words: CaptionWord[]): CaptionItem {
  return {
    id: makeId('cap'),
    anchor: 'audio',
    startMs: words[0]!.startMs,
    endMs: words.at(-1)!.endMs,
    text: joinWords(words),
    words,
  }
}

/** The reply of the speech recognition, which counts seconds of the recording, on the clock of the video. */
export function normalizeTranscript(reply: unknown, offsetMs = 0): { segments: Required<Segment>[] } {
  const { words: allWords, segments: allSegments } = recordOf(reply)
  const timed = (entries: unknown) =>
    recordsOf(listOf(entries))
      .map(({ start, end, text }) => ({
        start: Number(start),
        end: Number(end),
        text: textForm(text).trim(),
      }))
      .filter(({ start, end }) => Number.isFinite(start) && Number.isFinite(end))
  const onVideo = <T extends { start: number; end: number }>(entry: T): T => ({
    ...entry,
    start: Math.round(entry.start * 1000) + offsetMs,
    end: Math.round(entry.end * 1000) + offsetMs,
  })
  const words = timed(allWords)
    .filter(({ text }) => text)
    .map(onVideo)
  const segments = timed(allSegments)
    .map(onVideo)
    .map((segment) => ({
      ...segment,
      // Both were rounded for themselves.
      words: words.filter(({ start, end }) => start >= segment.start - 1 && end <= segment.end + 1),
    }))
  if (segments.length > 0 || words.length === 0) return { segments }
  const whole = { start: words[0]!.start, end: words.at(-1)!.end, text: joinWords(words) }
  return { segments: [{ ...whole, words }] }
}
