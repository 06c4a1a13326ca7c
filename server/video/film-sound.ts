import type { AudioMix, ProjectFades } from '../../src/models/video/video-project.ts'
import { soundInput } from '../core/outside-sound.ts'
import type { RunTool } from './media-tools.ts'
import { BIT_EXACT, QUIETLY } from './picture-pass.ts'

/** Integrated loudness that every film is brought to. */
export const LOUDNESS_TARGET_LUFS = -14
export const LOUDNESS_TOLERANCE_LU = 0.2
export const LOUDNESS_MAX_PASSES = 6
export const TRUE_PEAK_CEILING_DBTP = -1
/** The limiter sees samples, not the curve between them, so it stays a little below the ceiling. */
export const LIMITER_LIMIT_DB = TRUE_PEAK_CEILING_DBTP - 1

/** How the mix is brought to its loudness. */
export interface SoundLevel {
  gainDb: number
  /** Where the limiter holds, in decibels. */
  limitDb: number
}

function limiter({ limitDb }: SoundLevel): string {
  return `alimiter=limit=${(10 ** (limitDb / 20)).toFixed(6)}:attack=5:release=50:level=disabled`
}

/** So much quieter is music under a voice. */
const duckingDb = 10

export interface FilmSound {
  durationMs: number
  /** Repeated until the film ends. */
  music: { path: string; excerptStartMs: number } | null
  voiceOver: { path: string; offsetMs: number } | null
  fades: Pick<ProjectFades, 'audioInMs' | 'audioOutMs'>
  mix: AudioMix
}

interface GraphOptions {
  /** Of the first of its inputs. */
  firstInput: number
  level: SoundLevel
  measures?: boolean
}

const seconds = (ms: number) => (ms / 1000).toFixed(3)
const volume = (db: number) => (db === 0 ? '' : `,volume=${db.toFixed(1)}dB`)

export const ENCODE_SOUND = ['-c:a', 'aac', '-b:a', '192k', '-ar', '48000', '-ac', '2']

/** `verbose` keeps the values of every frame out of the output; older versions know nothing quieter. */
export const MEASURE_LOUDNESS = 'ebur128=peak=true:framelog=verbose'

export function buildAudioGraph(
  { durationMs, music, voiceOver, fades, mix }: FilmSound,
  { firstInput, level, measures = false }: GraphOptions,
): { inputs: string[]; graph: string } {
  const length = seconds(durationMs)
  if (!music && !voiceOver) {
    return {
      inputs: ['-f', 'lavfi', '-t', length, '-i', 'anullsrc=r=48000:cl=stereo'],
      graph: `[${firstInput}:a]atrim=duration=${length}[a]`,
    }
  }
  const inputs: string[] = []
  const parts: string[] = []
  const stereo = 'aresample=48000,aformat=channel_layouts=stereo'
  // Where music begins anew, its times go back: counted by samples, it ends with the film.
  const cut = `asetpts=N/SR/TB,atrim=duration=${length}`
  if (music) {
    inputs.push('-stream_loop', '-1', '-ss', seconds(music.excerptStartMs), ...soundInput(music.path))
    const level = mix.musicDb - (voiceOver ? duckingDb : 0)
    parts.push(`[${firstInput}:a]${stereo},${cut}${volume(level)}[m]`)
  }
  if (voiceOver) {
    inputs.push(...soundInput(voiceOver.path))
    const delay = Math.round(voiceOver.offsetMs)
    const voice = `[${firstInput + (music ? 1 : 0)}:a]${stereo},adelay=${delay}|${delay},apad`
    parts.push(`${voice},${cut}${volume(mix.voiceDb)}[v]`)
  }
  const fadeInMs = Math.min(fades.audioInMs, durationMs / 2)
  const fadeOutMs = Math.min(fades.audioOutMs, durationMs / 2)
  const mixed =
    music && voiceOver ? '[m][v]amix=inputs=2:duration=first:normalize=0' : `[${music ? 'm' : 'v'}]anull`
  const finish = [
    mixed,
    ...(fadeInMs > 0 ? [`afade=t=in:st=0:d=${seconds(fadeInMs)}`] : []),
    ...(fadeOutMs > 0 ? [`afade=t=out:st=${seconds(durationMs - fadeOutMs)}:d=${seconds(fadeOutMs)}`] : []),
    ...(level.gainDb === 0 ? [] : [`volume=${level.gainDb.toFixed(2)}dB`]),
    limiter(level),
    measures ? MEASURE_LOUDNESS : 'aresample=48000,aformat=sample_fmts=fltp:channel_layouts=stereo',
  ]
  return { inputs, graph: [...parts, `${finish.join(',')}[a]`].join(';') }
}

