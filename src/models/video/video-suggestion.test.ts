import { describe, expect, test } from 'vitest'
import { fadeBlackWeights, getVideoFrame } from './slide-timing.ts'
import { buildVideoSuggestion, countVisibleVideoWords } from './video-suggestion.ts'

const words = (count: number) => Array(count).fill('Wort').join(' ')
describe('a slide gets the time its words need', () => {
  for (const { slide, pace, reason } of [
    {
      slide: { title: words(10) },
      pace: 'balanced',
      reason: 'Mitteldichter Text mit 10 Wörtern: 5,0 Sekunden bei ausgewogenem Tempo.',
    },
    {
      slide: { title: 'Los' },
      pace: 'fast',
      reason: 'Kurzer Text mit 1 Wort: 2,0 Sekunden bei schnellem Tempo.',
    },
    {
      slide: { title: 'Weg', design: { titleOpacity: 0 } },
      pace: 'slow',
      reason: 'Kein sichtbarer Text: 3,0 Sekunden für das Bild.',
    },
    {
      slide: { title: words(100) },
      pace: 'balanced',
      reason:
        'Dichter Text mit 100 Wörtern: 30,0 Sekunden bei ausgewogenem Tempo. Die maximale Slide-Dauer ist erreicht; der Text wird nicht gekürzt.',
    },
  ] as const) {
    test(reason, () => {
      expect(buildVideoSuggestion([slide], { pace })[0]?.videoSuggestion.reason).toBe(reason)
    })
  }
})

test('a film that would be too long says so on every slide, and on itself', () => {
  const slides = Array.from({ length: 7 }, () => ({ title: words(100) }))
  const suggestion = buildVideoSuggestion(slides, { transition: 'wipeup' })
  const tooLong = 'Gesamtdauer 210,0 Sekunden überschreitet das Limit von 180 Sekunden.'
  expect(suggestion.warnings).toEqual([tooLong])
  expect(suggestion.totalDurationSeconds).toBe(210)
  expect(suggestion[3]?.videoWarnings).toEqual([
    'Der Text ist sehr lang; bitte vor dem Veröffentlichen prüfen.',
    tooLong,
  ])
  expect(suggestion.map(({ videoTransition }) => videoTransition).slice(-2)).toEqual(['wipeup', 'cut'])
  expect(JSON.parse(JSON.stringify(suggestion))).toHaveLength(7)
  expect(slides[0]).toEqual({ title: words(100) })
})

test('a proposal refuses what it does not know', () => {
  const slides = [{ title: 'A' }]
  expect(() => buildVideoSuggestion([])).toThrow('Für den Videovorschlag werden Slides benötigt.')
  expect(() => buildVideoSuggestion(slides, { pace: 'medium' as 'fast' })).toThrow('Das Tempo muss')
  expect(() => buildVideoSuggestion(slides, { transition: 'zoom' })).toThrow('Slide 1 benötigt einen')
})

test('only what is read counts as a word', () => {
  for (const [text, count] of [
    ['## Titel', 1],
    ['- eins\n- zwei', 2],
    ['1. eins 2) zwei', 2],
    ['[Link hier](https://a.de/b) und https://c.de/d', 3],
    ['![Bild](x.png) `code` ```weg weg```', 2],
    ['**fett** <b>dick</b>', 2],
    [null, 0],
  ] as const) {
    expect(countVisibleVideoWords(text), String(text)).toBe(count)
  }
})

test('the last 0.3 seconds of a slide lead into the next', () => {
  const timeline = [
    { index: 0, start: 0, duration: 3, words: 1, videoTransition: 'fade' as const },
    { index: 1, start: 3, duration: 4, words: 1 },
  ]
  for (const [seconds, currentIndex, nextIndex, blend] of [
    [2.7, 0, 1, 0],
    [2.85, 0, 1, 0.5],
    [3, 1, -1, 0],
    [10, 1, -1, 0],
    ['bald', 0, 1, 0],
  ] as const) {
    const frame = getVideoFrame(timeline, seconds)
    expect(frame, String(seconds)).toMatchObject({ currentIndex, nextIndex })
    expect(frame.blend).toBeCloseTo(blend)
  }
  expect(getVideoFrame([], 1)).toEqual({
    currentIndex: -1,
    nextIndex: -1,
    blend: 0,
    current: null,
    next: null,
  })
})

test('a fade through black weighs as ffmpeg does', () => {
  for (const [progress, current, black, next] of [
    [0, 1, 0, 0],
    [0.1, 0.45, 0.5457, 0.0043],
    [0.2, 0, 0.9688, 0.0312],
    [0.5, 0, 0.6582, 0.3418],
    [1.5, 0, 0, 1],
  ] as const) {
    const weights = fadeBlackWeights(progress)
    expect(weights.current).toBeCloseTo(current, 4)
    expect(weights.black).toBeCloseTo(black, 4)
    expect(weights.next).toBeCloseTo(next, 4)
  }
})
