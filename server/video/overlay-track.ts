import { open } from 'node:fs/promises'
import type { PictureShot } from './picture-pass.ts'

/** The pictures over the slides of one pass. */
export interface OverlayTrack {
  /** File that lists them for ffmpeg. */
  list: string
  /** The frames of the pass at which another one begins. */
  changes: readonly number[]
}

/**
 * Where neither slide nor overlay changes, they are laid together once, and the result is repeated. Gives the
 * frames that differ from the one before as a condition, or nothing where that would not pay.
 */
export function changedFrames(
  shots: readonly PictureShot[],
  changes: readonly number[],
  total: number,
): string | null {
  const changed = new Set([0, total - 1, ...changes])
  let start = 0
  for (const { frames, tailFrames } of shots) {
    changed.add(start)
    start += frames
    for (let frame = start - tailFrames; frame < start; frame++) changed.add(frame)
  }
  const ranges: [first: number, last: number][] = []
  for (const frame of [...changed].sort((a, b) => a - b)) {
    const range = ranges.at(-1)
    if (range?.[1] === frame - 1) range[1] = frame
    else ranges.push([frame, frame])
  }
  // A long list would take longer than it saves, and no longer fit into a command.
  if (changed.size > total / 2 || ranges.length > 1000) return null
  return sumOf(ranges.map(([first, last]) => `between(n,${first},${last})`))
}

/** In pairs of pairs: ffmpeg refuses more than a hundred sums inside each other. */
function sumOf(terms: readonly string[]): string {
  if (terms.length < 2) return terms.join()
  const half = Math.ceil(terms.length / 2)
  return `(${sumOf(terms.slice(0, half))}+${sumOf(terms.slice(half))})`
}

/** Without a frame after the last one, its length would be unknown, and it would be dropped. */
export function repeated(total: number, fps: number): string {
  return `tpad=stop_mode=clone:stop=2,fps=${fps},trim=end_frame=${total}`
}

/** A line of a list that ffmpeg plays. By its name alone, it finds no file in a folder with "#" or "?". */
export const listedFile = (path: string) => `file '${path.replaceAll("'", String.raw`'\''`)}'`

/** A picture over the slides, for a number of frames. */
export interface ShownOverlay {
  file: string
  frames: number
  /** Its form, where it is known. */
  options?: readonly string[]
}

interface OverlayStretch {
  startFrame: number
  frames: number
  fps: number
  /** The picture that shows nothing. */
  empty: string
}

/**
 * What lies over the slides for a stretch of the film, as a list that ffmpeg plays: each state is read once,
 * however long it stays. Null where nothing is shown.
 */
export function overlayList(
  runs: readonly ShownOverlay[],
  { startFrame, frames, fps, empty }: OverlayStretch,
): { text: string; changes: number[] } | null {
  const lines = ['ffconcat version 1.0']
  const changes: number[] = []
  let isShown = false
  let runStart = 0
  for (const { file, frames: length, options = [] } of runs) {
    const start = Math.max(runStart, startFrame)
    runStart += length
    const shown = Math.min(runStart, startFrame + frames) - start
    if (shown <= 0) continue
    isShown ||= file !== empty
    changes.push(start - startFrame)
    // Without a frame rate of its own, a picture only starts at every twenty-fifth part of a second.
    lines.push(listedFile(file), `option framerate ${fps}`, ...options)
    // Else "100%done" in the name of its folder would stand for a series of pictures.
    if (file.includes('%')) lines.push('option pattern_type none')
    lines.push(`duration ${(shown / fps).toFixed(6)}`)
  }
  return isShown ? { text: `${lines.join('\n')}\n`, changes } : null
}

const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47])

/** Told the form of a picture, ffmpeg reads it once; else it reads it a first time to find out. */
export async function formOptions(path: string): Promise<string[]> {
  const header = Buffer.alloc(26)
  const file = await open(path)
  await file.read(header, 0, header.length, 0).finally(() => file.close())
  const [bitDepth, colorType] = [header[24], header[25]]
  const pixelFormat = bitDepth === 8 && (colorType === 6 ? 'rgba' : colorType === 2 ? 'rgb24' : null)
  if (!pixelFormat || !header.subarray(0, 4).equals(signature)) return []
  const size = `${header.readUInt32BE(16)}x${header.readUInt32BE(20)}`
  return [`option pixel_format ${pixelFormat}`, `option video_size ${size}`]
}
