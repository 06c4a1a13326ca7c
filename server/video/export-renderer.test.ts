import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { fadeBlackWeights } from '../../src/models/video/slide-timing.ts'
import { baseAtFrame, timelineFrames } from '../../src/models/video/video-timeline.ts'
import { layerTransform, TRANSITION_IDS } from '../../src/models/video/video-transitions.ts'
import {
  clickNear,
  drawPicture,
  type FilmFrames,
  probeFilm,
  type Rgb,
  readFrames,
  readSound,
  slideColors,
  writeSound,
} from '../../tests/support/film.ts'
import { type ExportResult, renderExport } from './export-renderer.ts'
import { writeFilmSound } from './film-sound.ts'
import { ffmpegPath, type RunTool, runTool } from './media-tools.ts'
import { type CheckedPlan, validatePlan } from './plan-check.ts'

const [width, height] = [1080, 1920]
const box = { left: 80, top: 1400, width: 240, height: 160 }
const boxColors: Rgb[] = [
  [255, 45, 149],
  [45, 255, 149],
  [120, 60, 255],
]

describe('a film of all transitions, with texts over it, music and a voice', () => {
  let folder: string
  let plan: CheckedPlan
  let film: ExportResult
  let frames: FilmFrames
  const reported: string[] = []

  beforeAll(async () => {
    folder = await mkdtemp(join(tmpdir(), 'radarez-film #1? 100%done -'))
    const shots = [...TRANSITION_IDS, 'cut'].map((transition, slideIndex) => ({
      slideIndex,
      durationMs: 600 + 10 * slideIndex,
      transition,
      transitionMs: 300,
    }))
    for (const { slideIndex } of shots) {
      await writeFile(
        join(folder, `base-${slideIndex}.png`),
        await drawPicture(slideColors[slideIndex] ?? null),
      )
    }
    await writeFile(join(folder, 'empty.png'), await drawPicture(null))
    for (const [index, color] of boxColors.entries()) {
      await writeFile(join(folder, `o-${index + 1}.png`), await drawPicture(color, { box }))
    }
    // 7,860 ms are 236 frames.
    const overlay = [1, 2, 7, 12, 1, 30, 5, 60, 1, 1, 100, 16].map((length, index) => ({
      file: index % 4 === 3 ? null : `o-${(index % 4) + 1}.png`,
      frames: length,
    }))
    plan = validatePlan({
      version: 1,
      preset: 'tiktok',
      width,
      height,
      fps: 30,
      shots,
      overlay,
      srt: '1\n00:00:00,000 --> 00:00:01,000\nHallo\n',
      audio: {
        music: { trackId: 'clicks', excerptStartMs: 1000 },
        voiceOver: { fileId: 'a', offsetMs: 2000 },
      },
    })
    // A click at every whole second of the track, over a soft tone.
    const music = Float32Array.from({ length: 48_000 * 4 }, (_, index) => {
      const sinceClick = index % 48_000
      return 0.02 * Math.sin(index / 20) + (sinceClick < 2000 ? 0.5 * Math.sin(sinceClick / 3) : 0)
    })
    const voice = Float32Array.from({ length: 48_000 * 3 }, (_, index) => 0.1 * Math.sin(index / 60))
    film = await renderExport({
      plan,
      dir: folder,
      musicPath: await writeSound(folder, 'music.wav', music),
      voiceOverPath: await writeSound(folder, 'voice.wav', voice),
      onProgress: ({ phase, completed, total }) => reported.push(`${phase} ${completed}/${total}`),
    })
    frames = await readFrames(film.videoPath)
  }, 300_000)

  afterAll(() => rm(folder, { recursive: true, force: true }))

  test('has the format, length and colours that players expect', async () => {
    const { streams, format } = await probeFilm(film.videoPath)
    expect(streams[0]).toMatchObject({
      codec_name: 'h264',
      width,
      height,
      pix_fmt: 'yuv420p',
      avg_frame_rate: '30/1',
      nb_read_frames: '236',
      color_range: 'tv',
      color_space: 'bt709',
      color_transfer: 'bt709',
      color_primaries: 'bt709',
    })
    expect(streams[1]).toMatchObject({ codec_name: 'aac', sample_rate: '48000', channels: 2 })
    expect(Number(format.duration)).toBeCloseTo(7.86, 1)
    expect(film).toMatchObject({ durationMs: 7860, srt: true, encoder: 'libx264' })
    expect(reported).toEqual(['video 1/3', 'video 2/3', 'done 3/3'])
  })

  test('shows on every frame what the preview shows', () => {
    const timeline = timelineFrames(plan.shots, 30)
    const wrong: string[] = []
    for (let frame = 0; frame < 236; frame++) {
      const state = baseAtFrame(timeline, frame)
      if (!state) throw new Error('No shots.')
      for (const [x, y] of [
        [20, 20],
        [340, 820],
        [740, 1020],
        [1060, 1900],
      ] as const) {
        const expected = previewColor(state, x, y)
        const seen = frames.colorAt(frame, x, y)
        if (expected && !isAlike(expected, seen)) {
          wrong.push(
            `${frame} ${state.transition} ${state.blend} at ${x},${y}: ${expected.map(Math.round)} → ${seen}`,
          )
        }
      }
    }
    expect(wrong).toEqual([])
  })

  test('changes the texts over it at exactly their frames, in their own colours', () => {
    const wrong: string[] = []
    let frame = 0
    for (const { file, frames: length } of plan.overlay ?? []) {
      const color = file && boxColors[Number(/\d/.exec(file)?.[0]) - 1]
      for (const last = frame + length; frame < last; frame++) {
        const seen = frames.colorAt(frame, box.left + 100, box.top + 100)
        const isShown = boxColors.some((known) => isAlike(known, seen))
        if (color ? !isAlike(color, seen) : isShown) wrong.push(`${frame}: ${file} → ${seen}`)
      }
    }
    expect(wrong).toEqual([])
  })

  test('is as loud as it should be, and its music starts where it was asked to', async () => {
    const { integrated, truePeak } = film.loudness
    expect(integrated).toBeCloseTo(-14, 0)
    expect(truePeak).toBeLessThan(-1)
    const sound = await readSound(film.videoPath)
    expect(sound.length / 48_000).toBeCloseTo(7.86, 1)
    for (const second of [1, 2, 3, 4, 5]) {
      // Within half a frame of the picture.
      expect(Math.abs(clickNear(sound, second) - second), `click at ${second} s`).toBeLessThan(1 / 60)
    }
  })
})

