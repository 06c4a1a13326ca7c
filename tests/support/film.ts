import { execFile } from 'node:child_process'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import sharp from 'sharp'
import { ffmpegPath, ffprobePath } from '../../server/video/media-tools.ts'

export type Rgb = [red: number, green: number, blue: number]

/** Colours that no mixture of two neighbours gives again. */
export const slideColors: Rgb[] = [
  [214, 58, 58],
  [47, 127, 209],
  [53, 178, 102],
  [232, 194, 58],
  [138, 79, 208],
  [242, 242, 242],
  [16, 16, 16],
  [255, 122, 0],
  [0, 183, 194],
  [192, 47, 160],
  [122, 82, 48],
  [79, 111, 47],
]

export interface Box {
  left: number
  top: number
  width: number
  height: number
}

/** A picture of one colour, or a box of it on nothing at all. */
export async function drawPicture(
  color: Rgb | null,
  { width = 1080, height = 1920, box }: { width?: number; height?: number; box?: Box } = {},
): Promise<Buffer> {
  const [r, g, b] = color ?? [0, 0, 0]
  const solid = { r, g, b, alpha: color && !box ? 1 : 0 }
  const ground = sharp({ create: { width, height, channels: 4, background: solid } })
  if (box) {
    const input = {
      create: { width: box.width, height: box.height, channels: 4 as const, background: { r, g, b } },
    }
    ground.composite([{ input, left: box.left, top: box.top }])
  }
  return ground.png({ compressionLevel: 1 }).toBuffer()
}

/** Mono sound of 48,000 samples a second as a file. */
export async function writeSound(folder: string, name: string, samples: Float32Array): Promise<string> {
  const header = Buffer.alloc(44)
  header.write('RIFF')
  header.writeUInt32LE(36 + samples.length * 2, 4)
  header.write('WAVEfmt ', 8)
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(1, 22)
  header.writeUInt32LE(48_000, 24)
  header.writeUInt32LE(96_000, 28)
  header.writeUInt16LE(2, 32)
  header.writeUInt16LE(16, 34)
  header.write('data', 36)
  header.writeUInt32LE(samples.length * 2, 40)
  const data = Int16Array.from(samples, (sample) => Math.round(Math.max(-1, Math.min(1, sample)) * 32_767))
  const path = join(folder, name)
  await writeFile(path, Buffer.concat([header, Buffer.from(data.buffer)]))
  return path
}

async function read(file: string, args: string[]): Promise<Buffer> {
  const { stdout } = await promisify(execFile)(file, args, { maxBuffer: 1 << 30, encoding: 'buffer' })
  return stdout
}

/** What a film says about itself. */
// biome-ignore lint/suspicious/noExplicitAny: tests read straight into it
export async function probeFilm(path: string): Promise<any> {
  const question = ['-v', 'error', '-count_frames', '-show_streams', '-show_format', '-of', 'json', path]
  return JSON.parse((await read(ffprobePath(), question)).toString())
}

export interface FilmFrames {
  count: number
  /** Of one point, in pixels of the film. */
  colorAt(frame: number, x: number, y: number): Rgb
}

/** Every frame of a film as a screen would show it, one point for each square of the grid. */
export async function readFrames(
  path: string,
  { width = 1080, height = 1920, grid = 40 } = {},
): Promise<FilmFrames> {
  const [columns, rows] = [width / grid, height / grid]
  const toScreen = `scale=${columns}:${rows}:flags=neighbor:in_color_matrix=bt709:in_range=tv,format=rgb24`
  const pixels = await read(ffmpegPath(), ['-v', 'error', '-i', path, '-vf', toScreen, '-f', 'rawvideo', '-'])
  const frameBytes = columns * rows * 3
  return {
    count: pixels.length / frameBytes,
    colorAt(frame, x, y) {
      const at = frame * frameBytes + (Math.floor(y / grid) * columns + Math.floor(x / grid)) * 3
      return [pixels[at] ?? -1, pixels[at + 1] ?? -1, pixels[at + 2] ?? -1]
    },
  }
}

/** The sound of a film as it is heard, from its first picture on. */
export async function readSound(path: string): Promise<Float32Array> {
  const bytes = await read(ffmpegPath(), [
    '-v',
    'error',
    '-i',
    path,
    '-ac',
    '1',
    '-ar',
    '48000',
    '-f',
    'f32le',
    '-',
  ])
  return new Float32Array(bytes.buffer.slice(bytes.byteOffset, bytes.byteOffset + bytes.length))
}

/** When the sharpest sound within a tenth of a second begins, in seconds. */
export function clickNear(sound: Float32Array, seconds: number): number {
  const step = 96
  const end = (seconds + 0.1) * 48_000
  let best = { at: 0, rise: 0 }
  let before = Number.POSITIVE_INFINITY
  for (let start = Math.max(0, Math.round((seconds - 0.1) * 48_000)); start < end; start += step) {
    let level = 0
    for (const sample of sound.subarray(start, start + step)) level = Math.max(level, Math.abs(sample))
    if (level - before > best.rise) best = { at: start, rise: level - before }
    before = level
  }
  return best.at / 48_000
}
