/*
 * Computes a stereo WAV file with 16-bit samples and writes it in one go. A sample is a held chord
 * plus plucked notes under a fade at both ends, worked out from its time alone, without chance or
 * stored state. Header and samples share one buffer, which stays in memory until it is written.
 */
import { writeFile } from 'node:fs/promises'
import { setImmediate as pause } from 'node:timers/promises'
import { AppError } from '../../src/models/core/app-error.ts'

// A quiet piece that is computed, for videos without music of their own.

const sampleRate = 48_000
const bpm = 68
const beatSeconds = 60 / bpm
/**
 * 60 / 68 gives about 0.88 seconds a beat and 7.06 a chord, so the four chords come round every
 * 28.2 seconds.
 */
const chordSeconds = 8 * beatSeconds
/** MIDI notes, each chord held for eight beats. */
const chords = [
  [48, 55, 60, 64],
  [45, 52, 57, 60],
  [41, 48, 53, 57],
  [43, 50, 55, 62],
]
/**
 * Places in the chord, one a beat: the first chord gives 48, 60, 55, 64 and so on, played an
 * octave higher.
 */
const arpeggio = [0, 2, 1, 3, 2, 1, 3, 2]

export const originalMusic = {
  kind: 'original-procedural-composition',
  version: 'dividaro-music-slideshow-v3',
  title: 'Dividaro – Vazuved Reflection',
  samples: 'none',
  bpm,
  sampleRate,
  channels: 2,
}

/** The same length gives the same file. */
export async function writeOriginalMusic(file: string, duration: number): Promise<typeof originalMusic> {
  if (!(Number.isFinite(duration) && duration > 0 && duration <= 1200)) {
    throw new AppError('Ungültige Musikdauer.')
  }
  const frames = Math.ceil(duration * sampleRate)
  // 44 bytes of header, then 4 a frame, 2 for each side: one second takes 192,044 bytes, and the
  // limit of 1200 seconds about 230 MB.
  const bytes = Buffer.alloc(44 + frames * 4)
  writeWaveHeader(bytes, frames * 4)
  for (let frame = 0; frame < frames; frame++) {
    // Minutes of music take seconds, and others wait for an answer.
    if (frame % 4800 === 0) await pause()
    const time = frame / sampleRate
    // The lowest of the three wins, so a short piece may never reach full strength: at 1 second of
    // 2, it is 0.4.
    const fade = Math.min(1, time / 1.5, (duration - time) / 2.5)
    const pad = padAt(time)
    const [left, right] = arpeggioAt(time)
    bytes.writeInt16LE(sampleOf((left + pad) * fade), 44 + frame * 4)
    bytes.writeInt16LE(sampleOf((right + pad) * fade), 46 + frame * 4)
  }
  await writeFile(file, bytes, { mode: 0o600 })
  return originalMusic
}

const frequencyOf = (note: number) => 440 * 2 ** ((note - 69) / 12)
/**
 * Clamped first, since writeInt16LE throws on a value out of range.
 */
const sampleOf = (value: number) => Math.round(Math.min(1, Math.max(-1, value)) * 32_767)
const chordAt = (index: number) => chords[index % chords.length] ?? []

function padAt(time: number): number {
  const sinceChord = time % chordSeconds
  // Zero at each change of chord, so the jump to other notes makes no click.
  const strength = 0.018 * Math.min(1, sinceChord / 0.6, (chordSeconds - sinceChord) / 0.6)
  let sum = 0
  for (const note of chordAt(Math.floor(time / chordSeconds))) {
    sum += Math.sin(2 * Math.PI * frequencyOf(note) * time)
  }
  return sum * strength
}

/** The notes of the last four beats still sound, by turns on the left and on the right. */
function arpeggioAt(time: number): [left: number, right: number] {
  const current = Math.floor(time / beatSeconds)
  let left = 0
  let right = 0
  // A note is cut off after four beats, when it has faded to about 3 % of its strength.
  for (let step = current; step >= Math.max(0, current - 3); step--) {
    const age = time - step * beatSeconds
    const note = chordAt(Math.floor(step / 8))[arpeggio[step % 8] ?? 0] ?? 0
    const turn = 2 * Math.PI * frequencyOf(note + 12) * age
    const strength = 0.1 * Math.min(1, age / 0.015) * Math.exp(-age)
    const tone = (Math.sin(turn) + 0.22 * Math.sin(2 * turn) + 0.07 * Math.sin(3 * turn)) * strength
    // The squares of both gains add up to 1, so notes on either side are equally strong.
    const toTheRight = step % 2 === 0 ? 0.35 : 0.65
    left += tone * Math.sqrt(1 - toTheRight)
    right += tone * Math.sqrt(toTheRight)
  }
  return [left, right]
}

function writeWaveHeader(bytes: Buffer, dataBytes: number): void {
  bytes.write('RIFF', 0)
  // This size counts what follows it: the whole file less 8 bytes.
  bytes.writeUInt32LE(36 + dataBytes, 4)
  bytes.write('WAVEfmt ', 8)
  bytes.writeUInt32LE(16, 16)
  bytes.writeUInt16LE(1, 20)
  bytes.writeUInt16LE(2, 22)
  bytes.writeUInt32LE(sampleRate, 24)
  bytes.writeUInt32LE(sampleRate * 4, 28)
  bytes.writeUInt16LE(4, 32)
  bytes.writeUInt16LE(16, 34)
  bytes.write('data', 36)
  bytes.writeUInt32LE(dataBytes, 40)
}
