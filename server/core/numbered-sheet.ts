import type { OverlayOptions } from 'sharp'
import { loadSharp } from './load-sharp.ts'

const columns = 4
const background = '#2a2a33'

/** Sizes in pixels. */
export interface SheetLook {
  tile: { width: number; height: number }
  gap: number
  /** Of the JPEGs: each picture, then the whole sheet. */
  quality: { tile: number; sheet: number }
  /** Stands in the corner of a tile; numbers above 9 need the second width. */
  badge: { inset: number; widths: [number, number]; height: number; radius: number; fontSize: number }
}

interface NumberedSheet {
  /** The pictures, in order. */
  paths: readonly string[]
  read: (path: string) => Promise<Buffer>
  look: SheetLook
  /** Of the first picture. */
  firstNumber?: number
}

/** Small numbered pictures side by side, as one data address for an AI. Nothing of it reaches the disk. */
export async function drawNumberedSheet({
  paths,
  read,
  look,
  firstNumber = 1,
}: NumberedSheet): Promise<string> {
  const { tile, gap, quality } = look
  const sharp = await loadSharp()
  const across = Math.min(columns, paths.length)
  const down = Math.ceil(paths.length / columns)
  const layers: OverlayOptions[] = []
  // One after the other: strangers' pictures may be as large as any, and each is unpacked in memory.
  for (const [place, path] of paths.entries()) {
    const left = gap + (place % columns) * (tile.width + gap)
    const top = gap + Math.floor(place / columns) * (tile.height + gap)
    const picture = sharp(await read(path))
      .rotate()
      .resize({ ...tile, fit: 'contain', background })
      .flatten({ background })
      .jpeg({ quality: quality.tile })
    layers.push(
      { input: await picture.toBuffer(), left, top },
      { input: Buffer.from(numberBadge(firstNumber + place, look.badge)), left, top },
    )
  }
  const sheet = sharp({
    create: {
      width: across * tile.width + (across + 1) * gap,
      height: down * tile.height + (down + 1) * gap,
      channels: 3,
      background,
    },
  })
  const jpeg = await sheet.composite(layers).jpeg({ quality: quality.sheet }).toBuffer()
  return `data:image/jpeg;base64,${jpeg.toString('base64')}`
}

function numberBadge(
  number: number,
  { inset, widths, height, radius, fontSize }: SheetLook['badge'],
): string {
  const width = widths[number > 9 ? 1 : 0]
  // Digits have no descenders: their middle lies above that of the line.
  const baseline = inset + height / 2 + Math.round(fontSize / 3)
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${widths[1] + 2 * inset}" height="${height + 2 * inset}">
    <rect x="${inset}" y="${inset}" width="${width}" height="${height}" rx="${radius}" fill="#111118"/>
    <text x="${inset + width / 2}" y="${baseline}" text-anchor="middle" fill="#fff" font-size="${fontSize}"
      font-weight="700" font-family="Helvetica, Arial, sans-serif">${number}</text>
  </svg>`
}
