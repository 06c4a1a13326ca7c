import { describe, expect, test } from 'vitest'
import { BEAT_RATE, detectBeats, waveformPeaks } from './beat-detection.ts'

/** Short noises at a steady pace, with a quiet hum between them. */
function clicks({ bpm, seconds, firstMs }: { bpm: number; seconds: number; firstMs: number }): Float32Array {
  const samples = Float32Array.from({ length: seconds * BEAT_RATE }, (_, index) => 0.01 * Math.sin(index / 9))
  for (let beatMs = firstMs; beatMs < seconds * 1000; beatMs += 60_000 / bpm) {
    const start = Math.round((beatMs * BEAT_RATE) / 1000)
    for (let index = 0; index < 400 && start + index < samples.length; index++) {
      samples[start + index] = Math.sin(index * index) * Math.exp(-index / 100)
    }
  }
  return samples
}

describe('every beat is found within half a frame', () => {
  for (const { bpm, firstMs } of [
    { bpm: 72, firstMs: 400 },
    { bpm: 100, firstMs: 0 },
    { bpm: 123.4, firstMs: 250 },
    { bpm: 150, firstMs: 90 },
  ]) {
    test(`${bpm} beats a minute`, () => {
      const found = detectBeats(clicks({ bpm, seconds: 60, firstMs }))
      expect(found.bpm).toBeCloseTo(bpm, 0)
      expect(found.durationMs).toBe(60_000)
      const periodMs = 60_000 / bpm
      const missedMs = found.markersMs.map((marker) => {
        const beats = (marker - firstMs) / periodMs
        return Math.abs(beats - Math.round(beats)) * periodMs
      })
      expect(found.markersMs.length).toBeGreaterThanOrEqual(Math.floor(60_000 / periodMs))
      expect(Math.max(...missedMs)).toBeLessThan(17)
    })
  }
})

test('without a pulse there are no beats', () => {
  let seed = 1
  const random = () => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed / 2_147_483_647 - 0.5
  }
  const nothing = { bpm: 0, markersMs: [] }
  expect(detectBeats(Float32Array.from({ length: 30 * BEAT_RATE }, random))).toMatchObject(nothing)
  expect(detectBeats(new Float32Array(30 * BEAT_RATE))).toMatchObject(nothing)
  expect(detectBeats([])).toEqual({ ...nothing, durationMs: 0 })
})

test('the waveform is drawn against its loudest point', () => {
  const peaks = waveformPeaks(
    Float32Array.from({ length: 60 * BEAT_RATE }, (_, index) => (index < 221 ? -0.2 : 0.1)),
  )
  expect(peaks).toHaveLength(2994)
  expect(peaks.slice(0, 3)).toEqual([100, 50, 50])
  expect(waveformPeaks([0, 0])).toEqual([0])
})
