/*
 * Checks what a single frame shows, and how an export groups frames that share an overlay. Times
 * are given in milliseconds and turned into frames, at 30 a second unless a rate is passed. Empty
 * projects and times out of range must give a usable result too.
 */
import { describe, expect, test } from 'vitest'
import { aVideo } from '../../../tests/support/video-projects.ts'
import { timeWords } from './captions/caption-text.ts'
import { frameAt, overlayRuns } from './video-frame.ts'
import type { AnimationSlots, CaptionItem } from './video-project.ts'

const fadeIn: AnimationSlots = { in: { preset: 'fade', durationMs: 400 } }
const floating: AnimationSlots = { loop: { preset: 'float', durationMs: 2400 } }

test('the last frame is the last, whatever is asked for', () => {
  const video = aVideo([{}, { durationMs: 2000 }])
  // 5000 ms are 150 frames, counted from 0, so the last is 149 and begins at 4967 ms.
  expect(frameAt(video, 99_999)).toMatchObject({ frame: 149, t: 4967 })
  expect(frameAt(video, Number.NaN).frame).toBe(0)
  expect(frameAt(aVideo([]), 500)).toMatchObject({ frame: 0, base: null, texts: [], caption: null })
  expect(overlayRuns(aVideo([]))).toEqual([])
})

describe('texts during a transition', () => {
  const shown = (video: ReturnType<typeof aVideo>, ms: number) =>
    frameAt(video, ms).texts.map(({ slideIndex, mix }) => [slideIndex, mix?.role])
  test('leave and arrive with their slides, unless they have an entrance', () => {
    // The second text only floats in a loop. Without an entrance of its own, it arrives together
    // with its slide.
    const arriving = aVideo([{}, {}], {
      textAnimations: { key0: { title: fadeIn }, key1: { title: floating } },
    })
    expect(shown(arriving, 2500)).toEqual([[0, undefined]])
    expect(shown(arriving, 2700)).toEqual([
      [0, 'out'],
      [1, 'in'],
    ])
    expect(shown(aVideo([{}, {}], { textAnimations: { key1: { title: fadeIn } } }), 2700)).toEqual([])
  })
  test('stay while two shots of their slide blend', () => {
    const video = aVideo([{}, { slideIndex: 0 }, {}], { textAnimations: { key0: { title: fadeIn } } })
    // Makes sure that a blend is really running; otherwise the next check would prove nothing.
    expect(frameAt(video, 2700).base?.blend).toBeGreaterThan(0)
    expect(shown(video, 2700)).toEqual([[0, undefined]])
  })
})

test('the darker of two fades wins', () => {
  const fades = { videoInMs: 500, videoOutMs: 1000, audioInMs: 0, audioOutMs: 0 }
  const video = aVideo([{ durationMs: 1000 }], { fades })
  // 1 is fully dark. At 400 ms the fade in leaves 1 - 400 / 500 = 0.2 and the fade out has reached
  // 0.4, so 0.4 counts.
  expect([0, 400, 900].map((ms) => frameAt(video, ms).fade)).toEqual([1, 0.4, 0.9])
})

test('an export draws each overlay once for every run of frames that shows it', () => {
  const line = (id: string, startMs: number, endMs: number): CaptionItem => ({
    id,
    anchor: 'audio',
    text: 'Ruhe',
    startMs,
    endMs,
    words: timeWords(['Ruhe'], startMs, endMs),
  })
  const video = aVideo([{ transition: 'cut' }, {}])
  video.captions = {
    ...video.captions,
    enabled: true,
    animation: { preset: 'none', durationMs: 250 },
    items: [line('a', 1000, 4000), line('b', 5000, 9000)],
  }
  const runs = overlayRuns(video)
  // The second line would last until 9000 ms, but the film ends at 6000, which leaves 30 of its
  // frames. Gaps count as runs too, so together they cover all 180 frames.
  expect(runs.map(({ startFrame, frames, empty }) => [startFrame, frames, empty])).toEqual([
    [0, 30, true],
    [30, 90, false],
    [120, 30, true],
    [150, 30, false],
  ])
  video.captions.enabled = false
  // With captions off nothing changes, so 6 seconds at 60 frames form one run.
  expect(overlayRuns(video, 60).map(({ frames }) => frames)).toEqual([360])
})
