import { soundInput } from '../core/outside-sound.ts'
import { ffmpegPath, type RunTool, runTool } from './media-tools.ts'

/** Samples per second; enough to hear a beat. */
export const BEAT_RATE = 11_025
/** Samples per step of the analysis. */
export const BEAT_HOP = 256
export const PEAKS_PER_SECOND = 50

export interface Beats {
  /** 0 when there is no regular pulse. */
  bpm: number
  /** From the start of the analysed stretch. */
  markersMs: number[]
  durationMs: number
}

export interface BeatAnalysis extends Beats {
  /** The loudness of the stretch as it is drawn, 0 to 100. */
  peaks: number[]
  peaksPerSecond: number
}

interface AnalyzeOptions {
  startMs?: number
  durationMs?: number
  ffmpeg?: string
  run?: RunTool
}

const decode: RunTool = (file, args) =>
  runTool(file, args, { timeoutMs: 120_000, maxBytes: 64 * 1024 * 1024 })

/** The beats of a stretch of music or speech, found on this computer alone. */
export async function analyzeBeats(
  file: string,
  { startMs = 0, durationMs = 180_000, ffmpeg = ffmpegPath(), run = decode }: AnalyzeOptions = {},
): Promise<BeatAnalysis> {
  const stretch = ['-ss', String(startMs / 1000), '-t', String(durationMs / 1000)]
  const samplesOnly = ['-vn', '-ac', '1', '-ar', String(BEAT_RATE), '-f', 'f32le', '-']
  const { stdout } = await run(ffmpeg, [
    '-nostdin',
    '-v',
    'error',
    ...stretch,
    ...soundInput(file),
    ...samplesOnly,
  ])
  const samples = new Float32Array(Math.floor(stdout.length / 4))
  for (let index = 0; index < samples.length; index++) samples[index] = stdout.readFloatLE(index * 4)
  return { ...detectBeats(samples), peaks: waveformPeaks(samples), peaksPerSecond: PEAKS_PER_SECOND }
}

interface SampleForm {
  rate?: number
  hop?: number
}

type Samples = ArrayLike<number>

export function detectBeats(samples: Samples, { rate = BEAT_RATE, hop = BEAT_HOP }: SampleForm = {}): Beats {
  const durationMs = Math.round((samples.length * 1000) / rate)
  const hopMs = (hop * 1000) / rate
  const envelope = onsetEnvelope(samples, { hop, rate })
  const periodMs = beatPeriod(envelope, hopMs)
  if (!periodMs) return { bpm: 0, markersMs: [], durationMs }
  return {
    bpm: Math.round(600_000 / periodMs) / 10,
    markersMs: beatGrid(envelope, periodMs, durationMs, { hopMs }),
    durationMs,
  }
}

/** How strongly something new begins at each step. */
export function onsetEnvelope(
  samples: Samples,
  { hop = BEAT_HOP, rate = BEAT_RATE }: SampleForm = {},
): number[] {
  const hops = Math.floor(samples.length / hop)
  const flux: number[] = []
  let previousSample = 0
  let previousEnergy = 0
  for (let step = 0; step < hops; step++) {
    let squares = 0
    for (let index = step * hop; index < (step + 1) * hop; index++) {
      const sample = samples[index] ?? 0
      squares += (sample - 0.97 * previousSample) ** 2
      previousSample = sample
    }
    const energy = Math.log(1e-9 + squares / hop)
    flux.push(step === 0 ? 0 : Math.max(0, energy - previousEnergy))
    previousEnergy = energy
  }
  const window = 2 * Math.max(1, Math.round((0.25 * rate) / hop))
  return flux.map((value, step) => {
    const before = flux.slice(Math.max(0, step - window), step + 1)
    return Math.max(0, value - before.reduce((total, other) => total + other, 0) / before.length)
  })
}

const slowestBpm = 60
const fastestBpm = 190
/** Most people tap along at about this tempo; half and double of it fit the same music. */
const usualBpm = 115
/** How much of the envelope must come back after one, two and four periods for it to be a beat. */
const clearPulse = 0.12

