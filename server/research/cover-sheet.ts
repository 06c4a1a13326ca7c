import { loadSharp } from '../core/load-sharp.ts'

const columns = 4
const tile = { width: 256, height: 340 }
const gap = 6
const background = '#2a2a33'

/** Small numbered pictures side by side, as one data address. Nothing of it reaches the disk. */
export async function drawCoverSheet(
  paths: readonly string[],
  read: (path: string) => Promise<Buffer>,
): Promise<string> {
  const sharp = await loadSharp()
  const across = Math.min(columns, paths.length)
  const down = Math.ceil(paths.length / columns)
  const layers = await Promise.all(
    paths.map(async (path, place) => {
      const left = gap + (place % columns) * (tile.width + gap)
      const top = gap + Math.floor(place / columns) * (tile.height + gap)
      const cover = sharp(await read(path))
        .rotate()
        .resize({ ...tile, fit: 'contain', background })
        .flatten({ background })
        .jpeg({ quality: 78 })
      return [
        { input: await cover.toBuffer(), left, top },
        { input: Buffer.from(numberBadge(place + 1)), left, top },
      ]
    }),
  )
  const sheet = sharp({
    create: {
      width: across * tile.width + (across + 1) * gap,
      height: down * tile.height + (down + 1) * gap,
      channels: 3,
      background,
    },
  })
  const jpeg = await sheet.composite(layers.flat()).jpeg({ quality: 76 }).toBuffer()
  return `data:image/jpeg;base64,${jpeg.toString('base64')}`
}

function numberBadge(number: number): string {
  const isWide = number > 9
  return `<svg xmlns="http://www.w3.org/2000/svg" width="56" height="40">
    <rect x="4" y="4" width="${isWide ? 48 : 36}" height="32" rx="9" fill="#111118"/>
    <text x="${isWide ? 28 : 22}" y="27" text-anchor="middle" fill="#fff" font-size="20" font-weight="700"
      font-family="Helvetica, Arial, sans-serif">${number}</text>
  </svg>`
}