export interface Loudness {
  /** LUFS */
  integrated: number
  /** dBTP */
  truePeak: number
}

/** Reads the last summary: some versions also write an empty one before anything was played. */
export function parseEbur128(output: string): Loudness | null {
  const summary = output.slice(output.lastIndexOf('Summary:'))
  const read = (form: RegExp) => {
    const value = form.exec(summary)?.[1]?.toLowerCase()
    return value?.endsWith('inf')
      ? value.startsWith('-')
        ? -Infinity
        : Infinity
      : Number(value ?? Number.NaN)
  }
  const integrated = read(/\bI:\s*(-?(?:inf|[\d.]+))\s*LUFS/i)
  const truePeak = read(/\bPeak:\s*(-?(?:inf|[\d.]+))\s*dBFS/i)
  return output.includes('Summary:') && Number.isFinite(integrated) ? { integrated, truePeak } : null
}

export interface LoudnessPlan extends SoundLevel {
  integrated: number | null
  truePeak: number | null
  /** How often the sound was measured. */
  passes: number
}

const plainLevel: SoundLevel = { gainDb: 0, limitDb: LIMITER_LIMIT_DB }

/** Finds the gain that brings the sound to its loudness. The limiter answers every gain anew, so it is measured. */
export async function planLoudness(
  sound: FilmSound,
  { ffmpeg, run }: { ffmpeg: string; run: RunTool },
): Promise<LoudnessPlan> {
  const unknown = { ...plainLevel, integrated: null, truePeak: null }
  if (!sound.music && !sound.voiceOver) return { ...unknown, passes: 0 }
  const level = { ...plainLevel }
  let measured: Loudness | null = null
  let passes = 0
  while (passes < LOUDNESS_MAX_PASSES) {
    passes += 1
    measured = await measureLoudness(sound, level, { ffmpeg, run })
    if (!measured) return { ...unknown, passes }
    const missing = LOUDNESS_TARGET_LUFS - measured.integrated
    if (!sound.mix.normalize || Math.abs(missing) <= LOUDNESS_TOLERANCE_LU) break
    level.gainDb = Math.min(40, Math.max(-40, level.gainDb + missing))
  }
  return { ...unknown, ...measured, ...level, gainDb: Math.round(level.gainDb * 100) / 100, passes }
}

async function measureLoudness(
  sound: FilmSound,
  level: SoundLevel,
  { ffmpeg, run }: { ffmpeg: string; run: RunTool },
): Promise<Loudness | null> {
  const { inputs, graph } = buildAudioGraph(sound, { firstInput: 0, level, measures: true })
  const { stderr } = await run(ffmpeg, [
    ...['-nostdin', '-nostats', '-hide_banner', '-v', 'info'],
    ...inputs,
    ...['-filter_complex', graph, '-map', '[a]', '-f', 'null', '-'],
  ])
  return parseEbur128(stderr)
}

/**
 * Writes the finished sound of a film. Compression can lift the sharp sounds of speech far above the limiter, and
 * platforms refuse that: what was written is listened to, and written again with a lower limit.
 */
export async function writeFilmSound(
  sound: FilmSound,
  file: string,
  { ffmpeg, run }: { ffmpeg: string; run: RunTool },
): Promise<LoudnessPlan> {
  const plan = await planLoudness(sound, { ffmpeg, run })
  for (let attempt = 1; ; attempt++) {
    const { inputs, graph } = buildAudioGraph(sound, { firstInput: 0, level: plan })
    await run(ffmpeg, [
      ...QUIETLY,
      ...inputs,
      ...['-filter_complex', graph, '-map', '[a]', ...ENCODE_SOUND, '-t', seconds(sound.durationMs)],
      ...BIT_EXACT,
      file,
    ])
    if (plan.passes === 0) return plan
    const args = ['-nostdin', '-nostats', '-hide_banner', '-v', 'info', '-i', file]
    const { stderr } = await run(ffmpeg, [...args, '-af', MEASURE_LOUDNESS, '-f', 'null', '-'])
    const heard = parseEbur128(stderr)
    if (!heard) return plan
    Object.assign(plan, heard)
    const excessDb = heard.truePeak - TRUE_PEAK_CEILING_DBTP
    // The meter rounds: what it puts at the ceiling may lie above it, and then nobody could post the film.
    if (excessDb < 0 || attempt === LOUDNESS_MAX_PASSES) return plan
    plan.limitDb -= excessDb + 0.3
    // Where a lower limit doesn't help, all of the sound becomes quieter.
    if (attempt > 2) plan.gainDb -= excessDb + 0.3
  }
}