/** The time from beat to beat, or nothing without a regular pulse. */
function beatPeriod(envelope: readonly number[], hopMs: number): number | null {
  const shortest = 60_000 / fastestBpm / hopMs
  const longest = 60_000 / slowestBpm / hopMs
  const mean = envelope.reduce((total, value) => total + value, 0) / envelope.length
  const centred = envelope.map((value) => value - mean)
  const energy = centred.reduce((total, value) => total + value * value, 0)
  if (envelope.length < 3 * longest || energy < 1e-9) return null

  const known = new Map<number, number>()
  function similarity(lag: number): number {
    const found = known.get(lag)
    if (found !== undefined) return found
    let sum = 0
    for (let index = lag; index < centred.length; index++)
      sum += (centred[index] ?? 0) * (centred[index - lag] ?? 0)
    // A longer lag compares fewer steps.
    const value = (sum / energy) * (centred.length / (centred.length - lag))
    known.set(lag, value)
    return value
  }

  let best = { lag: 0, pulse: 0, score: 0 }
  for (let lag = Math.ceil(shortest); lag <= longest; lag++) {
    const pulse = (similarity(lag) + similarityNear(2 * lag, 1) / 2 + similarityNear(4 * lag, 2) / 4) / 1.75
    const octavesAway = Math.log2(60_000 / (lag * hopMs) / usualBpm)
    const score = pulse * Math.exp(-0.5 * (octavesAway / 0.8) ** 2)
    if (score > best.score) best = { lag, pulse, score }
  }
  return best.pulse < clearPulse ? null : sharpened(best.lag) * hopMs

  /** Music keeps no whole steps: several periods may end beside the multiple of the lag. */
  function similarityNear(lag: number, reach: number): number {
    let nearest = similarity(lag)
    for (let away = 1; away <= reach; away++) {
      nearest = Math.max(nearest, similarity(lag - away), similarity(lag + away))
    }
    return nearest
  }

  /** Many periods at once tell one of them far more exactly than a step is long. */
  function sharpened(lag: number): number {
    let period = lag
    for (let periods = 1; periods * period < centred.length / 2 && periods <= 32; periods *= 2) {
      const around = Math.round(periods * period)
      const candidates = [-2, -1, 0, 1, 2].map((offset) => around + offset)
      const peak = candidates.reduce((top, candidate) =>
        similarity(candidate) > similarity(top) ? candidate : top,
      )
      period = (peak + peakOffset(similarity(peak - 1), similarity(peak), similarity(peak + 1))) / periods
    }
    return period
  }
}

/** Where between three neighbours the curve through them is highest. */
function peakOffset(before: number, middle: number, after: number): number {
  const bend = before - 2 * middle + after
  return bend < 0 ? Math.min(0.5, Math.max(-0.5, (before - after) / (2 * bend))) : 0
}

/** Lays beats of one period over the envelope where they meet most of its onsets. */
export function beatGrid(
  envelope: readonly number[],
  periodMs: number,
  durationMs: number,
  { hopMs }: { hopMs: number },
): number[] {
  const period = periodMs / hopMs
  const at = (step: number) => envelope[step] ?? 0
  let best = { offset: 0, score: Number.NEGATIVE_INFINITY }
  for (let offset = 0; offset < period; offset++) {
    let score = 0
    for (let position = offset; position < envelope.length; position += period) {
      const step = Math.round(position)
      score += Math.max(at(step), at(step - 1) / 2, at(step + 1) / 2)
    }
    if (score > best.score + 1e-12) best = { offset, score }
  }
  const line = fittedLine(onsetsOnGrid(envelope, best.offset, period, hopMs))
  const isRefined = line !== null && Math.abs(line.slope - periodMs) < 0.05 * periodMs
  const beatMs = isRefined ? line.slope : periodMs
  let startMs = isRefined ? line.start : best.offset * hopMs
  while (startMs - beatMs >= 0) startMs -= beatMs
  if (startMs < 0) startMs += beatMs

  const markers: number[] = []
  for (let timeMs = startMs; timeMs < durationMs; timeMs += beatMs) markers.push(Math.round(timeMs))
  return markers
}

type Onset = [beat: number, timeMs: number]

/** The strongest onset beside each beat of the grid. */
function onsetsOnGrid(envelope: readonly number[], offset: number, period: number, hopMs: number): Onset[] {
  const onsets: Onset[] = []
  for (let beat = 0; offset + beat * period < envelope.length; beat++) {
    const step = Math.round(offset + beat * period)
    let strongest = 0
    let foundAt = -1
    for (let near = Math.max(0, step - 3); near <= Math.min(envelope.length - 1, step + 3); near++) {
      if ((envelope[near] ?? 0) <= strongest) continue
      strongest = envelope[near] ?? 0
      foundAt = near
    }
    if (foundAt >= 0) onsets.push([beat, foundAt * hopMs])
  }
  return onsets
}

/** Least squares; nothing for fewer than four points. */
function fittedLine(points: readonly Onset[]): { start: number; slope: number } | null {
  if (points.length < 4) return null
  const meanBeat = points.reduce((total, [beat]) => total + beat, 0) / points.length
  const meanMs = points.reduce((total, [, timeMs]) => total + timeMs, 0) / points.length
  let together = 0
  let spread = 0
  for (const [beat, timeMs] of points) {
    together += (beat - meanBeat) * (timeMs - meanMs)
    spread += (beat - meanBeat) ** 2
  }
  const slope = together / spread
  return { start: meanMs - slope * meanBeat, slope }
}

export function waveformPeaks(
  samples: Samples,
  { rate = BEAT_RATE, perSecond = PEAKS_PER_SECOND }: { rate?: number; perSecond?: number } = {},
): number[] {
  const size = Math.max(1, Math.round(rate / perSecond))
  const peaks: number[] = []
  for (let start = 0; start < samples.length; start += size) {
    let peak = 0
    for (let index = start; index < Math.min(start + size, samples.length); index++) {
      peak = Math.max(peak, Math.abs(samples[index] ?? 0))
    }
    peaks.push(peak)
  }
  const highest = peaks.reduce((top, peak) => Math.max(top, peak), 0)
  return peaks.map((peak) => (highest === 0 ? 0 : Math.round((peak / highest) * 100)))
}