test('a film of short shots fades as long as the preview does', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'radarez-fade-'))
  await writeFile(join(folder, 'base-0.png'), await drawPicture([240, 240, 240]))
  const shots = Array.from({ length: 4 }, () => ({ slideIndex: 0, durationMs: 500, transition: 'cut' }))
  const fades = { videoInMs: 1300, videoOutMs: 600 }
  const plan = validatePlan({ version: 1, preset: 'tiktok', width, height, fps: 30, shots, fades })
  const { videoPath } = await renderExport({ plan, dir: folder })
  const frames = await readFrames(videoPath)
  const wrong = Array.from({ length: 60 }, (_, frame) => {
    const ms = (frame * 1000) / 30
    const light = 240 * Math.min(1, ms / 1300, (2000 - ms) / 600)
    const [seen] = frames.colorAt(frame, 500, 900)
    return { frame, light, seen }
  }).filter(({ light, seen }) => Math.abs(light - seen) > 8)
  expect(wrong).toEqual([])
  await rm(folder, { recursive: true, force: true })
}, 60_000)

test('words that appear one by one for a long time change at exactly their frames', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'radarez-words-'))
  await writeFile(join(folder, 'base-0.png'), await drawPicture([240, 240, 240]))
  await writeFile(join(folder, 'o-1.png'), await drawPicture(boxColors[0]!, { box }))
  await writeFile(join(folder, 'o-2.png'), await drawPicture(boxColors[2]!, { box }))
  const shots = Array.from({ length: 2 }, () => ({ slideIndex: 0, durationMs: 10_000, transition: 'cut' }))
  const overlay = Array.from({ length: 150 }, (_, index) => ({ file: `o-${(index % 2) + 1}.png`, frames: 4 }))
  const plan = validatePlan({ version: 1, preset: 'tiktok', width, height, fps: 30, shots, overlay })
  const frames = await readFrames((await renderExport({ plan, dir: folder })).videoPath)
  const wrong = Array.from({ length: 600 }, (_, frame) => frame).filter((frame) => {
    const color = boxColors[Math.floor(frame / 4) % 2 === 0 ? 0 : 2]!
    return !isAlike(color, frames.colorAt(frame, box.left + 100, box.top + 100))
  })
  expect(wrong).toEqual([])
  await rm(folder, { recursive: true, force: true })
}, 120_000)

