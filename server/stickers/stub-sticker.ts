import { randomUUID } from 'node:crypto'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { clamp } from '../../src/models/core/numbers.ts'
import { loadSharp } from '../core/load-sharp.ts'
import type { GenerateSticker } from './sticker-jobs.ts'

const size = 512

/** Draws a flower with real transparency in place of a provider. The same wish always gets the same colours. */
export function createStubStickers(data: string): GenerateSticker {
  return async ({ prompt }) => {
    const codes = Array.from(prompt, (character) => character.charCodeAt(0))
    const hue = codes.reduce((sum, code) => sum + code, 0) % 360
    const pixels = drawFlower(hslToRgb(hue, 0.72, 0.6), hslToRgb((hue + 40) % 360, 0.8, 0.72))
    const folder = join(data, 'ai/sticker-stub')
    const path = join(folder, `${randomUUID()}.png`)
    await mkdir(folder, { recursive: true })
    const sharp = await loadSharp()
    await sharp(pixels, { raw: { width: size, height: size, channels: 4 } })
      .png()
      .toFile(path)
    return { path, generator: 'qa-stub', provider: null, model: null }
  }
}

type Rgb = [red: number, green: number, blue: number]

function drawFlower(outer: Rgb, inner: Rgb): Buffer {
  const pixels = Buffer.alloc(size * size * 4)
  for (let y = 0; y < size; y++) {
    for (let x = 0; x < size; x++) {
      const dx = x - size / 2
      const dy = y - size / 2
      const radius = Math.hypot(dx, dy)
      const edge = size * (0.34 + 0.08 * Math.cos(5 * Math.atan2(dy, dx)))
      const alpha = Math.round(clamp(edge - radius + 0.5, 0, 1) * 255)
      pixels.set([...(radius < 0.55 * edge ? inner : outer), alpha], (y * size + x) * 4)
    }
  }
  return pixels
}

function hslToRgb(hue: number, saturation: number, lightness: number): Rgb {
  const reach = saturation * Math.min(lightness, 1 - lightness)
  const channel = (offset: number) => {
    const turn = (offset + hue / 30) % 12
    return Math.round(255 * (lightness - reach * clamp(Math.min(turn - 3, 9 - turn), -1, 1)))
  }
  return [channel(0), channel(8), channel(4)]
}
