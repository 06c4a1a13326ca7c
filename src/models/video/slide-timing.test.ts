import { describe, expect, test } from 'vitest'
import {
  automaticSlideTiming,
  slideshowTiming,
  totalSlideshowDuration,
  validateVideoDuration,
  validateVideoTransition,
} from './slide-timing.ts'

const words = (count: number) => ({ title: Array(count).fill('Wort').join(' ') })

test('stored durations and transitions are taken as they are or refused', () => {
  expect(validateVideoDuration(2.5)).toBe(2.5)
  for (const value of ['3', Number.NaN, null]) {
    expect(() => validateVideoDuration(value, 1)).toThrow('Slide 2 hat eine ungültige Videodauer.')
  }
  for (const value of [1.5, 30.5, 2.25]) {
    expect(() => validateVideoDuration(value)).toThrow(
      'Slide 1 muss zwischen 2 und 30 Sekunden in 0.5-Sekunden-Schritten liegen.',
    )
  }
  expect(validateVideoTransition('wipeup')).toBe('wipeup')
  expect(() => validateVideoTransition('spin', 2)).toThrow(
    'Slide 3 benötigt einen gültigen Übergang (fade, cut, wipeleft, wipeup, fadeblack).',
  )
})

describe('reading time', () => {
  for (const { count, index, seconds } of [
    { count: 6, index: 0, seconds: 4 },
    { count: 9, index: 3, seconds: 5 },
    { count: 10, index: 3, seconds: 6 },
    { count: 26, index: 0, seconds: 12 },
    { count: 100, index: 1, seconds: 40 },
  ]) {
    test(`slide ${index + 1} with ${count} words is shown ${seconds} s`, () =>
      expect(automaticSlideTiming(words(count), index)).toEqual({ duration: seconds, words: count }))
  }
  test('a slide without blanks between its words is shown until it has been read', () => {
    // "Drink a glass of water right after getting up."
    const body = '起きたらすぐに水を一杯飲む。'.repeat(4)
    expect(automaticSlideTiming({ title: '朝の習慣', body }, 1).duration).toBeGreaterThanOrEqual(9)
  })
  test('hidden text layers and marks do not count', () => {
    const layers = [
      { type: 'text', text: 'eins zwei' },
      { type: 'text', text: 'drei', visible: false },
      { type: 'icon', text: 'vier' },
    ]
    expect(automaticSlideTiming({ title: '**Titel**', body: '', layers }).words).toBe(3)
  })
})

test('a timeline follows the slides and always ends with a cut', () => {
  const timeline = slideshowTiming([
    { title: 'Hook', videoDurationSeconds: 2.5, videoTransition: 'fade' },
    words(10),
    { title: 'Ende', videoTransition: 'wipeup' },
  ])
  expect(timeline).toEqual([
    { index: 0, start: 0, duration: 2.5, words: 1, videoTransition: 'fade' },
    { index: 1, start: 2.5, duration: 6, words: 10 },
    { index: 2, start: 8.5, duration: 5, words: 1, videoTransition: 'cut' },
  ])
  expect(totalSlideshowDuration(timeline)).toBe(13.5)
  expect(() => slideshowTiming([words(1)])).toThrow('2–35 vollständige Slides')
  expect(() => slideshowTiming([words(1), { videoDurationSeconds: null }])).toThrow('Slide 2 hat eine')
})
