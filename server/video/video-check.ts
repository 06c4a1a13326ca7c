import { AppError } from '../../src/models/core/app-error.ts'
import { recordOf, recordsOf } from '../../src/models/core/json.ts'
import { FILM_PROBLEMS } from '../../src/models/video/film-problems.ts'
import type { VideoCheck } from '../../src/models/video/publishing-video.ts'
import { type Loudness, MEASURE_LOUDNESS, parseEbur128 } from './film-sound.ts'
import { ffmpegPath, ffprobePath, type RunTool, runTool } from './media-tools.ts'

/** For every run that makes or checks a video to be posted. */
export const runPublishingTool: RunTool = (file, args) =>
  runTool(file, args, { timeoutMs: 15 * 60_000, maxBytes: 4 * 1024 * 1024 })

/** Brings music to the loudness of a slideshow. */
export const NORMALIZE_MUSIC = 'loudnorm=I=-20:TP=-2:LRA=7'

const loudest = -13
const quietest = -30
const highestPeak = -1
/** This near to a limit, the second opinion counts. */
const margin = 0.5

interface CheckOptions {
  /** Seconds that it should last. */
  duration?: number
  runImpl?: RunTool
}

/** Looks through a whole video before anybody may post it. */
export async function inspectSlideshowVideo(
  file: string,
  { duration, runImpl = runPublishingTool }: CheckOptions = {},
): Promise<VideoCheck> {
  const question = ['-v', 'error', '-show_streams', '-show_format', '-of', 'json', file]
  const { stdout } = await runImpl(ffprobePath(), question)
  const { streams, format } = recordOf(JSON.parse(stdout.toString('utf8')))
  const video = recordOf(recordsOf(streams).find(({ codec_type }) => codec_type === 'video'))
  const audio = recordOf(recordsOf(streams).find(({ codec_type }) => codec_type === 'audio'))
  const [width, height] = [Number(video.width), Number(video.height)]
  const isVertical = width === 1080 && height === 1920
  if (
    video.codec_name !== 'h264' ||
    !isVertical ||
    video.pix_fmt !== 'yuv420p' ||
    video.avg_frame_rate !== '30/1'
  ) {
    throw new AppError('Videoformatprüfung fehlgeschlagen.')
  }
  if (audio.codec_name !== 'aac' || Number(audio.sample_rate) !== 48_000 || audio.channels !== 2) {
    throw new AppError('Die vollständige Stereo-Musikspur fehlt.')
  }
  const seconds = Number(recordOf(format).duration)
  if (duration !== undefined && !(Math.abs(seconds - duration) <= 0.15)) {
    throw new AppError('Die Videolänge entspricht nicht allen Slides.')
  }
  const [measured] = await Promise.all([measureSound(file, runImpl), decodeAllFrames(file, runImpl)])
  return {
    duration: seconds,
    video: { codec: 'h264', width, height, fps: 30 },
    audio: {
      codec: 'aac',
      sampleRate: 48_000,
      channels: 2,
      integratedLUFS: measured.integrated,
      truePeakDBTP: measured.truePeak,
      loudnessMeter: measured.meter,
    },
    fullDecode: true,
  }
}

async function decodeAllFrames(file: string, run: RunTool): Promise<void> {
  const quietly = ['-nostdin', '-nostats', '-hide_banner', '-v', 'error', '-xerror']
  await run(ffmpegPath(), [...quietly, '-i', file, '-map', '0:v:0', '-f', 'null', '-'])
}

async function measureSound(file: string, run: RunTool): Promise<Loudness & { meter: string }> {
  const listen = async (filter: string) => {
    const args = ['-nostdin', '-nostats', '-hide_banner', '-v', 'info', '-xerror', '-vn', '-i', file]
    return (await run(ffmpegPath(), [...args, '-map', '0:a:0', '-af', filter, '-f', 'null', '-'])).stderr
  }
  const first = parseEbur128(await listen(MEASURE_LOUDNESS))
  const isClear =
    first !== null &&
    Number.isFinite(first.truePeak) &&
    first.integrated >= quietest + margin &&
    first.integrated <= loudest - margin &&
    first.truePeak <= highestPeak - margin
  const measured = isClear
    ? { ...first, meter: 'ebur128' }
    : { ...parseLoudnorm(await listen(`${NORMALIZE_MUSIC}:print_format=json`)), meter: 'loudnorm' }
  const isAudible = measured.integrated >= quietest && measured.integrated <= loudest
  if (!isAudible || !(measured.truePeak <= highestPeak)) {
    throw new AppError(FILM_PROBLEMS.noSound)
  }
  return measured
}

function parseLoudnorm(output: string): Loudness {
  const found = /\{\s*"input_i"[^}]*\}/.exec(output)?.[0]
  if (!found) throw new AppError('Audioprüfung konnte nicht ausgewertet werden.')
  const { input_i, input_tp } = JSON.parse(found)
  return { integrated: Number(input_i), truePeak: Number(input_tp) }
}