test('slides turn into each other where ffmpeg forgets how many frames a second has', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'radarez-rate-'))
  for (const index of [0, 1]) {
    await writeFile(join(folder, `base-${index}.png`), await drawPicture(slideColors[index]!))
  }
  const shots = [0, 1].map((slideIndex) => ({
    slideIndex,
    durationMs: 500,
    transition: 'blur',
    transitionMs: 300,
  }))
  const plan = validatePlan({ version: 1, preset: 'tiktok', width, height, fps: 30, shots })
  // As `setpts` does in all versions 7.
  const forget = (text: string) => text.replaceAll(/setpts=[^,;[]+/g, '$&,interleave=n=1')
  const run: RunTool = (file, args) =>
    runTool(file, args.map(forget), { timeoutMs: 60_000, maxBytes: 1_000_000 })
  expect((await readFrames((await renderExport({ plan, dir: folder, run })).videoPath)).count).toBe(30)
  await rm(folder, { recursive: true, force: true })
}, 60_000)

test('a voice over music that begins anew is no louder than channels take it', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'radarez-again-'))
  // Half a second of every other one is spoken.
  const voice = Float32Array.from({ length: 48_000 * 12 }, (_, index) =>
    index % 96_000 > 48_000 && index % 96_000 < 72_000 ? 0.4 * Math.sin(index / 35) : 0,
  )
  const sound = {
    durationMs: 10_000,
    music: { path: 'resources/music/late-coffee.mp3', excerptStartMs: 95_000 },
    voiceOver: { path: await writeSound(folder, 'voice.wav', voice), offsetMs: 0 },
    fades: { audioInMs: 0, audioOutMs: 0 },
    mix: { musicDb: 0, voiceDb: 0, normalize: true },
  }
  const run: RunTool = (file, args) => runTool(file, args, { timeoutMs: 60_000, maxBytes: 1_000_000 })
  const { integrated } = await writeFilmSound(sound, join(folder, 'sound.m4a'), { ffmpeg: ffmpegPath(), run })
  expect(integrated).toBeCloseTo(-14, 0)
  await rm(folder, { recursive: true, force: true })
}, 60_000)

test('a film whose peaks the meter only rounds down to the ceiling gets quieter, or no channel would take it', async () => {
  const peaks = ['-1.0', '-1.4']
  const run: RunTool = async (_file, args) => {
    const peak = args.includes('-af') ? peaks.shift() : '-2.0'
    return { stdout: Buffer.alloc(0), stderr: `Summary:\n I: -14.0 LUFS\n Peak: ${peak} dBFS` }
  }
  const voiceOver = { path: 'voice.wav', offsetMs: 0 }
  const mix = { musicDb: 0, voiceDb: 0, normalize: true }
  const fades = { audioInMs: 0, audioOutMs: 0 }
  const sound = { durationMs: 3000, music: null, voiceOver, fades, mix }
  expect((await writeFilmSound(sound, 'sound.m4a', { ffmpeg: 'ffmpeg', run })).truePeak).toBe(-1.4)
})

type Base = NonNullable<ReturnType<typeof baseAtFrame>>

/** The colour that the preview's rules give for one point; nothing right beside a moving edge. */
function previewColor({ current, next, transition, blend }: Base, x: number, y: number): Rgb | null {
  const outgoing = slideColors[current] as Rgb
  const incoming = slideColors[next]
  if (transition === 'cut' || !incoming) return outgoing
  if (transition === 'fadeblack' || transition === 'fadewhite') {
    const weights = fadeBlackWeights(blend)
    const ground = transition === 'fadewhite' ? 255 : 0
    return outgoing.map(
      (value, index) =>
        value * weights.current + ground * weights.black + (incoming[index] ?? 0) * weights.next,
    ) as Rgb
  }
  const {
    alpha,
    dx = 0,
    clip = [0, 0, width, height],
  } = layerTransform(transition, 'in', blend, width, height)
  const left = Math.max(dx, clip[0])
  if (Math.abs(x - left) < 45 || Math.abs(y - clip[1]) < 45) return null
  const isCovered = x > left && y > clip[1]
  return isCovered
    ? (outgoing.map((value, index) => value * (1 - alpha) + (incoming[index] ?? 0) * alpha) as Rgb)
    : outgoing
}

function isAlike(expected: Rgb, seen: Rgb): boolean {
  return expected.every((value, index) => Math.abs(value - (seen[index] ?? 0)) < 7)
}
