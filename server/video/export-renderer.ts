import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { rename, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import type { RenderProgress } from '../../src/models/video/publishing-video.ts'
import { timelineFrames } from '../../src/models/video/video-timeline.ts'
import { type FilmSound, type LoudnessPlan, writeFilmSound } from './film-sound.ts'
import { ffmpegPath, type RunTool, runTool } from './media-tools.ts'
import { formOptions, overlayList } from './overlay-track.ts'
import {
  BIT_EXACT,
  buildPassArgs,
  frameCount,
  MAX_SHOTS_PER_PASS,
  type PicturePass,
  type PictureShot,
  partName,
  partsList,
  QUIETLY,
  type VideoEncoder,
} from './picture-pass.ts'
import { type CheckedPlan, EMPTY_OVERLAY, stillName } from './plan-check.ts'

const renderTimeoutMs = 20 * 60_000
/** Each encodes with four threads. */
const PASSES_AT_ONCE = 2
const maxOutputBytes = 8 * 1024 * 1024

export interface ExportRequest {
  plan: CheckedPlan
  /** Holds the pictures of the plan, and takes the film. */
  dir: string
  /** The whole track. */
  musicPath?: string | null
  voiceOverPath?: string | null
  encoder?: VideoEncoder | 'auto'
  onProgress?: (progress: RenderProgress) => void
  /** Ends the render and its processes. */
  signal?: AbortSignal
  run?: RunTool
}

export interface ExportResult {
  videoPath: string
  bytes: number
  sha256: string
  durationMs: number
  /** Whether subtitles lie beside the film. */
  srt: boolean
  encoder: VideoEncoder
  loudness: LoudnessPlan
}

export async function renderExport({
  plan,
  dir,
  musicPath,
  voiceOverPath,
  encoder = 'auto',
  onProgress = () => {},
  signal,
  run: givenRun,
}: ExportRequest): Promise<ExportResult> {
  const ffmpeg = ffmpegPath()
  const run: RunTool =
    givenRun ??
    ((file, args) => runTool(file, args, { timeoutMs: renderTimeoutMs, maxBytes: maxOutputBytes, signal }))
  const passes = await planPasses(plan, dir)
  const total = passes.length + 1

  async function renderPictures(used: VideoEncoder): Promise<VideoEncoder> {
    let completed = 0
    const waiting = [...passes.entries()]
    async function renderWaiting(): Promise<void> {
      for (let next = waiting.shift(); next; next = waiting.shift()) {
        const [index, pass] = next
        await run(ffmpeg, buildPassArgs({ ...pass, encoder: used, output: join(dir, partName(index)) }))
        completed += 1
        onProgress({ phase: 'video', completed, total })
      }
    }
    const failed = (error: unknown) => {
      waiting.length = 0
      throw error
    }
    await allEnded(Array.from({ length: PASSES_AT_ONCE }, () => renderWaiting().catch(failed)))
    return used
  }

  const { music, voiceOver, mix } = plan.audio
  const sound: FilmSound = {
    durationMs: plan.durationMs,
    music: music && musicPath ? { path: musicPath, excerptStartMs: music.excerptStartMs } : null,
    voiceOver: voiceOver && voiceOverPath ? { path: voiceOverPath, offsetMs: voiceOver.offsetMs } : null,
    fades: plan.fades,
    mix,
  }
  const chosen = encoder === 'auto' ? await detectEncoder({ bin: ffmpeg, run: givenRun }) : encoder
  const soundPath = join(dir, 'sound.m4a')
  const [used, loudness] = await allEnded([
    renderPictures(chosen).catch((error) => {
      signal?.throwIfAborted()
      if (chosen === 'libx264') throw error
      // All parts of a film need the same encoder.
      return renderPictures('libx264')
    }),
    writeFilmSound(sound, soundPath, { ffmpeg, run }),
  ])
  await writeFile(join(dir, 'parts.txt'), partsList(passes, dir))
  const pending = join(dir, 'video.pending.mp4')
  await run(ffmpeg, buildMuxArgs({ parts: join(dir, 'parts.txt'), sound: soundPath, output: pending }))
  const videoPath = join(dir, 'video.mp4')
  await rename(pending, videoPath)
  if (plan.srt) await writeFile(join(dir, 'captions.srt'), plan.srt, { mode: 0o600 })
  for (const file of [soundPath, ...passes.map((_pass, index) => join(dir, partName(index)))]) {
    await rm(file, { force: true })
  }
  onProgress({ phase: 'done', completed: total, total })
  return {
    videoPath,
    bytes: (await stat(videoPath)).size,
    sha256: await fileDigest(videoPath),
    durationMs: plan.durationMs,
    srt: Boolean(plan.srt),
    encoder: used,
    loudness,
  }
}

/** Passes of about the same length, and enough of them to keep the processor busy. */
function shotsPerPass(shots: number): number {
  const passes = Math.max(Math.ceil(shots / MAX_SHOTS_PER_PASS), shots < 4 ? 1 : PASSES_AT_ONCE)
  return Math.ceil(shots / passes)
}

/** Cuts the film into passes, and writes down what lies over the slides of each. */
async function planPasses(plan: CheckedPlan, dir: string): Promise<PicturePass[]> {
  const { width, height, fps, fades } = plan
  const timeline = timelineFrames(plan.shots, fps)
  const forms = new Map<string, string[]>()
  for (const { file } of plan.overlay ?? []) {
    const name = file ?? EMPTY_OVERLAY
    if (!forms.has(name)) forms.set(name, await formOptions(join(dir, name)))
  }
  const runs = (plan.overlay ?? []).map(({ file, frames }) => {
    const name = file ?? EMPTY_OVERLAY
    return { file: join(dir, name), frames, options: forms.get(name) }
  })
  const passes: PicturePass[] = []
  const size = shotsPerPass(timeline.length)
  for (let first = 0; first < timeline.length; first += size) {
    const entries = timeline.slice(first, first + size)
    const next = timeline[first + size]
    const shots = entries.map(
      ({ slideIndex, frames, tailFrames, transition }): PictureShot => ({
        slide: slideIndex,
        frames,
        tailFrames,
        transition,
      }),
    )
    const over = overlayList(runs, {
      startFrame: entries[0]?.startFrame ?? 0,
      frames: frameCount(shots),
      fps,
      empty: join(dir, EMPTY_OVERLAY),
    })
    const list = join(dir, `overlay-${passes.length + 1}.txt`)
    if (over) await writeFile(list, over.text)
    passes.push({
      shots,
      nextSlide: next?.slideIndex ?? null,
      width,
      height,
      fps,
      still: (slide) => join(dir, stillName(slide)),
      overlay: over && { list, changes: over.changes },
      fade: {
        inMs: fades.videoInMs,
        outMs: fades.videoOutMs,
        startFrame: entries[0]?.startFrame ?? 0,
        filmFrames: plan.totalFrames,
      },
    })
  }
  return passes
}

/** When one has failed, nothing of the others still runs. */
async function allEnded<Works extends readonly Promise<unknown>[] | []>(works: Works) {
  await Promise.allSettled(works)
  return Promise.all(works)
}

interface MuxOptions {
  /** List of the passes. */
  parts: string
  sound: string
  output: string
}

/** Joins the passes and puts the sound beside them, all as it is. */
export function buildMuxArgs({ parts, sound, output }: MuxOptions): string[] {
  return [
    ...QUIETLY,
    ...['-f', 'concat', '-safe', '0', '-i', parts, '-i', sound],
    ...['-map', '0:v:0', '-map', '1:a:0', '-c', 'copy', '-movflags', '+faststart'],
    ...BIT_EXACT,
    output,
  ]
}

const encoders = new Map<string, Promise<VideoEncoder>>()

const askBriefly: RunTool = (file, args) =>
  runTool(file, args, { timeoutMs: 15_000, maxBytes: 4 * 1024 * 1024 })

/** The Mac's own encoder where this ffmpeg knows it. Asked once for each program. */
export function detectEncoder({
  bin = ffmpegPath(),
  run = askBriefly,
}: {
  bin?: string
  run?: RunTool
} = {}): Promise<VideoEncoder> {
  const wanted = process.env.RADAREZ_VIDEO_ENCODER
  if (wanted === 'libx264' || wanted === 'videotoolbox') return Promise.resolve(wanted)
  const known = encoders.get(bin)
  if (known) return known
  const asked = run(bin, ['-hide_banner', '-encoders']).then(
    ({ stdout }): VideoEncoder =>
      /\bh264_videotoolbox\b/.test(stdout.toString()) ? 'videotoolbox' : 'libx264',
    (): VideoEncoder => {
      // A Mac may check a new one for a while, and a broken one may be repaired in its place.
      encoders.delete(bin)
      return 'libx264'
    },
  )
  encoders.set(bin, asked)
  return asked
}

/** SHA-256 of a file, however large. */
export async function fileDigest(path: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(path), hash)
  return hash.digest('hex')
}
