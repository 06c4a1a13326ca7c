/*
 * Draws a simple arrow, circle or underline as SVG and saves it as a PNG with sharp. The size
 * follows the aspect of the crop, the stroke follows the size, and the stroke width is also handed
 * to the drawing functions as their distance from the edges. That distance keeps round line ends
 * inside the picture, so size, stroke and path have to be worked out in this order.
 */
import { randomUUID } from 'node:crypto'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { clamp } from '../../src/models/core/numbers.ts'
import type { StickerItem } from '../../src/models/remix/sticker-plan.ts'
import { isColor } from '../../src/models/slide/colors.ts'
import { loadSharp } from '../core/load-sharp.ts'
import { seenAspect } from './remix-stickers.ts'

type Shape = Pick<StickerItem, 'kind' | 'color' | 'crop'>

/** An arrow, a circle or an underline as drawn by hand, in the proportions of the original one. */
export function localShapeSvg({ kind, color, crop }: Shape): string {
  const isUnderline = kind === 'underline'
  const aspect = clamp(seenAspect(crop), 0.15, 8)
  const tall = Math.round(640 / aspect)
  // The longer side is bounded: an aspect of 2 gives 640 by 320, while 0.15 would be 4267 high and
  // becomes 192 by 1280 instead.
  const width = tall > 1280 ? Math.round(1280 * aspect) : 640
  const flat = Math.min(tall, 1280)
  const stroke = Math.max(8, Math.round(Math.min(width, flat) * (isUnderline ? 0.3 : 0.07)))
  // A very flat underline gets more height than its aspect asks for. At aspect 8 it would be 80
  // high with a stroke of 24, so the height becomes 96 and the curve has room.
  const height = isUnderline ? Math.max(flat, 4 * stroke) : flat
  const draw = isUnderline ? underline : kind === 'circle' ? circle : arrow
  // The colour is written straight into the markup, so a value that isColor refuses is replaced by
  // the default.
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}">
    <g fill="none" stroke="${isColor(color) ? color : '#e5484d'}" stroke-width="${stroke}" stroke-linecap="round"
      stroke-linejoin="round">${draw(width, height, stroke)}</g>
  </svg>`
}

function underline(width: number, height: number, inset: number): string {
  return `<path d="M${inset} ${0.62 * height} Q${0.5 * width} ${0.28 * height} ${width - inset} ${0.5 * height}"/>`
}

/** The pen goes a little further than once around. */
function circle(width: number, height: number, inset: number): string {
  const [cx, cy] = [width / 2, height / 2]
  const [rx, ry] = [cx - inset, cy - inset]
  const tail = `M${cx + 0.55 * rx} ${cy - 0.95 * ry} Q${width - 0.6 * inset} ${cy - 0.55 * ry} ${width - 1.2 * inset} ${cy - 0.1 * ry}`
  return `<ellipse cx="${cx}" cy="${cy}" rx="${rx}" ry="${ry}"/><path d="${tail}" stroke-width="${0.8 * inset}"/>`
}

function arrow(width: number, height: number, inset: number): string {
  const head = Math.max(2.2 * inset, 0.26 * Math.min(width, height))
  const bend = { x: 0.35 * width, y: inset }
  const tip = { x: width - 1.3 * inset, y: 0.42 * height }
  // A quadratic curve arrives at its end in the direction from its control point, so both wings,
  // turned 0.5 radians to either side, sit evenly around the line.
  const direction = Math.atan2(tip.y - bend.y, tip.x - bend.x)
  const wing = (turn: number) => {
    const x = tip.x - head * Math.cos(direction + turn)
    const y = tip.y - head * Math.sin(direction + turn)
    return `${x.toFixed(1)} ${y.toFixed(1)}`
  }
  const end = `${tip.x} ${tip.y}`
  return `<path d="M${inset} ${height - inset - 0.3 * head} Q${bend.x} ${bend.y} ${end}"/>
    <path d="M${wing(0.5)} L${end} L${wing(-0.5)}"/>`
}

/** Returns the path of a new PNG file. */
export async function drawLocalShape(shape: Shape, folder: string): Promise<string> {
  const sharp = await loadSharp()
  // The random part keeps two shapes of the same kind in one folder from overwriting each other.
  const path = join(folder, `${shape.kind}-${randomUUID()}.png`)
  await mkdir(folder, { recursive: true })
  await sharp(Buffer.from(localShapeSvg(shape)))
    .png({ compressionLevel: 8 })
    .toFile(path)
  return path
}
