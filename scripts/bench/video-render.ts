/*
 * Measures how fast films are rendered, once without and once with captions, against ffmpeg
 * encoding alone. The photos and caption pictures are drawn into a temporary folder first, under
 * the names the plans refer to. For each film an untimed render then stores the frames unencoded,
 * and the bare side encodes that file with the same encoder arguments. The gap between the two
 * rates is what composing the frames and the rest of the export cost.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { appendFileSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createCanvas } from '@napi-rs/canvas'
import sharp from 'sharp'
import { renderExport } from '../../server/video/export-renderer.ts'
import { ffmpegPath, type RunTool, runTool } from '../../server/video/media-tools.ts'
import { encoderArgs } from '../../server/video/picture-pass.ts'
import { type CheckedPlan, validatePlan } from '../../server/video/plan-check.ts'
import { root } from '../import-graph.ts'
import { type Benchmark, compareRates } from './compare.ts'

const fps = 30
const shots = Array.from({ length: 8 }, (_, slideIndex) => ({
  slideIndex,
  durationMs: 2500,
  transition: 'fade',
  transitionMs: 500,
}))
/**
 * Eight shots of 2,500 ms at 30 frames a second are 600 frames; the transitions take nothing off.
 */
const frames = (shots.length * 2500 * fps) / 1000
/** A line of captions comes in over eight frames and stays for as long as it is spoken. */
const entranceFrames = 8
/**
 * Has to divide the 600 frames evenly: 40 gives 15 lines of captions.
 */
const lineFrames = 40

/** Films of photos with music, beside ffmpeg encoding the very same frames once more. */
export async function videoRenderBenchmarks(): Promise<Benchmark[]> {
  const dir = mkdtempSync(join(tmpdir(), 'radarez-bench-film-'))
  try {
    await drawPictures(dir)
    return [
      await benchFilm(dir, 'a film rendered', planOf(null), 0.84),
      await benchFilm(dir, 'a film with captions throughout', planOf(captionRuns()), 0.5),
    ]
  } finally {
    rmSync(dir, { recursive: true, force: true })
  }
}

async function benchFilm(dir: string, name: string, plan: CheckedPlan, atLeast: number): Promise<Benchmark> {
  const musicPath = join(root, 'resources/music/wide-open-day.mp3')
  const render = () => renderExport({ plan, dir, musicPath, encoder: 'libx264' })
  const raw = join(dir, 'frames.yuv')
  // A render only for its frames, outside the clock and without music.
  await renderExport({ plan, dir, encoder: 'libx264', run: keepRawFrames(raw) })
  // Raw video has no header, so ffmpeg must be told the pixel format, size and rate, and they have
  // to match the plan.
  const picture = ['-f', 'rawvideo', '-pix_fmt', 'yuv420p', '-s', '1080x1920', '-r', String(fps), '-i', raw]
  return compareRates({
    name,
    unit: 'frames/s',
    ours: () => framesPerSecond(render),
    bare: () =>
      framesPerSecond(() => runFfmpeg([...picture, ...encoderArgs('libx264'), join(dir, 'bare.mp4')])),
    atLeast,
    rounds: 3,
  })
}

/** Writes the frames of each pass to one file, as they are before they are encoded. */
function keepRawFrames(raw: string): RunTool {
  // Empties the file, because passes are appended to it and both films use the same path.
  writeFileSync(raw, '')
  let last: Promise<unknown> = Promise.resolve()
  return async (file, args) => {
    // The position of the option before the encoder's name. Where the name is missing this is -1 -
    // 1 = -2, and the command simply runs as it is.
    const encoder = args.indexOf('libx264') - 1
    if (encoder > 0) {
      const pass = `${raw}.pass`
      // Passes may be asked for at the same time, but they share one temporary file and must be
      // appended in order. Each therefore waits for the one before it.
      last = last.then(async () => {
        await runFfmpeg([
          ...args.slice(args.indexOf('-filter_complex_threads'), encoder),
          '-f',
          'rawvideo',
          pass,
        ])
        appendFileSync(raw, readFileSync(pass))
      })
      await last
    }
    // The command itself still runs in full, since the export needs its real output.
    return runTool(file, args, { timeoutMs: 600_000, maxBytes: 1_000_000 })
  }
}

async function framesPerSecond(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  // Counts on `work` producing the whole film: 600 frames in 4,000 ms are 150 a second.
  return (frames * 1000) / (performance.now() - start)
}

async function runFfmpeg(args: string[]): Promise<void> {
  const program = spawn(ffmpegPath(), ['-nostdin', '-y', '-v', 'error', ...args], { stdio: 'inherit' })
  const [exitCode] = await once(program, 'exit')
  if (exitCode !== 0) throw new Error(`ffmpeg ended with ${exitCode}.`)
}

function planOf(overlay: CheckedPlan['overlay']): CheckedPlan {
  const audio = { music: { trackId: 'wide-open-day', excerptStartMs: 34_286 } }
  return validatePlan({ version: 1, preset: 'tiktok', width: 1080, height: 1920, fps, shots, overlay, audio })
}

/**
 * Gives each line nine pictures: eight shown for one frame while it comes in, and a ninth for the
 * other 32. That is 40 frames a line, and 15 lines fill the 600 frames of the film.
 */
const captionRuns = () =>
  Array.from({ length: frames / lineFrames }, (_, line) => [
    ...Array.from({ length: entranceFrames }, (_, step) => ({ file: stateName(line, step), frames: 1 })),
    { file: stateName(line, entranceFrames), frames: lineFrames - entranceFrames },
  ]).flat()

const stateName = (line: number, step: number) => `o-${line * (entranceFrames + 1) + step + 1}.png`

export async function drawPictures(dir: string, slides = shots.length): Promise<void> {
  const photos = join(root, 'public/ui/starter')
  const names = readdirSync(photos).filter((name) => /\.(?:jpg|webp|png)$/.test(name))
  for (let slideIndex = 0; slideIndex < slides; slideIndex++) {
    // Starts again from the first photo when there are more slides than files.
    const photo = sharp(join(photos, names[slideIndex % names.length] ?? ''))
    await photo
      .resize(1080, 1920)
      .png()
      .toFile(join(dir, `base-${slideIndex}.png`))
  }
  const canvas = createCanvas(1080, 1920)
  const context = canvas.getContext('2d')
  context.font = '700 64px sans-serif'
  for (let line = 0; line < frames / lineFrames; line++) {
    for (let step = 0; step <= entranceFrames; step++) {
      // One canvas serves all the pictures, so the last one has to be wiped or it would show
      // through.
      context.clearRect(0, 0, 1080, 1920)
      // Rises from 1/9 at step 0 to fully opaque at step 8, the picture that stays.
      context.globalAlpha = (step + 1) / (entranceFrames + 1)
      context.fillStyle = 'rgba(17,17,24,.62)'
      context.beginPath()
      context.roundRect(190, 1330, 700, 110, 55)
      context.fill()
      context.fillStyle = '#ffffff'
      context.fillText(`Ein ruhiger Moment ${line}`, 230, 1405)
      writeFileSync(join(dir, stateName(line, step)), canvas.toBuffer('image/png'))
    }
  }
}
