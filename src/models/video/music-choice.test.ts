import { describe, expect, test } from 'vitest'
import {
  extendBeats,
  fitToBeats,
  musicExcerptMax,
  normalizeMusicExcerpt,
  recommendMusicExcerpt,
} from './music-choice.ts'
import { normalizeProject } from './project-normalizer.ts'
import { emptyProject, shotLayout } from './video-project.ts'

test('a film starts in its track where it fits, near the curated start', () => {
  for (const [start, track, video, gives] of [
    [20, 200, 45, 20],
    [20, 200, 190, 10],
    [20, 200, 250, 0],
    [210, 200, undefined, 199.5],
    ['x', 'y', 30, 0],
  ] as const) {
    expect(recommendMusicExcerpt(start, track, video), `${start} ${track} ${video}`).toBe(gives)
  }
})

test('a chosen start stays inside the track, in half seconds', () => {
  expect(musicExcerptMax({ duration: 120 })).toBe(119.5)
  expect(musicExcerptMax({ duration: 120.2 })).toBe(120)
  for (const [wanted, gives] of [
    [10.26, 10.5],
    [10.24, 10],
    [500, 119.5],
    [-3, 0],
  ] as const) {
    expect(normalizeMusicExcerpt(wanted, { duration: 120 })).toBe(gives)
  }
})

test('beats go on at their own pace', () => {
  expect(extendBeats([1990, 480, 1500, 980], 3000)).toEqual([480, 980, 1500, 1990, 2490, 2990])
  expect(extendBeats([700], 3000)).toEqual([700])
})

describe('cuts on the beat', () => {
  const words = (count: number) => ({ title: Array(count).fill('Wort').join(' ') })
  const slides = [words(10), words(10), words(4)]
  const project = normalizeProject({
    ...emptyProject(),
    shots: [0, 1, 1, 2].map((slideIndex) => ({ slideIndex, durationMs: 3000 })),
  })
  const beats = Array.from({ length: 20 }, (_, index) => index * 500)

  test('every cut falls on one that counts at this pace', () => {
    for (const [pace, everyMs] of [
      ['fast', 500],
      ['balanced', 1000],
      ['slow', 2000],
    ] as const) {
      const fitted = shotLayout(fitToBeats(project, slides, beats, pace))
      // The first beat that counts is the first after the start.
      for (const { endMs } of fitted) expect((endMs - 500) % everyMs, `${pace} ${endMs}`).toBe(0)
    }
  })

  test('the nearest beat wins, the earlier one of two', () => {
    const one = { ...project, shots: project.shots.slice(0, 1) }
    // Ten words take four and a half seconds at this pace; less than 85 % of that is too short.
    for (const { beats, cut } of [
      { beats: [100, 3800, 5200], cut: 5200 },
      { beats: [100, 4300, 4800], cut: 4300 },
      { beats: [100, 4200, 4800], cut: 4200 },
    ]) {
      expect(fitToBeats(one, slides, beats, 'fast').shots[0]?.durationMs).toBe(cut)
    }
  })

  test('without beats nothing changes', () => expect(fitToBeats(project, slides, [])).toBe(project))
})
