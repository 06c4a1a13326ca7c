import { describe, expect, test } from 'vitest'
import { estimateBytes, exportPlan, preflight, publicationProject } from './export-plan.ts'
import { normalizeProject } from './project-normalizer.ts'
import { emptyProject } from './video-project.ts'
import {
  baseAtFrame,
  frameAtMs,
  frameTimeMs,
  planShots,
  snappableBeats,
  timelineFrames,
} from './video-timeline.ts'
import { layerTransform } from './video-transitions.ts'

const project = normalizeProject({
  ...emptyProject(),
  shots: [
    { slideIndex: 0, durationMs: 3000, transition: 'fade' },
    { slideIndex: 1, durationMs: 2000, transition: 'push' },
    { slideIndex: 2, durationMs: 1000, transition: 'fade' },
  ],
})

test('each frame of the film shows one slide, or the step from one into the next', () => {
  const timeline = timelineFrames(planShots(project), 30)
  expect(timeline.map(({ startFrame, frames, tailFrames }) => [startFrame, frames, tailFrames])).toEqual([
    [0, 90, 15],
    [90, 60, 12],
    [150, 30, 0],
  ])
  for (const [frame, current, transition, blend] of [
    [-1, 0, 'cut', 0],
    [74, 0, 'cut', 0],
    [75, 0, 'fade', 0],
    [80, 0, 'fade', 0.333],
    [89, 0, 'fade', 0.933],
    [90, 1, 'cut', 0],
    [149, 1, 'push', 0.917],
    [500, 2, 'cut', 0],
  ] as const) {
    expect(baseAtFrame(timeline, frame), `frame ${frame}`).toMatchObject({ current, transition, blend })
  }
  expect(baseAtFrame([], 0)).toBeNull()
})

test('odd lengths never add up to a drift', () => {
  const shots = Array.from({ length: 3 }, (_, slideIndex) => ({
    slideIndex,
    durationMs: 1010,
    transition: 'cut',
  }))
  const timeline = timelineFrames(planShots(normalizeProject({ ...emptyProject(), shots })), 30)
  expect(timeline.map(({ startFrame, frames }) => [startFrame, frames])).toEqual([
    [0, 30],
    [30, 31],
    [61, 30],
  ])
})

test('frames and times find each other', () => {
  for (const fps of [30, 60]) {
    for (let frame = 0; frame < 400; frame++) expect(frameAtMs(frameTimeMs(frame, fps), fps)).toBe(frame)
  }
  expect(frameAtMs(-40, 30)).toBe(0)
})

test('beats that lie too close on screen are no places to snap to', () => {
  expect(snappableBeats([0, 500, 1000], 0.02)).toEqual([])
  expect(snappableBeats([0, 500, 1000], 0.024)).toEqual([0, 500, 1000])
})

describe('at its ends, a transition shows one slide alone', () => {
  const frame = [1080, 1920] as const
  for (const { id, start, end } of [
    { id: 'fade', start: { alpha: 0 }, end: { alpha: 1 } },
    { id: 'fadeblack', start: { alpha: 0 }, end: { alpha: 1 } },
    { id: 'push', start: { dx: 1080 }, end: { dx: 0 } },
    { id: 'slide', start: { dx: 1080 }, end: { dx: 0 } },
    { id: 'wipeleft', start: { clip: [1080, 0, 0, 1920] }, end: { clip: [0, 0, 1080, 1920] } },
    { id: 'wipeup', start: { clip: [0, 1920, 1080, 0] }, end: { clip: [0, 0, 1080, 1920] } },
    { id: 'zoom', start: { alpha: 0 }, end: { alpha: 1 } },
    { id: 'blur', start: { alpha: 0, hblur: 0 }, end: { alpha: 1, hblur: 0 } },
  ]) {
    test(id, () => {
      expect(layerTransform(id, 'in', 0, ...frame)).toMatchObject(start)
      expect(layerTransform(id, 'in', 1, ...frame)).toMatchObject(end)
    })
  }
})

describe('before an export', () => {
  test('says what is missing', () => {
    const voiceOver = { fileId: 'a', durationMs: 7000 }
    const withVoice = normalizeProject({ ...project, audio: { voiceOver }, captions: { enabled: true } })
    const facts = { missingImages: [1], musicReady: false, captionWarnings: ['x'] }
    expect(
      preflight(withVoice, Array(4).fill({}), facts).map(({ kind, level }) => `${level} ${kind}`),
    ).toEqual([
      'block image',
      'block music',
      'warn voiceover-long',
      'warn captions',
      'warn caption-fast',
      'warn unused',
    ])
    const long = {
      ...project,
      shots: project.shots.slice(0, 1).map((shot) => ({ ...shot, durationMs: 180_001 })),
    }
    expect(preflight(long, [{}]).map(({ message }) => message)).toEqual([
      'Mindestens 2 Slides.',
      'Höchstens 180 Sekunden.',
    ])
    expect(preflight(project, [{}, {}, {}])).toEqual([])
    const short = { ...project, shots: project.shots.map((shot) => ({ ...shot, durationMs: 900 })) }
    expect(preflight(short, [{}, {}, {}])).toMatchObject([{ kind: 'short', level: 'warn' }])
  })

  test('tells of a recording that its slides have left behind, and of none over a corrected word', () => {
    const voiceOver = { fileId: 'a', durationMs: 3000, said: 'Brot backen ohne Stress Teig kneten Ofen' }
    const spoken = normalizeProject({ ...project, audio: { voiceOver } })
    const kindsFor = (...titles: string[]) =>
      preflight(
        spoken,
        titles.map((title) => ({ title })),
      ).map(({ kind }) => kind)
    expect(kindsFor('Brot backen ohne Stress', 'Teig ruhen', 'Ofen')).toEqual([])
    expect(kindsFor('Rad flicken ohne Stress', 'Reifen', 'Schlauch')).toEqual(['voiceover-old'])
  })

  test('the size is guessed', () => {
    expect(estimateBytes({ durationMs: 30_000 })).toBe(17_220_000)
    expect(estimateBytes({ durationMs: 30_000, fps: 60, motion: true })).toBe(38_055_238)
    expect(estimateBytes({ durationMs: 60_000, height: 1350 })).toBe(24_643_125)
  })

  test('a post always gets the tall form', () => {
    const wide = normalizeProject({ ...project, export: { preset: 'instagram', fps: 60, srt: true } })
    expect(exportPlan(wide)).toMatchObject({ preset: 'instagram', width: 1080, height: 1350, fps: 60 })
    expect(exportPlan(publicationProject(wide))).toMatchObject({ preset: 'tiktok', height: 1920, fps: 30 })
  })
})
