import { randomUUID } from 'node:crypto'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { loadSharp } from '../core/load-sharp.ts'
import type { GeneratedImage } from './ai-dispatch.ts'

const maxDelayMs = 20_000

/** Draws a picture in place of a provider. The same prompt and size always look the same. */
export async function drawStubImage({
  prompt,
  size,
  data,
}: {
  prompt: string
  size: string
  data: string
}): Promise<GeneratedImage> {
  const delayMs = Number(process.env.RADAREZ_REMIX_STUB_DELAY_MS)
  if (delayMs > 0) await pause(Math.min(delayMs, maxDelayMs))

  const isSticker = prompt.includes('sticker-style cut-out')
  const [width, height] = size.split('x').map(Number)
  const characterCodes = Array.from(prompt, (character) => character.charCodeAt(0))
  const hue = characterCodes.reduce((sum, code) => sum + code, 0) % 360
  const svg = isSticker
    ? stickerSvg({ width: width || 1024, height: height || 1024, hue, prompt })
    : backgroundSvg({ width: width || 1024, height: height || 1536, hue })

  const folder = join(data, 'ai/remix-stub')
  const path = join(folder, `${randomUUID()}.${isSticker ? 'png' : 'jpg'}`)
  await mkdir(folder, { recursive: true })
  const sharp = await loadSharp()
  const picture = sharp(Buffer.from(svg))
  await (isSticker ? picture.png() : picture.jpeg({ quality: 86 })).toFile(path)
  const mime = isSticker ? 'image/png' : 'image/jpeg'
  return { path, mime, size: 0, generator: 'qa-stub', provider: null, model: null }
}

interface Canvas {
  width: number
  height: number
  hue: number
}

function colour(hue: number, saturation: number, lightness: number): string {
  return `hsl(${hue % 360}, ${saturation}%, ${lightness}%)`
}

function backgroundSvg({ width, height, hue }: Canvas): string {
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">
    <defs><linearGradient id="light" x1="0" y1="0" x2="1" y2="1">
      <stop offset="0" stop-color="${colour(hue, 38, 30)}"/>
      <stop offset="1" stop-color="${colour(hue + 40, 42, 62)}"/>
    </linearGradient></defs>
    <rect width="100%" height="100%" fill="url(#light)"/>
    <circle cx="72%" cy="64%" r="22%" fill="${colour(hue + 20, 50, 75)}" opacity="0.45"/>
    <rect x="12%" y="70%" width="44%" height="20%" rx="24" fill="${colour(hue + 200, 25, 22)}" opacity="0.5"/>
  </svg>`
}

/** One object on a flat background, so that cutting it out has something to do. */
function stickerSvg({ width, height, hue, prompt }: Canvas & { prompt: string }): string {
  const kind = Object.keys(stickers).find((word) => prompt.includes(word))
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 1024 1024">
    <rect x="-1024" y="-1024" width="3072" height="3072" fill="${colour(hue + 150, 35, 72)}"/>
    ${kind ? stickers[kind] : iconSticker}
  </svg>`
}

/** By the word that asks for it; the first one in the prompt's favour wins. */
const stickers: Readonly<Record<string, string>> = {
  'torn paper': `
    <path d="M250 330 L310 296 L372 334 L436 292 L500 330 L566 290 L630 332 L694 296 L744 330 L790 300
      L782 735 L258 728 Z" fill="#fbfaf6" stroke="#d9d4c7" stroke-width="4"/>
    <path d="M320 470 H700 M320 540 H660 M320 610 H690" stroke="#c9c2b3" stroke-width="6" stroke-linecap="round"/>`,
  star: `
    <path d="M512 210 L590 410 L800 420 L635 550 L690 760 L512 640 L334 760 L389 550 L224 420 L434 410 Z"
      fill="#ffcc1a" stroke="#e09a00" stroke-width="14" stroke-linejoin="round"/>
    <ellipse cx="460" cy="430" rx="40" ry="22" fill="#fff6c8" opacity="0.8"/>`,
  badge: `
    <circle cx="512" cy="512" r="250" fill="#7fd6b5" stroke="#3b9c7a" stroke-width="18"/>
    <circle cx="512" cy="512" r="170" fill="none" stroke="#e9fff6" stroke-width="12" stroke-dasharray="20 18"/>`,
}

const iconSticker = `
    <circle cx="512" cy="512" r="230" fill="#2b2b30" stroke="#d6a84f" stroke-width="16"/>
    <path d="M400 640 L640 400 M560 400 L640 400 L640 480 M430 520 L520 610" fill="none" stroke="#d6a84f"
      stroke-width="22" stroke-linecap="round"/>`
